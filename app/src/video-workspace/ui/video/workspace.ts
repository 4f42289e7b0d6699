/**
 * One open video session: how it is put together, starts and ends. Each subject has a module of its own that adds its
 * operations here; a component only shows the state and calls them.
 */
import { createContents } from './contents'
import { createDirectDrag } from './direct-drag'
import { createEvidence } from './evidence'
import { createGeneration } from './generation'
import { createInlineText } from './inline-text'
import { createLocalEditCommands } from './local-edit-commands'
import { createNotes } from './notes'
import { createPictureGuard } from './picture-guard'
import { createPreview } from './preview'
import { createPreviewRequests } from './preview-requests'
import { createQueue } from './queue'
import { createRefresh } from './refresh'
import { createSelection } from './selection'
import {
  type Context,
  createElements,
  type Operations,
  type SessionOptions,
  type Using,
  type Workspace,
} from './session'
import { initialState, isEditingLocked, isGenerating, isHistoryReadOnly } from './state'
import { createStore } from './store'
import { createTextFields } from './text-draft'
import { createTextHistory } from './text-history'
import { createTypedInputs } from './typed-inputs'

const HISTORY_READ_ONLY =
  '历史记录异常，当前仅可播放预览。原记录未修改，请在修复副本中处理后再编辑。'
const AGENT_AT_WORK = 'Agent正在修改内容，为避免冲突，请等它完成后再操作。'
const NOTICE_MS = 3200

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
    cells: {},
    elements: createElements(),
    isOpen: () => isOpen,
  }
  // Operations call each other through this one object.
  const workspace = context as Workspace
  const operations: Operations = {
    ...createPreviewRequests(workspace),
    ...createPanels(workspace),
    ...createTypedInputs(workspace),
    ...createQueue(workspace),
    ...createEvidence(workspace),
    ...createNotes(workspace),
    ...createLocalEditCommands(workspace),
    ...createTextHistory(workspace),
    ...createTextFields(workspace),
    ...createDirectDrag(workspace),
    ...createInlineText(workspace),
    ...createPictureGuard(workspace),
    ...createPreview(workspace),
    ...createSelection(workspace),
    ...createContents(workspace),
    ...createGeneration(workspace),
    ...createRefresh(workspace),
  }
  Object.assign(workspace, operations)

  workspace.start = () => {
    const { sessionId, requests } = options
    isOpen = true
    Object.assign(globalThis, { videoTypedTextsTaken: workspace.typedTextsTaken })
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

/** The order matters: in one round, later effects see the changes of earlier ones. */
function addEffects(workspace: Workspace) {
  lockWhileNotEditable(workspace)
  workspace.watchPicture()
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

function createPanels(workspace: Using<'changeSelection'>) {
  return {
    notifyReadOnly() {
      const { now } = workspace
      const access = isGenerating(now) ? undefined : now.taskAccessError
      workspace.set({
        notice: isHistoryReadOnly(now) ? HISTORY_READ_ONLY : access || AGENT_AT_WORK,
      })
    },

    showTextSettings(isExpanded: boolean) {
      if (isExpanded) workspace.changeSelection({ inlineText: undefined })
      workspace.set({ textSettings: isExpanded, ...(!isExpanded && { contentsOpen: false }) })
    },
  }
}

/** Clears the selection when editing becomes locked, and again whenever the project changes during the lock. */
function lockWhileNotEditable(workspace: Workspace) {
  workspace.effect(
    now => [isEditingLocked(now), isEditingLocked(now) && now.state?.project],
    () => {
      if (!isEditingLocked(workspace.now)) return
      workspace.cancelDirectDrag()
      workspace.clearSelection()
      workspace.set({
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
