/** What the inspector page asks of the main process. */
import { request } from '../../lib/messages'
import type { Snapshot } from './records'

/** The page's `inspector` object. An operation that fails rejects with a message for the user. */
export interface Inspector {
  /** Null when nothing has changed since that revision. */
  snapshot(cursor: number, revision: number): Promise<Snapshot | null>
  clear(): Promise<true>
  copy(sequence: number): Promise<true>
  /** False when the user cancelled the save dialog. */
  export(): Promise<boolean>
}

/** Errors travel as values: Electron would put words of its own in front of a thrown one's message. */
export type InspectorAnswer = { value: unknown } | { error: string }

export const INSPECTOR = request<{ action: keyof Inspector; input?: unknown }, InspectorAnswer>(
  'orvo-ws-inspector',
)
