/**
 * The steps of undo and redo. First come the changes of texts that the list holds, newest first, then the project's own
 * history, in which the host keeps a step for each write.
 */
import { parseVideoDesignPatch, type VideoDesignPatch } from '../../shared/videoEdit'
import {
  changedKeys,
  changedLabels,
  isEmpty,
  isHidden,
  isLocalTask,
  isSamePatch,
  localEditTask,
  nameOf,
  stateOf,
  without,
} from './local-edits'
import type { Queue } from './queue'
import type { Session } from './session'
import type { DesignKey, LocalTask, VideoLocalEdit } from './state'

const MOST_STEPS = 100
/** The host writes at most this many steps of a text to the project's history. */
const MOST_SAVED_STEPS = 11

export type Direction = 'undo' | 'redo'

interface TextStep {
  /** Of the text's record. */
  draftId: string
  name: string
  before: VideoDesignPatch
  after: VideoDesignPatch
  /** The waiting record whose changes the text has taken over. */
  taken?: string
  /** The project has the change. */
  isWritten?: boolean
}

export type TextHistory = ReturnType<typeof createTextHistory>

export function createTextHistory(session: Session, queue: Queue) {
  const { changeTasks, findRecord, putText, recallRecord, storeQueue } = queue
  let done: TextStep[] = []
  let undone: (TextStep | 'project')[] = []
  /** The writes of the list that aren't undone: the project's revision before each, and what had been given up by then. */
  const writes: { from: string; givenUp: TextStep[] }[] = []
  /**
   * True after an undo that the picture has asked for. The film's own code could be behind it, so a version that it has
   * taken back can be redone even after further changes.
   */
  let isVersionKept = false
  /** While set, successive changes are joined to one step, which is kept here. */
  let joined: { step?: TextStep } | undefined
  /** By revision: the changes that the project had of each listed text, and the names of the texts last written. */
  const versions = new Map<string, { held: Map<string, VideoDesignPatch>; about: string }>()

  /** The text's changes after the step. Undefined if they were changed otherwise, so that the step is skipped. */
  function patchAfter(
    { draftId, before, after, taken, isWritten }: TextStep,
    direction: Direction,
  ): VideoDesignPatch | undefined {
    const isUndo = direction === 'undo'
    const [from, to] = isUndo ? [after, before] : [before, after]
    if (taken && !isUndo && !findRecord(taken)) return // it has gone elsewhere
    const patch = findRecord(draftId)?.localEdit.patch
    // A text that was saved since, in another view, is left as it is.
    if (!patch)
      return isEmpty(from) && !isWritten && !recallRecord(draftId)!.localEdit.applied
        ? to
        : undefined
    const keys = changedKeys(from, to)
    const others = Object.entries(patch).filter(([key]) => !keys.includes(key as DesignKey))
    const own = Object.entries(to).filter(([key]) => keys.includes(key as DesignKey))
    const isDue = keys.every(key => patch[key] === from[key])
    return isDue ? (Object.fromEntries([...others, ...own]) as VideoDesignPatch) : undefined
  }

  /** Records without a known step, as after a restart, are undone as a whole. */
  const wholeRecords = (): TextStep[] =>
    session.now.queue
      .filter(isLocalTask)
      .filter(task => {
        const { revision, localEdit } = task
        const isShown = revision === session.now.state?.revision || !localEdit.applied
        return isShown && !isEmpty(localEdit.patch) && stateOf(task) !== 'missing'
      })
      .map(task => stepOf(task, {}, task.localEdit.patch))

  /** Takes the newest step of the open text, or of any text, and returns it. The caller takes the project's steps. */
  function stepText(direction: Direction, isOpenText: boolean) {
    const { state, selection } = session.now
    const isUndo = direction === 'undo'
    const step = (isUndo ? [...wholeRecords(), ...done] : undone).findLast(step => {
      if (step === 'project') return !isOpenText && state!.canRedo
      if (isOpenText && step.draftId !== selection?.draftId) return false
      // The user means what he sees, such as a change that the last film has.
      const listed = findRecord(step.draftId)
      const isUnseen = listed
        ? isHidden(listed, state!.revision)
        : writes.at(-1)?.givenUp.includes(step)
      if (isUndo && state!.canUndo && isUnseen) return false
      const task = recallRecord(step.draftId)
      const patch = task && patchAfter(step, direction)
      if (!patch) return false
      try {
        putText(task, patch)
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
    if (step.taken) moveTaken(step.taken, step.draftId, isUndo)
    isVersionKept &&= undone.length > 0
    return step
  }

  /** A change that was taken over waits again, or no longer. Only the text that has it replaces it in the project. */
  function moveTaken(draftId: string, taker: string, isWaiting: boolean) {
    const task = recallRecord(draftId)
    const replaces = task?.localEdit.replaces
    changeTasks(other => {
      if (!replaces || !isLocalTask(other) || other.draftId !== taker) return other
      const edit = without(other.localEdit, 'replaces')
      return { ...other, localEdit: isWaiting ? edit : { ...edit, replaces } }
    })
    const others = session.now.queue.filter(task => task.draftId !== draftId)
    storeQueue(isWaiting && task ? [...others, task] : others)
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
    changeTasks(task => {
      if (task.revision !== from) return task
      if (!isLocalTask(task)) return { ...task, revision: to }
      const edit = task.localEdit
      if (!findRecord(task.draftId)) return { ...task, revision: to }
      const { committedPatch: old = {} } = edit
      const committedPatch = holds(task) ?? {}
      before.set(task.draftId, old)
      after.set(task.draftId, committedPatch)
      if (!isSamePatch(old, committedPatch)) {
        written.push(nameOf(task))
        for (const step of steps)
          if (step.draftId === task.draftId) step.isWritten = !isEmpty(committedPatch)
      }
      const patch = withUnknownOriginals({ ...edit, committedPatch })
      return localEditTask({ ...task, revision: to }, { ...edit, patch, committedPatch })
    })
    versions.set(from, { about: '', ...versions.get(from), held: before })
    versions.set(to, { about: written.join('、'), ...versions.get(to), held: after })
  }

  /**
   * To be called before the list's changes are written to this revision. An undo then first takes those back, and only
   * after them what was given up earlier.
   */
  function markGivenUp(from: string) {
    writes.push({ from, givenUp: done.filter(({ draftId }) => !findRecord(draftId)) })
  }

  return {
    followWrite,
    markGivenUp,
    stepText,

    keepUndoneVersion() {
      isVersionKept = true
    },

    /** Adds a change by the user. After it, no earlier change of a text can be redone. */
    addTextStep(
      task: LocalTask,
      before: VideoDesignPatch,
      after: VideoDesignPatch,
      taken?: string,
    ) {
      if (isSamePatch(before, after) && !taken) return
      undone = undone.filter(step => isVersionKept && step === 'project')
      const last = joined?.step
      const isMore = last && last === done.at(-1) && last.draftId === task.draftId
      const step = {
        ...stepOf(task, isMore ? last.before : before, after),
        taken: taken ?? (isMore ? last.taken : undefined),
      }
      done = [...(isMore ? done.slice(0, -1) : done), step].slice(-MOST_STEPS)
      if (joined) joined.step = step
    },

    /** Joins all changes to one step, until this is called with false. */
    joinTextSteps(isJoined: boolean) {
      joined = isJoined ? {} : undefined
    },

    /** Names the waiting record whose changes the text has taken over last. */
    takenBy: ({ draftId }: LocalTask) =>
      done.findLast(step => step.draftId === draftId && step.taken)?.taken,

    /** The states of the text since it was written last, oldest first. The last one is what the list shows. */
    stepsToWrite({ draftId, localEdit }: LocalTask) {
      const states = done
        .filter(step => !step.isWritten && step.draftId === draftId)
        .map(({ after }) => after)
      return [...states.slice(0, -1), localEdit.patch].slice(-MOST_SAVED_STEPS)
    },

    /** The project has gone back or forward by one step. Returns the names of the texts that this has changed. */
    followProjectStep(direction: Direction, from: string, to: string): string {
      followWrite(from, to, ({ draftId }) => versions.get(to)?.held.get(draftId))
      const isUndo = direction === 'undo'
      if (isUndo) {
        undone.push('project')
        if (writes.at(-1)?.from === to) writes.pop()
      } else {
        markGivenUp(from)
        if (undone.includes('project')) undone.splice(undone.lastIndexOf('project'), 1)
      }
      return versions.get(isUndo ? from : to)!.about
    },
  }
}

const stepOf = (task: LocalTask, before: VideoDesignPatch, after: VideoDesignPatch): TextStep => ({
  draftId: task.draftId,
  name: nameOf(task),
  before,
  after,
})

export const describeStep = ({ name, before, after }: TextStep) =>
  `${name}的${changedLabels(before, after).join('、')}`

/** A written property stays in the patch if nothing could take it back. */
function withUnknownOriginals({ patch, committedPatch, initial }: VideoLocalEdit) {
  const written = Object.entries(committedPatch ?? {}).filter(([key]) => !isWritable(initial, key))
  return { ...Object.fromEntries(written), ...patch }
}

/** A film's own value may lie outside what can be written, as the size of a text that is 600 px high. */
function isWritable(values: VideoDesignPatch, key: string): boolean {
  try {
    parseVideoDesignPatch({ [key]: values[key as DesignKey] })
    return true
  } catch {
    return false
  }
}
