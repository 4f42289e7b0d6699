/** What is known of one quick-chat window. */
import type { BoundHandoff, WorkPage } from '../contracts'
import type { QuickChatSurface, Refusal } from '../records'
import type { FloatingWindowRecord } from '../windows/page-records'
import type { DroppedFiles } from './dropped-files'
import type { LaunchContexts } from './launch-contexts'
import type { QuickChatConstraints } from './quick-chat-constraints'
import type { QuickChatResize } from './quick-chat-resize'

export interface QuickChatRecord extends FloatingWindowRecord {
  /** The surface that the window was made for, wherever its page has gone since. */
  quickChatSurface: QuickChatSurface
  entrySource: string
  openedAt: number
  launchContexts: LaunchContexts
  /** The page has painted or loaded, so the window may be shown. */
  isReady: boolean
  /** Made for the work page of a user who was not signed in. */
  anonymousBootstrap: boolean
  imageHandoff: ImageHandoffBinding | null
  /** The image handoff for which the window was last opened. It stays when the image is taken or withdrawn. */
  imageOwner: { requestId: string; bindingKey: string } | null
  fileDrop: DroppedFiles
  constraints: QuickChatConstraints
  /** Only without a system frame. */
  resizer?: QuickChatResize
}

export interface ImageHandoffBinding extends BoundHandoff {
  workPage: WorkPage
  trustedOrigin: string | undefined
  /** The image is prepared once: every later question gets the same outcome, also a failure. */
  preparePromise?: Promise<{ ok: true } | Refusal>
  documentGeneration: number
}
