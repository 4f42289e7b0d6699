/**
 * The steps of undo and redo. First come the changes of texts that the list holds, newest first, then the project's own
 * history, in which the host keeps a step for each write.
 */
import type { VideoDesignPatch } from '../../shared/videoEdit'
import {
  changedKeys,
  changedLabels,
  isEmpty,
  isLocalTask,
  isOffered,
  isSamePatch,
  isSameText,
  localEditTask,
  nameOf,
} from './local-edits'
import type { Queue } from './queue'
import type { Session } from './session'
import type { DesignKey, LocalTask, VideoLocalEdit } from './state'

const MOST_STEPS = 100
/** The host writes at most this many steps of a text to the project's history. */
const MOST_SAVED_STEPS = 11

export type Direction = 'undo' | 'redo'

interface TextStep {
  /** The text's record, to be put back when the list no longer has it. */
  task: LocalTask
  before: VideoDesignPatch
  after: VideoDesignPatch
  /** The project has the change. */
  isWritten?: boolean
}

export type TextHistory = ReturnType<typeof createTextHistory>

export function createTextHistory(workspace: Session, { findRecord, putText, storeQueue }: Queue) {
  let done: TextStep[] = []
  let undone: (TextStep | 'project')[] = []
  /**
   * True after an undo that the picture has asked for. The film's own code could be behind it, so what was undone can
   * be redone even after further changes.
   */
  let isUndoneKept = false
  /** While set, successive changes are joined to one step, which is kept here. */
  let joined: { step?: TextStep } | undefined
  /** By revision: the changes that the project had of each listed text, and the names of the texts last written. */
  const versions = new Map<string, { held: Map<string, VideoDesignPatch>; about: string }>()

  /** The text's changes after the step. Undefined if they were changed otherwise, so that the step is skipped. */
  function patchAfter({ task, before, after, isWritten }: TextStep, direction: Direction) {
    const isUndo = direction === 'undo'
    const [from, to] = isUndo ? [after, before] : [before, after]
    const record = findRecord(task.revision, task.localEdit.writeTarget)
    if (record) {
      const { patch } = record.localEdit
      const keys = changedKeys(from, to)
      const others = Object.entries(patch).filter(([key]) => !keys.includes(key as DesignKey))
      const own = Object.entries(to).filter(([key]) => keys.includes(key as DesignKey))
      const isDue = keys.every(key => patch[key] === from[key])
      return isDue ? (Object.fromEntries([...others, ...own]) as VideoDesignPatch) : undefined
    }
    const isStale = isUndo && task.revision !== workspace.now.state?.revision
    return isEmpty(from) && !isWritten && !isStale ? to : undefined
  }

  /** Records without a known step, as after a restart, are undone as a whole. */
  const wholeRecords = (): TextStep[] =>
    workspace.now.queue
      .filter(isLocalTask)
      .filter(
        ({ revision, localEdit }) =>
          revision === workspace.now.state?.revision || !localEdit.applied,
      )
      .filter(task => !isEmpty(task.localEdit.patch) && !isOffered(task))
      .map(task => ({ task, before: {}, after: task.localEdit.patch }))

  /** Takes the newest step of the open text, or of any text, and returns it. The caller takes the project's steps. */
  function stepText(direction: Direction, isOpenText: boolean) {
    const { state, selection } = workspace.now
    const writeTarget = selection?.writeTarget
    const isUndo = direction === 'undo'
    const step = (isUndo ? [...wholeRecords(), ...done] : undone).findLast(step => {
      if (step === 'project') return !isOpenText && state!.canRedo
      if (isOpenText && !(writeTarget && isSameText(step.task, state!.revision, writeTarget)))
        return false
      const patch = patchAfter(step, direction)
      if (!patch) return false
      try {
        putText(step.task, patch)
        return true
      } catch {
        return false // the original value is unknown here, so the project's history must undo the change
      }
    })
    if (!step || step === 'project') return step
    done = done.filter(other => other !== step)
    undone = undone.filter(other => other !== step)
    if (isUndo) undone.push(step)
    else done.push(step)
    isUndoneKept &&= undone.length > 0
    return step
  }

  /**
   * To be called when this editor has changed the project: records of the revision `from` then belong to `to`. `holds`
   * returns the changes that the project now has of a listed text.
   */
  function followWrite(
    from: string,
    to: string,
    holds: (task: LocalTask) => VideoDesignPatch | undefined,
  ) {
    const steps = [...done, ...undone].filter(step => step !== 'project')
    const before = new Map<string, VideoDesignPatch>()
    const after = new Map<string, VideoDesignPatch>()
    const written: string[] = []
    const queue = workspace.now.queue.flatMap(task => {
      if (task.revision !== from) return task
      if (!isLocalTask(task)) return { ...task, revision: to }
      const { committedPatch: old = {}, writeTarget } = task.localEdit
      const committedPatch = holds(task) ?? {}
      before.set(task.draftId, old)
      after.set(task.draftId, committedPatch)
      if (!isSamePatch(old, committedPatch)) {
        written.push(nameOf(task))
        for (const step of steps)
          if (isSameText(step.task, from, writeTarget)) step.isWritten = !isEmpty(committedPatch)
      }
      const patch = withUnknownOriginals({ ...task.localEdit, committedPatch })
      const edit = { ...task.localEdit, patch, committedPatch }
      const next = localEditTask({ ...task, revision: to }, edit)
      return isEmpty(next.localEdit.patch) && !next.localEdit.applied ? [] : next
    })
    for (const step of steps)
      if (step.task.revision === from) step.task = { ...step.task, revision: to }
    const { removed } = workspace.now
    if (removed?.task.revision === from)
      workspace.set({ removed: { ...removed, task: { ...removed.task, revision: to } } })
    versions.set(from, { about: '', ...versions.get(from), held: before })
    versions.set(to, { about: written.join('、'), ...versions.get(to), held: after })
    storeQueue(queue)
  }

  return {
    followWrite,
    stepText,

    keepUndone() {
      isUndoneKept = true
    },

    /** Adds a change by the user. After it, earlier undone steps can't be redone. */
    addTextStep(task: LocalTask, before: VideoDesignPatch, after: VideoDesignPatch) {
      if (isSamePatch(before, after)) return
      if (!isUndoneKept) undone = []
      const last = joined?.step
      const isMore = last && last === done.at(-1) && last.task.draftId === task.draftId
      const step = { task, before: isMore ? last.before : before, after }
      done = [...(isMore ? done.slice(0, -1) : done), step].slice(-MOST_STEPS)
      if (joined) joined.step = step
    },

    /** To be called when the text's record goes along into another version of the project. */
    moveTextSteps({ revision: from, localEdit }: LocalTask, revision: string) {
      for (const step of [...done, ...undone])
        if (step !== 'project' && isSameText(step.task, from, localEdit.writeTarget))
          step.task = { ...step.task, revision }
    },

    /** Joins all changes to one step, until this is called with false. */
    joinTextSteps(isJoined: boolean) {
      joined = isJoined ? {} : undefined
    },

    /** The states of the text since it was written last, oldest first. */
    stepsToWrite: ({ revision, localEdit }: LocalTask) =>
      done
        .filter(step => !step.isWritten && isSameText(step.task, revision, localEdit.writeTarget))
        .map(({ after }) => after)
        .slice(-MOST_SAVED_STEPS),

    /** The project has gone back or forward by one step. Returns the names of the texts that this has changed. */
    followProjectStep(direction: Direction, from: string, to: string): string {
      followWrite(from, to, ({ draftId }) => versions.get(to)?.held.get(draftId))
      const isUndo = direction === 'undo'
      if (isUndo) undone.push('project')
      else if (undone.includes('project')) undone.splice(undone.lastIndexOf('project'), 1)
      return versions.get(isUndo ? from : to)!.about
    },
  }
}

export const describeStep = ({ task, before, after }: TextStep) =>
  `${nameOf(task)}的${changedLabels(before, after).join('、')}`

/** A written property stays in the patch if nothing could take it back. */
function withUnknownOriginals({ patch, committedPatch, initial }: VideoLocalEdit) {
  const written = Object.entries(committedPatch ?? {}).filter(([key]) => !(key in initial))
  return { ...Object.fromEntries(written), ...patch }
}
