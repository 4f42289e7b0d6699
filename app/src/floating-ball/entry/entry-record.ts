/** What is known of one quick-chat window. */
import type { BoundHandoff, EntryDescriptor } from '../contracts'
import type { EntrySurface, LaunchContext, Refusal } from '../records'
import type { FloatingWindowRecord } from '../windows/page-records'
import type { EntryConstraints } from './entry-constraints'
import type { EntryFileDrop } from './entry-file-drop'
import type { EntryResize } from './entry-resize'

export interface EntryRecord extends FloatingWindowRecord {
  /** The surface that the window was made for, wherever its page has gone since. */
  entrySurface: EntrySurface
  entrySource: string
  openedAt: number
  launchContext: LaunchContext
  /** The page has painted or loaded, so the window may be shown. */
  isReady: boolean
  /** Made for the work page of a user who was not signed in. */
  anonymousBootstrap: boolean
  imageHandoff: ImageHandoffBinding | null
  /** The handoff that last claimed the window. It outlives its binding. */
  imageOwner: { requestId: string; bindingKey: string } | null
  fileDrop: EntryFileDrop
  constraints: EntryConstraints
  /** Only without a system frame. */
  resizer?: EntryResize
}

export interface ImageHandoffBinding extends BoundHandoff {
  entry: EntryDescriptor
  trustedOrigin: string | undefined
  /** Its outcome, a failure too, stays the answer for this binding. */
  preparePromise?: Promise<{ ok: true } | Refusal>
  documentGeneration: number
  /** The window's launch context before the binding. */
  fallbackContext: LaunchContext
}
