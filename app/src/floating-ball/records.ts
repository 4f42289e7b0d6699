/** The records that the floating ball's controller, windows and pages hand each other. Usable on both sides. */
import type { ChannelDefaultPet, PetState } from '../desktop-pets/records'
import type { Rectangle } from '../lib/rectangle'

export interface Refusal {
  ok: false
  code: string
}
/** How every operation of the floating ball answers. No error text ever leaves the main process. */
export type Result<Value = undefined> =
  (undefined extends Value ? { ok: true; value?: Value } : { ok: true; value: Value }) | Refusal

export const OK = Object.freeze({ ok: true as const })
export const refusal = (code: string): Refusal => ({ ok: false, code })

export type LocalSurface = 'ball' | 'menu' | 'prompt' | 'cards'
/** "entry" is the quick chat: the log has this name too. */
export type Surface = LocalSurface | 'entry'
export type QuickChatSurface = 'floating_work' | 'floating_qa'

/** Where the ball stands, as shares of its display's free width and height. */
export interface BallPosition {
  displayId: string
  edge: 'left' | 'right'
  xRatio?: number
  yRatio: number
}

/** A launch action from the cloud configuration. Further fields travel with it. */
export interface ImportAction {
  actionKey: string
  autoSend: boolean
  query: string
  model: string
  experienceMode: 'work' | 'quick_answer'
  windowMode: 'small' | 'large'
  mode: 'standard' | 'plan' | 'goal'
  effortLevel: 'low' | 'medium' | 'high' | 'xhigh' | 'max'
}

/** What the workspace page says about the signed-in account. */
export interface FloatingBallContext {
  userId: string
  cloudAvailable: boolean
  defaultEnabled: boolean
  defaultScreenshotPrompt: boolean
  importActions?: ImportAction[]
  channelDefaultPet?: ChannelDefaultPet | null
}

/** The user's switches; null means never chosen. */
export interface Overrides {
  enabled: boolean | null
  autoHideFullscreen: boolean | null
  screenshotPrompt: boolean | null
}

/** What the ball's outline is made from, while a pet stands in for the ball. */
export interface ShownPet {
  selectedPetId: string | null
  pet?: {
    hash: string
    layout?: {
      width: number
      height: number
      windowWidth: number
      windowHeight: number
      hitShape?: Rectangle[]
    }
  } | null
}

export interface FloatingBallViewState {
  supported: boolean
  available: boolean
  imageHandoffAvailable: boolean
  ballEnabled: boolean
  autoHideFullscreen: boolean
  hiddenUntilRestart: boolean
  fullscreen: boolean
  screenshotPromptSupported: boolean
  /** Whether the prompt is live now. */
  screenshotPrompt: boolean
  /** The user-facing switch, whether or not the ball runs. */
  screenshotPromptEnabled: boolean
  overrides: Overrides
  clipboardStatus: string
  errorCode: string | null
  runtimeStatus: 'idle' | 'applying' | 'ready' | 'failed'
  /** Missing during the start, until the pet's half of the controller has joined. */
  pets?: PetState
}

export interface PetCardsLayout {
  revision: number
  maxWidth: number
  maxHeight: number
  viewportHeight: number
  anchorY: number
  placement: 'above' | 'below'
}

export interface CardsState extends FloatingBallViewState {
  petCardsLayout: PetCardsLayout | null
  petHovered: boolean
}

export interface CardsLayoutReport {
  revision: number
  width: number
  height: number
  contentHeight: number
  hitRects: Rectangle[]
  inputRects?: Rectangle[]
  transitioning?: boolean
}

/** The state of the cards that a request was made on. */
export interface CardsRevision {
  contextEpoch: number
  activityRevision: number
}

export type ScreenshotIntent = 'extract_text' | 'translate' | 'ask'
export type MenuAction = 'open_main' | 'open_entry' | 'hide' | 'restore_ball' | 'disable'
export type HandoffCancelReason = 'user_close' | 'new_conversation' | 'open_main'

/** Tells the page of quick chat or of the main window what it was opened for. It is acknowledged by its `requestId`. */
export interface LaunchContext {
  type: 'open' | ScreenshotIntent | 'voice' | 'image_handoff'
  requestId?: string
  action?: ImportAction
  imageHandle?: string
  voiceRequestId?: string
  userId?: string
  text?: string
  fileToken?: string
}

export interface HandoffCancellation {
  type: 'image_handoff_cancel'
  requestId: string
  reason: string
}

export interface QuickChatVisibility {
  visible: boolean
  surface: QuickChatSurface
  entrySource: string
}

export interface QuickIssue {
  title: string
  query: string
}

/** Dropped files as the main process holds them. */
export interface FileBatch {
  paths: string[]
  quickIssues?: QuickIssue[]
  action?: ImportAction
}

/** Dropped files as a page hears of them: it reads the bytes by index, and never learns a path. */
export interface FilesDropNotice {
  deliveryId: string
  fileCount: number
  quickIssues: QuickIssue[]
  action?: ImportAction
}

export interface DroppedFile {
  name: string
  bytes: Uint8Array
}

export interface ImagePreview {
  bytes: Uint8Array
  mimeType: string
}

export interface ConsumedImage extends ImagePreview {
  width: number
  height: number
}

export interface SessionPreview {
  href: string
  name?: string
  runId?: string
  sessionId?: string
  desktopLocalPath?: string
  userAttachment?: boolean
}

export interface SessionTarget {
  sessionId: string
  sessionKey: string
  preview?: SessionPreview
}

/** Null only shows the main window. */
export type OpenMainTarget = null | { url: string } | SessionTarget

export type ProductEvent = Record<string, string>
