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
const CHANGES_MS = 3500
/** How long an agent waits for a user who is typing. His tool may take 20 s. */
const TYPING_MS = 10_000
/** `ui/video/workspace.ts` sets these functions. */
const WRITE_CHANGES = 'globalThis.videoChangesWritten?.()'
const LOCK = `globalThis.videoLocked?.(${TYPING_MS})`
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
      writeForAgent: async () => editor?.writeForAgent(),
      setBounds: bounds => editor?.setBounds(bounds),
      setVisible: visible => editor?.setVisible(visible),
      finishPreparing: () => editor?.finishPreparing(),

      // Whoever works on the film while it is closed finds the user's words in it.
      requestClose: async () => (await editor?.writeChanges()) ?? true,
      saveChanges: async () => (await editor?.writeChanges()) ?? true,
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
    /** Whether the film was free when the page last asked. */
    let wasFree = false
    /** Set while the user's changes are written for an agent who begins. */
    let handover: Promise<void> | undefined
    let isHandingOver = false

    confinePage(page)
    const closed = closeNetwork(page)
    page.session.clearStorageData({ storages: FILM_STORAGES }).catch(() => {}) // the next opening tries again
    keepStorage(page)
    slot.fill(view, placeOf(bounds, isPreparing), true)
    const fail = (error: unknown) => {
      if (isAlive()) hooks.onError?.(error)
    }
    const canWrite = async (workspace: string) =>
      isHandingOver || (await hooks.canWrite?.(workspace)) === true
    const project = options.openProject({
      task,
      hooks: { ...hooks, canWrite },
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
        if (action === 'editability') return lockAfterWriting(answer)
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

      writeChanges,
      writeForAgent,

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

    /**
     * Writes the user's changes to the film, also what he is just typing. Always true: a film that doesn't answer keeps nobody
     * from leaving.
     */
    async function writeChanges(): Promise<true> {
      await runInPage(WRITE_CHANGES, CHANGES_MS)
      return true
    }

    /**
     * An agent who begins finds the user's words in the film. What the user wrote from then on would be in no film, so the editor
     * locks first, in a pause of his typing.
     */
    function writeForAgent(): Promise<void> {
      handover ??= handOver().finally(() => {
        handover = undefined
      })
      return handover
    }

    async function handOver() {
      if (!(await runInPage(LOCK, TYPING_MS + CHANGES_MS))) return
      isHandingOver = true // the agent's task counts as busy already
      await writeChanges().finally(() => {
        isHandingOver = false
      })
    }

    /** The agent may work on the film without asking for a copy. */
    async function lockAfterWriting(answer: Promise<unknown>) {
      const isFree = fieldsOf(await answer).allowed === true
      const begins = wasFree && !isFree
      wasFree = isFree
      if (begins) await writeForAgent()
      return answer
    }

    async function runInPage(code: string, deadlineMs: number): Promise<unknown> {
      const frame = isAlive() && isLoaded ? topFrame(page) : undefined
      return frame && runInFrame(frame, code, { deadlineMs })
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
