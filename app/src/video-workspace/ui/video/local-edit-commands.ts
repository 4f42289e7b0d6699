/**
 * From the text editor's draft to the film: a draft becomes a record of the list, the preview shows all records, and
 * one batch writes them to the project.
 */
import type {
  VideoDesign,
  VideoDesignPatch,
  VideoState,
  VideoWriteTarget,
} from '../../shared/videoEdit'
import { videoFailureMessage } from './failures'
import {
  isEmpty,
  isUncommitted,
  localEditCommitPatch,
  localEditIdentity,
  localEditTask,
  videoDesignDraftKey,
} from './local-edits'
import { QUEUE_FULL } from './queue'
import { cutToCanvas } from './region'
import type { SelectedText, Workspace } from './session'
import {
  isBusy,
  isEditingLocked,
  scenesWithStarts,
  type VideoLocalEdit,
  type VideoTask,
  type WorkspaceState,
} from './state'

const MOST_TASKS = 50
const NOT_STORED = '待提交修改无法保存，请重试'

type LocalTask = VideoTask & { localEdit: VideoLocalEdit }
export const isLocalTask = (task: VideoTask): task is LocalTask => task.localEdit !== undefined

export const toDesign = (
  task: LocalTask,
  patch = localEditCommitPatch(task.localEdit),
): VideoDesign => ({
  ...task.localEdit.writeTarget,
  target: task.target!,
  patch,
  original: { ...task.localEdit.initial, ...task.localEdit.committedPatch },
})

/** Whether the open text editor holds what a new revision of the project would drop. */
export function hasDirectInput(now: WorkspaceState, task: VideoTask | undefined): boolean {
  const hasChanges = task?.localEdit !== undefined && isUncommitted(task.localEdit)
  return now.quickText && (hasChanges || !now.directDraft.valid)
}

export function createLocalEditCommands(workspace: Workspace) {
  const { cells, sessionId, requests } = workspace

  /** The record of that text at the open revision. */
  function findLocalEdit(writeTarget: VideoWriteTarget): VideoTask | undefined {
    const { queue, state } = workspace.now
    const identity = localEditIdentity(writeTarget)
    return queue.find(
      ({ revision, localEdit }) =>
        revision === state?.revision &&
        localEdit &&
        localEditIdentity(localEdit.writeTarget) === identity,
    )
  }

  function updateDirectDraft(draft: VideoDesignPatch, isValid: boolean) {
    const { now } = workspace
    if (isEditingLocked(now)) return
    const known = now.directDraft
    if (known.valid !== isValid || JSON.stringify(known.patch) !== JSON.stringify(draft))
      workspace.set({ directDraft: { patch: draft, valid: isValid } })
    const { state, writeTarget, target, quickText, queue } = now
    if (!isValid || !state || !writeTarget || !target || !quickText) return

    const prior = findLocalEdit(writeTarget)
    const initial = prior?.localEdit?.initial ?? now.designInitial
    const original = initial as Record<string, unknown>
    const patch: VideoDesignPatch = Object.fromEntries(
      Object.entries(draft).filter(([key, value]) => value !== original[key]),
    )
    if (prior?.localEdit?.applied)
      try {
        localEditCommitPatch({ ...prior.localEdit, patch })
      } catch (error) {
        return workspace.set({
          error: videoFailureMessage(error),
          directDraft: { patch: draft, valid: false },
        })
      }
    const isNothing = isEmpty(patch) && !prior?.localEdit?.applied
    if (isNothing) {
      if (prior)
        workspace.storeQueue(
          queue.filter(task => task !== prior),
          NOT_STORED,
        )
      return
    }
    const region = prior?.region ?? cutToCanvas(now.wholeRegion ?? now.region!)
    const task: VideoTask = {
      ...prior,
      sessionId,
      revision: state.revision,
      sceneId: writeTarget.sceneId,
      frame: prior?.frame ?? writeTarget.frame,
      ...(writeTarget.elementId && { elementId: writeTarget.elementId }),
      target,
      ...(region && { region }),
      ...now.selectionContext,
      draftId: prior?.draftId ?? crypto.randomUUID(),
      kind: 'instruction',
      note: '文字与样式修改',
      localEdit: {
        ...(prior?.localEdit ?? { writeTarget, initial, ...spanOf(state, writeTarget) }),
        patch,
      },
    }
    if (prior && JSON.stringify(prior) === JSON.stringify(task)) return
    if (!prior && queue.length >= MOST_TASKS) return workspace.set({ error: QUEUE_FULL })
    const next = prior ? queue.with(queue.indexOf(prior), task) : [...queue, task]
    if (workspace.storeQueue(next, NOT_STORED))
      localStorage.removeItem(videoDesignDraftKey(sessionId, state.revision, writeTarget))
  }

  /**
   * Writes all pending records, or one of them with the steps that led to it, in one batch. Returns the state of the
   * project after it.
   */
  async function commitLocalText(draftId?: string, steps: VideoDesignPatch[] = []) {
    const { revision, ...rest } = await requests!.open({ sessionId })
    const state: VideoState = { revision, ...rest }
    if (!workspace.isOpen()) return state
    const pending = workspace.now.queue
      .filter(isLocalTask)
      .filter(task => (!draftId || task.draftId === draftId) && isUncommitted(task.localEdit))
    if (!pending.length) return state
    if (pending.some(task => task.revision !== revision))
      throw new Error('文字修改无法应用，请重新打开对应文字后重试')
    const recordSteps = draftId !== undefined && pending.length === 1 && steps.length > 1
    const designs = recordSteps
      ? steps.map(step => toDesign(pending[0]!, patchOfStep(pending[0]!.localEdit, step)))
      : pending.map(task => toDesign(task))
    const next = await requests!.applyDesigns({
      sessionId,
      revision,
      designs,
      ...(recordSteps && { recordSteps }),
    })
    if (!workspace.isOpen()) return next
    const written = new Map(pending.map(task => [task.draftId, task.localEdit.patch]))
    workspace.storeQueue(
      workspace.now.queue.flatMap(task => {
        const moved = task.revision === revision ? { ...task, revision: next.revision } : task
        const patch = written.get(task.draftId)
        if (!patch || !task.localEdit) return moved
        if (isEmpty(patch)) return [] // it only brought back what was there at first
        return localEditTask(moved, { ...task.localEdit, applied: true, committedPatch: patch })
      }),
    )
    cells.directInputDirty = false
    await workspace.refresh()
    return next
  }

  async function changeHistory(direction: 'undo' | 'redo') {
    const { now } = workspace
    if (isEditingLocked(now)) return workspace.notifyReadOnly()
    const { state } = now
    if (isBusy(now) || now.suspended || now.drawing || !state) return
    if (cells.textEditor?.[direction]()) return
    if (!(direction === 'undo' ? state.canUndo : state.canRedo)) return
    await workspace.action(async () => {
      await requests!.history({ sessionId, revision: state.revision, direction })
      cells.directInputDirty = false
      await workspace.refresh()
    })
  }

  function postLocalDesigns() {
    const { state, queue } = workspace.now
    if (!state) return
    const { revision } = state
    const edits = queue
      .filter(isLocalTask)
      .filter(task => task.revision === revision)
      .map(({ localEdit, target }) => ({
        ...localEdit,
        patch: localEditCommitPatch(localEdit),
        target,
      }))
    workspace.post({ type: 'local-designs', revision, edits })
  }

  return {
    findLocalEdit,
    updateDirectDraft,
    commitLocalText,
    changeHistory,
    postLocalDesigns,

    /** Writes the open text to the project now. */
    saveDirectText(patch: VideoDesignPatch, steps?: VideoDesignPatch[]) {
      const { now } = workspace
      if (isEditingLocked(now)) return workspace.notifyReadOnly()
      if (!now.writeTarget || !now.state) return
      updateDirectDraft(patch, true)
      const task = findLocalEdit(now.writeTarget)
      if (!task) return
      workspace.action(async () => {
        const { project } = await commitLocalText(task.draftId, steps)
        if (!workspace.isOpen()) return
        workspace.storeQueue(workspace.now.queue.filter(({ draftId }) => draftId !== task.draftId))
        workspace.clearSelection(project)
        workspace.set({ notice: '文字修改已应用' })
      })
    },

    /** A record of an older revision takes up the text as it is now. Returns it, unless nothing of it is left. */
    rebindLocalEdit(task: VideoTask, selected: SelectedText): VideoTask | undefined {
      const { queue, state } = workspace.now
      const index = queue.findIndex(({ draftId }) => draftId === task.draftId)
      const { writeTarget, target, region, initial } = selected
      const { applied: _, committedPatch: __, ...edit } = task.localEdit!
      const isNothing = isEmpty(edit.patch)
      const bound: VideoTask = {
        ...task,
        revision: state!.revision,
        target,
        region,
        localEdit: { ...edit, writeTarget, initial },
      }
      if (index >= 0)
        workspace.storeQueue(
          isNothing ? queue.toSpliced(index, 1) : queue.with(index, bound),
          NOT_STORED,
        )
      return isNothing ? undefined : bound
    },

    watchLocalEdits() {
      workspace.effect(
        now => [now.quickText, now.directDraft, now.queue, now.state, now.writeTarget],
        () => {
          const { writeTarget } = workspace.now
          const task = writeTarget && findLocalEdit(writeTarget)
          cells.directInputDirty = hasDirectInput(workspace.now, task)
        },
      )
      workspace.effect(
        ({ queue, state, url }) => [queue, state?.revision, url],
        () => postLocalDesigns(),
      )
    },
  }
}

/** An empty step of a record that was never written stands for the untouched source. */
function patchOfStep(edit: VideoLocalEdit, patch: VideoDesignPatch): VideoDesignPatch {
  return isEmpty(patch) && !edit.applied ? {} : localEditCommitPatch({ ...edit, patch })
}

/** The frames on which the text shows: its clip within its scene. */
function spanOf({ project }: VideoState, target: VideoWriteTarget) {
  const { scene, start } = scenesWithStarts(project).find(
    ({ scene }) => scene.id === target.sceneId,
  )!
  const { frame, localFrame = 0, localDurationFrames = scene.durationFrames } = target
  const from = target.localDurationFrames ? Math.max(start, frame - localFrame) : start
  return { start: from, end: Math.min(start + scene.durationFrames, from + localDurationFrames) }
}
