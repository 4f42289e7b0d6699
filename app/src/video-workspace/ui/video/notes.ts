/** Writing notes for the agent, and taking records out of the list and back into it. */
import {
  VIDEO_MAX_FRAMES,
  type VideoDesignPatch,
  type VideoScene,
  type VideoState,
} from '../../shared/videoEdit'
import { sceneSpans } from '../../shared/videoTextIndex'
import { videoFailureMessage } from './failures'
import {
  isEmpty,
  localEditCommitPatch,
  localEditIdentity,
  localEditReviewRows,
  localEditTask,
  NO_ORIGINAL,
  videoDesignDraftKey,
  without,
} from './local-edits'
import { updateVideoTask } from './queue'
import type { Workspace } from './session'
import { isEditingLocked, sceneAt, type VideoLocalEdit, type VideoTask } from './state'
import { nextTaskNumber } from './task-numbers'

const MIGRATION_NOTE =
  '请将附件 legacyEdits 中的旧设计覆盖迁移到原始 TSX/JSX 或 project.json 元素参数。逐项核对目标身份、原位移和样式，保留动画及多场景语义；验证预览与导出一致后再移除对应 transforms。无法确定目标或无法安全迁移的项目请保留原数据并说明，不要猜测覆盖新元素。'
const CANNOT_UNDO = '文字修改无法撤销，请重新打开对应文字后重试'

type Design = keyof VideoDesignPatch

export function createNotes(workspace: Workspace) {
  const { cells, sessionId, requests } = workspace
  /** The scenes in which the notes' frames are counted. */
  const scenesKey = `video-note-scenes:${sessionId}`

  function annotate() {
    const { now } = workspace
    const { state, frame, region, editingTask, note, before, textMode, queue, previews } = now
    const scene = sceneAt(state?.project, frame)
    if (!state || !scene || !note.trim()) return
    const task: VideoTask = {
      // An older film may have had something else there: a note of it keeps the place alone.
      ...(editingTask?.revision === state.revision && editingTask),
      deliveryId: undefined,
      ...(editingTask?.legacyMigration && { legacyMigration: true }),
      sessionId,
      revision: state.revision,
      sceneId: scene.id,
      frame,
      note: textMode ? note : note.trim(),
      draftId: editingTask?.draftId ?? crypto.randomUUID(),
      ...(textMode ? { kind: 'replace-text', before, replacement: note } : { kind: 'instruction' }),
      ...(now.includeScreenshot && { includeScreenshot: true }),
      ...(now.selected && { elementId: now.selected }),
      ...now.selectionContext,
      ...(now.target && { target: now.target }),
      ...(region && { region }),
    }
    const point = now.annotationPoint ?? (region ? centre(region) : { x: 0.5, y: 0.5 })
    const number = nextTaskNumber(queue, previews, editingTask)
    let next: VideoTask[]
    try {
      next = updateVideoTask(queue, task, editingTask?.draftId)
    } catch (error) {
      return workspace.set({ error: videoFailureMessage(error) })
    }
    cells.batch = undefined
    workspace.remember(task.draftId, point, number)
    workspace.storeQueue(next)
    workspace.removeTypedInput()
    workspace.set({ queueOpen: false })
    workspace.clearSelection()
    workspace.set({ notice: '修改意见已加入，可在页头右上角统一提交' })
    requestAnimationFrame(() => flyToCount(workspace.elements))
  }

  /** Takes one changed property back, or a whole record. What the project holds already is written back first. */
  function removeLocalTask(task: VideoTask, field?: string) {
    if (workspace.now.actionBusy) return
    workspace.forgetContentText()
    const edit = task.localEdit
    if (field === undefined) {
      const patch = () => localEditCommitPatch(edit!, true)
      const remove = () => removeWhole(task)
      if (edit?.applied) return workspace.action(() => writeBack(task, patch, remove))
      return remove()
    }
    const row = edit && localEditReviewRows(edit).find(({ key }) => key === field)
    if (!row) return
    const key = field as Design
    const committed = edit.applied ? edit.committedPatch?.[key] : undefined
    const remove = (revision: string) => removeField(task, key, row, revision)
    if (committed === undefined || committed === row.before) return remove(task.revision)
    workspace.action(() => {
      if (row.before === undefined) throw new Error(NO_ORIGINAL)
      return writeBack(task, () => ({ [key]: row.before }), remove)
    })
  }

  async function writeBack(
    task: VideoTask,
    patch: () => VideoDesignPatch,
    remove: (revision: string) => void,
  ) {
    const { revision } = await requests!.open({ sessionId })
    if (!workspace.isOpen()) return
    if (task.revision !== revision) throw new Error(CANNOT_UNDO)
    const design = { ...task.localEdit!.writeTarget, target: task.target!, patch: patch() }
    const state: VideoState = await requests!.applyDesigns({
      sessionId,
      revision,
      designs: [design],
    })
    if (!workspace.isOpen()) return
    workspace.moveQueueTo(state.revision, revision)
    remove(state.revision)
    cells.directInputDirty = false
    await workspace.refresh()
  }

  function removeField(
    task: VideoTask,
    key: Design,
    row: { before?: unknown; after: unknown },
    revision: string,
  ) {
    const { queue } = workspace.now
    const index = queue.findIndex(({ draftId }) => draftId === task.draftId)
    const edit = task.localEdit!
    const initial = {
      ...without(edit.initial, key),
      ...(row.before !== undefined && { [key]: row.before }),
    }
    const patch = without(edit.patch, key)
    const committedPatch = edit.committedPatch && without(edit.committedPatch, key)
    const next = localEditTask({ ...task, revision }, { ...edit, initial, patch, committedPatch })
    const isLeft = !isEmpty(patch) || (committedPatch !== undefined && !isEmpty(committedPatch))
    rememberTaskPatch(task, patch, revision)
    workspace.set({
      removed: {
        task: { ...task, revision, localEdit: { ...edit, initial } },
        field: key,
        after: row.after,
        index,
      },
      notice: '',
    })
    workspace.storeQueue(isLeft ? queue.with(index, next) : queue.toSpliced(index, 1))
    workspace.closeEmptyQueue()
  }

  function removeWhole(task: VideoTask) {
    const { queue } = workspace.now
    const index = queue.findIndex(({ draftId }) => draftId === task.draftId)
    if (index < 0) return
    if (task.localEdit)
      cells.draftHistories.delete(
        videoDesignDraftKey(sessionId, task.revision, task.localEdit.writeTarget),
      )
    workspace.clearSelection()
    workspace.set({ removed: { task, index }, notice: '' })
    workspace.storeQueue(queue.toSpliced(index, 1))
    workspace.closeEmptyQueue()
  }

  function restoreRemovedTask() {
    const { now } = workspace
    const { removed, state } = now
    if (isEditingLocked(now)) return workspace.notifyReadOnly()
    if (!removed || !state) return
    const isRestored =
      removed.field === undefined
        ? workspace.insertTask(restored(removed.task, state.revision), removed.index)
        : restoreField({ ...removed, field: removed.field as Design }, state.revision)
    if (isRestored) workspace.set({ removed: undefined })
  }

  function restoreField(
    {
      task,
      index,
      field,
      after,
    }: { task: VideoTask; index: number; field: Design; after?: unknown },
    revision: string,
  ): boolean {
    const edit = task.localEdit!
    const identity = localEditIdentity(edit.writeTarget)
    const { writeTarget, quickText, queue } = workspace.now
    const isShown =
      task.revision === revision &&
      quickText &&
      writeTarget &&
      localEditIdentity(writeTarget) === identity
    if (isShown && cells.textEditor && after !== undefined) {
      cells.textEditor.changeField(field, after as string | number)
      return true
    }
    const place = queue.findIndex(
      other =>
        other.revision === revision &&
        other.localEdit &&
        localEditIdentity(other.localEdit.writeTarget) === identity,
    )
    const queued = queue[place]
    const base: VideoLocalEdit = queued?.localEdit ?? pending(edit, {})
    const rest = without(base.patch, field)
    const patch = after === base.initial[field] ? rest : { ...rest, [field]: after }
    const next = localEditTask({ ...(queued ?? task), revision }, { ...base, patch })
    const isNothing = isEmpty(patch) && !next.localEdit!.applied
    if (queued)
      workspace.storeQueue(isNothing ? queue.toSpliced(place, 1) : queue.with(place, next))
    else if (!isNothing && !workspace.insertTask(next, index)) return false
    rememberTaskPatch(next, patch, revision)
    return true
  }

  /** The text editor, opened later on this text, can step back over the change. */
  function rememberTaskPatch(task: VideoTask, patch: VideoDesignPatch, revision = task.revision) {
    if (!task.localEdit) return
    const { writeTarget, patch: current } = task.localEdit
    const keyAt = (at: string) => videoDesignDraftKey(sessionId, at, writeTarget)
    const known = cells.draftHistories.get(keyAt(task.revision)) ?? {
      steps: [{}, current],
      index: 1,
    }
    const steps = known.steps.slice(0, known.index + 1)
    if (JSON.stringify(steps.at(-1)) !== JSON.stringify(patch)) steps.push(patch)
    cells.draftHistories.set(keyAt(revision), { steps, index: steps.length - 1 })
  }

  return {
    annotate,
    removeLocalTask,
    restoreRemovedTask,

    changeNote(note: string) {
      workspace.set({ note })
      workspace.rememberTypedInput(note)
    },

    /** A new film may begin a scene elsewhere. Notes, also half typed ones, stay at their moment of it. */
    moveNotes({ project, revision }: VideoState) {
      const frameOf = followScenes(readScenes(scenesKey), project.scenes)
      workspace.moveTypedInputs(revision, frameOf)
      try {
        localStorage.setItem(scenesKey, JSON.stringify(project.scenes.map(lengthOf)))
      } catch {
        return // Another view, or the next one, would move them again.
      }
      const { queue } = workspace.now
      const moved = queue.map(task => {
        const frame = task.localEdit ? task.frame : frameOf(task.sceneId, task.frame)
        return frame === task.frame ? task : { ...task, frame }
      })
      if (moved.some((task, index) => task !== queue[index])) workspace.storeQueue(moved)
    },

    /** Asks the agent to write older design overrides into the source. */
    requestMigration() {
      const { state, queue } = workspace.now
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
        workspace.writeQueue(next)
        workspace.set({ queue: next, legacyOpen: false, queueOpen: true })
      } catch (error) {
        workspace.set({ error: videoFailureMessage(error) })
      }
    },
  }
}

type SceneLength = Pick<VideoScene, 'id' | 'durationFrames'>
const lengthOf = ({ id, durationFrames }: SceneLength): SceneLength => ({ id, durationFrames })

function readScenes(key: string): SceneLength[] {
  try {
    const scenes: unknown = JSON.parse(localStorage.getItem(key) ?? '[]')
    return Array.isArray(scenes) ? scenes.map(lengthOf) : []
  } catch {
    return []
  }
}

/** A moment that a shortened scene has lost stays beyond its end: the note is refused then, and none is made up. */
function followScenes(before: SceneLength[], after: SceneLength[]) {
  const old = sceneSpans(before)
  const next = sceneSpans(after)
  return (sceneId: string, frame: number) => {
    const from = old.get(sceneId)
    const to = next.get(sceneId)
    const isInScene = from && frame >= from.start && frame < from.end
    return isInScene && to ? Math.min(to.start + frame - from.start, VIDEO_MAX_FRAMES) : frame
  }
}

const centre = ({
  x,
  y,
  width,
  height,
}: {
  x: number
  y: number
  width: number
  height: number
}) => ({
  x: x + width / 2,
  y: y + height / 2,
})

/** A record that the project holds nothing of. */
function pending(
  { applied: _, committedPatch: __, ...edit }: VideoLocalEdit,
  patch: VideoDesignPatch,
) {
  return { ...edit, patch }
}

function restored(task: VideoTask, revision: string): VideoTask {
  const edit = task.localEdit
  if (!edit) return task
  const patch = isEmpty(edit.patch) ? localEditCommitPatch(edit) : edit.patch
  return { ...task, revision, localEdit: pending(edit, patch) }
}

/** Shows where the note has gone: a marker flies from the canvas to the count in the header. */
function flyToCount(elements: Workspace['elements']) {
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
