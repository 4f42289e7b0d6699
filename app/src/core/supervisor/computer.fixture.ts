/** For tests under fake timers: a computer with one port, and cores that behave as they are told. */
import { vi } from 'vitest'
import { codedError } from '../../lib/coded-error'
import type { CoreRecord } from './core-record'
import type { HealthProbeOptions, HealthProbeResult, RunMode } from './probes'
import { type ChildProxy, createChildProxy } from './process-host'

export const BINARIES = { corePath: '/bundle/ovcore', coreArgs: ['daemon'] }
export const ADDRESS = { host: '127.0.0.1', port: 19798, addr: '127.0.0.1:19798' }
/** No system has pids this high, so a test can't hit a real process. */
export const FIRST_PID = 900_000_001

export const STRANGER_PID = 4242

export const delay = (ms: number) => new Promise(resolve => setTimeout(resolve, ms))

export function core(runMode: RunMode, pid = FIRST_PID - 1, version = '1.0.0', parentPid?: number) {
  return { ok: true, status: 'live', pid, version, runMode, parentPid } as const
}

export function createComputer() {
  let nextPid = FIRST_PID
  let record: CoreRecord | undefined
  const computer = {
    /** Who holds the port. */
    owner: null as ReturnType<typeof core> | 'stranger' | null,
    /** The pid that really listens, if the owner names another one; null if the system doesn't say. */
    listener: undefined as number | null | undefined,
    /** While set, health probes fail with this code. */
    probeFailure: '',
    /** Health probes get no answer. */
    isMute: false,
    spawnMs: 0,
    /** What a new child does: by default it takes the port. */
    onSpawn(child: ChildProxy): void {
      computer.owner = core('child', child.pid)
    },
    child: null as ChildProxy | null,
    /** The pids of processes that are no cores. */
    others: [] as number[],

    exit(given?: number): void {
      const pid: number = given ?? computer.child!.pid
      if (computer.owner !== 'stranger' && computer.owner?.pid === pid) computer.owner = null
      const { child } = computer
      if (child?.pid !== pid) return
      computer.child = null
      child.exitCode = 1
      child.emit('exit', 1, null)
    },

    processHost: {
      spawn: vi.fn(async (..._request: unknown[]): Promise<ChildProxy> => {
        if (computer.child) throw new Error('process host already owns a child')
        const child = createChildProxy(nextPid++)
        computer.child = child
        if (computer.spawnMs) await delay(computer.spawnMs)
        computer.onSpawn(child)
        return child
      }),
      terminate: vi.fn(async (pid: number, _options?: object): Promise<void> => computer.exit(pid)),
      probeVersion: vi.fn(async (): Promise<string | null> => '1.0.0'),
      readStartTime: async (pid: number): Promise<string | null> =>
        computer.isAlive(pid) || pid === process.pid ? 'noon' : null,
    },

    async probe(
      _host: string,
      _port: number,
      expected: HealthProbeOptions = {},
    ): Promise<HealthProbeResult> {
      const { owner, isMute } = computer
      if (isMute) await delay(expected.timeoutMs ?? 0)
      const probeFailure = isMute ? 'ETIMEDOUT' : computer.probeFailure
      if (probeFailure || !owner || owner === 'stranger')
        return { ok: false, payload: null, error: codedError(probeFailure || 'ECONNREFUSED') }
      const { expectedMode = owner.runMode, expectedPid = owner.pid } = expected
      return { ok: expectedMode === owner.runMode && expectedPid === owner.pid, payload: owner }
    },
    portOccupierProbe: async () => {
      const { owner, listener = owner === 'stranger' ? STRANGER_PID : owner?.pid } = computer
      return listener ? { occupierPid: listener } : null
    },
    isAlive(pid: number): boolean {
      const { owner, child, others } = computer
      const pids = [owner !== 'stranger' && owner?.pid, child?.pid, ...others]
      return pids.includes(pid)
    },
    coreRecord: {
      read: () => record,
      write(next: CoreRecord) {
        record = next
      },
    },
    portProbe: async (): Promise<boolean> => computer.owner !== null,
  }
  return computer
}

/** Lets the time pass until the work has settled. */
export async function settle<Result>(work: Promise<Result>): Promise<Result> {
  let isSettled = false
  const mark = () => {
    isSettled = true
  }
  work.then(mark, mark)
  await vi.advanceTimersByTimeAsync(0)
  while (!isSettled) await vi.advanceTimersByTimeAsync(100)
  return work
}
