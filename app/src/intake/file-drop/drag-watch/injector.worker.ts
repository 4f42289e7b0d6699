/** Owns the injector's process, and ends with it. */
import { type ChildProcess, spawn } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { parentPort, workerData } from 'node:worker_threads'
import { errorMessage, publicErrorCode } from '../../../lib/coded-error'
import { cleanupFileDropHookBackups } from './hook-backups'
import type { InjectorJob, InjectorReport } from './injector'

const { injectorPath, parentPid, stopFlag } = workerData as InjectorJob
const port = parentPort!
const report = (message: InjectorReport) => port.postMessage(message)
const log = (message: string) => report({ type: 'log', message })
const isStopped = () => Atomics.load(stopFlag, 0) === 1
let child: ChildProcess | undefined

try {
  if (!isStopped()) child = startInjector()
  report({ type: 'ready' })
} catch (error) {
  log(`injector startup failed: ${errorMessage(error)}`)
}
if (!child || isStopped()) dispose()
else port.once('message', dispose)

function dispose() {
  child?.kill()
  port.close()
}

function startInjector(): ChildProcess | undefined {
  if (!fs.existsSync(injectorPath)) return void log(`injector unavailable path=${injectorPath}`)
  cleanupFileDropHookBackups(path.dirname(injectorPath), log).catch(error =>
    log(`hook backup cleanup skipped code=${publicErrorCode(error, 'unknown')}`),
  )
  const ended = (line: string) => {
    log(line)
    port.close()
  }
  const started = spawn(injectorPath, ['--watch', `--parent-pid=${parentPid}`], {
    windowsHide: true,
    stdio: 'ignore',
  })
    .on('error', error => ended(`injector process error: ${errorMessage(error)}`))
    .on('exit', (code, signal) => ended(`injector exited code=${code} signal=${signal ?? ''}`))
  log(`injector started pid=${started.pid ?? 'unknown'}`)
  return started
}
