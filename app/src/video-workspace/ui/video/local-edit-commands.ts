/**
 * The changes of texts: each changed text has one record, a task of the list. The text editor changes it with each valid
 * entry, the preview shows all records, and one batch writes them to the project.
 */
import {
  isSameVideoText,
  type VideoDesign,
  type VideoDesignPatch,
  type VideoState,
  type VideoWriteTarget,
} from '../../shared/videoEdit'
import { videoFailureMessage } from './failures'
import {
  isEmpty,
  isLocalTask,
  isSameText,
  isUncommitted,
  listNames,
  localEditCommitPatch,
  localEditIdentity,
  localEditTask,
  nameOf,
  unwritten,
  wordsOf,
} from './local-edits'
import { MOST_TASKS, QUEUE_FULL } from './queue'
import { cutToCanvas } from './region'
import type { SelectedText, Using } from './session'
import {
  isEditingLocked,
  isTextOpen,
  type LocalTask,
  scenesWithStarts,
  type VideoTask,
  type WorkspaceState,
} from './state'

const NOT_STORED = '待提交修改无法保存，请重试'
const OR_IN_LIST = '如有多处相同或已找不到，可在修改列表中继续编辑并点选文字，或撤销此项修改'

export const toDesign = (
  task: LocalTask,
  patch = localEditCommitPatch(task.localEdit),
): VideoDesign => ({
  ...task.localEdit.writeTarget,
  target: task.target!,
  patch,
  original: { ...task.localEdit.initial, ...task.localEdit.committedPatch },
})

export function createLocalEditCommands(
  workspace: Using<
    | 'notifyReadOnly'
    | 'refresh'
    | 'action'
    | 'post'
    | 'clearSelection'
    | 'storeQueue'
    | 'followWrite'
    | 'addTextStep'
    | 'stepsToWrite'
    | 'isOpeningText'
    | 'text'
  >,
) {
  const { sessionId, requests } = workspace
  /** Remembered, since the text editor asks for the open text's record with every value that it shows. */
  let lastOpen: { now?: WorkspaceState; task?: LocalTask } = {}

  const findRecord = (revision: string, target: VideoWriteTarget) =>
    workspace.now.queue.filter(isLocalTask).find(task => isSameText(task, revision, target))

  function openText(): LocalTask | undefined {
    const { now } = workspace
    const { state, selection } = now
    const writeTarget = selection?.writeTarget
    if (lastOpen.now !== now)
      lastOpen = { now, task: writeTarget && state && findRecord(state.revision, writeTarget) }
    return lastOpen.task
  }

  /**
   * Whether a change that was made to an older version of the film surely belongs to this text. An element of the source is
   * named by its number, and every element behind a new line gets another number. So the text is recognised by its words,
   * but only if no other text has the same ones, neither now nor when the change was made.
   */
  function isChangeOf({ localEdit }: LocalTask, selected: SelectedText): boolean {
    const { writeTarget, initial, isOnlyText } = selected
    const { elementId } = writeTarget
    if (elementId !== localEdit.writeTarget.elementId) return false
    if (!elementId && !(isOnlyText && localEdit.isOnlyText !== false)) return false
    if (findRecord(workspace.now.state!.revision, writeTarget)) return false // has been changed anew
    const isSameName = localEditIdentity(localEdit.writeTarget) === localEditIdentity(writeTarget)
    // The film may have the change already, but another text may also have had its words before.
    const words = wordsOf(isSameName ? localEdit : { ...localEdit, patch: {} })
    return words.some(text => isSameVideoText(text, initial.text ?? ''))
  }

  /** Stores the patch in the text's record, and adds or removes that as needed. Throws if this is impossible. */
  function putText(text: LocalTask, patch: VideoDesignPatch, index = workspace.now.queue.length) {
    const { queue } = workspace.now
    const { revision, localEdit } = text
    const known = findRecord(revision, localEdit.writeTarget)
    const edit = known?.localEdit ?? unwritten(localEdit)
    const task = localEditTask(text, { ...edit, patch })
    if (task.localEdit.applied) localEditCommitPatch(task.localEdit)
    const isNothing = isEmpty(patch) && !task.localEdit.applied
    if (known && JSON.stringify(known) === JSON.stringify(task)) return
    if (known)
      workspace.storeQueue(
        isNothing ? queue.filter(other => other !== known) : queue.with(queue.indexOf(known), task),
        NOT_STORED,
      )
    else if (!isNothing) {
      if (queue.length >= MOST_TASKS) throw new Error(QUEUE_FULL)
      workspace.storeQueue(queue.toSpliced(index, 0, task), NOT_STORED)
    }
  }

  /** Changes a text for the user, as a step that can be undone. */
  function changeText(text: LocalTask, patch: VideoDesignPatch, index?: number) {
    const before = findRecord(text.revision, text.localEdit.writeTarget)?.localEdit.patch ?? {}
    putText(text, patch, index)
    workspace.addTextStep(text, before, patch)
  }

  /** Changes the open text. `draft` holds all its differences from the project. */
  function changeOpenText(draft: VideoDesignPatch) {
    const { now } = workspace
    const { state, selection } = now
    if (isEditingLocked(now) || !state || !selection?.writeTarget || !selection.target) return
    const { writeTarget, target, wholeRegion, context, isOnlyText } = selection
    const known = openText()
    const initial = known?.localEdit.initial ?? selection.initial!
    const region = known?.region ?? cutToCanvas(wholeRegion)
    const task: LocalTask = {
      ...known,
      sessionId,
      revision: state.revision,
      sceneId: writeTarget.sceneId,
      frame: known?.frame ?? writeTarget.frame,
      ...(writeTarget.elementId && { elementId: writeTarget.elementId }),
      target,
      ...(region && { region }),
      ...context,
      draftId: known?.draftId ?? crypto.randomUUID(),
      kind: 'instruction',
      note: '文字与样式修改',
      localEdit: known?.localEdit ?? {
        writeTarget,
        initial,
        patch: {},
        isOnlyText,
        ...spanOf(state, writeTarget),
      },
    }
    const original = initial as Record<string, unknown>
    const changes = Object.entries(draft).filter(([key, value]) => value !== original[key])
    try {
      changeText(task, Object.fromEntries(changes))
    } catch (error) {
      workspace.set({ error: videoFailureMessage(error) })
      throw error
    }
  }

  /**
   * Writes all pending records to the project in one batch, or only the given one with the steps that led to it.
   * Returns the project's new state.
   */
  async function commitLocalText(only?: LocalTask): Promise<VideoState> {
    const state = await requests!.open({ sessionId })
    if (!workspace.isOpen()) return state
    const { revision } = state
    const findPending = () =>
      workspace.now.queue
        .filter(isLocalTask)
        .filter(task => (!only || task.draftId === only.draftId) && isUncommitted(task.localEdit))
    const isOlder = (task: LocalTask) => task.revision !== revision
    if (findPending().some(isOlder)) {
      workspace.clearSelection() // while a text is open, the new version isn't shown
      if (!only) await workspace.refresh()
      if (!workspace.isOpen()) return state
    }
    const pending = findPending()
    if (!pending.length) return state
    const older = pending.filter(isOlder)
    if (older.length) {
      const names = listNames(older.map(nameOf))
      throw new Error(`文字修改无法应用，请重新打开对应文字${names}后重试。${OR_IN_LIST}`)
    }
    const steps = only ? workspace.stepsToWrite(only) : []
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
    if (!workspace.isOpen()) return next
    followCommit(pending, revision, next.revision)
    await workspace.refresh()
    return next
  }

  function followCommit(tasks: LocalTask[], from: string, to: string) {
    const written = new Map(tasks.map(task => [task.draftId, task.localEdit.patch]))
    workspace.followWrite(
      from,
      to,
      ({ draftId, localEdit }) => written.get(draftId) ?? localEdit.committedPatch,
    )
  }

  /**
   * Finds changes that are in the project without this page knowing it: the client ended before the answer came, or
   * another view wrote them while the user was typing here. The project's history tells which these are.
   */
  async function followUnheardWrite({ revision }: VideoState) {
    const older = workspace.now.queue
      .filter(isLocalTask)
      .filter(task => task.revision !== revision && isUncommitted(task.localEdit))
    const answers = await Promise.all(
      older.map(task => isWritten(task, revision).catch(() => undefined)), // its text is gone
    )
    if (!workspace.isOpen()) return
    const written = older.filter((_, index) => answers[index])
    for (const [from, tasks] of Map.groupBy(written, task => task.revision))
      followCommit(tasks, from, revision)
    const newer = older.filter((_, index) => answers[index] === false)
    for (const task of newer) joinWritten(task, revision)
  }

  /** Undefined where somebody else has changed the project since. */
  async function isWritten(task: LocalTask, revision: string): Promise<boolean | undefined> {
    const { initial, patch } = task.localEdit
    const original = { ...initial, ...patch } // as the text is once it is written
    const design = { ...toDesign(task), original, since: task.revision }
    return (await requests!.inspect({ sessionId, revision, ...design })).isWritten
  }

  /** Moves what was typed after the write into the record of the written change. */
  function joinWritten(task: LocalTask, revision: string) {
    const known = findRecord(revision, task.localEdit.writeTarget)
    if (!known) return
    putText(known, { ...known.localEdit.patch, ...task.localEdit.patch })
    workspace.storeQueue(workspace.now.queue.filter(({ draftId }) => draftId !== task.draftId))
  }

  /**
   * Moves a record of an older revision to the text as it is now. What a newer record of that text says otherwise is
   * replaced, which can be undone. Returns the record, unless no change is left.
   */
  function rebindLocalEdit(task: VideoTask, selected: SelectedText): VideoTask | undefined {
    const { queue, state } = workspace.now
    const { writeTarget, target, region, isOnlyText } = selected
    // The record may have been changed since it was sought.
    const edit = (queue.find(({ draftId }) => draftId === task.draftId) ?? task).localEdit!
    const known = findRecord(state!.revision, writeTarget)?.localEdit
    const { initial } = known ?? selected
    const original = initial as Record<string, unknown>
    const changes = Object.entries({ ...known?.patch, ...edit.patch })
    const patch: VideoDesignPatch = Object.fromEntries(
      changes.filter(([key, value]) => value !== original[key]),
    )
    const own = { ...unwritten(edit), writeTarget, initial, isOnlyText }
    const localEdit = { ...(known ?? own), patch }
    const bound = { ...task, revision: state!.revision, target, region, localEdit }
    const isLeft = !isEmpty(patch) || known?.applied === true
    const others = queue.filter(({ localEdit }) => !known || localEdit !== known)
    const next = others.flatMap(other => {
      if (other.draftId !== task.draftId) return other
      return isLeft ? bound : []
    })
    workspace.storeQueue(next, NOT_STORED)
    if (known) workspace.addTextStep(bound, known.patch, patch)
    return isLeft ? bound : undefined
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
    openText,
    isChangeOf,
    findText: findRecord,
    putText,
    changeText,
    changeOpenText,
    commitLocalText,
    followUnheardWrite,
    rebindLocalEdit,
    postLocalDesigns,

    /**
     * Whether a new version of the preview would drop what is typed in the picture, or changes of the open text. One that
     * the host refuses to open may be refused for as long as the old version is shown.
     */
    hasDirectInput(): boolean {
      const { selection } = workspace.now
      if (selection?.inlineText !== undefined || workspace.isOpeningText()) return true
      if (!isTextOpen(workspace.now) || selection!.writeCapabilityError) return false
      const edit = openText()?.localEdit
      return (edit !== undefined && isUncommitted(edit)) || !workspace.text.isValid()
    },

    /** Writes the open text to the project now. */
    async saveOpenText() {
      if (isEditingLocked(workspace.now)) return workspace.notifyReadOnly()
      const task = openText()
      if (!task || !isUncommitted(task.localEdit) || !workspace.text.isValid()) return
      await workspace.action(async () => {
        const { project } = await commitLocalText(task)
        if (!workspace.isOpen()) return
        workspace.storeQueue(workspace.now.queue.filter(({ draftId }) => draftId !== task.draftId))
        workspace.clearSelection(project)
        workspace.set({ notice: '文字修改已应用' })
      })
    },

    /** Gives the selected text the pending change that was made to it in an older revision, if only one can be meant. */
    adoptOlderEdit(selected: SelectedText) {
      const { queue, state } = workspace.now
      const [own, ...others] = queue
        .filter(isLocalTask)
        .filter(
          task =>
            task.revision !== state!.revision &&
            task.sceneId === selected.writeTarget.sceneId &&
            isUncommitted(task.localEdit) &&
            isChangeOf(task, selected),
        )
      if (own && !others.length) rebindLocalEdit(own, selected)
    },

    watchLocalEdits() {
      workspace.effect(
        ({ queue, state, url }) => [queue, state?.revision, url],
        () => postLocalDesigns(),
      )
      workspace.effect(
        ({ queue }) => [queue],
        () => {
          const { queue, sought } = workspace.now
          const isListed = queue.some(({ draftId }) => draftId === sought?.task?.draftId)
          if (sought?.task && !isListed) workspace.set({ sought: undefined })
        },
      )
    },
  }
}

/** An empty step stands for the untouched source if the project has no change of the text yet. */
function patchOfStep({ localEdit }: LocalTask, patch: VideoDesignPatch): VideoDesignPatch {
  return isEmpty(patch) && !localEdit.applied ? {} : localEditCommitPatch({ ...localEdit, patch })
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
