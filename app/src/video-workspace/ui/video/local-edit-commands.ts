/**
 * The changes of texts: each changed text has one record, a task of the list. The text editor changes it with each valid
 * entry, and the preview shows all records. `project-changes.ts` writes them to the project.
 */
import {
  isSameVideoText,
  type VideoDesign,
  type VideoDesignPatch,
  type VideoInstanceEdit,
  type VideoReplacedEdit,
  type VideoSourceInstance,
  type VideoState,
  type VideoWriteTarget,
  videoSourceInstanceKey,
} from '../../shared/videoEdit'
import { videoFailureMessage } from './failures'
import {
  BEFORE,
  isEmpty,
  isLocalTask,
  isOffered,
  isSamePatch,
  isUncommitted,
  localEditCommitPatch,
  localEditIdentity,
  unwritten,
  without,
  wordsOf,
} from './local-edits'
import type { PictureGuard } from './picture-guard'
import { CHANGE_NOT_STORED, isFull, MOST_OFFERED, QUEUE_FULL, type Queue } from './queue'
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
  ...(task.localEdit.replaces && { replaces: task.localEdit.replaces }),
  ...(task.localEdit.isOnlyText === false && { isOnlyText: false }),
})

export type LocalEditCommands = ReturnType<typeof createLocalEditCommands>

export function createLocalEditCommands(
  workspace: Session,
  { findRecord, putText, storeQueue }: Queue,
  { isOpeningText }: PictureGuard,
  { addTextStep, followWrite, moveTextSteps }: TextHistory,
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
        surroundings: selection.writeCapabilities?.surroundings,
        ...spanOf(state, writeTarget)!,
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
    const isReplaced = ({ draftId, localEdit }: VideoTask) =>
      written.has(draftId) && localEdit?.replaces !== undefined
    const { queue } = workspace.now
    if (queue.some(isReplaced))
      storeQueue(
        queue.map(task =>
          isReplaced(task) ? { ...task, localEdit: without(task.localEdit!, 'replaces') } : task,
        ),
      )
  }

  /**
   * The project has a change whose text is gone or has become another one. It waits in the list for its text, as changes
   * from before a new version do, unless others have only given it new words. What the list has of that text already is
   * newer. Returns false when the list has this change already.
   */
  function listLeftOut(sceneId: unknown, name: unknown, isReworded = false): boolean {
    const { state, queue } = workspace.now
    const found = scenesWithStarts(state!.project).find(({ scene }) => scene.id === sceneId)
    const edits = found?.scene.instanceEdits ?? []
    const isNamed = (instance?: VideoSourceInstance) =>
      instance !== undefined && videoSourceInstanceKey(instance) === name
    const at = edits.findLastIndex(({ instance }) => isNamed(instance))
    if (!found || at < 0) return true
    const { scene, start } = found
    const { instance, patch, original = {} } = edits[at]!
    const { text } = original
    const replaces = { instance, patch, ...(text !== undefined && { text }) }
    const changes = queue.filter(isLocalTask)
    const isListed = changes.some(
      ({ localEdit }) => localEdit.replaces && isNamedBy(localEdit.replaces, edits[at]!),
    )
    if (isListed || isReworded) return !isListed

    const words = [text, patch.text].flatMap(word => word ?? [])
    const newer = changes.find(
      ({ sceneId, localEdit }) =>
        sceneId === scene.id &&
        isNamed(localEdit.writeTarget.instance) &&
        wordsOf(localEdit).some(own => words.some(word => isSameVideoText(own, word))),
    )
    const sourceId = instance.path.at(-1)!.sourceId
    const frame = newer?.frame ?? start + Math.floor(scene.durationFrames / 2) // most texts of a scene show there
    const task: LocalTask = {
      ...{ sessionId, sceneId: scene.id, frame, kind: 'instruction', note: '文字与样式修改' },
      // No text of the picture has this signature.
      target: { path: [0], tag: 'p', signature: '?', label: (text ?? '').slice(0, 200) },
      // Two views of the film list it under one name.
      draftId: `left-out-${state!.revision.slice(0, 32)}-${scene.id.slice(0, 64)}-${at}`,
      ...newer,
      revision: BEFORE,
      localEdit: {
        ...(newer && unwritten(newer.localEdit)),
        writeTarget: { sceneId: scene.id, frame, sourceId, instance },
        start,
        end: start + scene.durationFrames,
        initial: { ...newer?.localEdit.initial, ...original },
        patch: { ...patch, ...newer?.localEdit.patch },
        surroundings: edits[at]!.surroundings,
        isOnlyText: edits[at]!.isOnlyText,
        replaces,
      },
    }
    if (newer) storeQueue(queue.with(queue.indexOf(newer), task))
    else if (queue.filter(isOffered).length < MOST_OFFERED) storeQueue([...queue, task])
    return true
  }

  /**
   * Finds changes that are in the project without this page knowing it: the client ended before the answer came, or
   * another view wrote them while the user was typing here. The project's history tells which these are.
   */
  async function followUnheardWrite(state: VideoState) {
    const { revision } = state
    const older = workspace.now.queue
      .filter(isLocalTask)
      .filter(task => task.revision !== revision && isUncommitted(task.localEdit))
    const answers = await Promise.all(
      older.map(task => askAbout(task, revision).catch(() => undefined)), // its text is gone
    )
    if (!workspace.isOpen()) return
    const written = older.filter((_, index) => answers[index]?.isWritten)
    for (const [from, tasks] of Map.groupBy(written, task => task.revision))
      followCommit(tasks, from, revision)
    const newer = older.filter((_, index) => answers[index]?.isWritten === false)
    for (const task of newer) joinWritten(task, revision)
    if (hasDirectInput()) return // the new version isn't shown yet
    for (const [index, { draftId }] of older.entries()) {
      const { isWritten, isSameText, surroundings } = answers[index] ?? {}
      if (isWritten === undefined && isSameText) keepText(draftId, state, surroundings)
    }
  }

  /** Others have changed the film, but surely not this text: its record goes along into the new version. */
  function keepText(draftId: string, state: VideoState, surroundings?: string[]) {
    const { revision } = state
    const { queue } = workspace.now
    const task = queue.filter(isLocalTask).find(task => task.draftId === draftId)
    if (!task) return
    const { writeTarget, start, end, replaces } = task.localEdit
    const span = spanOf(state, writeTarget)
    if (span?.start !== start || span.end !== end || findRecord(revision, writeTarget)) return
    if (task.revision === BEFORE) {
      const edits = state.project.scenes.find(({ id }) => id === task.sceneId)?.instanceEdits ?? []
      const isShownAgain = isOffered(task) && edits.some(edit => isNamedBy(replaces!, edit))
      if (isShownAgain) storeQueue(queue.filter(other => other !== task))
      return
    }
    const next = { ...task, revision, localEdit: { ...task.localEdit, surroundings } }
    moveTextSteps(task, revision)
    storeQueue(queue.with(queue.indexOf(task), next))
  }

  function askAbout(task: LocalTask, revision: string) {
    const { initial, patch, committedPatch, surroundings } = task.localEdit
    const original = { ...initial, ...patch } // as the text is once it is written
    const words = [initial, committedPatch].flatMap(values => values?.text ?? [])
    const design = { ...toDesign(task), original, since: task.revision }
    const isInProject = isOffered(task)
    return requests!.inspect({ sessionId, revision, ...design, words, surroundings, isInProject })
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
   * replaced, which can be undone. Returns the record, unless no change is left or the list has no room for it.
   */
  function rebindLocalEdit(task: VideoTask, selected: SelectedText): VideoTask | undefined {
    const { queue, state } = workspace.now
    if (isOffered(task) && isFull(queue)) {
      workspace.set({ error: QUEUE_FULL })
      return
    }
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
    const { replaces } = edit
    const localEdit = { ...(known ?? own), patch, ...(replaces && { replaces }) }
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

  /**
   * Whether a new version of the preview would drop what is typed in the picture, or changes of the open text. One that
   * the host refuses to open may be refused for as long as the old version is shown.
   */
  function hasDirectInput(): boolean {
    const { now } = workspace
    const selection = openTextOf(now)
    // While an action of the editor runs, a double click opens nothing.
    const isOpening = isOpeningText() && !now.actionBusy
    if (selection?.inlineText !== undefined || isOpening) return true
    if (!selection || selection.writeCapabilityError) return false
    const edit = openText()?.localEdit
    return (edit !== undefined && isUncommitted(edit)) || !isTypedValid(now)
  }

  return {
    openText,
    hasDirectInput,
    isChangeOf,
    changeText,
    changeOpenText,
    followCommit,
    followUnheardWrite,
    listLeftOut,
    rebindLocalEdit,
    postLocalDesigns,

    /** By these the host knows the text again, whose record may come from an earlier version of the film. */
    takeSurroundings(target: VideoWriteTarget, surroundings?: string[]) {
      const { queue, state } = workspace.now
      const task = findRecord(state!.revision, target)
      if (!task || String(task.localEdit.surroundings) === String(surroundings)) return
      const next = { ...task, localEdit: { ...task.localEdit, surroundings } }
      storeQueue(queue.with(queue.indexOf(task), next))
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

const isNamedBy = ({ instance, patch, text }: VideoReplacedEdit, edit: VideoInstanceEdit) =>
  videoSourceInstanceKey(edit.instance) === videoSourceInstanceKey(instance) &&
  edit.original?.text === text &&
  isSamePatch(edit.patch, patch)

/** The frames on which the text shows: its clip within its scene. */
function spanOf({ project }: VideoState, target: VideoWriteTarget) {
  const found = scenesWithStarts(project).find(({ scene }) => scene.id === target.sceneId)
  if (!found) return
  const { scene, start } = found
  const { frame, localFrame = 0, localDurationFrames = scene.durationFrames } = target
  const from = target.localDurationFrames ? Math.max(start, frame - localFrame) : start
  return { start: from, end: Math.min(start + scene.durationFrames, from + localDurationFrames) }
}
