/**
 * The changes of texts: each changed text has one record, a task of the list. The text editor changes it with each valid
 * entry, and the preview shows all records. `project-changes.ts` writes them to the project. `local-edits.ts` says which
 * states a change can be in.
 */
import {
  isSameVideoText,
  type VideoDesign,
  type VideoDesignPatch,
  type VideoInstanceEdit,
  type VideoPreview,
  type VideoProject,
  type VideoReplacedEdit,
  type VideoScene,
  type VideoSourceInstance,
  type VideoState,
  type VideoWriteCapabilities,
  type VideoWriteTarget,
  videoSourceInstanceKey,
} from '../../shared/videoEdit'
import { videoFailureMessage } from './failures'
import {
  BEFORE,
  isEmpty,
  isHidden,
  isLocalTask,
  isMissing,
  isSamePatch,
  isUnwritten,
  localEditCommitPatch,
  localEditIdentity,
  localEditTask,
  nameOf,
  savedEditOf,
  unwritten,
  without,
  withReturns,
  wordsOf,
} from './local-edits'
import type { PictureGuard } from './picture-guard'
import { isFull, MOST_MISSING, QUEUE_FULL, type Queue } from './queue'
import { cutToCanvas } from './region'
import type { SelectedText, Session } from './session'
import {
  type DesignKey,
  isEditingLocked,
  isTypedValid,
  type LocalTask,
  openTextOf,
  scenesWithStarts,
  type VideoLocalEdit,
  type VideoTask,
} from './state'
import type { TextHistory } from './text-history'

const OUTLINE_COLOR = 'WebkitTextStrokeColor'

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
  session: Session,
  { changeTasks, findRecord, putRecord, putText, storeQueue }: Queue,
  { isOpeningText }: PictureGuard,
  { addTextStep, followWrite, markGivenUp, takenBy }: TextHistory,
) {
  const { sessionId, requests } = session

  function openText(): LocalTask | undefined {
    const { selection } = session.now
    return selection?.draftId === undefined ? undefined : findRecord(selection.draftId)
  }

  /**
   * Whether a change that waits may belong to this text. An element of the source is named by its number, and every element
   * behind a new line gets another number. So the text is recognised by its words, but only if no other text has the same
   * ones, neither now nor when the change was made.
   */
  function isChangeOf({ localEdit }: LocalTask, selected: SelectedText): boolean {
    const { writeTarget, initial, isOnlyText, draftId } = selected
    const { elementId } = writeTarget
    if (elementId !== localEdit.writeTarget.elementId) return false
    if (!elementId && !(isOnlyText && localEdit.isOnlyText !== false)) return false
    if (findRecord(draftId)) return false // has been changed anew
    const isSameName = localEditIdentity(localEdit.writeTarget) === localEditIdentity(writeTarget)
    // The film may have the change already, but another text may also have had its words before.
    const words = wordsOf(isSameName ? localEdit : { ...localEdit, patch: {} })
    return words.some(text => isSameVideoText(text, initial.text ?? ''))
  }

  /** Changes a text for the user, as a step that can be undone. */
  function changeText(text: LocalTask, patch: VideoDesignPatch, index?: number) {
    const before = findRecord(text.draftId)?.localEdit.patch ?? {}
    putText(text, patch, index)
    addTextStep(text, before, patch)
  }

  /** The selected text's record, in its newest form. Another view may have taken it along into a newer version. */
  function recordFor(selected: SelectedText): LocalTask {
    const { writeTarget, target, region, context, draftId, initial, isOnlyText } = selected
    const { madeOf } = session.now
    const state = session.now.state!
    const known = findRecord(draftId)
    if (known && known.revision !== state.revision) return known
    const localEdit = known?.localEdit ?? {
      ...{ writeTarget, initial, patch: {}, isOnlyText },
      madeOf: originOf(state.project, madeOf, writeTarget),
      ...spanOf(state.project, writeTarget)!,
    }
    return {
      ...known,
      sessionId,
      revision: state.revision,
      sceneId: writeTarget.sceneId,
      frame: known?.frame ?? writeTarget.frame,
      ...(writeTarget.elementId && { elementId: writeTarget.elementId }),
      target,
      region: known?.region ?? region,
      ...context,
      draftId,
      kind: 'instruction',
      note: '文字与样式修改',
      localEdit,
    }
  }

  /** Changes the open text. `draft` holds all its differences from the project. */
  function changeOpenText(draft: VideoDesignPatch) {
    const { now } = session
    const selection = openTextOf(now)
    if (isEditingLocked(now) || !now.state || !selection) return
    const region = cutToCanvas(selection.wholeRegion) ?? selection.region
    const record = recordFor({ ...selection, region })
    try {
      changeText(record, changesOf(draft, record.localEdit.initial))
    } catch (error) {
      session.set({ error: videoFailureMessage(error) })
      throw error
    }
  }

  /**
   * Gives a waiting or missing change to the text that the user has clicked. What the text's record says otherwise is
   * replaced. Returns the record, unless no change is left or the list has no room for it.
   */
  function takeOver(task: LocalTask, selected: SelectedText): LocalTask | undefined {
    const { queue } = session.now
    if (isMissing(task) && isFull(queue)) {
      session.set({ error: QUEUE_FULL })
      return
    }
    // It may have been changed since it was sought.
    const { patch, replaces } = (findRecord(task.draftId) ?? task).localEdit
    const record = recordFor(selected)
    const { localEdit } = record
    const next = changesOf({ ...localEdit.patch, ...patch }, localEdit.initial)
    const edit = { ...localEdit, patch: next, ...(replaces && { replaces }) }
    session.batch(() => {
      const index = queue.findIndex(({ draftId }) => draftId === task.draftId)
      storeQueue(queue.filter(({ draftId }) => draftId !== task.draftId))
      putRecord({ ...record, localEdit: edit }, index)
      session.set({ notice: `对${nameOf(task)}的修改已用于所选文字，如不正确请撤销` })
    })
    addTextStep(record, localEdit.patch, next, task.draftId)
    return findRecord(record.draftId)
  }

  /**
   * The host would refuse these changes of the open text, and every new version with them, as others have animated it, say.
   * So they wait again. Returns whether there are any.
   */
  function letRefusedWait({ fields, typography }: VideoWriteCapabilities): boolean {
    const record = openText()
    if (!record) return false
    const allowed: Partial<Record<string, boolean>> = { ...typography, ...fields }
    const { patch, committedPatch = {} } = record.localEdit
    const isRefused = ([key]: [string, unknown]) =>
      allowed[key] === false && !(key in committedPatch)
    const changes = Object.entries(patch)
    const refused = Object.fromEntries(changes.filter(isRefused))
    if (isEmpty(refused)) return false
    const left = Object.fromEntries(changes.filter(change => !isRefused(change)))
    const edit = { ...without(unwritten(record.localEdit), 'madeOf'), patch: refused }
    const taken = takenBy(record)
    const draftId = taken && !findRecord(taken) ? taken : crypto.randomUUID()
    session.batch(() => {
      putRecord({ ...record, localEdit: { ...without(record.localEdit, 'replaces'), patch: left } })
      const waiting = { ...record, draftId, revision: BEFORE, localEdit: edit }
      storeQueue([...session.now.queue, waiting])
    })
    return true
  }

  function followCommit(tasks: LocalTask[], from: string, to: string) {
    const written = new Map(tasks.map(task => [task.draftId, task.localEdit.patch]))
    markGivenUp(from)
    followWrite(
      from,
      to,
      ({ draftId, localEdit }) => written.get(draftId) ?? localEdit.committedPatch,
    )
    changeTasks(task =>
      written.has(task.draftId) && task.localEdit?.replaces
        ? { ...task, localEdit: without(task.localEdit, 'replaces') }
        : task,
    )
  }

  /**
   * The project has a change that the picture doesn't show. The list takes it up, unless it is one of words alone, and others
   * have given its text new ones. What the list has of that text already is newer. Returns false when the list has this change
   * already.
   */
  function listMissing(sceneId: unknown, name: unknown, isReworded = false): boolean {
    const { state, queue } = session.now
    const found = scenesWithStarts(state!.project).find(({ scene }) => scene.id === sceneId)
    const edits = found?.scene.instanceEdits ?? []
    const isNamed = (instance?: VideoSourceInstance) =>
      instance !== undefined && videoSourceInstanceKey(instance) === name
    const at = edits.findLastIndex(({ instance }) => isNamed(instance))
    if (!found || at < 0) return true
    const { scene, start } = found
    const { instance, patch, original = {}, isOnlyText } = edits[at]!
    const { text } = original
    const replaces = { instance, patch, ...(text !== undefined && { text }) }
    const changes = queue.filter(isLocalTask)
    const isListed = changes.some(
      ({ localEdit }) => localEdit.replaces && isNamedBy(localEdit.replaces, edits[at]!),
    )
    const isOver = isReworded && isEmpty(without(patch, 'text'))
    if (isListed || isOver) return !isListed

    const { text: words = text ?? '', ...styles } = patch
    /** Whether the picture showed this value of the project. It tells some in another form, but most numbers as they are. */
    const isShown = (key: string, seen: unknown, value: unknown, before: unknown) => {
      const isSameForm = typeof seen === 'number' && typeof value === 'number' && key !== 'width'
      return isSameForm ? seen === value : seen !== before
    }
    /** Whether the record began with what the project has. */
    const isNewer = ({ initial, committedPatch }: VideoLocalEdit) =>
      [initial, { ...initial, ...committedPatch }].some(
        values =>
          isSameVideoText(values.text ?? '', words) &&
          Object.entries(styles).every(([key, value]) =>
            isShown(key, values[key as DesignKey], value, original[key as DesignKey]),
          ),
      )
    const newer = changes.find(
      ({ sceneId, revision, localEdit }) =>
        sceneId === scene.id &&
        revision !== state!.revision && // or it belongs to the text that has the name now
        isNamed(localEdit.writeTarget.instance) &&
        isNewer(localEdit),
    )
    const sourceId = instance.path.at(-1)!.sourceId
    const frame = newer?.frame ?? start + Math.floor(scene.durationFrames / 2) // most texts of a scene show there
    const task: LocalTask = {
      ...{ sessionId, sceneId: scene.id, frame, kind: 'instruction', note: '文字与样式修改' },
      // No text of the picture has this signature.
      target: { path: [0], tag: 'p', signature: '?', label: (text ?? '').slice(0, 200) },
      // Two views of the film list it under one name.
      draftId: `missing-${state!.revision.slice(0, 32)}-${scene.id.slice(0, 64)}-${at}`,
      ...newer,
      revision: BEFORE,
      localEdit: {
        ...(newer && unwritten(newer.localEdit)),
        writeTarget: { sceneId: scene.id, frame, sourceId, instance },
        start,
        end: start + scene.durationFrames,
        initial: { ...newer?.localEdit.initial, ...original },
        patch: { ...patch, ...newer?.localEdit.patch },
        isOnlyText,
        replaces,
      },
    }
    if (newer) storeQueue(queue.with(queue.indexOf(newer), task))
    else if (queue.filter(isMissing).length < MOST_MISSING) storeQueue([...queue, task])
    return true
  }

  /**
   * Finds changes that are in the project without this page knowing it: the client ended before the answer came, or
   * another view wrote them while the user was typing here. The project's history tells which these are.
   */
  async function followUnheardWrite({ revision, project }: VideoState) {
    const older = session.now.queue.filter(isLocalTask).filter(task => task.revision !== revision)
    const answers = new Map(
      await Promise.all(
        older.map(async task => {
          const answer = await askAbout(task, revision).catch(() => undefined) // its element is gone
          return [task, answer] as const
        }),
      ),
    )
    if (!session.isOpen()) return
    const known = older.filter(
      task => isUnwritten(task.localEdit) && answers.get(task)?.isWritten !== undefined,
    )
    for (const [from, tasks] of Map.groupBy(known, task => task.revision)) {
      const written = tasks.filter(task => answers.get(task)!.isWritten)
      followCommit(written, from, revision)
    }
    changeTasks(task => {
      const { localEdit } = task
      const isTakenBack = answers.get(task as LocalTask)?.isTakenBack
      // Of what was never written, the film has the old words anyway.
      if (!localEdit?.committedPatch || localEdit.replaces || !isTakenBack) return task
      // So it waits, also where its scene is made of the same again.
      return { ...task, localEdit: without(unwritten(localEdit), 'madeOf') }
    })
    const edits = project.scenes.flatMap(({ instanceEdits = [] }) => instanceEdits)
    const isShownAgain = (task: VideoTask) =>
      isMissing(task) &&
      edits.some(edit => isNamedBy(task.localEdit!.replaces!, edit)) &&
      answers.get(task as LocalTask)?.isShown
    changeTasks(task => (isShownAgain(task) ? undefined : task))
  }

  async function askAbout(task: LocalTask, revision: string) {
    const { initial, patch } = task.localEdit
    // The values before the change: given the changed ones, the host would find nothing to write. The old words are left out,
    // as a text that has been written isn't known by them any more.
    const original = patch.text === undefined ? initial : without(initial, 'text')
    const design = { ...toDesign(task), original, words: initial.text, since: task.revision }
    return requests!.inspect({ sessionId, revision, ...design })
  }

  /**
   * To be called when another version is shown. The changes go along whose text surely is the same there. The others wait from
   * now on, also if their scene becomes what it was: the text may have been replaced meanwhile.
   */
  function takeAlong() {
    const { madeOf } = session.now
    const { revision, project } = session.now.state!
    changeTasks(task => {
      if (!isLocalTask(task)) return task
      const { madeOf: known, ...edit } = task.localEdit
      const now = originOf(project, madeOf, edit.writeTarget)
      if (task.revision === revision)
        return known === now ? task : { ...task, localEdit: { ...edit, madeOf: now } }
      const isSame = known !== undefined && known === now
      const saved = isSame ? savedEditOf(project, edit.writeTarget)?.patch : undefined
      const left = withoutWritten(task, saved)
      if (isSame) return { ...left, revision }
      return known === undefined ? left : { ...left, localEdit: without(left.localEdit, 'madeOf') }
    })
    const { queue } = session.now
    const shown = queue.filter(isLocalTask).filter(task => task.revision === revision)
    const texts = Map.groupBy(shown, task => localEditIdentity(task.localEdit.writeTarget))
    for (const [first, ...others] of texts.values()) if (others.length) join(first!, others)
  }

  /** Two records of one text become one. What the later says is newer. */
  function join(record: LocalTask, others: LocalTask[]) {
    const patch = Object.assign({}, ...[record, ...others].map(({ localEdit }) => localEdit.patch))
    changeTasks(task => {
      if (task === record) return { ...record, localEdit: { ...record.localEdit, patch } }
      return others.some(other => other === task) ? undefined : task
    })
  }

  function postLocalDesigns() {
    const { state, madeOf, queue } = session.now
    if (!state) return
    const { revision, project } = state
    const isSame = ({ madeOf: known, writeTarget }: VideoLocalEdit) =>
      known !== undefined && known === originOf(project, madeOf, writeTarget)
    const edits = queue
      .filter(isLocalTask)
      // Another view may have taken some along into a newer version already.
      .filter(task => task.revision === revision || isSame(task.localEdit))
      .map(({ localEdit, target }) => ({
        ...localEdit,
        patch: localEditCommitPatch(localEdit),
        words: localEdit.committedPatch?.text ?? localEdit.initial.text,
        target,
      }))
    session.post({ type: 'local-designs', revision, edits })
  }

  /**
   * Whether a new version of the preview would drop what is typed in the picture, or changes of the open text. One that
   * the host refuses to open may be refused for as long as the old version is shown.
   */
  function hasDirectInput(): boolean {
    const { now } = session
    const selection = openTextOf(now)
    // While an action of the editor runs, a double click opens nothing.
    const isOpening = isOpeningText() && !now.actionBusy
    if (selection?.inlineText !== undefined || isOpening) return true
    if (!selection || selection.writeCapabilityError) return false
    const edit = openText()?.localEdit
    return (edit !== undefined && isUnwritten(edit)) || !isTypedValid(now)
  }

  return {
    openText,
    hasDirectInput,
    changeText,
    changeOpenText,
    followCommit,
    followUnheardWrite,
    letRefusedWait,
    listMissing,
    postLocalDesigns,
    takeAlong,
    takeOver,

    /**
     * Returns the values of the selected text in the project. Others may have given it new styles since its record was made:
     * what the record doesn't change is as the picture shows it.
     */
    initialOf({ draftId, initial: observed }: SelectedText): VideoDesignPatch {
      const record = findRecord(draftId)
      if (!record) return observed
      const { initial, patch, committedPatch } = record.localEdit
      const changed = { ...patch, ...committedPatch }
      // An outline without a colour of its own has the text's.
      const own = ['text', ...Object.keys(changed), ...(changed.color ? [OUTLINE_COLOR] : [])]
      const isOwn = ([key]: [string, unknown]) => own.includes(key)
      const next: VideoDesignPatch = Object.fromEntries([
        ...Object.entries(observed).filter(entry => !isOwn(entry)),
        ...Object.entries(initial).filter(isOwn),
      ])
      if (!isSamePatch(initial, next))
        putRecord({ ...record, localEdit: { ...record.localEdit, initial: next } })
      return next
    },

    /** Gives the selected text the waiting change of it, if only one can be meant. */
    takeOverWaiting(selected: SelectedText) {
      const { queue, state } = session.now
      const [own, ...others] = queue
        .filter(isLocalTask)
        .filter(
          task =>
            isHidden(task, state!.revision) &&
            task.sceneId === selected.writeTarget.sceneId &&
            isChangeOf(task, selected),
        )
      if (own && !others.length) takeOver(own, selected)
    },

    watchLocalEdits() {
      session.effect(
        ({ queue, state, url }) => [queue, state?.revision, url],
        () => postLocalDesigns(),
      )
      session.effect(
        ({ queue }) => [queue],
        () => {
          const { queue, sought } = session.now
          const isListed = queue.some(({ draftId }) => draftId === sought?.task?.draftId)
          if (sought?.task && !isListed) session.set({ sought: undefined })
        },
      )
    },
  }
}

const isNamedBy = ({ instance, patch, text }: VideoReplacedEdit, edit: VideoInstanceEdit) =>
  videoSourceInstanceKey(edit.instance) === videoSourceInstanceKey(instance) &&
  edit.original?.text === text &&
  isSamePatch(edit.patch, patch)

const changesOf = (values: VideoDesignPatch, initial: VideoDesignPatch): VideoDesignPatch =>
  Object.fromEntries(
    Object.entries(values).filter(([key, value]) => value !== initial[key as DesignKey]),
  )

/**
 * Others have saved the film, and may have worked on what the record had written there. So this is no local change any more,
 * but what the film has. `saved` holds newer values, as far as they are known.
 */
function withoutWritten(task: LocalTask, saved?: VideoDesignPatch): LocalTask {
  const { committedPatch: written, ...edit } = task.localEdit
  if (!written) return task
  const initial = { ...edit.initial, ...written, ...saved }
  const patch = changesOf(changesOf(withReturns(task.localEdit), written), initial)
  return localEditTask(task, { ...edit, initial, patch })
}

/** The frames on which the text shows: its clip within its scene. */
function spanOf(project: VideoProject, target: VideoWriteTarget) {
  const found = scenesWithStarts(project).find(({ scene }) => scene.id === target.sceneId)
  if (!found) return
  const { scene, start } = found
  const { frame, localFrame = 0, localDurationFrames = scene.durationFrames } = target
  const from = target.localDurationFrames ? Math.max(start, frame - localFrame) : start
  return { start: from, end: Math.min(start + scene.durationFrames, from + localDurationFrames) }
}

/** Whether the text shows as long as its scene, and not in a clip of its own. */
const isInWholeScene = (
  { durationFrames }: VideoScene,
  { localDurationFrames = durationFrames }: VideoWriteTarget,
) => localDurationFrames === durationFrames

/**
 * Says what the text is made of. While this stays the same, it surely is the same text, whoever has saved the film. A text of
 * `project.json` has its own words there. Others are made of their scene, with which a clip in it may end, and of the words
 * that a saved change gives them.
 */
function originOf(
  project: VideoProject,
  madeOf: VideoPreview['madeOf'],
  target: VideoWriteTarget,
): string | undefined {
  const { sceneId, elementId } = target
  const scene = project.scenes.find(({ id }) => id === sceneId)
  if (!scene) return
  if (elementId) return scene.elements.find(({ id }) => id === elementId)?.text
  const made = madeOf[sceneId]
  const origin = isInWholeScene(scene, target) ? made : `${made} ${scene.durationFrames}`
  const words = savedEditOf(project, target)?.patch.text
  return words === undefined ? origin : `${origin} ${words}`
}
