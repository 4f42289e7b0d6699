/**
 * One open video session: its state, what every part of it may use, and how it starts and ends. Each subject has a
 * module of its own that adds its operations here; a component only shows the state and calls them.
 */
import { createRef } from 'react'
import type {
  VideoDesignPatch,
  VideoDomTarget,
  VideoElementRecord,
  VideoExport,
  VideoProject,
  VideoState,
  VideoSubmission,
  VideoWriteCapabilities,
  VideoWriteTarget,
} from '../../shared/videoEdit'
import type { VideoTextEntry } from '../../shared/videoTextIndex'
import { createContents } from './contents'
import { createDirectDrag, type DirectDrag } from './direct-drag'
import { createEvidence } from './evidence'
import { createGeneration, type PreparedBatch } from './generation'
import type { VideoHost, VideoRequests } from './host'
import { createInlineText } from './inline-text'
import { createLocalEditCommands } from './local-edit-commands'
import { createNotes } from './notes'
import { createPreview, type PreviewMessage } from './preview'
import { createQueue } from './queue'
import { createRefresh } from './refresh'
import {
  type DraftHistory,
  initialState,
  isEditingLocked,
  isGenerating,
  isHistoryReadOnly,
  type Region,
  type VideoAnnotationPoint,
  type VideoTask,
  type WorkspaceState,
} from './state'
import { createStore, type Store } from './store'
import type { VideoTextEditorHandle } from './text-editor'
import { createTypedInputs } from './typed-inputs'

export interface SessionOptions {
  sessionId: string
  /** In the standalone host, requirements for the agent are copied, not sent. */
  transferMode?: 'copy'
  host: VideoHost
  /** Missing when the page was opened outside its hosts. */
  requests?: VideoRequests
}

/** What several modules need at once and nothing shows. */
export interface Cells {
  /** A seek that the preview has not confirmed yet. */
  requestedFrame?: number
  /** The modification that the preview is to find, see `locate`. */
  locateRequest?: {
    id: string
    task: VideoTask
    edit: boolean
    field?: string
    requested?: boolean
  }
  /** The text chosen in the content list that the preview is to select. */
  contentSelection?: {
    id: string
    path: string
    entryId?: string
    frame?: number
    target?: VideoDomTarget
    requested?: boolean
  }
  directDrag?: DirectDrag
  /** Where a rectangle is being drawn from, in client pixels. */
  gesture?: VideoAnnotationPoint
  textEditor?: VideoTextEditorHandle
  /** The undo steps of closed text editors, by draft key. */
  draftHistories: Map<string, DraftHistory>
  /** Notes that the host has prepared, for the next attempt to hand them over. */
  batch?: PreparedBatch
  /** Whether the open text editor holds something that a new revision would drop. */
  directInputDirty: boolean
}

/** Elements of the page that operations measure or reach into. */
const createElements = () => ({
  root: createRef<HTMLElement>(),
  stage: createRef<HTMLDivElement>(),
  canvas: createRef<HTMLDivElement>(),
  frame: createRef<HTMLIFrameElement>(),
  indexFrame: createRef<HTMLIFrameElement>(),
  annotationCursor: createRef<HTMLSpanElement>(),
  selectionBox: createRef<HTMLDivElement>(),
  marker: createRef<HTMLSpanElement>(),
})
export type Elements = ReturnType<typeof createElements>

export interface Context extends Store<WorkspaceState>, SessionOptions {
  cells: Cells
  elements: Elements
  /** False once the session has ended; what a late answer brings is dropped then. */
  isOpen(): boolean
}

const HISTORY_READ_ONLY =
  '历史记录异常，当前仅可播放预览。原记录未修改，请在修复副本中处理后再编辑。'
const AGENT_AT_WORK = 'Agent正在修改内容，为避免冲突，请等它完成后再操作。'
const NOTICE_MS = 3200

/** What the modules offer each other and the components. */
export interface Operations {
  // This module.
  clearSelection(project?: VideoProject): void
  notifyReadOnly(): void
  showTextSettings(isExpanded: boolean): void
  rememberHistory(
    history: { canUndo: boolean; canRedo: boolean; key?: string } & Partial<DraftHistory>,
  ): void

  // refresh.ts
  refresh(): Promise<void>
  action(operation: () => Promise<unknown>): Promise<void>
  runAlone(operation: () => Promise<unknown>): Promise<void>
  startPolling(): void
  watchSuspension(): void

  // preview.ts and selection.ts
  post(message: PreviewMessage): void
  seek(frame: number): void
  showFrame(frame: number): void
  forgetTransport(): void
  previewLoaded(): void
  previewFailed(): void
  watchPreview(): void
  forgetCapabilityRequest(): void
  retryCapabilities(): void
  selectDrawnRegion(region: Region): void

  // inline-text.ts
  forgetInlineRequest(): void
  takeInlineMessage(message: PreviewMessage): void
  watchInlineText(): void

  // direct-drag.ts
  takeTextDrag(message: PreviewMessage): void
  takeDraggedSelection(element?: VideoElementRecord): void
  takeDragCapabilities(requestId: unknown, capabilities: VideoWriteCapabilities): void
  dropDirectDrag(requestId: unknown): void
  cancelDirectDrag(): void
  finishDirectDrag(): void
  watchDirectDrag(): void

  // typed-inputs.ts
  openTypedInput(key: string): string | undefined
  rememberTypedInput(text: string): void
  removeTypedInput(): void
  forgetTypedInput(): void

  // queue.ts
  storeQueue(queue: VideoTask[], failure?: string): boolean
  writeQueue(queue: VideoTask[]): void
  insertTask(task: VideoTask, index: number): boolean
  moveQueueTo(revision: string, before: string): void
  closeEmptyQueue(): void
  removeResolvedNotes(ids: string[]): void
  watchQueue(): void

  // notes.ts
  annotate(): void
  changeNote(note: string): void
  removeLocalTask(task: VideoTask, field?: string): void
  restoreRemovedTask(): void
  requestMigration(): void

  // evidence.ts
  remember(draftId: string, point: VideoAnnotationPoint, number: number): void
  watchEvidence(): void

  // local-edit-commands.ts
  findLocalEdit(writeTarget: VideoWriteTarget): VideoTask | undefined
  updateDirectDraft(draft: VideoDesignPatch, isValid: boolean): void
  commitLocalText(draftId?: string, steps?: VideoDesignPatch[]): Promise<VideoState>
  saveDirectText(patch: VideoDesignPatch, steps?: VideoDesignPatch[]): void
  rebindLocalEdit(task: VideoTask, selected: SelectedText): VideoTask | undefined
  changeHistory(direction: 'undo' | 'redo'): Promise<void>
  postLocalDesigns(): void
  watchLocalEdits(): void

  // generation.ts
  submit(): Promise<void>
  takeJob(job: VideoExport): void
  takeSubmission(submission: VideoSubmission): void
  cancelDirectGeneration(): Promise<void>
  saveVideo(): Promise<void>
  watchGeneration(): void

  // contents.ts
  locate(task: VideoTask, isEdit: boolean, field?: string): void
  chooseTextContent(entry: VideoTextEntry, selectedId?: string): void
  typeContent(entry: VideoTextEntry, text: string, selectedId?: string): void
  deliverContentText(selectedId: string | undefined): void
  forgetContentText(): void
  loseContentSelection(): void
  retryContents(): void
  indexLoaded(): void
  watchContents(): void
}

/** A text as the preview shows it at the open revision. */
export interface SelectedText {
  writeTarget: VideoWriteTarget
  target: VideoDomTarget
  region: Region
  initial: VideoDesignPatch
}

export interface Workspace extends Context, Operations {
  /** Begins with the first refresh; returns how to end the session. */
  start(): () => void
}

export function createWorkspace(options: SessionOptions): Workspace {
  let isOpen = false
  const store = createStore(initialState())
  const context: Context = {
    ...options,
    set: store.set,
    batch: store.batch,
    effect: store.effect,
    subscribe: store.subscribe,
    end: store.end,
    get now() {
      return store.now
    },
    cells: { draftHistories: new Map(), directInputDirty: false },
    elements: createElements(),
    isOpen: () => isOpen,
  }
  // Operations call each other through this one object.
  const workspace = context as Workspace
  const operations: Operations = {
    ...createSelectionReset(workspace),
    ...createTypedInputs(workspace),
    ...createQueue(workspace),
    ...createEvidence(workspace),
    ...createNotes(workspace),
    ...createLocalEditCommands(workspace),
    ...createDirectDrag(workspace),
    ...createInlineText(workspace),
    ...createPreview(workspace),
    ...createContents(workspace),
    ...createGeneration(workspace),
    ...createRefresh(workspace),
  }
  Object.assign(workspace, operations)

  workspace.start = () => {
    const { sessionId, requests } = options
    isOpen = true
    if (!requests) {
      store.set({ error: '视频创作运行时不可用，请完整重启开发客户端后重试' })
      return end
    }
    addEffects(workspace)
    return () => {
      end()
      requests.close({ sessionId }).catch(() => {}) // the host closes its side in any case
    }

    function end() {
      isOpen = false
      store.end()
    }
  }
  return workspace
}

/** In this order: what a step changes is seen by the later ones of the same round. */
function addEffects(workspace: Workspace) {
  lockWhileNotEditable(workspace)
  workspace.watchPreview()
  workspace.watchSuspension()
  workspace.watchDirectDrag()
  workspace.watchInlineText()
  workspace.watchLocalEdits()
  workspace.watchContents()
  workspace.watchEvidence()
  workspace.watchGeneration()
  workspace.watchQueue()
  workspace.startPolling()
  clearNoticeInTime(workspace)
}

function createSelectionReset(workspace: Workspace) {
  return {
    /** Drops the selection and everything that was open for it. */
    clearSelection(project: VideoProject | undefined = workspace.now.state?.project) {
      const { cells } = workspace
      if (project) workspace.post({ type: 'parameters', project })
      workspace.post({ type: 'clear-selection' })
      workspace.forgetInlineRequest()
      workspace.forgetTypedInput()
      cells.contentSelection = undefined
      cells.locateRequest = undefined
      cells.directDrag = undefined
      cells.gesture = undefined
      workspace.forgetCapabilityRequest()
      const { selectionMode } = workspace.now
      workspace.set({
        ...NOTHING_SELECTED,
        drawing: selectionMode !== 'point',
        includeScreenshot: selectionMode === 'screenshot',
      })
    },

    notifyReadOnly() {
      const { now } = workspace
      const access = isGenerating(now) ? undefined : now.taskAccessError
      workspace.set({
        notice: isHistoryReadOnly(now) ? HISTORY_READ_ONLY : access || AGENT_AT_WORK,
      })
    },

    showTextSettings(isExpanded: boolean) {
      workspace.set({
        textSettings: isExpanded,
        ...(isExpanded ? { inlineText: false } : { contentsOpen: false }),
      })
    },

    rememberHistory({
      canUndo,
      canRedo,
      key,
      steps,
      index,
    }: { canUndo: boolean; canRedo: boolean; key?: string } & Partial<DraftHistory>) {
      if (key && steps && index !== undefined)
        workspace.cells.draftHistories.set(key, { steps, index })
      const known = workspace.now.localHistory
      if (known.canUndo !== canUndo || known.canRedo !== canRedo)
        workspace.set({ localHistory: { canUndo, canRedo } })
    },
  }
}

/** The selection's share of the state when there is none. */
const NOTHING_SELECTED: Partial<WorkspaceState> = {
  inlineText: false,
  directDraft: { patch: {}, valid: true },
  textSettings: false,
  activeContentId: undefined,
  selected: undefined,
  target: undefined,
  region: undefined,
  wholeRegion: undefined,
  annotationPoint: undefined,
  selectionContext: {},
  writeTarget: undefined,
  writeCapabilities: undefined,
  writeCapabilityError: '',
  patch: {},
  note: '',
  before: '',
  textMode: false,
  fieldEditRequest: undefined,
  editingTask: undefined,
  hover: undefined,
  draftRegion: undefined,
  draggingText: false,
}

/** The lock also ends what was open when it began, and again whenever the project is replaced under it. */
function lockWhileNotEditable(workspace: Workspace) {
  workspace.effect(
    now => [isEditingLocked(now), isEditingLocked(now) && now.state?.project],
    () => {
      if (!isEditingLocked(workspace.now))
        return workspace.set({ drawing: workspace.now.selectionMode !== 'point' })
      workspace.cancelDirectDrag()
      workspace.clearSelection()
      workspace.set({
        drawing: false,
        contentsOpen: false,
        queueOpen: false,
        legacyOpen: false,
        removed: undefined,
        selectionVersion: workspace.now.selectionVersion + 1,
      })
    },
  )
}

function clearNoticeInTime(workspace: Workspace) {
  workspace.effect(
    ({ notice }) => [notice],
    () => {
      if (!workspace.now.notice) return
      const timer = setTimeout(() => workspace.set({ notice: '' }), NOTICE_MS)
      return () => clearTimeout(timer)
    },
  )
}
