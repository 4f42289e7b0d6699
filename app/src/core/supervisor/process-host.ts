/**
 * Starts, asks and ends the core on a worker thread: on Windows, starting a program that the virus scanner has not
 * seen yet blocks the calling thread for seconds. The child appears here as a proxy with its streams and events.
 */
import type { SpawnOptions } from 'node:child_process'
import { EventEmitter } from 'node:events'
import path from 'node:path'
import { PassThrough } from 'node:stream'
import { Worker } from 'node:worker_threads'
import { codedError } from '../../lib/coded-error'
import type { HostEvent, HostReply, HostRequest, Numbered } from './process-host-messages'
import { STOP_GRACE_MS, type StopOptions } from './process-stop'

export const PROCESS_HOST_EXITED = 'PROCESS_HOST_EXITED'
/** What the forced stop may take after the grace period. */
const TERMINATE_MARGIN_MS = 3000
/** Everything can stall for seconds during a start, and without its start time a core can't be recognised later. */
const START_TIME_LIMIT_MS = 15_000

export type ChildProxy = ReturnType<typeof createChildProxy>
export type CoreProcessHost = ReturnType<typeof createCoreProcessHost>

interface PendingRequest {
  accept: (reply: never) => void
  reject: (error: unknown) => void
  timer?: NodeJS.Timeout
}

export interface VersionProbeOptions {
  cwd?: string
  env?: NodeJS.ProcessEnv
  timeoutMs?: number
}

/** The thread starts with the first request. If it dies, the next request starts another. */
export function createCoreProcessHost({ createWorker = startWorker } = {}) {
  const pending = new Map<number, PendingRequest>()
  const proxies = new Map<number, ChildProxy>()
  let worker: Worker | undefined
  let lastRequestId = 0
  let isClosed = false

  return {
    spawn(file: string, args: string[], options: SpawnOptions): Promise<ChildProxy> {
      return request({ type: 'spawn', file, args, options }, ({ pid }: { pid: number }) => {
        const proxy = createChildProxy(pid)
        proxies.set(pid, proxy)
        return proxy
      })
    },

    terminate(pid: number, options: StopOptions & { startTime?: string | null } = {}) {
      const { platform = process.platform, graceMs = STOP_GRACE_MS, startTime } = options
      const timeoutMs = Math.max(0, graceMs) + TERMINATE_MARGIN_MS
      return request({ type: 'terminate', pid, platform, graceMs, startTime }, () => {}, timeoutMs)
    },

    probeVersion(file: string, options: VersionProbeOptions = {}) {
      const { cwd = path.dirname(file), env = process.env, timeoutMs } = options
      return request(
        { type: 'probe-version', file, cwd, env: { ...env }, timeoutMs },
        ({ output }: { output: string }) => parseVersion(output),
      )
    },

    readStartTime(pid: number, platform: NodeJS.Platform = process.platform) {
      return request(
        { type: 'start-time', pid, platform },
        ({ startTime }: { startTime: string | null }) => startTime,
        START_TIME_LIMIT_MS,
      )
    },

    async close() {
      isClosed = true
      rejectPending(new Error('core process host closed'))
      await worker?.terminate()
    },
  }

  /** `read` runs while the reply is dispatched, so a child that exits at once finds its proxy registered. */
  function request<Result>(message: HostRequest, read: (reply: never) => Result, timeoutMs = 0) {
    return new Promise<Result>((resolve, reject) => {
      if (isClosed) throw new Error('core process host is closed')
      const requestId = ++lastRequestId
      worker ??= watch(createWorker())
      worker.postMessage({ ...message, requestId })
      const timeOut = () =>
        take(requestId)?.reject(
          codedError('PROCESS_HOST_TIMEOUT', `core process host ${message.type} timed out`),
        )
      const timer = timeoutMs ? setTimeout(timeOut, timeoutMs) : undefined
      pending.set(requestId, { accept: reply => resolve(read(reply)), reject, timer })
    })
  }

  function take(requestId: number): PendingRequest | undefined {
    const entry = pending.get(requestId)
    pending.delete(requestId)
    clearTimeout(entry?.timer)
    return entry
  }

  function watch(thread: Worker): Worker {
    thread.on('message', (message: Numbered<HostReply> | HostEvent) => {
      if (!('requestId' in message)) return relay(message)
      const entry = take(message.requestId)
      if (message.type === 'error') entry?.reject(errorOf(message))
      else entry?.accept(message as never)
    })
    thread.on('error', fail)
    thread.on('exit', exitCode => {
      worker = undefined
      const message = `core process host worker exited unexpectedly: ${exitCode}`
      if (!isClosed) fail(codedError(PROCESS_HOST_EXITED, message))
      proxies.clear() // no later thread hears of these children
    })
    return thread
  }

  function relay(event: HostEvent) {
    const proxy = proxies.get(event.pid)
    if (!proxy) return
    if (event.type === 'child-error') return void proxy.emit('error', errorOf(event))
    if (event.type !== 'exit') return void proxy[event.type].write(event.chunk)
    proxies.delete(event.pid)
    proxy.exitCode = event.code
    proxy.signalCode = event.signal
    proxy.stdout.end()
    proxy.stderr.end()
    proxy.emit('exit', event.code, event.signal)
  }

  function fail(error: unknown) {
    rejectPending(error)
    for (const proxy of proxies.values()) proxy.emit('error', error)
  }

  function rejectPending(error: unknown) {
    for (const requestId of pending.keys()) take(requestId)?.reject(error)
  }
}

/** The first run that begins with a digit: "ovcore 1.2.3" gives 1.2.3. */
export function parseVersion(output: string): string | null {
  return /\d[\dA-Za-z.+-]*/.exec(output)?.[0] ?? null
}

export function createChildProxy(pid: number) {
  const proxy = Object.assign(new EventEmitter(), {
    pid,
    exitCode: null as number | null,
    signalCode: null as NodeJS.Signals | null,
    stdout: new PassThrough({ encoding: 'utf8' }),
    stderr: new PassThrough({ encoding: 'utf8' }),
  })
  return proxy.on('error', () => {}) // an error event without a listener would end the client
}

function errorOf({ code, message }: { code?: string | number; message: string }): Error {
  return Object.assign(new Error(message), code ? { code } : {})
}

function startWorker(): Worker {
  return new Worker(path.join(__dirname, 'process-host.worker.js'), { name: 'core-process-host' })
}
