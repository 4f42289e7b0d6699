/**
 * Ends a child process together with what it started. That matters on Windows, where a child
 * started through a command interpreter leaves grandchildren behind.
 */
import { type ChildProcess, spawn, spawnSync } from 'node:child_process'
import { windowsTool } from './system-tools'

interface KillTreeOptions {
  platform?: NodeJS.Platform
  taskkill?: string
}

const UNSEEN = { stdio: 'ignore', windowsHide: true } as const

/** Starts ending the tree and does not wait. */
export function killTree(
  child: ChildProcess | null | undefined,
  { platform = process.platform, taskkill = windowsTool('taskkill.exe') }: KillTreeOptions = {},
) {
  if (!isRunning(child)) return
  if (platform !== 'win32') return endChild(child)
  try {
    spawn(taskkill, taskkillArguments(child), UNSEEN)
      .on('error', () => endChild(child))
      .on('exit', code => code !== 0 && endChild(child))
  } catch {
    endChild(child) // some failures to start are thrown, not reported as an event
  }
}

/**
 * Returns once the tree is gone, for the quit: nobody could end it afterwards. The whole client
 * is blocked meanwhile, so a hanging system tool is given up after the time limit.
 */
export function killTreeSync(
  child: ChildProcess | null | undefined,
  {
    platform = process.platform,
    taskkill = windowsTool('taskkill.exe'),
    timeLimitMs = 5000,
  }: KillTreeOptions & { timeLimitMs?: number } = {},
) {
  if (!isRunning(child)) return
  if (platform !== 'win32') return endChild(child)
  const { status } = spawnSync(taskkill, taskkillArguments(child), {
    ...UNSEEN,
    timeout: timeLimitMs,
  })
  if (status !== 0) endChild(child)
}

/** For a thread that knows only the id of a child of its process, which has not been seen to end. */
export function killTreeById(pid: number) {
  if (process.platform === 'win32')
    spawnSync(windowsTool('taskkill.exe'), taskkillArguments({ pid }), { ...UNSEEN, timeout: 5000 })
  try {
    process.kill(pid, 'SIGKILL')
  } catch {
    // It has ended.
  }
}

/** The system may have given an ended child's id to another program, which must not be hit. */
function isRunning(child: ChildProcess | null | undefined): child is ChildProcess {
  return !!child?.pid && !child.killed && child.exitCode == null && child.signalCode == null
}

function taskkillArguments({ pid }: Pick<ChildProcess, 'pid'>): string[] {
  return ['/pid', String(pid), '/T', '/F']
}

function endChild(child: ChildProcess): void {
  try {
    child.kill()
  } catch {
    // It has ended by itself or belongs to somebody else: nothing is left to do here.
  }
}
