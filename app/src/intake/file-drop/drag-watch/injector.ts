/** Runs the program that notices drags. A worker thread starts it, because a virus scanner can hold a start for seconds. */
import path from 'node:path'
import { Worker } from 'node:worker_threads'
import { errorMessage } from '../../../lib/coded-error'

const WORKER_SCRIPT = path.join(__dirname, `injector.worker${path.extname(__filename)}`)
const INJECTOR_STARTUP_TIMEOUT_MS = 10_000

export interface InjectorJob {
  injectorPath: string
  parentPid: number
  /** Becomes 1 at the quit. The worker can read it while its messages still wait. */
  stopFlag: Int32Array
}

export type InjectorReport = { type: 'log'; message: string } | { type: 'ready' }

/** Returns how to end it. It is never started again. */
export function startFileDropInjector(injectorPath: string, log: (line: string) => void) {
  const stopFlag = new Int32Array(new SharedArrayBuffer(4))
  const timer = setTimeout(
    () => fail('injector startup timed out; cancelling background startup'),
    INJECTOR_STARTUP_TIMEOUT_MS,
  ).unref()
  let worker: Worker | undefined
  try {
    const workerData: InjectorJob = { injectorPath, parentPid: process.pid, stopFlag }
    worker = new Worker(WORKER_SCRIPT, { workerData })
      .on('message', (report: InjectorReport) =>
        report.type === 'log' ? log(report.message) : clearTimeout(timer),
      )
      .on('error', error => fail(`injector worker failed: ${errorMessage(error)}`))
      .on('exit', () => clearTimeout(timer))
    worker.unref()
  } catch (error) {
    fail(`injector worker unavailable: ${errorMessage(error)}`)
  }
  return dispose

  function fail(line: string) {
    log(line)
    dispose()
  }

  function dispose() {
    Atomics.store(stopFlag, 0, 1)
    clearTimeout(timer)
    worker?.postMessage({ type: 'dispose' })
  }
}
