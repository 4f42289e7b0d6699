/**
 * Starts the scripts that run films' foreign code, which may be written to take all time and memory there is, or to never
 * end. The process keeps its own limits, so that they also hold when the client has gone: see `process-guard.ts`.
 */
import { type ChildProcess, fork } from 'node:child_process'

export interface GuardedProcessOptions {
  /** How long foreign code may keep it busy. */
  limitMs: number
  /** For the script's objects; the whole process may take some more. */
  limitMib: number
  env?: NodeJS.ProcessEnv
  stderr?: 'ignore' | 'pipe'
}

export function startGuarded(script: string, options: GuardedProcessOptions): ChildProcess {
  const { limitMs, limitMib, env = process.env, stderr = 'ignore' } = options
  const child = fork(script, [limitMs, limitMib].map(String), {
    env: { ...env, ELECTRON_RUN_AS_NODE: '1' }, // Electron's own program then runs the script as Node.js does
    execArgv: [`--max-old-space-size=${limitMib}`],
    stdio: ['pipe', 'ignore', stderr, 'ipc'],
  })
  child.stdin?.on('error', () => {}) // the `exit` event tells that the process has ended
  return child
}

/** Closes both connections, as the client's end does too. The process then cleans up, and is gone within seconds. */
export function endGuarded(child: ChildProcess) {
  if (child.connected) child.disconnect()
  child.stdin?.end()
}
