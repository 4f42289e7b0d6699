/** Writing notes for the agent, and removing or restoring entries of the list. */
import type { VideoDesign, VideoDesignPatch, VideoProject } from '../../shared/videoEdit'
import type { Evidence } from './evidence'
import { videoFailureMessage } from './failures'
import { type LocalEditCommands, toDesign } from './local-edit-commands'
import {
  isEmpty,
  isLocalTask,
  localEditReviewRows,
  localEditTask,
  NO_ORIGINAL,
  type ReviewRow,
  savedEditOf,
  without,
} from './local-edits'
import { type Queue, updateVideoTask } from './queue'
import type { Refresh } from './refresh'
import { centre } from './region'
import type { Session } from './session'
import {
  isBusy,
  isEditingLocked,
  isNoteOpen,
  isReplacingText,
  type LocalTask,
  readyTextOf,
  type Selection,
  sceneAt,
  type VideoTask,
} from './state'
import { nextTaskNumber } from './task-numbers'
import type { TextFields } from './text-fields'
import type { TextHistory } from './text-history'
import type { TypedInputs } from './typed-inputs'

const MIGRATION_NOTE =
  '请将附件 legacyEdits 中的旧设计覆盖迁移到原始 TSX/JSX 或 project.json 元素参数。逐项核对目标身份、原位移和样式，保留动画及多场景语义；验证预览与导出一致后再移除对应 transforms。无法确定目标或无法安全迁移的项目请保留原数据并说明，不要猜测覆盖新元素。'
const LEFT_NOTE = '这条修改意见还没有加入。再次提交时会带上它，不需要请先关闭'
const CANNOT_UNDO = '文字修改无法撤销，请重新打开对应文字后重试'

type Design = keyof VideoDesignPatch

export type Notes = ReturnType<typeof createNotes>

export function createNotes(
  session: Session,
  { rememberTypedInput, removeTypedInput, typedInput }: TypedInputs,
  {
    closeEmptyQueue,
    draftIdOf,
    findRecord,
    insertTask,
    putRecord,
    recallRecord,
    storeQueue,
    writeQueue,
  }: Queue,
  { remember }: Evidence,
  { addTextStep, followWrite }: TextHistory,
  { changeText }: LocalEditCommands,
  fields: TextFields,
  { action, notifyReadOnly, refresh }: Refresh,
) {
  const { cells, sessionId, requests } = session

  function annotate() {
    const { now } = session
    const { state, frame, selection, queue, previews } = now
    const scene = sceneAt(state?.project, frame)
    if (!state || !scene || !selection?.note.trim()) return
    const { region, editingTask, note, noteKey, element, target } = selection
    const isReplacement = isReplacingText(now)
    const task: VideoTask = {
      // In an older film something else may have stood there, so such a note keeps only its place.
      ...(editingTask?.revision === state.revision && editingTask),
      deliveryId: undefined,
      ...(editingTask?.legacyMigration && { legacyMigration: true }),
      sessionId,
      revision: state.revision,
      sceneId: scene.id,
      frame,
      note: isReplacement ? note : note.trim(),
      draftId: editingTask?.draftId ?? crypto.randomUUID(),
      ...(isReplacement
        ? { kind: 'replace-text', before: editingTask?.before ?? '', replacement: note }
        : { kind: 'instruction' }),
      ...(selection.includeScreenshot && { includeScreenshot: true }),
      ...(element && { elementId: element.id }),
      ...selection.context,
      ...(target && { target }),
      region,
    }
    const point = selection.point ?? centre(region)
    const number = nextTaskNumber(queue, previews, editingTask)
    let next: VideoTask[]
    try {
      next = updateVideoTask(queue, task, editingTask?.draftId)
    } catch (error) {
      return session.set({ error: videoFailureMessage(error) })
    }
    cells.batch = undefined
    remember(task.draftId, point, number)
    storeQueue(next)
    if (noteKey) removeTypedInput(noteKey)
    session.set({ queueOpen: false })
    session.clearSelection()
    session.set({ notice: '修改意见已加入，可在页头右上角统一提交' })
    requestAnimationFrame(() => flyToCount(session.elements))
  }

  const isBegun = ({ note, editingTask }: Selection) =>
    note.trim() !== '' && note !== editingTask?.note && note !== editingTask?.before

  /** For when the user asks for a new version before he has added what he was writing: it is to go along. */
  function addOpenNote() {
    const { now } = session
    if (now.selection && isNoteOpen(now) && !isBusy(now) && isBegun(now.selection)) annotate()
  }

  /** Shows the user once more what he has begun to write at another moment. He then sends it along, or closes it. */
  function reopenLeftNote(): boolean {
    const { leftNote } = cells
    const { now } = session
    if (!leftNote || now.selection || now.operationOpen || isBusy(now)) return false
    cells.leftNote = undefined
    const { selection, revision, frame } = leftNote
    const { noteKey, note } = selection
    const isLeft = isBegun(selection) && noteKey !== undefined && typedInput(noteKey) === note
    if (!isLeft || revision !== now.state?.revision) return false
    session.showFrame(frame)
    session.selectNote(selection)
    session.set({ notice: LEFT_NOTE })
    return true
  }

  /** Removes a note, or one changed property of a text. If the project has that change, it is undone there first. */
  function removeLocalTask(task: VideoTask, field?: string) {
    if (session.now.actionBusy) return
    if (!isLocalTask(task)) return removeNote(task)
    const row = localEditReviewRows(task.localEdit).find(({ key }) => key === field)
    if (!row) return
    const key = field as Design
    const { committedPatch, patch, replaces } = task.localEdit
    if (replaces && isEmpty(without(patch, key)))
      return action(async () => {
        await removeReplaced(task)
        if (!session.isOpen()) return
        removeField(task.draftId, key, row)
        await refresh()
      })
    const committed = committedPatch?.[key]
    if (committed === undefined || committed === row.before)
      return removeField(task.draftId, key, row)
    action(async () => {
      await writeBack(task, key, row.before)
      if (!session.isOpen()) return
      removeField(task.draftId, key, row)
      await refresh()
    })
  }

  /** Takes an earlier change that can't be shown any more out of the project: it would come back with its text. */
  async function removeReplaced(task: LocalTask) {
    const { revision } = await requests!.open({ sessionId })
    const designs = [toDesign(task, {})]
    const next = await requests!.applyDesigns({ sessionId, revision, designs })
    if (session.isOpen())
      followWrite(revision, next.revision, ({ localEdit }) => localEdit.committedPatch)
  }

  /** Gives the property its original value in the project. */
  async function writeBack(task: LocalTask, key: Design, original: unknown) {
    const { revision, project } = await requests!.open({ sessionId })
    if (!session.isOpen()) return
    if (task.revision !== revision) {
      if (session.now.state?.revision !== revision) throw new Error(CANNOT_UNDO)
      return // others have changed the film: there may be nothing to write back to
    }
    const design =
      original === undefined
        ? designWithout(project, task, key)
        : toDesign(task, { [key]: original })
    if (!design) throw new Error(NO_ORIGINAL)
    const designs = [design]
    const next = await requests!.applyDesigns({ sessionId, revision, designs })
    if (!session.isOpen()) return
    followWrite(revision, next.revision, ({ draftId, localEdit: { committedPatch } }) =>
      committedPatch && draftId === task.draftId ? without(committedPatch, key) : committedPatch,
    )
  }

  /** Brings back an original value that can't be named, if the project keeps the changed one beside the source. */
  function designWithout(
    project: VideoProject,
    task: LocalTask,
    key: Design,
  ): VideoDesign | undefined {
    const edit = savedEditOf(project, task.localEdit.writeTarget)
    if (edit?.patch[key] === undefined) return
    const { patch, original = {} } = edit
    const { text } = original
    const replaces = { instance: edit.instance, patch, ...(text !== undefined && { text }) }
    return { ...toDesign(task, without(patch, key)), original, replaces }
  }

  function removeField(draftId: string, key: Design, { before, after }: ReviewRow) {
    const task = findRecord(draftId)
    if (!task) return // another view has removed it already
    const edit = task.localEdit
    const initial = {
      ...without(edit.initial, key),
      ...(before !== undefined && { [key]: before }),
    }
    const patch = without(edit.patch, key)
    const committedPatch = edit.committedPatch && without(edit.committedPatch, key)
    const index = session.now.queue.indexOf(task)
    session.set({ removed: { task, field: key, after, index }, notice: '' })
    putRecord(localEditTask(task, { ...edit, initial, patch, committedPatch }))
    addTextStep(task, edit.patch, patch)
    closeEmptyQueue()
  }

  function removeNote(task: VideoTask) {
    const { queue } = session.now
    const index = queue.findIndex(({ draftId }) => draftId === task.draftId)
    if (index < 0) return
    session.clearSelection()
    session.set({ removed: { task, index }, notice: '' })
    storeQueue(queue.toSpliced(index, 1))
    closeEmptyQueue()
  }

  function restoreRemovedTask() {
    const { now } = session
    const { removed, state } = now
    if (isEditingLocked(now)) return notifyReadOnly()
    if (!removed || !state) return
    const { task, index, field, after } = removed
    if (!isLocalTask(task)) {
      if (insertTask(task, index)) session.set({ removed: undefined })
      return
    }
    const key = field as Design
    if (readyTextOf(now)?.draftId === task.draftId) {
      fields.change(key, after as string | number)
      return session.set({ removed: undefined })
    }
    const gone = recallRecord(task.draftId) ?? task
    // The list may have got another record of the text meanwhile.
    const known = findRecord(draftIdOf(gone.revision, gone.localEdit.writeTarget))
    const { initial } = (known ?? gone).localEdit
    const patch = known?.localEdit.patch ?? {}
    try {
      const isOriginal = after === initial[key]
      const next = isOriginal ? without(patch, key) : { ...patch, [key]: after }
      changeText(known ?? gone, next, index)
      session.set({ removed: undefined })
    } catch (error) {
      session.set({ error: videoFailureMessage(error) })
    }
  }

  return {
    annotate,
    addOpenNote,
    reopenLeftNote,
    removeLocalTask,
    restoreRemovedTask,

    changeNote(note: string) {
      const key = session.now.selection?.noteKey
      session.changeSelection({ note, isNoteTyped: true })
      if (key) rememberTypedInput(key, note)
    },

    leaveNote() {
      const { selection } = session.now
      session.clearSelection()
      session.tellNoteLeft(selection)
    },

    /** Asks the agent to write older design overrides into the source. */
    requestMigration() {
      const { state, queue } = session.now
      const scene = state?.project.scenes[0]
      if (!state || !scene) return
      const { revision } = state
      const known = queue.find(task => task.legacyMigration && task.revision === revision)
      const task: VideoTask = {
        draftId: known?.draftId ?? crypto.randomUUID(),
        sessionId,
        revision,
        sceneId: scene.id,
        frame: 0,
        kind: 'instruction',
        legacyMigration: true,
        includeScreenshot: false,
        note: MIGRATION_NOTE,
      }
      try {
        const next = updateVideoTask(queue, task, known?.draftId)
        writeQueue(next)
        session.set({ queue: next, legacyOpen: false, queueOpen: true })
      } catch (error) {
        session.set({ error: videoFailureMessage(error) })
      }
    },
  }
}

/** Shows where the note has gone: a marker flies from the canvas to the count in the header. */
function flyToCount(elements: Session['elements']) {
  const root = elements.root.current
  const canvas = elements.canvas.current
  const count = root?.querySelector('[data-video-pending-count]')
  if (!root || !canvas || !count || matchMedia('(prefers-reduced-motion: reduce)').matches) return
  const from = canvas.getBoundingClientRect()
  const to = count.getBoundingClientRect()
  const marker = document.createElement('span')
  marker.className = 'video-note-flight'
  marker.setAttribute('aria-hidden', 'true')
  marker.style.left = `${from.left + from.width / 2}px`
  marker.style.top = `${from.top + from.height / 2}px`
  root.append(marker)
  const dx = to.left - from.left - from.width / 2
  const dy = to.top - from.top - from.height / 2
  const flight = marker.animate?.(
    [
      { transform: 'translate(0, 0) scale(1)', opacity: 1 },
      { transform: `translate(${dx}px, ${dy}px) scale(0.25)`, opacity: 0 },
    ],
    { duration: 820, easing: 'cubic-bezier(.2,0,0,1)' },
  )
  const remove = () => marker.remove()
  if (flight) flight.finished.then(remove, remove)
  else remove()
}
