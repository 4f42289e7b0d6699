/*
 * Tests the process host with real worker threads and real child processes, and the stop functions
 * partly with a mocked kill or fake timers. The worker is bundled once into a temporary folder,
 * and each host gets its threads from there. The tests follow a child from its start through
 * output and exit, then cover forced stops, reused pids and the death of the thread. Tests that
 * need process groups or signals are skipped on Windows.
 */
import { type SpawnOptions, spawn } from 'node:child_process'
import { once } from 'node:events'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { Worker } from 'node:worker_threads'
import { buildSync } from 'esbuild'
import { beforeAll, describe, expect, onTestFinished, test, vi } from 'vitest'
import { createCoreProcessHost, parseVersion } from './process-host'
import { mayControl, stopWindowsProcessTree, terminatePid } from './process-stop'

/**
 * On POSIX, detached makes the child the leader of its own process group, so a signal to the
 * negative pid also reaches what it has started.
 */
const PIPED: SpawnOptions = { stdio: ['ignore', 'pipe', 'pipe'], detached: true }
/**
 * Outlasts the tests, yet ends by itself after two minutes if a child is left behind.
 */
const STAY = 'setTimeout(() => {}, 120000)'
const posixTest = test.skipIf(process.platform === 'win32')
let workerFile: string

// The worker is TypeScript with imports, so it is bundled to plain JavaScript before a thread
// loads it. The returned function removes the folder after the tests.
beforeAll(() => {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'process-host-'))
  workerFile = path.join(folder, 'worker.cjs')
  const entryPoints = [path.join(__dirname, 'process-host.worker.ts')]
  buildSync({
    entryPoints,
    outfile: workerFile,
    bundle: true,
    platform: 'node',
    external: ['koffi'],
  })
  return () => fs.rmSync(folder, { recursive: true })
})

function openHost() {
  const workers: Worker[] = []
  const host = createCoreProcessHost({
    // push returns the new length, so one less is the index of the thread just added. Tests reach
    // into this list to end a thread.
    createWorker: () => workers[workers.push(new Worker(workerFile)) - 1]!,
  })
  onTestFinished(host.close)
  return { host, workers, run: (code: string) => host.spawn(process.execPath, ['-e', code], PIPED) }
}

test('owns one child at a time, and relays its output and its exit', async () => {
  const { host, run } = openHost()
  // A failed start must not count as the one child, or the next run would be refused.
  await expect(host.spawn('no-such-core', [], PIPED)).rejects.toMatchObject({ code: 'ENOENT' })
  const quick = await run('process.exit(3)')
  expect(await once(quick, 'exit')).toEqual([3, null])

  const child = await run(`console.error('核心'); ${STAY}`)
  expect(await once(child.stderr, 'data')).toEqual(['核心\n'])
  const refusal = await run('').catch(error => error)
  expect([refusal.message, refusal.code]).toEqual(['process host already owns a child', undefined])
  // Listening starts before the request to end, since the exit may be relayed before terminate
  // resolves.
  const exited = once(child, 'exit')
  await host.terminate(child.pid, { graceMs: 100 })
  await exited
  // Ending a pid that has already gone still resolves.
  await host.terminate(child.pid)
})

posixTest(
  'a core that ignores the request to end is killed with its children (needs POSIX)',
  async () => {
    const { host, run } = openHost()
    // The pid is printed after the SIGTERM handler is set, so the test can't send the signal too
    // early.
    const child = await run(`
    process.on('SIGTERM', () => {})
    const { pid } = require('child_process').spawn('sleep', ['120'])
    console.log(pid); ${STAY}`)
    const grandchild = Number((await once(child.stdout, 'data'))[0])
    await host.terminate(child.pid, { graceMs: 1000 })
    await expect.poll(() => child.signalCode).toBe('SIGKILL')
    // A process that has ended keeps its pid until the system reaps it, hence the repeated check.
    await vi.waitFor(() => expect(() => process.kill(grandchild, 0)).toThrow('ESRCH'))
  },
)

posixTest('a pid that now names another process is left alone (needs POSIX)', async () => {
  const { host } = openHost()
  // Started by the test and not by the worker, so terminate compares start times before it sends a
  // signal.
  const other = spawn('sleep', ['120'])
  onTestFinished(() => void other.kill())
  const startTime = await host.readStartTime(other.pid!)
  await host.terminate(other.pid!, { startTime: 'Mon Jan  1 00:00:00 2024' })
  expect(await host.readStartTime(other.pid!)).toEqual(expect.any(String))
  await host.terminate(other.pid!, { startTime })
  expect(other.signalCode).toBe('SIGTERM')
})

test('when the thread dies, its requests fail, its child hears of it, and a new thread goes on', async () => {
  const { host, workers, run } = openHost()
  const child = await run(STAY)
  onTestFinished(() => void process.kill(child.pid))
  const heard = once(child, 'error')
  // The request never reaches the thread, so it is surely still pending when the thread ends.
  vi.spyOn(workers[0]!, 'postMessage').mockImplementation(() => {})
  const unanswered = host.probeVersion(process.execPath).catch(error => error.code)
  await workers[0]!.terminate()
  expect(await unanswered).toBe('PROCESS_HOST_EXITED')
  expect((await heard)[0].code).toBe('PROCESS_HOST_EXITED')
  // Losing the thread says nothing about the child's exit: it still runs, and the test itself has
  // to end it.
  expect(child.exitCode).toBeNull()

  expect(await host.probeVersion(process.execPath)).toBe(process.versions.node)
  await host.close()
  await expect(run('')).rejects.toThrow('core process host is closed')
})

test('the version in the output', () => {
  expect(['ovcore 1.2.3-rc.1+5 (x64)', 'usage'].map(parseVersion)).toEqual(['1.2.3-rc.1+5', null])
})

test('no signal goes to a pid that stands for more than a core, or to another user', async () => {
  const kill = vi.spyOn(process, 'kill').mockReturnValue(true)
  onTestFinished(() => kill.mockRestore())
  for (const pid of [1, 0, -1, 2.5, process.pid]) {
    await terminatePid(pid, { graceMs: 0 })
    expect(mayControl(pid)).toBe(false)
  }
  expect(kill).not.toHaveBeenCalled()
  // EPERM means that the process belongs to another user. ESRCH means that it has gone, which
  // mayControl accepts.
  for (const [code, expected] of Object.entries({ EPERM: false, ESRCH: true })) {
    kill.mockImplementation(() => {
      throw Object.assign(new Error(code), { code })
    })
    expect(mayControl(4242)).toBe(expected)
  }
})

describe('on Windows', () => {
  const [SOFT, FORCED] = ['/PID 42 /T', '/PID 42 /T /F']

  test.for([
    { exits: [true], commands: [SOFT], failure: undefined },
    { exits: [false, true], commands: [SOFT, FORCED], failure: undefined },
    { exits: [false, false], commands: [SOFT, FORCED], failure: 'PROCESS_STOP_TIMEOUT' },
  ])(
    'a taskkill that hangs holds nothing up: exits $exits',
    async ({ exits, commands, failure }) => {
      vi.useFakeTimers()
      onTestFinished(() => void vi.useRealTimers())
      const killed: string[] = []
      const exitWait = vi.fn(async (_ms: number) => exits.shift()!)
      const outcome = stopWindowsProcessTree(42, exitWait, {
        // The command never reports that it is done, so only the watchdog ends it. The list of
        // killed commands thus shows which ones ran, and in what order.
        run: (_file, args) => ({ kill: () => killed.push(args.join(' ')) > 0 }),
      }).catch(error => error.code)
      // Covers two hanging commands of 1500 ms each.
      await vi.advanceTimersByTimeAsync(3000)
      expect(await outcome).toBe(failure)
      expect(killed).toEqual(commands)
      // The first command uses up 1500 of the 5000 ms of grace, which leaves 3500 for the exit.
      // The wait after the forced command is a fixed 1000.
      expect(exitWait.mock.calls.flat()).toEqual([3500, 1000].slice(0, commands.length))
    },
  )
})
