/** Ends the core and everything it has started: first politely, then by force after a grace period. */
import { type ChildProcess, execFile } from 'node:child_process'
import { setTimeout as delay } from 'node:timers/promises'
import { codedError, publicErrorCode } from '../../lib/coded-error'
import { isProcessAlive } from '../../lib/process-alive'
import { windowsTool } from '../../lib/system-tools'

export const STOP_GRACE_MS = 5000
const FORCE_WAIT_MS = 1000
const COMMAND_TIMEOUT_MS = 1500
const POLL_INTERVAL_MS = 100

/** Resolves to whether the process has exited within the time. */
type ExitWait = (timeoutMs: number) => Promise<boolean>
type RunCommand = (file: string, args: string[], done: () => void) => Pick<ChildProcess, 'kill'>

export interface StopOptions {
  platform?: NodeJS.Platform
  graceMs?: number
}

/** Ends a child that the caller has started. Only on Windows does this reject if the process survives. */
export async function terminateProcessTree(child: ChildProcess | null, options: StopOptions = {}) {
  if (!child?.pid || hasExited(child)) return
  await stopTree(child.pid, timeoutMs => waitForExit(child, timeoutMs), options)
}

/** Ends a process that somebody else has started, so that no exit event reports its end. */
export async function terminatePid(pid: number, options: StopOptions = {}) {
  if (!isSignalTarget(pid) || !isProcessAlive(pid)) return
  await stopTree(pid, timeoutMs => pollForExit(pid, timeoutMs), options)
}

/** Whether a pid from a health answer may be taken for this user's core. One that has just exited may. */
export function mayControl(pid: number): boolean {
  return isSignalTarget(pid) && [undefined, 'ESRCH'].includes(signalRefusal(pid, 0))
}

/** A signal to the group of pid 1 would reach every process of the user. */
function isSignalTarget(pid: number): boolean {
  return Number.isInteger(pid) && pid > 1 && pid !== process.pid
}

async function stopTree(pid: number, exitWait: ExitWait, options: StopOptions) {
  const { platform = process.platform, graceMs = STOP_GRACE_MS } = options
  if (platform === 'win32') return stopWindowsProcessTree(pid, exitWait, { graceMs })
  signalGroup(pid, 'SIGTERM')
  if (await exitWait(graceMs)) return
  signalGroup(pid, 'SIGKILL')
  await exitWait(FORCE_WAIT_MS)
}

function signalGroup(pid: number, signal: NodeJS.Signals) {
  if (signalRefusal(-pid, signal)) signalRefusal(pid, signal)
}

/** Sends the signal, and returns the system's code when it could not be delivered. */
function signalRefusal(pid: number, signal: NodeJS.Signals | 0): string | undefined {
  try {
    process.kill(pid, signal)
  } catch (error) {
    return publicErrorCode(error, 'UNKNOWN')
  }
}

export async function stopWindowsProcessTree(
  pid: number,
  exitWait: ExitWait,
  { graceMs = STOP_GRACE_MS, run = runHidden }: { graceMs?: number; run?: RunCommand } = {},
) {
  const deadline = performance.now() + graceMs
  await taskkill(pid, false, Math.max(1, Math.min(COMMAND_TIMEOUT_MS, graceMs)), run)
  if (await exitWait(Math.max(0, deadline - performance.now()))) return
  await taskkill(pid, true, COMMAND_TIMEOUT_MS, run)
  if (await exitWait(FORCE_WAIT_MS)) return
  throw codedError('PROCESS_STOP_TIMEOUT', `process ${pid} did not exit within the stop deadline`)
}

/** What the command reports is ignored: only the exit of the process counts. */
function taskkill(pid: number, force: boolean, timeoutMs: number, run: RunCommand) {
  const args = ['/PID', String(pid), '/T', ...(force ? ['/F'] : [])]
  let watchdog: NodeJS.Timeout | undefined
  return new Promise<void>(resolve => {
    const command = run(windowsTool('taskkill.exe'), args, () => resolve())
    watchdog = setTimeout(() => {
      resolve()
      command.kill()
    }, timeoutMs)
  })
    .catch(() => {})
    .finally(() => clearTimeout(watchdog))
}

function runHidden(file: string, args: string[], done: () => void) {
  return execFile(file, args, { windowsHide: true }, done)
}

export function waitForExit(child: ChildProcess | null, timeoutMs: number): Promise<boolean> {
  if (!child || hasExited(child)) return Promise.resolve(true)
  return new Promise(resolve => {
    const settle = (exited: boolean) => {
      clearTimeout(timer)
      child.off('exit', onExit)
      resolve(exited)
    }
    const onExit = () => settle(true)
    const timer = setTimeout(settle, timeoutMs, false)
    child.on('exit', onExit)
  })
}

export function hasExited(child: Pick<ChildProcess, 'exitCode' | 'signalCode'>): boolean {
  return child.exitCode !== null || child.signalCode !== null
}

async function pollForExit(pid: number, timeoutMs: number): Promise<boolean> {
  const deadline = performance.now() + timeoutMs
  while (isProcessAlive(pid)) {
    if (performance.now() >= deadline) return false
    await delay(POLL_INTERVAL_MS)
  }
  return true
}
