/**
 * The changes of texts: each changed text has one record, a task of the list. The text editor changes it with each valid
 * entry, and the preview shows all records. `project-changes.ts` writes them to the project.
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
  isUncommitted,
  localEditCommitPatch,
  localEditIdentity,
  unwritten,
  wordsOf,
} from './local-edits'
import type { PictureGuard } from './picture-guard'
import { CHANGE_NOT_STORED, type Queue } from './queue'
import { cutToCanvas } from './region'
import type { SelectedText, Session } from './session'
import {
  isEditingLocked,
  isTypedValid,
  type LocalTask,
  openTextOf,
  scenesWithStarts,
  type VideoTask,
  type WorkspaceState,
} from './state'
import type { TextHistory } from './text-history'

export const toDesign = (
  task: LocalTask,
  patch = localEditCommitPatch(task.localEdit),
): VideoDesign => ({
  ...task.localEdit.writeTarget,
  target: task.target!,
  patch,
  original: { ...task.localEdit.initial, ...task.localEdit.committedPatch },
})

export type LocalEditCommands = ReturnType<typeof createLocalEditCommands>

export function createLocalEditCommands(
  workspace: Session,
  { findRecord, putText, storeQueue }: Queue,
  { isOpeningText }: PictureGuard,
  { addTextStep, followWrite }: TextHistory,
) {
  const { sessionId, requests } = workspace
  /** Remembered, since the text editor asks for the open text's record with every value that it shows. */
  let lastOpen: { now?: WorkspaceState; task?: LocalTask } = {}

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

  /** Changes a text for the user, as a step that can be undone. */
  function changeText(text: LocalTask, patch: VideoDesignPatch, index?: number) {
    const before = findRecord(text.revision, text.localEdit.writeTarget)?.localEdit.patch ?? {}
    putText(text, patch, index)
    addTextStep(text, before, patch)
  }

  /** Changes the open text. `draft` holds all its differences from the project. */
  function changeOpenText(draft: VideoDesignPatch) {
    const { now } = workspace
    const { state } = now
    const selection = openTextOf(now)
    if (isEditingLocked(now) || !state || !selection) return
    const { writeTarget, target, wholeRegion, context, isOnlyText } = selection
    const known = openText()
    const initial = known?.localEdit.initial ?? selection.initial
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

  function followCommit(tasks: LocalTask[], from: string, to: string) {
    const written = new Map(tasks.map(task => [task.draftId, task.localEdit.patch]))
    followWrite(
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
    storeQueue(workspace.now.queue.filter(({ draftId }) => draftId !== task.draftId))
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
    storeQueue(next, CHANGE_NOT_STORED)
    if (known) addTextStep(bound, known.patch, patch)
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
    changeText,
    changeOpenText,
    followCommit,
    followUnheardWrite,
    rebindLocalEdit,
    postLocalDesigns,

    /**
     * Whether a new version of the preview would drop what is typed in the picture, or changes of the open text. One that
     * the host refuses to open may be refused for as long as the old version is shown.
     */
    hasDirectInput(): boolean {
      const selection = openTextOf(workspace.now)
      if (selection?.inlineText !== undefined || isOpeningText()) return true
      if (!selection || selection.writeCapabilityError) return false
      const edit = openText()?.localEdit
      return (edit !== undefined && isUncommitted(edit)) || !isTypedValid(workspace.now)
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

/** The frames on which the text shows: its clip within its scene. */
function spanOf({ project }: VideoState, target: VideoWriteTarget) {
  const { scene, start } = scenesWithStarts(project).find(
    ({ scene }) => scene.id === target.sceneId,
  )!
  const { frame, localFrame = 0, localDurationFrames = scene.durationFrames } = target
  const from = target.localDurationFrames ? Math.max(start, frame - localFrame) : start
  return { start: from, end: Math.min(start + scene.durationFrames, from + localDurationFrames) }
}
