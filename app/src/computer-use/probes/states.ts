/** What the system says about another program. A probe that cannot decide says so, and that never means "gone". */

export interface AppEntry {
  pid: number
  bundle_id?: string | null
  /** On macOS the bundle's path; on Windows the command line that started it. */
  launch_path?: string | null
  running: boolean
  active?: boolean
  /** Seconds since 1970. */
  launched_at?: number | null
}

export type ProcessState =
  | { status: 'exited' | 'unknown'; pid: number }
  /** Identity and start token tell a process from a later one with the same id. */
  | {
      status: 'running'
      pid: number
      identity: string
      startToken: string | null
      startTime: string | number | null
    }

export type WindowState =
  { exists: false } | { exists: true; pid: number; visible: boolean; iconic: boolean }

export function isPid(pid: number, limit: number): boolean {
  return Number.isInteger(pid) && pid >= 1 && pid <= limit
}
