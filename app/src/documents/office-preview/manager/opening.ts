/** Mounts an admitted file in the editor of its kind, hidden until the document shows. */
import { randomUUID } from 'node:crypto'
import type { EventEmitter } from 'node:events'
import path from 'node:path'
import type { BrowserWindow, Session, WebContentsView } from 'electron'
import { isUnchanged } from '../../../bridge/frame-owner'
import { steadyNow } from '../../../lib/clock'
import { errorMessage } from '../../../lib/coded-error'
import { runInFrame } from '../../../lib/frames'
import { quietly } from '../../../lib/quietly'
import { keyboardOf } from '../../../window/keyboard'
import { attachDocumentAnalytics } from '../../document-open/view-analytics'
import { sanitizeBounds } from '../bounds'
import type { OpenResult } from '../channels'
import type {
  HostHooks,
  MountInput,
  OfficeOpenInput,
  OfficeViewHost,
  Surface,
  ViewKind,
  ViewOwner,
} from '../contracts'
import { DOCUMENT_MOVED } from '../draft-question'
import { leaveView } from './guards'
import { isKindOf, resolveKind } from './kinds'
import { setWindowTheme, syncRecordTheme } from './layout'
import { resumeKey, type Stage, type View } from './stage'
import { trackVideoOpening } from './video-opening'
import { type VideoTaskOptions, videoHooks } from './video-views'
import { watchView, withdrawView } from './view-life'

const PRESS_ESCAPE = `void window.dispatchEvent(
  new KeyboardEvent('keydown', { key: 'Escape', code: 'Escape', bubbles: true }))`
const ESCAPE_LIMIT_MS = 1000

export interface Editor {
  host: OfficeViewHost
  rendererFile: string
}

interface OpenerOptions extends VideoTaskOptions {
  /** Throws when the editor can't be loaded. */
  createEditor: (kind: ViewKind, win: BrowserWindow, hooks: HostHooks) => Editor
  hardenPreviewSession: (session: Session) => void
  ensureWindowCleanup: (win: BrowserWindow) => void
}

type Opening = OfficeOpenInput & { isAwaited: () => boolean }

const refusal = (code: string): OpenResult => ({ succ: false, error: { code } })

export function createOpener(stage: Stage, options: OpenerOptions) {
  return (input: OfficeOpenInput) => {
    const isAwaited = keyboardOf(input.owner.win).noteOpening({ isByUser: input.isBySystem })
    return open({ ...input, isAwaited })
  }

  function open(input: Opening, known: View[] = []): OpenResult | Promise<OpenResult> {
    const { owner, entry } = input
    if (input.isCurrent?.() === false) return refusal('OPEN_CANCELLED')
    const earlier = stage
      .views()
      .filter(({ life }) => life === 'leaving' || life === 'kept')
      .find(view => view.sourcePath === entry.filePath && !known.includes(view))
    if (earlier) return openAfter(earlier, input, known)
    const kind = resolveKind(input.kind, entry.filePath)
    if (!isKindOf(kind, entry.filePath)) return refusal('UNSUPPORTED_TYPE')
    setWindowTheme(stage, owner.win, input.theme)
    return mount(input, kind)
  }

  /**
   * Saves and closes the file's earlier view first. When that fails, the new view takes over its editor and draft, unless
   * they are another account's.
   */
  async function openAfter(earlier: View, input: Opening, known: View[]) {
    const { owner } = input
    await leaveView(stage, earlier)
    const isOwnDraft = (await earlier.isAccountBack?.()) ?? true
    if (owner.win.isDestroyed() || !isUnchanged(owner)) return refusal('OWNER_GONE')
    const isHandedOver = earlier.life === 'kept' && isOwnDraft && input.mode === 'edit'
    if (!isHandedOver || input.isCurrent?.() === false) return open(input, [...known, earlier])
    return takeOver(earlier, input)
  }

  function takeOver(kept: View, input: Opening): OpenResult {
    const { host, rendererFile, kind, mode, sourcePath: filePath } = kept
    const { win } = input.owner
    const bounds = sanitizeBounds(win, input.bounds)
    const mounting = { kind, mode, filePath, bounds }
    const view = createRecord(randomUUID(), input, mounting, { host, rendererFile }, kept.view)
    view.fileName = kept.fileName
    view.saveReady = true // before its new owner hears that it shows, since it already holds a draft
    view.saveReadyWait.resolve(true)
    withdrawView(stage, kept)
    host.moveTo?.(win)
    host.setBounds(bounds)
    quietly(() => view.page.setBackgroundThrottling(true))
    setWindowTheme(stage, win, input.theme)
    register(view, input)
    return { succ: true, viewId: view.viewId }
  }

  function mount(input: Opening, kind: ViewKind): OpenResult {
    const { documentAnalytics } = input
    const viewId = randomUUID()
    let native: WebContentsView | undefined
    /** Looked up each time, because a view that was kept for its draft gets another owner later. */
    const owner = () => stage.viewOfPage(native?.webContents ?? null)?.owner ?? input.owner
    const hooks: HostHooks = {
      documentAnalytics,
      getTheme: () => stage.themeForWindow(owner().win),
      onEscape: () => passEscapeTo(owner()),
    }
    const film = { viewId, owner: input.owner, filePath: input.entry.filePath }
    const editor = options.createEditor(
      kind,
      input.owner.win,
      kind === 'video' ? videoHooks(stage, { ...hooks, ...film }, options) : hooks,
    )
    const mounting = describeMount(input, kind)
    const giveUp = (code: string, line: string) => {
      quietly(() => editor.host.dispose())
      stage.log(line)
      return refusal(code)
    }

    try {
      native = editor.host.mount(mounting)
    } catch (error) {
      const line = `renderer mount failed (${kind}): ${errorMessage(error)}`
      return giveUp('RENDER_MOUNT_FAILED', line)
    }
    // Hardening the owner's own session would cut the workspace off the network.
    if (native.webContents.session === input.owner.contents.session) {
      return giveUp('RENDER_SESSION_NOT_ISOLATED', `renderer session is not isolated (${kind})`)
    }
    const view = createRecord(viewId, input, mounting, editor, native)
    attachDocumentAnalytics(view.page, documentAnalytics, view.mode === 'edit' && kind !== 'pdf')
    register(view, input)
    return { succ: true, viewId }
  }

  function describeMount(input: OfficeOpenInput, kind: ViewKind): MountInput {
    const { filePath } = input.entry
    const mode = input.mode === 'edit' ? 'edit' : 'preview'
    const bounds = sanitizeBounds(input.owner.win, input.bounds)
    if (kind !== 'pdf') return { kind, mode, filePath, bounds }

    // Without an initial zoom the editor restores where the user was reading.
    const defaults = stage.defaultsOf(input.owner)
    const surface = surfaceOf(input)
    const suspended = defaults?.resumablePdfs.get(resumeKey(surface, input.resourceId))
    const pdfInitialZoom =
      suspended?.filePath === filePath ? undefined : defaults?.surfaces[surface]
    return { kind, mode, filePath, bounds, pdfInitialZoom }
  }

  function register(view: View, { isAwaited }: Opening) {
    const { viewId, resourceId, requestId, kind, mode } = view
    options.hardenPreviewSession(view.page.session)
    options.ensureWindowCleanup(view.win)
    view.host.setVisible(false)
    keyboardOf(view.win).awaitView(view.view, isAwaited)
    stage.overlays.attach(view)
    stage.mounted.set(viewId, view)
    stage.log(`preview open ${JSON.stringify({ viewId, resourceId, requestId, kind, mode })}`)
    stage.selection.attach(view, view.sourcePath)
    syncRecordTheme(stage, view)
    watchView(stage, view)
    ;(view.page as EventEmitter).on(DOCUMENT_MOVED, (copy: string) => {
      view.fileName = path.basename(copy)
    })
    view.page.on('input-event', (_event, { type }) => {
      if (type.endsWith('Down')) view.mayClose = false
    })
  }
}

function createRecord(
  viewId: string,
  input: OfficeOpenInput,
  { kind, mode, filePath, bounds }: MountInput,
  editor: Editor,
  view: WebContentsView,
): View {
  const { owner, resourceId, requestId, onStatus, onModalEvent, onSelectionEvent } = input
  return {
    ...editor,
    viewId,
    owner,
    win: owner.win,
    resourceId,
    requestId,
    kind,
    mode,
    surface: surfaceOf(input),
    sourcePath: filePath,
    fileName: path.basename(filePath),
    view,
    page: view.webContents,
    openedAt: steadyNow(),
    state: 'loading',
    errorCode: '',
    lastBounds: bounds,
    desiredVisible: input.visible !== false,
    fullscreen: false,
    awaitingInput: false,
    saveReady: false,
    saveReadyWait: Promise.withResolvers(),
    mayClose: false,
    videoOpening: kind === 'video' ? trackVideoOpening() : undefined,
    life: 'open',
    onStatus,
    onModalEvent,
    onSelectionEvent,
  }
}

function surfaceOf({ surface }: OfficeOpenInput): Surface {
  return surface === 'right-panel' ? surface : 'preview-modal'
}

/** The owner closes its preview as if the key had been pressed there. */
function passEscapeTo(owner: ViewOwner) {
  quietly(() => keyboardOf(owner.win).give())
  void runInFrame(owner, PRESS_ESCAPE, { deadlineMs: ESCAPE_LIMIT_MS })
}
