/**
 * The list "待提交修改": notes for the agent and pending changes of texts, kept in the page's storage until a new version
 * has taken them up. Two views of one project share it.
 */
import {
  parseVideoAnnotation,
  type VideoAnnotation,
  type VideoDesignPatch,
  type VideoWriteTarget,
} from '../../shared/videoEdit'
import { userVisibleFailureMessage } from './failures'
import {
  isEmpty,
  isLocalTask,
  isMissing,
  isSameText,
  localEditCommitPatch,
  localEditRecordCount,
  localEditTask,
  readLocalEdit,
  unwritten,
} from './local-edits'
import type { Session } from './session'
import { annotationTasks, type LocalTask, type VideoTask } from './state'

const MOST_TASKS = 50
/** So many missing changes are listed at once. They take no room from what the user adds. */
export const MOST_MISSING = 20
const MOST_STORED = MOST_TASKS + MOST_MISSING
/** As many as there can be steps to undo. */
const MOST_GONE = 100
const MOST_CHARACTERS = 1_000_000
const DELIVERY_ID = /^[a-f0-9-]{36}$/
export const QUEUE_FULL = '最多保留 50 条待提交修改，请先提交'
export const CHANGE_NOT_STORED = '待提交修改无法保存，请重试'
const NOT_STORED = '待提交批注无法保存，关闭工作区前请先提交'

/** Whether nothing is left of the changes, neither in the list nor in the project. */
const isNothing = ({ localEdit }: VideoTask) =>
  localEdit !== undefined && isEmpty(localEdit.patch) && !localEdit.applied

/** Whether the list takes no more changes and notes of the user. */
export const isFull = (queue: VideoTask[]) =>
  queue.filter(task => !isMissing(task)).length >= MOST_TASKS

/** Names the stored list, and the channel on which views tell each other what has changed in it. */
export const queueKey = (sessionId: string) => `lattice-video-annotations:${sessionId}`

export type Queue = ReturnType<typeof createQueue>

export function createQueue(session: Session) {
  const { sessionId } = session
  const key = queueKey(sessionId)
  /** The records that have left the list, as they were last: undo, redo and "restore" can bring them back. */
  const gone = new Map<string, LocalTask>()
  session.set({ queue: readVideoTasks(sessionId) })

  /** Shows the list at once. When it can't be stored, the user is told, and the stored one stays as it was. */
  function storeQueue(queue: VideoTask[], failure = NOT_STORED): boolean {
    const listed = new Set(queue.map(({ draftId }) => draftId))
    for (const draftId of listed) gone.delete(draftId)
    for (const task of session.now.queue.filter(isLocalTask))
      if (!listed.has(task.draftId)) keepGone(task)
    session.set({ queue })
    try {
      writeQueue(queue)
      return true
    } catch (error) {
      session.set({ error: userVisibleFailureMessage(error, failure) })
      return false
    }
  }

  /** Throws if the list is too long to be read again. The stored list then stays as it was. */
  function writeQueue(queue: VideoTask[]) {
    if (!queue.length) return localStorage.removeItem(key)
    const text = JSON.stringify(queue)
    if (text.length > MOST_CHARACTERS || queue.length > MOST_STORED) throw new Error(NOT_STORED)
    localStorage.setItem(key, text)
  }

  function keepGone(task: LocalTask) {
    gone.delete(task.draftId)
    gone.set(task.draftId, task)
    if (gone.size > MOST_GONE) gone.delete(gone.keys().next().value!)
  }

  const findRecord = (draftId: string) =>
    session.now.queue.filter(isLocalTask).find(task => task.draftId === draftId)

  /** Stores the record, or takes it out of the list when nothing is left of it. Throws when the list is full. */
  function putRecord(task: LocalTask, index = session.now.queue.length) {
    const { queue } = session.now
    const at = queue.findIndex(({ draftId }) => draftId === task.draftId)
    if (isNothing(task)) {
      if (at >= 0) storeQueue(queue.toSpliced(at, 1), CHANGE_NOT_STORED)
      return keepGone(task)
    }
    if (at < 0 && isFull(queue)) throw new Error(QUEUE_FULL)
    storeQueue(at < 0 ? queue.toSpliced(index, 0, task) : queue.with(at, task), CHANGE_NOT_STORED)
  }

  return {
    findRecord,
    putRecord,

    /** Returns the record also when it has left the list. */
    recallRecord: (draftId: string) => findRecord(draftId) ?? gone.get(draftId),

    /** Names the record of a text that the picture shows at this revision, also of one that can be brought back. */
    draftIdOf(revision: string, target: VideoWriteTarget): string {
      const records = [...session.now.queue, ...[...gone.values()].reverse()]
      const known = records.find(task => isSameText(task, revision, target))
      return known?.draftId ?? crypto.randomUUID()
    },

    /** Gives the text's record this patch. Throws if this is impossible. */
    putText(text: LocalTask, patch: VideoDesignPatch, index?: number) {
      const known = findRecord(text.draftId)
      const edit = known?.localEdit ?? unwritten(text.localEdit)
      const task = localEditTask(text, { ...edit, patch })
      if (task.localEdit.applied) localEditCommitPatch(task.localEdit)
      if (!known || JSON.stringify(known) !== JSON.stringify(task)) putRecord(task, index)
    },

    /** Changes all tasks, also records that can still be brought back. Those without a result leave the list. */
    changeTasks(change: (task: VideoTask) => VideoTask | undefined) {
      for (const [draftId, task] of gone) gone.set(draftId, (change(task) ?? task) as LocalTask)
      const { queue } = session.now
      const changed = queue.flatMap(task => change(task) ?? [])
      const next = changed.filter(task => !isNothing(task))
      if (next.length < queue.length || next.some((task, index) => task !== queue[index]))
        storeQueue(next)
      for (const task of changed.filter(isLocalTask)) if (isNothing(task)) keepGone(task)
    },

    storeQueue,
    writeQueue,

    /** Puts a removed task back; false, with a message, when the list is full. */
    insertTask(task: VideoTask, index: number): boolean {
      const { queue } = session.now
      if (isFull(queue)) {
        session.set({ error: QUEUE_FULL })
        return false
      }
      storeQueue(queue.toSpliced(index, 0, task))
      return true
    },

    closeEmptyQueue() {
      if (!localEditRecordCount(session.now.queue)) session.set({ queueOpen: false })
    },

    /** The notes that the agent has dealt with, by the ids under which they were handed over. */
    removeResolvedNotes(ids: string[]) {
      const { queue, submission } = session.now
      const left = queue.filter(({ deliveryId }) => !deliveryId || !ids.includes(deliveryId))
      if (left.length === queue.length) return
      storeQueue(left)
      session.cells.batch = undefined
      session.set({
        notice: '已处理的修改意见已移除',
        ...(!annotationTasks(left).length && { queueOpen: false }),
        ...(submission?.status === 'copy' && { submission: { ...submission, status: 'resolved' } }),
      })
    },

    /**
     * Tells other views of this project what has changed, and they store it too. Each has a copy of the storage, so
     * that of two views that write at once one would undo what the other has written.
     */
    watchQueue() {
      let known = session.now.queue
      const views = new BroadcastChannel(key)
      views.onmessage = ({ data }: MessageEvent<QueueChange>) => {
        known = withChange(session.now.queue, data)
        storeQueue(known)
      }
      session.effect(
        () => [],
        () => () => views.close(),
      )
      session.effect(
        ({ queue }) => [queue],
        () => {
          const { queue } = session.now
          if (queue !== known) views.postMessage(changeBetween(known, queue))
          known = queue
        },
      )
    },
  }
}

interface QueueChange {
  /** New and changed tasks, with their places in the list. */
  tasks: [index: number, task: VideoTask][]
  removed: string[]
}

function changeBetween(before: VideoTask[], after: VideoTask[]): QueueChange {
  const left = new Set(after.map(({ draftId }) => draftId))
  return {
    tasks: [...after.entries()].filter(([, task]) => !before.includes(task)),
    removed: before.map(({ draftId }) => draftId).filter(id => !left.has(id)),
  }
}

function withChange(queue: VideoTask[], { tasks, removed }: QueueChange): VideoTask[] {
  const next = queue.filter(({ draftId }) => !removed.includes(draftId))
  for (const [index, task] of tasks) {
    const known = next.findIndex(({ draftId }) => draftId === task.draftId)
    next.splice(known < 0 ? index : known, known < 0 ? 0 : 1, task)
  }
  return next
}

/** A damaged list reads as empty, and stays in storage until the next write. */
export function readVideoTasks(sessionId: string, stored?: string): VideoTask[] {
  try {
    const text = stored ?? localStorage.getItem(queueKey(sessionId)) ?? '[]'
    if (text.length > MOST_CHARACTERS) return []
    const value: unknown = JSON.parse(text)
    if (!Array.isArray(value) || value.length > MOST_STORED) return []
    return value
      .map(entry => ({
        stored: entry as Partial<VideoTask>,
        annotation: parseVideoAnnotation(entry),
      }))
      .filter(({ annotation }) => annotation.sessionId === sessionId)
      .flatMap(({ stored, annotation }) => readTask(stored, annotation) ?? [])
  } catch {
    return []
  }
}

function readTask(stored: Partial<VideoTask>, annotation: VideoAnnotation): VideoTask | undefined {
  const { localEdit: storedEdit, deliveryId } = stored
  const localEdit = storedEdit === undefined ? undefined : readLocalEdit(storedEdit)
  if (storedEdit !== undefined && !localEdit) return
  return {
    ...annotation,
    draftId: annotation.draftId ?? crypto.randomUUID(),
    ...(localEdit && { localEdit }),
    ...(typeof deliveryId === 'string' && DELIVERY_ID.test(deliveryId) && { deliveryId }),
  }
}

/** An edited task keeps its place and id; a second replacement of one text takes the first one's place. */
export function updateVideoTask(
  tasks: VideoTask[],
  next: VideoTask,
  editedId?: string,
): VideoTask[] {
  const isReplaced = (task: VideoTask) =>
    editedId
      ? task.draftId === editedId
      : next.kind === 'replace-text' &&
        task.kind === 'replace-text' &&
        task.revision === next.revision &&
        taskTarget(task) === taskTarget(next)
  const index = tasks.findIndex(isReplaced)
  if (index >= 0) return tasks.with(index, { ...next, draftId: tasks[index]!.draftId })
  if (isFull(tasks)) throw new Error(QUEUE_FULL)
  return [...tasks, next]
}

/** A text that is the same for all tasks about one place. */
export function taskTarget({
  sceneId,
  elementId,
  sourceId,
  target,
  region,
  frame,
}: Pick<
  VideoAnnotation,
  'sceneId' | 'elementId' | 'sourceId' | 'target' | 'region' | 'frame'
>): string {
  const isRegion = !elementId && !target && !sourceId
  return [
    sceneId,
    elementId ?? '',
    sourceId ?? '',
    target?.path.join('/') ?? '',
    target?.signature ?? '',
    isRegion && region ? JSON.stringify(region) : '',
    frame,
  ].join(':')
}
