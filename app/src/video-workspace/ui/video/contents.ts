/**
 * The list of all texts of the film, read from a hidden second copy of the preview, and the ways back from it to the
 * picture: choosing a text, and finding the place of a modification.
 */
import { parseVideoTextIndex, type VideoTextEntry } from '../../shared/videoTextIndex'
import type { PreviewMessage, Workspace } from './session'
import { type Region, totalFrames, type VideoTask, type WorkspaceState } from './state'

const SILENCE_MS = 15_000
const WATCH_MS = 1000
const TAKEN_MS = 10_000
const TAKEN_POLL_MS = 100
const UNREADABLE = '文字清单暂时无法读取，请重试'
const INVALID = '视频文字清单无效，请重试'

export const isReadingContents = (now: WorkspaceState) =>
  now.contentsLoading || (!now.contentsFailure && now.contentsRevision !== now.state?.revision)

export const pathOf = (entry: { target: { path: readonly number[] } }) =>
  entry.target.path.join('/')

export function createContents(workspace: Workspace) {
  const { cells, elements } = workspace
  let request: { id: string; revision: string; updatedAt: number } | undefined
  /** Typed into an entry before its text was selected. */
  let pendingText: { entryId: string; path: string; text: string } | undefined

  function postToIndex(message: PreviewMessage) {
    const target = elements.indexFrame.current?.contentWindow
    target?.postMessage({ channel: 'lattice-video', ...message }, '*') // its origin is opaque
  }

  function askIndex() {
    if (!request) return
    const { id: requestId, revision } = request
    postToIndex({ type: 'index-contents', requestId, revision })
  }

  function endReading(contentsFailure = '') {
    request = undefined
    workspace.set({ contentsLoading: false, contentsFailure })
  }

  function receive({ source, data }: MessageEvent) {
    const { state } = workspace.now
    if (!request || !state || !source) return
    if (source !== elements.indexFrame.current?.contentWindow) return
    if (typeof data !== 'object' || data === null) return
    const { channel, revision, type, requestId, items, complete } = data as PreviewMessage
    if (channel !== 'lattice-video' || revision !== state.revision) return
    if (request.revision !== revision) return
    if (type === 'ready') return askIndex()
    if (requestId !== request.id) return
    if (type === 'contents-index-error') return endReading(UNREADABLE)
    if (type !== 'contents-index') return
    let contents: VideoTextEntry[]
    try {
      contents = parseVideoTextIndex(items, state.project)
    } catch {
      return endReading(INVALID)
    }
    request.updatedAt = Date.now()
    if (complete !== true) return
    workspace.batch(() => {
      endReading()
      workspace.set({ contents, contentsRevision: state.revision })
    })
  }

  function read() {
    const { state } = workspace.now
    request = { id: crypto.randomUUID(), revision: state!.revision, updatedAt: Date.now() }
    const mine = request
    workspace.set({ contentsLoading: true, contents: [], contentsFailure: '' })
    const watchdog = setInterval(() => {
      if (request === mine && Date.now() - mine.updatedAt > SILENCE_MS) endReading(UNREADABLE)
    }, WATCH_MS)
    return () => {
      clearInterval(watchdog)
      postToIndex({ type: 'cancel-contents-index' })
      if (request !== mine) return
      request = undefined
      workspace.set({ contentsLoading: false })
    }
  }

  function chooseTextContent(entry: VideoTextEntry, selectedId?: string) {
    const { quickText } = workspace.now
    if (quickText && selectedId === entry.id) return
    if (cells.contentSelection?.entryId === entry.id) return
    const text = pendingText
    workspace.clearSelection()
    pendingText = text
    workspace.set({ textSettings: true, contentsOpen: true, activeContentId: entry.id })
    const { id: entryId, frame, target } = entry
    cells.contentSelection = {
      id: crypto.randomUUID(),
      path: pathOf(entry),
      entryId,
      frame,
      target,
    }
    workspace.showFrame(frame)
  }

  function locate(task: VideoTask, isEdit: boolean, field?: string) {
    const point = workspace.now.previews[task.draftId]?.point
    workspace.set({ queueOpen: false, contentsOpen: false })
    workspace.clearSelection()
    workspace.set({
      drawing: false,
      selectionMode: 'point',
      includeScreenshot: false,
      annotationPoint: point,
      playing: false,
    })
    const last = Math.max(1, totalFrames(workspace.now.state?.project)) - 1
    const frame = Math.min(task.frame, last)
    if (task.localEdit) {
      if (isEdit) workspace.set({ editingTask: task })
      const id = crypto.randomUUID()
      cells.locateRequest = { id, task: { ...task, frame }, edit: isEdit, field }
      return workspace.showFrame(frame)
    }
    if (task.legacyMigration && task.revision !== workspace.now.state?.revision)
      workspace.set({ error: '迁移清单将按当前工程重新读取，请确认后保存要求' })
    const region = task.legacyMigration ? WHOLE : (task.region ?? around(point))
    const typed = task.legacyMigration ? undefined : workspace.openTypedInput(task.draftId)
    workspace.showFrame(task.legacyMigration ? 0 : frame)
    workspace.set({
      editingTask: task,
      region,
      wholeRegion: region,
      note: typed ?? task.replacement ?? task.note,
      before: task.before ?? '',
      textMode: task.kind === 'replace-text',
      quickText: false,
      includeScreenshot: task.includeScreenshot === true,
    })
  }

  return {
    chooseTextContent,
    locate,
    /** The hidden frame has loaded. */
    indexLoaded: askIndex,

    /** A text that was just typed is no modification until the preview has selected its place. */
    async contentTextTaken() {
      const end = Date.now() + TAKEN_MS
      let wasPending = pendingText !== undefined
      while (wasPending && Date.now() < end) {
        wasPending = pendingText !== undefined // its editor takes it a moment after
        await new Promise(resolve => setTimeout(resolve, TAKEN_POLL_MS))
      }
    },

    forgetContentText() {
      pendingText = undefined
    },

    /** Typing into an entry of the list: into the text editor, or kept until its text is selected. */
    typeContent(entry: VideoTextEntry, text: string, selectedId?: string) {
      const { writeCapabilities } = workspace.now
      if (entry.id === selectedId && writeCapabilities) {
        if (writeCapabilities.fields.text) cells.textEditor?.changeText(text)
        return
      }
      pendingText = { entryId: entry.id, path: pathOf(entry), text }
      chooseTextContent(entry, selectedId)
    },

    /** The preview doesn't find the chosen text, so that what was typed has nowhere to go. */
    loseContentSelection() {
      const wasTyped = pendingText !== undefined
      pendingText = undefined
      cells.contentSelection = undefined
      workspace.set({
        activeContentId: undefined,
        notice: wasTyped
          ? '画面中找不到这段文字，输入的内容没有保存，请重新选择'
          : '画面中找不到这段文字，请重新选择',
      })
    },

    retryContents: () =>
      workspace.set({
        contentsRevision: undefined,
        contentsFailure: '',
        contentsRetry: workspace.now.contentsRetry + 1,
      }),

    /** Once the text of the pending input is open in the text editor. */
    deliverContentText(selectedId: string | undefined) {
      const { target, writeCapabilities, quickText } = workspace.now
      const pending = pendingText
      if (!pending || selectedId !== pending.entryId || !target || !quickText) return
      if (target.path.join('/') !== pending.path || !writeCapabilities || !cells.textEditor) return
      pendingText = undefined
      if (writeCapabilities.fields.text) cells.textEditor.changeText(pending.text)
    },

    watchContents() {
      workspace.effect(
        ({ state }) => [state?.revision],
        () => {
          pendingText = undefined
          cells.contentSelection = undefined
          workspace.set({ activeContentId: undefined })
        },
      )
      workspace.effect(
        now => [
          now.textSettings && !now.suspended,
          now.state?.revision,
          now.url,
          now.contentsRetry,
        ],
        () => {
          const { textSettings, suspended, state, url, contentsRevision } = workspace.now
          const isWanted = textSettings && !suspended && state && url
          return isWanted && contentsRevision !== state.revision ? read() : undefined
        },
      )
      workspace.effect(
        () => [],
        () => {
          addEventListener('message', receive)
          return () => removeEventListener('message', receive)
        },
      )
    },
  }
}

const WHOLE: Region = { x: 0, y: 0, width: 1, height: 1 }

/** A note without a region still needs a place for its panel. */
const around = ({ x, y } = { x: 0.5, y: 0.5 }): Region => ({
  x: Math.max(0, x - 0.01),
  y: Math.max(0, y - 0.01),
  width: 0.01,
  height: 0.01,
})
