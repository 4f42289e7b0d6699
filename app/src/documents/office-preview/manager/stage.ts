/** The open views and what they share. The manager's operations are plain functions over it. */
import type { BrowserWindow, WebContents } from 'electron'
import { isSameOwner } from '../../../bridge/frame-owner'
import type { Sender } from '../../../lib/message-handlers'
import type { VideoPreviewHost } from '../../../video-workspace/contracts'
import type { VideoOpenDiagnostic } from '../../../video-workspace/engine/open-failure'
import type { Theme } from '../channels'
import type {
  MayClose,
  OfficeViewHost,
  OfficeViewRecord,
  PdfZoom,
  Saved,
  SelectionHost,
  Surface,
  ViewLife,
  ViewOverlays,
  ViewOwner,
} from '../contracts'
import type { ZoomCommand } from '../editor-channels'
import type { Readiness } from './readiness'
import type { VideoOpening } from './video-opening'

export interface View extends OfficeViewRecord {
  readonly host: OfficeViewHost | VideoPreviewHost
  /** The editor's page, as a path. */
  readonly rendererFile: string
  readonly openedAt: number
  errorCode: string
  life: ViewLife
  /** Set once the account that has opened the view isn't signed in any more. */
  isAccountBack?(): Promise<boolean>
  /** Set while the view is being saved in order to close. Resolves with whether it has closed. */
  leaving?: Promise<boolean>
  /** The user closed the view's tab while it was being saved, so a PDF won't go back to its old place. */
  isTabClosed?: boolean

  readiness?: Readiness
  /** The editor shows a prompt. The owner has been told "ready", but the document is not open yet. */
  awaitingInput: boolean
  /** The document has really opened; before that a view holds nothing that the user typed. */
  saveReady: boolean
  /** Settles true with `saveReady`, and false when the view fails or is released first. */
  readonly saveReadyWait: PromiseWithResolvers<boolean>

  /** When an agent has last changed the document, or the editor has taken up what others wrote to its file. */
  changedAt?: number

  /** What the user has last answered to a close, if he hasn't worked on since then. */
  mayClose: MayClose
  pendingSave?: Promise<Saved>

  /** The owner page's own fullscreen mode, not the window's. */
  fullscreen: boolean
  pendingFullscreenZoomCommand?: ZoomCommand
  playback?: { cover(): void; finish(): void }

  /** Only of a film, and why it failed to open. */
  readonly videoOpening?: VideoOpening
  videoDiagnostic?: VideoOpenDiagnostic
}

/** What one document of one frame has configured. */
export interface OfficeFrameDefaults {
  owner: ViewOwner
  surfaces: Partial<Record<Surface, PdfZoom>>
  /** The PDFs whose reading state outlives a task switch, by surface and resource. */
  resumablePdfs: Map<string, { resourceId: string; filePath: string }>
}

export interface StageOptions {
  overlays: ViewOverlays
  selection: SelectionHost
  log: (line: string) => void
}

export function createStage({ overlays, selection, log }: StageOptions) {
  const mounted = new Map<string, View>()
  const previewDefaults = new Set<OfficeFrameDefaults>()
  const windowThemes = new Map<BrowserWindow, Theme>()
  /** A copy, oldest first, so that views may be released on the way through it. */
  const views = () => [...mounted.values()]

  return {
    overlays,
    selection,
    log,
    mounted,
    previewDefaults,
    windowThemes,
    views,
    viewsOf: (owner: Sender) => views().filter(view => isSameOwner(view.owner, owner)),
    viewOfPage: (page: WebContents | null) => views().find(view => view.page === page),
    themeForWindow: (win: BrowserWindow) => windowThemes.get(win) ?? 'light',
    defaultsOf: (owner: Sender) =>
      [...previewDefaults].find(defaults => isSameOwner(defaults.owner, owner)),

    owned(viewId: string, owner: Sender): View | undefined {
      const view = mounted.get(viewId)
      return view && isSameOwner(view.owner, owner) ? view : undefined
    },
  }
}

export type Stage = ReturnType<typeof createStage>

export const resumeKey = (surface: Surface, resourceId: string) => `${surface}:${resourceId}`
