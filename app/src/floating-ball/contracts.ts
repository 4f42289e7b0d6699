/** What the controller, the window manager, the message handlers and the native side need of each other. */
import type { BrowserWindow, Display, WebContents } from 'electron'
import type { ActivityMode, PetState, TaskIdentity } from '../desktop-pets/records'
import type { Sender } from '../lib/message-handlers'
import type { Fields } from '../lib/values'
import type { LaunchContexts } from './quick-chat/launch-contexts'
import type {
  BallPosition,
  CardsLayoutReport,
  CardsRevision,
  CardsState,
  ConsumedImage,
  DroppedFile,
  FileBatch,
  FloatingBallContext,
  FloatingBallViewState,
  HandoffCancelReason,
  ImagePreview,
  LaunchContext,
  OpenMainTarget,
  PetCardsLayout,
  ProductEvent,
  QuickChatVisibility,
  Refusal,
  Result,
  Surface,
} from './records'

export type Log = (message: string) => void
type Later<Value> = Value | Promise<Value>

/** The workspace page of the main window on whose address quick chat opens an image from another program. */
export interface WorkPage {
  key: string
  url: string
  isValid(): boolean
}

export type HandoffContext = LaunchContext & { requestId: string }

export interface HandoffCallbacks {
  onConsumeImageHandoff(request: { requestId: string; fileToken: string }): unknown
  onReportImageHandoffReceipt(receipt: Fields): unknown
  onPrepareImageHandoff?(request: {
    requestId: string
    entryKey: string
    isCurrent(): boolean
  }): Later<{ ok: boolean; context?: HandoffContext; code?: string } | undefined>
  onContextInvalidated?(requestId: string, reason: string): unknown
  onWindowFailed?(requestId: string, code: unknown): unknown
  onCancelImageHandoffs?(reason: HandoffCancelReason): unknown
}

export interface OpenQuickChatFlags {
  fromImageHandoff?: boolean
  fromFileDrop?: boolean
  fromScreenshot?: boolean
  fromShortcut?: boolean
  fromClientLaunch?: boolean
  workPage?: WorkPage
  launchContextOverride?: LaunchContext
  surfaceOverride?: 'work'
  /** It brings nothing of its own, and the page has yet to take a picture. */
  keepsContext?: boolean
  /** Whether the user still waits for it. The default is that he has just asked for it. */
  isAwaited?: () => boolean
}

/** The window manager, as the controller and the native side drive it. */
export interface WindowManager {
  start(): void
  showBall(position: BallPosition | null, trace?: Log): void
  openQuickChat(flags?: OpenQuickChatFlags): Result
  isQuickChatOpen(): boolean
  hideQuickChat(): void
  /** For a second click or press, which is only impatient while the page is still loading. */
  dismissQuickChat(): void
  /** Ends the quick chats that were opened no later than `time`. */
  endQuickChatsUntil(time: number): void
  showPrompt(image: { handle: string }): boolean
  hidePrompt(): void
  openImageHandoff(
    context: HandoffContext,
    workPage: WorkPage,
    callbacks: HandoffCallbacks,
  ): Result<string>
  clearImageHandoff(requestId: string, options?: { collapse?: boolean; reason?: string }): boolean
  revokeImageBinding(bindingKey: string): boolean
  getQuickChatWindow(): BrowserWindow | null
  getBallNativeWindowHandle(): Buffer | null
  enqueueFiles(batch: FileBatch): string | undefined
  setSuppressed(value: boolean): void
  destroyBallWindows(): void
  destroyWindows(flags?: {
    preserveAnonymousWork?: boolean
    preserveCompletedBootstrap?: boolean
  }): void
  broadcastState(): void
  currentDisplay(): Display
  isPetSender(sender: Sender): boolean
  dispose(): void
}

/** What the window manager and its message handlers ask of the controller. */
export interface WindowCallbacks extends Partial<PetCallbacks> {
  /** Without the pet's pictures, which no window of the ball draws. */
  getState(): FloatingBallViewState
  /** With its pictures. */
  getPetState(): PetState | undefined
  quickChatUrl(): string | null
  onOpenQuickChat(): Promise<Result>
  onOpenMain(target: OpenMainTarget): Promise<Result>
  onHideUntilRestart(): Promise<Result<unknown>>
  onDisable(): Promise<Result<unknown>>
  onPromptPreview(handle: string): Result<ImagePreview>
  onPromptAction(intent: unknown, handle: string): Promise<Result>
  onConsumeImage(handle: string): Result<ConsumedImage>
  onGetLaunchContext(): LaunchContext
  onVoiceCommand?(
    requestId: string,
    type: string,
    code: string | null,
  ): Later<Result<unknown> | undefined>
  onCancelImageHandoffs(reason: HandoffCancelReason): unknown
  /** Never throws. */
  reportProductEvent(event: ProductEvent): void
  onPositionChanged(position: BallPosition): unknown
  onWindowUnavailable(code: string): void
  /** Never throws. */
  log: Log
}

export interface Transcript extends Pick<OpenQuickChatFlags, 'isAwaited'> {
  requestId: string
  userId: string
  text: string
}

/** `recovered`: the receipt came after the message had been given up. */
export type QuickChatReply = { ok: true; recovered?: boolean } | Refusal

/** Voice input, as the controller drives it. */
export interface VoiceSide {
  start(): void
  dispose(): void
  contextChanged(): void
  entryCommand(requestId: string, type: string, code?: string | null): QuickChatReply
}

/** What the controller does for voice input. */
export interface VoiceHost {
  getContext(): Pick<FloatingBallContext, 'userId' | 'cloudAvailable'> | null
  openVoiceEntry(transcript: Transcript): Promise<Result>
  onVoiceFailure(requestId: string): void
}

export interface PetCallbacks {
  onPetImage(): Later<Result<ImagePreview & { manifest: unknown }> | undefined>
  onPetCollapse(): Later<Result<unknown>>
  onPetRestoreBall(): Later<Result<unknown>>
  onPetOpenTask(identity: TaskIdentity | number): Later<Result | undefined>
  onPetDismissTask(identity: TaskIdentity): Later<Result | undefined>
  onPetDismissTasks(
    request: CardsRevision & { identities: TaskIdentity[] },
  ): Later<Result | undefined>
  onPetActivityMode(request: CardsRevision & { mode: ActivityMode }): Later<Result | undefined>
  onPetPublisherGone(senderId: number): void
}

/** The pet's half of the controller, as the ball drives it. */
export interface PetSide extends PetCallbacks {
  getPetState(): PetState
  /** Called at every broadcast of the pet's state. */
  onPetChanged(state: PetState): void
  /** Before the runtime of the last account, or of the anonymous use, is stopped. */
  endContext(): Promise<void>
  /**
   * The user has signed in, as another account or anew. This and `enterAnonymous` are called when the ball already has the
   * settings of the new profile. Neither is waited for.
   */
  enterAccount(previous: FloatingBallContext | null, next: FloatingBallContext): void
  enterAnonymous(): void
  dispose(): Promise<void>
}

export interface BoundHandoff {
  context: HandoffContext
  prepared: boolean
  callbacks: HandoffCallbacks
}

/** What the message handlers read and write of a floating window's record. */
export interface PageRecord {
  surface: Surface
  token: string
  url: string
  /** The prompt's screenshot; empty when it shows none. */
  imageHandle?: string
  /** Of quick chat only. */
  launchContexts?: LaunchContexts
  voiceRequestId: string | null
  imageHandoff: BoundHandoff | null
  documentGeneration: number
  onCancelImageHandoffs: ((reason: HandoffCancelReason) => unknown) | null
}

/** What the message handlers need of the window manager. Every argument has been checked, unless it is `unknown`. */
export interface MessageHost<Page extends PageRecord = PageRecord> {
  recordOf(contents: WebContents): Page | undefined
  /** Begins or ends a drag of the ball. Its menu and the prompt close, and the cards follow. */
  dragBall(phase: 'down' | 'up'): void
  /** Whether the ball moved during the last drag. Asking clears the mark. */
  takeDragMoved(): boolean
  isQuickChatOpen(): boolean
  hideQuickChat(): void
  /** For a second click or press, which is only impatient while the page is still loading. */
  dismissQuickChat(): void
  destroyMenu(): void
  isPromptVisible(): boolean
  hidePrompt(): void
  quickChatVisibility(record: Page): QuickChatVisibility
  /** For a window without a system frame, whose page draws the edges. NOT_READY for others, which the system resizes. */
  resizeQuickChat(record: Page, phase: unknown, edge: unknown): Result
  fileDropOf(record: Page): FileDropReader | undefined
  /** This and the next one are about the image that the record holds now. */
  imageHandoffAuthorized(record: Page, sender: Sender): boolean
  prepareImageHandoff(record: Page): Promise<{ ok: true } | Refusal>
  cards?: CardsHost
}

export interface FileDropReader {
  read(deliveryId: unknown, index: unknown, owner?: string): Promise<Result<DroppedFile>>
  acknowledge(deliveryId: unknown, owner?: string): boolean
}

/** The window of the pet's task cards. */
export interface CardsHost {
  state(): CardsState
  layout(): PetCardsLayout | null
  acceptLayout(report: Required<CardsLayoutReport>): void
  setHovered(hovered: boolean): void
}

/** The single slot of the screenshot that the prompt offers, as the controller uses it. */
export interface ImageSlot {
  preview(handle: string): Result<ImagePreview>
  claim(handle: string, intent: string): Result<LaunchContext>
  consume(handle: string): Result<ConsumedImage>
  clear(reason: string): unknown
  /** Spares an image that an action has claimed. */
  clearOffered(reason: string): void
  isClaimed(handle: string | undefined): boolean
  drop(handle: string): void
}

/** What the controller gives the native side, whose callbacks write `state` at once, off the transition queue. */
export interface NativeHooks {
  state: { clipboardStatus: string; fullscreen: boolean; powerPauses: Set<'suspend' | 'lock'> }
  effectiveScreenshotPrompt(): boolean
  isFullscreenSuppressed(): boolean
  /** The active profile's pet. */
  pet(): { selectedPetId: string | null; petCollapsed: boolean }
  /** Undefined until a floating window was first needed. */
  windows(): WindowManager | undefined
  broadcast(): void
  log: Log
}

export interface NativeServices {
  monitor: { start(): Later<Result<unknown>>; stop(reason: string): unknown }
  poller: { start(): unknown; stop(): unknown }
}

/** The screenshot slot, clipboard, fullscreen and power. It listens to the power monitor from its creation on. */
export interface NativeSide {
  images: ImageSlot
  /** Makes the services on the first call that succeeds. A failure is written to `trace`. */
  ensureNativeServices(trace: Log): Later<Result<NativeServices>>
  /** The services, if they have been made. */
  services(): NativeServices | undefined
  applySuppression(): boolean
  stopPowerListeners(): void
  dispose(): unknown
}
