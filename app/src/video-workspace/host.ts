/**
 * The view in which a film is edited. It lies over the window of the task's page, and its own page reaches the engine
 * through one channel and the film's preview under one scheme.
 */
import { createHash } from 'node:crypto'
import path from 'node:path'
import type {
  BrowserWindow,
  ClearStorageDataOptions,
  WebContents,
  WebContentsView,
  WebPreferences,
} from 'electron'
import type { Bounds } from '../documents/office-preview/channels'
import type { MountInput, VideoPreviewStatus } from '../documents/office-preview/contracts'
import { confinePage, type ViewSlot } from '../documents/office-preview/view-slot'
import type { ResolvePath } from '../foundation/application'
import { isSameFrame, runInFrame, sendToFrame, topFrame } from '../lib/frames'
import { type MessageHandlers, type Sender, senderIf } from '../lib/message-handlers'
import { fieldsOf, textOf } from '../lib/values'
import { VIDEO_REQUEST, VIDEO_VISIBILITY } from './channels'
import { closeNetwork } from './closed-network'
import type { VideoHostHooks, VideoPreviewHost } from './contracts'
import { isVideoEntry, VIDEO_RENDERER } from './engine/entry'
import type { OpenProject, VideoTask } from './open-project'

const BRIDGE_SCRIPT_PATH = path.join(__dirname, 'bridge.preload.js')
const TASK_ID = /^[A-Za-z0-9_-]{1,128}$/
const STORAGE_FLUSH_MS = 2500
const PREVIEW_STATUS_MS = 2000
const HANDED_OVER = new Set(['applyDesigns', 'transfer'])
/** Which revision and frame the page shows. `ui/video/workspace-view.tsx` sets these attributes. */
const READ_PREVIEW = `({ ...document.querySelector('.video-workspace')?.dataset })`
const TYPED_TEXTS_MS = 3500
/** `ui/video/workspace.ts` sets this function. */
const TAKE_TYPED_TEXTS = 'globalThis.videoTypedTextsTaken?.()'
/** Earlier versions let films store data in these. The editor itself uses only local storage. */
const FILM_STORAGES: ClearStorageDataOptions['storages'] = [
  'filesystem',
  'indexdb',
  'serviceworkers',
  'cachestorage',
]
const CLOSED = '流光视频编辑器已关闭'
const LEAST_SIZE = { width: 320, height: 480 }

export interface VideoEditorOptions {
  handlers: MessageHandlers
  createView: (options: { webPreferences: WebPreferences }) => WebContentsView
  createViewSlot: (win: BrowserWindow) => ViewSlot
  openProject: OpenProject
  resolvePath: ResolvePath
}

type Editor = ReturnType<ReturnType<typeof createEditorOpener>>

/** Returns `createVideoPreviewHost`. All its hosts share one channel. */
export function createVideoEditors(options: VideoEditorOptions) {
  const openEditor = createEditorOpener(options)
  const editors = new WeakMap<WebContents, Editor>()
  const editorOf = (sender: Sender) =>
    isSameFrame(topFrame(sender.contents), sender) ? editors.get(sender.contents) : undefined

  options.handlers.answer(
    VIDEO_REQUEST,
    senderIf(() => true),
    undefined,
    (request, sender) => {
      const editor = editorOf(sender)
      if (!editor) throw new Error('流光视频编辑器调用未授权') // the page can tell this from an empty answer
      return editor.request(textOf(request.action), request.input)
    },
  )

  return function createVideoPreviewHost(
    win: BrowserWindow,
    hooks: VideoHostHooks,
  ): VideoPreviewHost {
    let editor: Editor | undefined

    return {
      get taskId() {
        return editor?.task.taskId ?? ''
      },
      get workspace() {
        return editor?.task.workspace ?? ''
      },
      get active() {
        return editor?.isAlive() ?? false
      },

      mount(input) {
        editor?.dispose()
        editor = openEditor(win, hooks, input)
        editors.set(editor.view.webContents, editor)
        return editor.view
      },
      previewStatus: async revision =>
        editor?.previewStatus(revision) ?? { editorOpen: false, previewReady: false },
      setBounds: bounds => editor?.setBounds(bounds),
      setVisible: visible => editor?.setVisible(visible),
      finishPreparing: () => editor?.finishPreparing(),

      // The engine writes changes at once, and the page stores the rest as soon as it has it.
      requestClose: async () => (await editor?.takeTypedTexts()) ?? true,
      saveChanges: async () => (await editor?.takeTypedTexts()) ?? true,
      discardChanges() {},

      dispose() {
        editor?.dispose()
        editor = undefined
      },
    }
  }
}

function createEditorOpener(options: VideoEditorOptions) {
  return function openEditor(win: BrowserWindow, hooks: VideoHostHooks, input: MountInput) {
    const task = describeTask(input, hooks.taskId)
    const slot = options.createViewSlot(win)
    const view = options.createView({
      webPreferences: {
        preload: options.resolvePath(BRIDGE_SCRIPT_PATH),
        partition: partitionOf(task),
        contextIsolation: true,
        nodeIntegration: false,
        sandbox: true,
        backgroundThrottling: false, // the preview is painted while the view is out of sight
      },
    })
    const page = view.webContents
    const isAlive = () =>
      slot.page() === page && !win.isDestroyed() && hooks.isOwnerActive?.() !== false
    let { bounds } = input
    let isPreparing = true
    let isVisible = false
    let isLoaded = false

    confinePage(page)
    const closed = closeNetwork(page)
    page.session.clearStorageData({ storages: FILM_STORAGES }).catch(() => {}) // the next opening tries again
    keepStorage(page)
    slot.fill(view, placeOf(bounds, isPreparing), true)
    const fail = (error: unknown) => {
      if (isAlive()) hooks.onError?.(error)
    }
    const project = options.openProject({
      task,
      hooks,
      win,
      session: page.session,
      isAlive,
      onBroken(error) {
        if (isPreparing) fail(error) // an open editor shows the failure itself, and keeps its picture
      },
    })
    Promise.all([project.ready, closed]).then(loadPage).catch(fail)

    return {
      task,
      view,
      isAlive,

      async request(action: string, request: unknown): Promise<unknown> {
        assertAlive()
        const requests = await project.ready
        assertAlive()
        if (action === 'initialize') return describeSession()
        if (action === 'enabled') return true
        if (action === 'escape') return hooks.onEscape()
        const answer = requests.request(action, request ?? {})
        return HANDED_OVER.has(action) ? keepStorageDuring(answer) : answer
      },

      /** Always answers the agent that asks. A page that has not loaded would never answer, so it isn't asked. */
      async previewStatus(revision: string): Promise<VideoPreviewStatus> {
        if (!isAlive()) return { editorOpen: false, previewReady: false }
        const frame = isLoaded ? topFrame(page) : undefined
        const limit = { deadlineMs: PREVIEW_STATUS_MS }
        const shown = fieldsOf(frame && (await runInFrame(frame, READ_PREVIEW, limit)))
        const previewReady = shown.videoPreviewRevision === revision
        const number = Number.parseInt(textOf(shown.videoPreviewFrame), 10)
        return { editorOpen: true, previewReady, ...(number >= 0 && { frame: number }) }
      },

      /** Waits for what the user is just typing. Always true: a film that doesn't answer keeps nobody from leaving. */
      async takeTypedTexts(): Promise<true> {
        const frame = isAlive() && isLoaded ? topFrame(page) : undefined
        if (frame) await runInFrame(frame, TAKE_TYPED_TEXTS, { deadlineMs: TYPED_TEXTS_MS })
        return true
      },

      setBounds(next: Bounds) {
        bounds = next
        slot.setBounds(placeOf(bounds, isPreparing))
      },

      setVisible(next: boolean) {
        slot.setVisible(next || isPreparing)
        if (next === isVisible) return
        isVisible = next
        tellVisibility()
      },

      finishPreparing() {
        isPreparing = false
        slot.setBounds(placeOf(bounds, isPreparing))
        slot.setVisible(isVisible)
        slot.raise()
        tellVisibility()
      },

      dispose() {
        slot.empty()
        project.close()
      },
    }

    async function loadPage() {
      if (!isAlive()) return
      const query = { mode: task.mode === 'edit' ? 'tab' : 'preview' }
      await page.loadFile(VIDEO_RENDERER, { query })
      isLoaded = true
    }

    /** If the client ends during the call, only the page's stored record tells what was handed over. */
    function keepStorageDuring<Answer>(answer: Promise<Answer>): Promise<Answer> {
      const { session } = page
      session.flushStorageData()
      return answer.finally(() => session.flushStorageData())
    }

    function assertAlive() {
      if (!isAlive()) throw new Error(CLOSED)
    }

    function describeSession() {
      return { sessionId: task.taskId, theme: hooks.getTheme(), visible: isVisible || isPreparing }
    }

    function tellVisibility() {
      sendToFrame(topFrame(page), VIDEO_VISIBILITY, isVisible || isPreparing)
    }
  }
}

function describeTask({ filePath, mode }: MountInput, taskId = ''): VideoTask {
  if (!isVideoEntry(filePath)) throw new Error('视频工程入口无效')
  if (!TASK_ID.test(taskId)) throw new Error('请从本机任务中的工程卡片打开流光视频编辑器')
  return { taskId, workspace: path.dirname(path.dirname(filePath)), filePath, mode }
}

/** The storage for one project in one task. It outlives the editor, and no other task or project can read it. */
function partitionOf({ taskId, workspace }: VideoTask): string {
  const key = createHash('sha256').update(`${taskId}\0${workspace}`).digest('hex')
  return `persist:orvo-video-workspace-${key}`
}

/**
 * Electron draws a view above the window's own page, whatever its index, and a hidden preview would never be painted.
 * So while a film is being opened only the view's last pixel lies in the window, and the owner's loading panel shows.
 * The place of a hidden tab has no size, and no picture would fit into it.
 */
function placeOf(bounds: Bounds, isPreparing: boolean): Bounds {
  if (!isPreparing) return bounds
  const width = Math.max(bounds.width, LEAST_SIZE.width)
  const height = Math.max(bounds.height, LEAST_SIZE.height)
  return { x: 1 - width, y: 1 - height, width, height }
}

/** Chromium writes local storage the later the more a page has stored, and a crash would cost all edits until then. */
function keepStorage(page: WebContents) {
  const { session } = page
  const flush = () => session.flushStorageData()
  const timer = setInterval(flush, STORAGE_FLUSH_MS).unref()
  page.once('destroyed', () => {
    clearInterval(timer)
    flush()
  })
}
