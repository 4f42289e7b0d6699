/** What changes the project on the disk: writing the pending changes of texts, and going back or forward in its history. */
import type { VideoDesignPatch, VideoState } from '../../shared/videoEdit'
import { type LocalEditCommands, toDesign } from './local-edit-commands'
import {
  isEmpty,
  isLocalTask,
  isMissing,
  isUnwritten,
  listNames,
  localEditCommitPatch,
  nameOf,
} from './local-edits'
import type { Queue } from './queue'
import type { Refresh } from './refresh'
import type { Session } from './session'
import { isBusy, isDrawing, isEditingLocked, type LocalTask } from './state'
import type { TextFields } from './text-fields'
import { type Direction, describeStep, type TextHistory } from './text-history'

const OR_IN_LIST = '如有多处相同或已找不到，可在修改列表中继续编辑并点选文字，或撤销此项修改'
const VERBS = { undo: '撤销', redo: '重做' }

export type ProjectChanges = ReturnType<typeof createProjectChanges>

export function createProjectChanges(
  session: Session,
  { storeQueue }: Queue,
  { followProjectStep, stepsToWrite, stepText }: TextHistory,
  { followCommit, openText }: LocalEditCommands,
  fields: TextFields,
  { action, notifyReadOnly, refresh, runAlone }: Refresh,
) {
  const { sessionId, requests } = session
  /** Set while the project goes back or forward. The next key waits for it. */
  let projectStep: Promise<void> | undefined

  /** Returns the project's new state, which the picture shows then. */
  async function commitLocalText(only?: LocalTask): Promise<VideoState> {
    const { revision } = session.now.state ?? {}
    const next = await writeLocalText(only)
    if (session.isOpen() && next.revision !== revision) await refresh()
    return next
  }

  /** Writes all pending records to the project in one batch, or only the given one with the steps that led to it. */
  async function writeLocalText(only?: LocalTask): Promise<VideoState> {
    const shown = session.now.state?.revision
    const state = await requests!.open({ sessionId })
    if (!session.isOpen()) return state
    const { revision } = state
    const findPending = () =>
      session.now.queue
        .filter(isLocalTask)
        .filter(task => (only ? task.draftId === only.draftId : !isMissing(task)))
        .filter(({ localEdit }) => isUnwritten(localEdit))
    const isOlder = (task: LocalTask) => task.revision !== revision
    if (findPending().some(isOlder)) {
      session.clearSelection() // while a text is open, the new version isn't shown
      if (!only) await refresh()
      if (!session.isOpen()) return state
    }
    // Changes that wait only since this request stop it, so that the user hears of them. Of earlier ones he has been told.
    const versions = [shown, revision, session.now.state?.revision]
    const pending = findPending().filter(task => only || versions.includes(task.revision))
    if (!pending.length) return state
    const older = pending.filter(isOlder)
    if (older.length) {
      const names = listNames(older.map(nameOf))
      throw new Error(`文字修改无法应用，请重新打开对应文字${names}后重试。${OR_IN_LIST}`)
    }
    const steps = only ? stepsToWrite(only) : []
    const recordSteps = steps.length > 1
    const designs = recordSteps
      ? steps.map(step => toDesign(pending[0]!, patchOfStep(pending[0]!, step)))
      : pending.map(task => toDesign(task))
    const next = await requests!.applyDesigns({
      sessionId,
      revision,
      designs,
      ...(recordSteps && { recordSteps }),
    })
    if (!session.isOpen()) return next
    followCommit(pending, revision, next.revision)
    return next
  }

  async function stepProject(direction: Direction) {
    const { revision } = session.now.state!
    await requests!.history({ sessionId, revision, direction })
    const { revision: next } = await requests!.open({ sessionId })
    if (!session.isOpen()) return
    const about = followProjectStep(direction, revision, next)
    session.clearSelection()
    session.set({ notice: `已${VERBS[direction]}写入工程的修改${about && `：${about}`}` })
    await refresh()
  }

  return {
    commitLocalText,

    /** For whoever may rework the film from now on: he finds the user's words in it. What can't be written waits in the list. */
    async writeChanges() {
      if (!session.now.actionBusy) await runAlone(writeLocalText).catch(() => {})
    },

    /** Writes the open text to the project now. */
    async saveOpenText() {
      if (isEditingLocked(session.now)) return notifyReadOnly()
      const task = openText()
      if (!task || !isUnwritten(task.localEdit) || !fields.isValid()) return
      await action(async () => {
        const { project } = await commitLocalText(task)
        if (!session.isOpen()) return
        storeQueue(session.now.queue.filter(({ draftId }) => draftId !== task.draftId))
        session.clearSelection(project)
        session.set({ notice: '文字修改已应用' })
      })
    },

    async changeHistory(direction: Direction) {
      while (projectStep) await projectStep
      const { now } = session
      const { state, queue } = now
      if (isEditingLocked(now)) return notifyReadOnly()
      if (isBusy(now) || now.suspended || isDrawing(now) || !state) return
      if (fields.step(direction)) return
      const step = stepText(direction, false)
      if (step && step !== 'project')
        return session.set({ notice: `已${VERBS[direction]}${describeStep(step)}` })
      // A pending change means that the project's own undone steps can't be redone.
      const canRedo =
        state.canRedo &&
        (step === 'project' || !queue.filter(isLocalTask).some(task => !isMissing(task)))
      if (direction === 'undo' ? !state.canUndo : !canRedo) return
      projectStep = action(() => stepProject(direction)).finally(() => {
        projectStep = undefined
      })
      await projectStep
    },
  }
}

/** An empty step stands for the untouched source if the project has no change of the text yet. */
function patchOfStep({ localEdit }: LocalTask, patch: VideoDesignPatch): VideoDesignPatch {
  return isEmpty(patch) && !localEdit.applied ? {} : localEditCommitPatch({ ...localEdit, patch })
}
