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
  isEditingLocked,
  isReplacingText,
  type LocalTask,
  readyTextOf,
  sceneAt,
  type VideoTask,
} from './state'
import { nextTaskNumber } from './task-numbers'
import type { TextFields } from './text-fields'
import type { TextHistory } from './text-history'

const MIGRATION_NOTE =
  '请将附件 legacyEdits 中的旧设计覆盖迁移到原始 TSX/JSX 或 project.json 元素参数。逐项核对目标身份、原位移和样式，保留动画及多场景语义；验证预览与导出一致后再移除对应 transforms。无法确定目标或无法安全迁移的项目请保留原数据并说明，不要猜测覆盖新元素。'
const CANNOT_UNDO = '文字修改无法撤销，请重新打开对应文字后重试'

type Design = keyof VideoDesignPatch

export type Notes = ReturnType<typeof createNotes>

export function createNotes(
  session: Session,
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

  /** Puts the open note into the list, with each letter: however the user leaves it, it is there. */
  function putNote(): boolean {
    const { now } = session
    const { state, frame, selection, queue, previews } = now
    const scene = sceneAt(state?.project, frame)
    if (!state || !scene || !selection?.note.trim()) return false
    const { region, editingTask, note, element, target } = selection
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
      session.set({ error: videoFailureMessage(error) })
      return false
    }
    cells.batch = undefined
    if (!previews[task.draftId]) remember(task.draftId, point, number)
    storeQueue(next)
    session.changeSelection({ editingTask: task })
    return true
  }

  /** Makes the list what it was before the user opened the note. */
  function restoreNote() {
    const { editingTask, original } = session.now.selection ?? {}
    const others = session.now.queue.flatMap(task =>
      task.draftId === editingTask?.draftId ? (original ?? []) : task,
    )
    storeQueue(others)
    session.changeSelection({ editingTask: original })
  }

  function annotate() {
    if (!putNote()) return
    session.set({ queueOpen: false })
    session.clearSelection()
    session.set({ notice: '修改意见已加入，可在页头右上角统一提交' })
    requestAnimationFrame(() => flyToCount(session.elements))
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
    if (task.revision !== revision) await refresh() // others have just saved the film
    if (findRecord(task.draftId)?.revision !== revision) throw new Error(CANNOT_UNDO)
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
    removeLocalTask,
    restoreRemovedTask,

    changeNote(note: string) {
      session.changeSelection({ note })
      if (!putNote()) restoreNote()
    },

    /** Gives up what the user has written. He can bring back a new note. */
    takeOutNote() {
      const { editingTask, original, note } = session.now.selection ?? {}
      if (original) restoreNote()
      else if (editingTask && note?.trim()) return removeNote(editingTask)
      session.clearSelection()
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
