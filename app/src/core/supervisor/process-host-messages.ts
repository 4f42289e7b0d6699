/** The messages between the process host and its worker thread. */
import type { SpawnOptions } from 'node:child_process'

/**
 * Requests are cloned on their way to the thread, so the options can't carry functions. The type
 * selects the service that answers.
 */
export type HostRequest =
  | { type: 'spawn'; file: string; args: string[]; options: SpawnOptions }
  | { type: 'probe-version'; file: string; cwd: string; env: NodeJS.ProcessEnv; timeoutMs?: number }
  | { type: 'start-time'; pid: number; platform: NodeJS.Platform }
  | {
      /**
       * The pid may be the thread's own child or a process that somebody else started.
       */
      type: 'terminate'
      pid: number
      platform: NodeJS.Platform
      graceMs?: number
      /** A process with this pid but another start time is left alone. */
      startTime?: string | null
    }

/**
 * An error can answer any kind of request, so only the requestId tells which one failed.
 */
export type HostReply =
  | { type: 'spawned'; pid: number }
  | { type: 'version'; output: string }
  | { type: 'started-at'; startTime: string | null }
  | { type: 'terminated'; pid: number }
  | { type: 'error'; code?: string | number; message: string }

/**
 * Events carry no requestId, which is how the host tells them from replies; the pid leads to the
 * proxy.
 */
export type HostEvent =
  | { type: 'stdout' | 'stderr'; pid: number; chunk: string }
  | { type: 'child-error'; pid: number; code?: string; message: string }
  | { type: 'exit'; pid: number; code: number | null; signal: NodeJS.Signals | null }

export type Numbered<Message> = Message & { requestId: number }
export type ProcessHostMessage = Numbered<HostRequest> | Numbered<HostReply> | HostEvent
