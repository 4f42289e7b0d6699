/** What the manager of document views, the editors in them and their neighbours expect of each other. */
import type { BrowserWindow, WebContents, WebContentsView } from 'electron'
import type { FrameOwner } from '../../bridge/frame-owner'
import type { Sender } from '../../lib/message-handlers'
import type { DocumentAnalytics } from '../document-open/analytics'
import type { DocumentKind } from '../formats'
import type {
  Bounds,
  OfficeModalEvent,
  OfficeSelectionEvent,
  OfficeViewStatus,
  OpenResult,
  SelectionCheck,
  StatusResult,
  Theme,
} from './channels'

export type ViewKind = DocumentKind | 'video'
export type ViewMode = 'edit' | 'preview'
export type Surface = 'right-panel' | 'preview-modal'
/** A draft is given up, or is so unless it is being saved or could not be saved, or is saved before its view closes. */
export type Closing = 'release' | 'close' | 'abandon'
/** `typedOn` when the draft from the save's start is on disk, but not what the user has typed since then. */
export type Saved = boolean | 'typedOn'
/** `discard` when the user has given up unsaved changes for it. */
export type MayClose = boolean | 'discard'
export type PdfZoom = 'page-fit' | 'page-width' | 'actual-size'

/** The frame that asked, with its document at that time, and the window that holds it. */
export type ViewOwner = Sender & Pick<FrameOwner, 'win'>

/** One open document. Only the manager changes it. */
export interface OfficeViewRecord extends ViewListeners {
  readonly viewId: string
  readonly owner: ViewOwner
  readonly win: BrowserWindow
  readonly resourceId: string
  readonly requestId?: string
  readonly kind: ViewKind
  readonly mode: ViewMode
  readonly surface: Surface
  /** Never leaves the main process. */
  readonly sourcePath: string
  /** Another than that of `sourcePath` once the document was saved as a copy. */
  fileName: string
  readonly view: WebContentsView
  readonly page: WebContents
  state: OfficeViewStatus['state']
  /** In the window's content coordinates. */
  lastBounds: Bounds
  desiredVisible: boolean
  /** Set while a slide show covers the window. */
  playback?: object
  readonly life: ViewLife
}

/** Somebody else is signed in, or nobody. */
export interface AccountChange {
  preserveResource(resourceId: string): boolean
  /** Whether the account that has left is signed in again. Nobody else gets to see a draft that couldn't be saved. */
  isAccountBack(): Promise<boolean>
}

/**
 * A view is `open` for its owner, until it is `leaving`: hidden, while its draft is saved. When that fails it is `kept`
 * with the draft, and belongs to nobody until the file is opened again. Of a `failed` one only its status is left.
 */
export type ViewLife = 'open' | 'leaving' | 'kept' | 'failed' | 'gone'

interface ViewListeners {
  onStatus?(status: OfficeViewStatus): void
  onModalEvent?(event: OfficeModalEvent): void
  onSelectionEvent?(event: OfficeSelectionEvent): void
}

/** What is typed `unknown` may come straight from a page; the manager checks it. */
export interface OfficeOpenInput extends ViewListeners {
  owner: ViewOwner
  resourceId: string
  requestId?: string
  /** A file that the caller has admitted. */
  entry: { filePath: string }
  kind: unknown
  mode?: unknown
  theme?: unknown
  bounds?: unknown
  visible?: unknown
  surface?: unknown
  isCurrent?: () => boolean
  /** The user has opened the file in another program. */
  isBySystem?: boolean
  documentAnalytics?: DocumentAnalytics
}

export interface OfficePreviewManager {
  /** Answers at once unless the file is still being saved in the background. Throws when an editor can't be loaded. */
  open(input: OfficeOpenInput): OpenResult | Promise<OpenResult>
  configure(owner: ViewOwner, input: unknown): boolean
  status(viewId: string, owner: Sender): StatusResult
  /** The extension is in lower case, without the dot. */
  canEdit(extension: string): boolean

  setTheme(viewId: string, owner: Sender, theme: unknown): boolean
  layout(viewId: string, owner: Sender, layout: UncheckedLayout): boolean
  /** For the top frame of a page, on behalf of the child frame that owns the view. */
  layoutFromWindow(viewId: string, page: WebContents, layout: UncheckedLayout): boolean
  play(viewId: string, owner: Sender): boolean
  showTooltip(viewId: string, owner: Sender, tooltip: UncheckedTooltip): boolean
  showTooltipFromWindow(viewId: string, page: WebContents, tooltip: UncheckedTooltip): boolean
  setModal(owner: Sender, input: Record<string, unknown>): Promise<boolean>

  save(viewId: string, owner: Sender): Promise<boolean>
  requestClose(viewId: string, owner: Sender): Promise<boolean>
  releaseForTaskSwitch(viewId: string, owner: Sender): Promise<boolean>
  discard(viewId: string, owner: Sender): Promise<boolean>
  close(viewId: string, owner: Sender): boolean
  closeRequest(requestId: string, owner: Sender): boolean

  /** Saves it in each of its editors. False also when none is open. */
  saveResource(resourceId: string, owner: Sender, options?: SaveOptions): Promise<Saved>
  /** True when one of its editors says so, and null when none does but one can't tell. */
  resourceHasUnsavedChanges(resourceId: string, owner: Sender): Promise<boolean | null>
  closeResource(resourceId: string, owner: Sender, closing?: Closing): boolean
  /** Saves these documents, or all whose changes the user hasn't given up when no list is given. */
  saveResources(
    resourceIds?: readonly string[],
    options?: Pick<SaveOptions, 'background'>,
  ): Promise<Saved>
  requestCloseResources(isAsked: (resourceId: string) => boolean): Promise<boolean>
  /** Whether all these documents have agreed to close, and the user hasn't touched them since. Asks nobody. */
  mayResourcesClose(isAsked: (resourceId: string) => boolean): boolean
  /** For documents that have agreed to close and stay open after all. */
  forgetAgreements(): void
  mayHoldDrafts(): boolean
  /** Whether any editor of the file may hold changes that the file lacks. */
  holdsDraft(filePath: string): Promise<boolean>
  dispose(change?: AccountChange): void

  configureSelection(viewId: string, owner: Sender, input: unknown): boolean
  completeSelection(viewId: string, owner: Sender, input: unknown): boolean
  checkSelection(viewId: string, owner: Sender, since: number): SelectionCheck

  listEditors(): EditorEntry[]
  editorRecord(viewId: string): OfficeViewRecord | null
  editorHasUnsavedChanges(viewId: string): Promise<boolean | null>
  saveEditor(viewId: string): Promise<boolean>
  editorSlidesAgent(viewId: string): unknown
  markAgentWrite(viewId: string): void

  /** What the task's editor shows of its film. */
  readVideoPreview(query: VideoPreviewQuery): Promise<VideoPreviewStatus>
}

export interface VideoPreviewQuery {
  sessionId: string
  /** The real path of the task's work folder. */
  workspace: string
  revision: string
  /** An agent is about to copy the film, which is to have the user's changes. */
  isCopied?: boolean
}

/** What an agent that has changed the film is told of its editor. */
export interface VideoPreviewStatus {
  editorOpen: boolean
  /** The editor shows the revision that was asked about. */
  previewReady: boolean
  frame?: number
}

export type UncheckedLayout = { bounds?: unknown; visible?: unknown; fullscreen?: unknown }
export type UncheckedTooltip = { anchorBounds?: unknown; content?: unknown; visible?: unknown }

interface EditorEntry {
  fileId: string
  fileName: string
  kind: ViewKind
  mode: ViewMode
  ready: boolean
}

export interface SaveOptions {
  /** Nobody is there to answer a question. */
  background?: boolean
  /** Leaves the word or cell unfinished that the user is typing. */
  besideUser?: boolean
}

/** An editor, whatever its kind. */
export interface OfficeViewHost {
  /** Adds the view to the window; throws when it can't. */
  mount(input: MountInput): WebContentsView
  setBounds(bounds: Bounds): void
  setVisible(visible: boolean): void
  /** Lays the view over another window, where its questions then appear. */
  moveTo?(win: BrowserWindow): void
  /** The editor asks the user about unsaved changes itself. */
  requestClose(): Promise<MayClose>
  saveChanges(options?: SaveOptions): Promise<Saved>
  discardChanges(): void | Promise<void>
  dispose(): void
  finishPreparing?(): void
  hasPendingChanges?(): Promise<boolean | null>
}

export interface MountInput {
  kind: ViewKind
  mode: ViewMode
  filePath: string
  bounds: Bounds
  pdfInitialZoom?: PdfZoom
}

export interface HostHooks {
  getTheme(): Theme
  /** Escape was pressed in a preview. */
  onEscape(): void
  documentAnalytics?: DocumentAnalytics
}

/** The tooltip, dialog and notification views that lie above document views. */
export interface ViewOverlays {
  /** Before the record is registered. Never throws: an overlay that fails stays absent. */
  attach(record: OfficeViewRecord): void
  setTheme(record: OfficeViewRecord, theme: Theme): void
  /** Tells the owner that it may ask for overlays; nothing for a record without a dialog overlay. */
  emitModalAvailability(record: OfficeViewRecord): void
  /** `candidates` are the sender's right-panel views, oldest first. */
  setModal(candidates: OfficeViewRecord[], input: Record<string, unknown>): Promise<boolean>
  /** Takes the shown dialog and notification down with the action "fallback". */
  deactivate(record: OfficeViewRecord): void
  renderTooltip(record: OfficeViewRecord, tooltip: UncheckedTooltip): boolean
  hideTooltip(record: OfficeViewRecord): void
  /** All three overlays. May be called more than once. */
  dispose(record: OfficeViewRecord): void
}

/** The selection assistant. It reports to the owner through the record's `onSelectionEvent`. */
export interface SelectionHost {
  attach(record: OfficeViewRecord, filePath: string): void
  /** The document shows, for the first time or after its page was loaded again. */
  ready(viewId: string): void | Promise<void>
  configure(viewId: string, input: unknown, theme: Theme): boolean
  sync(viewId: string, theme: Theme): void
  complete(viewId: string, input: unknown): boolean
  /** May be called more than once. */
  detach(viewId: string): void
}

/** Where documents come from besides local previews. */
export interface DocumentSources {
  /** The editing copy of a cloud file, when this frame and the present account own it. */
  findCloudCopy(sender: Sender, resourceId: string): Promise<{ filePath: string } | null>
  cloudResourceIds(): string[]
  /** Stays the same when a login is renewed. The empty text without a login. */
  getAccountHash(): Promise<string>
  /** Whether the file was opened from the operating system. Such a view outlives a login. */
  hasResource(resourceId: string): boolean
}
