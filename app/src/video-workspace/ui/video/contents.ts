/**
 * The list of all texts of the film, read from a hidden second copy of the preview, and the ways back from it to the
 * picture: choosing a text, and finding the place of a modification.
 */
import {
  VIDEO_PREVIEW_CHANNEL,
  type VideoPreviewReport,
  type VideoPreviewRequest,
} from '../../shared/videoPreviewMessages'
import {
  parseVideoTextIndex,
  sceneSpans,
  selectedVideoTextContent,
  type VideoTextEntry,
} from '../../shared/videoTextIndex'
import type { LocalEditCommands } from './local-edit-commands'
import { isEmpty, isLocalTask, listNames, quoted, without } from './local-edits'
import type { Session } from './session'
import {
  isBusy,
  isTextSelected,
  type LocalTask,
  openTextOf,
  type Region,
  readyTextOf,
  type VideoTask,
  type WorkspaceState,
  whyNotText,
} from './state'
import type { TextFields } from './text-fields'

const SILENCE_MS = 15_000
const WATCH_MS = 1000
const TAKEN_MS = 10_000
const TAKEN_POLL_MS = 100
const UNREADABLE = '文字清单暂时无法读取，请重试'
const INVALID = '视频文字清单无效，请重试'

/** Whether the list's rows must stay until a new version of the film has been read: the user may be typing into one. */
const isInUse = ({ textSettings, typedContents }: WorkspaceState) =>
  textSettings || !isEmpty(typedContents)

const isNewest = ({ contentsRevision, state }: WorkspaceState) =>
  contentsRevision === state?.revision

export const isReadingContents = (now: WorkspaceState) =>
  now.contentsLoading || (!now.contentsFailure && !isNewest(now))

export type Contents = ReturnType<typeof createContents>

export function createContents(
  session: Session,
  { openText }: LocalEditCommands,
  fields: TextFields,
) {
  const { elements } = session
  let request: { id: string; revision: string; updatedAt: number } | undefined
  /** Chosen while the list was being read, or while typed words waited for another text. Selected after that. */
  let nextChoice: string | undefined
  /** Entries whose texts the host couldn't inspect. They are tried again after more typing, or in a new version. */
  const missed = new Set<string>()

  function postToIndex(message: VideoPreviewRequest) {
    const target = elements.indexFrame.current?.contentWindow
    target?.postMessage({ channel: VIDEO_PREVIEW_CHANNEL, ...message }, '*') // its origin is opaque
  }

  function askIndex() {
    if (!request) return
    const { id: requestId, revision } = request
    postToIndex({ type: 'index-contents', requestId, revision })
  }

  function endReading(contentsFailure = '') {
    request = undefined
    session.set({ contentsLoading: false, contentsFailure })
    if (contentsFailure && isEmpty(session.now.typedContents)) session.set({ contents: [] })
  }

  function receive({ source, data }: MessageEvent) {
    const { state } = session.now
    if (!request || !state || !source) return
    if (source !== elements.indexFrame.current?.contentWindow) return
    if (typeof data !== 'object' || data === null) return
    const { channel, revision, type, requestId, items, complete } = data as VideoPreviewReport
    if (channel !== VIDEO_PREVIEW_CHANNEL || revision !== state.revision) return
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
    request.updatedAt = performance.now()
    if (complete !== true) return
    session.batch(() => {
      endReading()
      const { contents: before } = session.now
      session.set({
        contents: before.length ? withKnownIds(contents, before) : contents,
        contentsRevision: state.revision,
      })
      dropLostTexts()
    })
  }

  /** What was typed for texts that the new version of the film has no longer. */
  function dropLostTexts() {
    const { contents, typedContents } = session.now
    const ids = new Set(contents.map(({ id }) => id))
    const lost = Object.keys(typedContents).filter(id => !ids.has(id))
    if (!lost.length) return
    const names = listNames(lost.map(id => quoted(typedContents[id]!)))
    for (const id of lost) forgetTyped(id)
    session.set({ notice: `视频已有变化，找不到要修改的文字，输入的${names}没有保存` })
  }

  /** The user has selected something in the picture before the words that he typed into the list had their text. */
  function tellWaiting() {
    const { selection, typedContents, notice } = session.now
    const waiting = Object.values(without(typedContents, selectedContentId() ?? ''))
    if (!selection || !waiting.length || notice) return // any other notice says more
    const names = listNames(waiting.map(quoted))
    session.set({ notice: `输入的${names}将在结束当前编辑后加入修改` })
  }

  function read() {
    const { state } = session.now
    request = { id: crypto.randomUUID(), revision: state!.revision, updatedAt: performance.now() }
    const mine = request
    session.set({ contentsLoading: true, contentsFailure: '' })
    const watchdog = setInterval(() => {
      if (request === mine && performance.now() - mine.updatedAt > SILENCE_MS)
        endReading(UNREADABLE)
    }, WATCH_MS)
    return () => {
      clearInterval(watchdog)
      postToIndex({ type: 'cancel-contents-index' })
      if (request !== mine) return
      request = undefined
      session.set({ contentsLoading: false })
    }
  }

  function chooseTextContent(entry: VideoTextEntry) {
    const { now } = session
    if (isTextSelected(now) && selectedContentId() === entry.id) return
    if (now.sought?.entryId === entry.id) return
    if (isTakingText() || !isNewest(now)) nextChoice = entry.id
    else select(entry, true)
  }

  /** Has the preview select the entry's text. */
  function select({ id: entryId, frame, target }: VideoTextEntry, isPanelWanted: boolean) {
    session.batch(() => {
      session.clearSelection()
      if (isPanelWanted) session.set({ textSettings: true, contentsOpen: true })
      const id = crypto.randomUUID()
      const question = { type: 'select-target', target, frame, requestId: id } as const
      session.set({ sought: { id, frame, question, entryId } })
      session.showFrame(frame)
    })
  }

  /** The entry of the text that is selected in the picture, else the one that was chosen last. */
  function selectedContentId(): string | undefined {
    const { now } = session
    const { selection, sought, contents, frame } = now
    const text = openTextOf(now)
    const found =
      text && isNewest(now)
        ? selectedVideoTextContent(contents, {
            ...text.writeTarget,
            frame,
            target: text.target,
            originalText: text.initial.text,
            text: openText()?.localEdit.patch.text ?? text.initial.text,
          })
        : undefined
    return found?.id ?? sought?.entryId ?? selection?.entryId
  }

  const forgetTyped = (entryId: string) =>
    session.set({ typedContents: without(session.now.typedContents, entryId) })

  /** Whether a text for which the user has typed words is being selected, or inspected by the host. */
  function isTakingText(): boolean {
    const { typedContents, selection, sought } = session.now
    if (sought?.entryId !== undefined) return sought.entryId in typedContents
    const isInspected =
      !selection?.target || selection.writeCapabilities || selection.writeCapabilityError
    return !isInspected && (selectedContentId() ?? '') in typedContents
  }

  /** Writes typed words into their text once it is selected, and then has the next such text selected. */
  function takeTypedTexts() {
    const { now } = session
    const { typedContents, selection } = now
    if (isEmpty(typedContents) && !nextChoice) return
    if (isBusy(now) || now.suspended || !isNewest(now)) return
    const isListOpen = now.textSettings && now.contentsOpen
    const id = selectedContentId() ?? ''
    if (id in typedContents && selection?.writeCapabilities) {
      const { writeCapabilities } = selection
      // The user may have typed into the text itself while these words waited.
      const isNewer = fields.typed('text') !== undefined
      if (!writeCapabilities.fields.text || !readyTextOf(now))
        session.set({ notice: whyNotText(writeCapabilities) })
      else if (!isNewer) fields.change('text', typedContents[id]!)
      forgetTyped(id)
      // The user has left the list while the words were waiting.
      if (selection.entryId === id && !now.textSettings) session.clearSelection()
      return
    }
    if (selection?.writeCapabilityError) missed.add(id)
    if (isTakingText() || now.sought?.task || (selection && !isListOpen)) return
    const waiting = now.contents.find(entry => entry.id in typedContents && !missed.has(entry.id))
    if (waiting) return select(waiting, isListOpen)
    const entry = now.contents.find(({ id }) => id === nextChoice)
    nextChoice = undefined
    if (entry && isListOpen) chooseTextContent(entry)
  }

  /** Where the task's scene has become too short, its last frame. */
  function frameOf({ sceneId, frame }: VideoTask): number {
    const { state, frame: shown } = session.now
    const span = sceneSpans(state?.project.scenes ?? []).get(sceneId)
    return span ? Math.max(span.start, Math.min(frame, span.end - 1)) : shown
  }

  function locate(task: VideoTask, isEdit: boolean, field?: string) {
    const point = session.now.previews[task.draftId]?.point
    session.set({ queueOpen: false, contentsOpen: false })
    session.clearSelection()
    session.set({ selectionMode: 'point', playing: false })
    const frame = frameOf(task)
    if (isLocalTask(task)) {
      const id = crypto.randomUUID()
      const question = questionOf({ ...task, frame }, id)
      session.set({ sought: { id, frame, question, task, isEdit, field } })
      return session.showFrame(frame)
    }
    if (task.legacyMigration && task.revision !== session.now.state?.revision)
      session.set({ error: '迁移清单将按当前工程重新读取，请确认后保存要求' })
    const region = task.legacyMigration ? WHOLE : (task.region ?? around(point))
    session.showFrame(task.legacyMigration ? 0 : frame)
    session.selectNote({
      region,
      wholeRegion: region,
      point,
      note: task.replacement ?? task.note,
      editingTask: task,
      original: task,
      includeScreenshot: task.includeScreenshot,
    })
  }

  return {
    chooseTextContent,
    selectedContentId,
    frameOf,
    locate,
    /** To be called when the hidden frame has loaded. */
    indexLoaded: askIndex,

    /** Typing into an entry of the list changes its text, or waits until that is selected. */
    typeContent(entry: VideoTextEntry, text: string) {
      const { writeCapabilities } = session.now.selection ?? {}
      const isSelected = isTextSelected(session.now) && selectedContentId() === entry.id
      if (isSelected && writeCapabilities) {
        if (writeCapabilities.fields.text) fields.change('text', text)
        return
      }
      missed.delete(entry.id)
      fields.dropInvalid('text') // these words are newer
      session.set({ typedContents: { ...session.now.typedContents, [entry.id]: text } })
      chooseTextContent(entry)
    },

    /** Waits until everything typed into the list is a pending change. Returns false if that takes too long. */
    async contentTextsTaken(): Promise<boolean> {
      const end = performance.now() + TAKEN_MS
      const isWaiting = () => !isEmpty(session.now.typedContents)
      missed.clear()
      if (isWaiting() && !isTakingText()) {
        session.clearSelection()
        takeTypedTexts()
      }
      while (isWaiting() && performance.now() < end)
        await new Promise(resolve => setTimeout(resolve, TAKEN_POLL_MS))
      return !isWaiting()
    },

    /** For when the preview doesn't find the chosen text: what was typed for it is dropped, and the user is told. */
    loseContentSelection() {
      const entryId = session.now.sought?.entryId ?? ''
      const wasTyped = entryId in session.now.typedContents
      session.leaveSelection()
      forgetTyped(entryId)
      if (!session.now.textSettings) session.clearSelection()
      session.set({
        notice: wasTyped
          ? '画面中找不到这段文字，输入的内容没有保存，请重新选择'
          : '画面中找不到这段文字，请重新选择',
      })
    },

    retryContents: () =>
      session.set({
        contentsRevision: undefined,
        contentsFailure: '',
        contentsRetry: session.now.contentsRetry + 1,
      }),

    watchContents() {
      session.effect(
        ({ state }) => [state?.revision],
        () => {
          nextChoice = undefined
          missed.clear()
          if (!isInUse(session.now)) session.set({ contents: [] })
        },
      )
      session.effect(({ selectionVersion }) => [selectionVersion], tellWaiting)
      session.effect(
        now => [
          now.typedContents,
          now.contents,
          now.sought?.id,
          now.selection?.region,
          now.selection?.writeCapabilities,
          now.selection?.writeCapabilityError,
          isBusy(now),
        ],
        takeTypedTexts,
      )
      session.effect(
        now => [isInUse(now) && !now.suspended, now.state?.revision, now.url, now.contentsRetry],
        () => {
          const { now } = session
          const isWanted = isInUse(now) && !now.suspended && now.url
          return isWanted && !isNewest(now) ? read() : undefined
        },
      )
      session.effect(
        () => [],
        () => {
          addEventListener('message', receive)
          return () => removeEventListener('message', receive)
        },
      )
    },
  }
}

/**
 * An entry whose text also stood in the version before gets its id from there, so that what is being typed stays in its
 * row. Ids that count elements change between versions; the words and their order are what is compared.
 */
function withKnownIds(entries: VideoTextEntry[], before: VideoTextEntry[]): VideoTextEntry[] {
  const wordsOf = ({ sceneId, text }: VideoTextEntry) => JSON.stringify([sceneId, text])
  const [known, all] = [before, entries].map(list => Map.groupBy(list, wordsOf))
  return entries.map(entry => {
    const old = known!.get(wordsOf(entry))
    const same = all!.get(wordsOf(entry))!
    const isKnown = old?.length === same.length
    return { ...entry, id: isKnown ? old[same.indexOf(entry)]!.id : crypto.randomUUID() }
  })
}

const WHOLE: Region = { x: 0, y: 0, width: 1, height: 1 }

/** What the preview is asked, so that it selects the text of a change. */
function questionOf(
  { frame, target, elementId, localEdit }: LocalTask,
  requestId: string,
): VideoPreviewRequest | undefined {
  const { writeTarget } = localEdit
  if (target) return { type: 'select-target', target, frame, requestId, writeTarget }
  return elementId === undefined ? undefined : { type: 'select-element', elementId, requestId }
}

/** A note without a region still needs a place for its panel. */
const around = ({ x, y } = { x: 0.5, y: 0.5 }): Region => ({
  x: Math.max(0, x - 0.01),
  y: Math.max(0, y - 0.01),
  width: 0.01,
  height: 0.01,
})
