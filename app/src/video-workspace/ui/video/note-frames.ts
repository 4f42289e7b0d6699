/** Keeps notes and changes of texts at their moment of the film when its scenes move, or get longer or shorter. */
import {
  VIDEO_MAX_FRAMES,
  type VideoPreview,
  type VideoScene,
  type VideoState,
} from '../../shared/videoEdit'
import { sceneSpans } from '../../shared/videoTextIndex'
import { isLocalTask } from './local-edits'
import type { Queue } from './queue'
import type { Session } from './session'
import { isNoteOpen, sceneAt, type VideoLocalEdit, type WorkspaceState } from './state'

interface Span {
  start: number
  end: number
}
type Spans = Map<string, Span>

export type NoteFrames = ReturnType<typeof createNoteFrames>

export function createNoteFrames(session: Session, { changeTasks }: Queue) {
  /** Where the page stores the scenes to which the frames refer. */
  const scenesKey = `video-note-scenes:${session.sessionId}`

  return {
    /**
     * The user may be writing a note when a new film comes. The note goes on there, unless its moment is gone. If others have
     * changed its scene, it keeps only its place, as something else may stand there now.
     */
    openNoteIn(
      next: VideoState,
      madeOf: VideoPreview['madeOf'],
    ): Partial<Pick<WorkspaceState, 'frame' | 'selection'>> {
      const { now } = session
      const { selection } = now
      if (!selection || !isNoteOpen(now)) return {}
      const { project } = now.state!
      const { id } = sceneAt(project, now.frame)!
      const to = sceneSpans(next.project.scenes).get(id)
      const frame = movedFrame(now.frame, sceneSpans(project.scenes).get(id), to)
      if (!to || frame >= to.end) return {}
      if (madeOf[id] === now.madeOf[id]) return { frame, selection }
      const { region, wholeRegion, point, includeScreenshot, note } = selection
      const { editingTask, original } = selection
      const place = { region, wholeRegion, point, includeScreenshot }
      return { frame, selection: { ...place, note, editingTask, original } }
    },

    /** In a new film a scene may begin elsewhere. Notes stay at their moment of the scene. */
    moveNotes({ project, revision }: VideoState) {
      const before = readSpans(scenesKey)
      const after = sceneSpans(project.scenes)
      try {
        // One that is gone may come back.
        localStorage.setItem(scenesKey, storedSpans(new Map([...before, ...after])))
      } catch {
        return // Without the new lengths, the next refresh or another view would move them a second time.
      }
      changeTasks(task => {
        const { sceneId, frame } = task
        const [from, to] = [before.get(sceneId), after.get(sceneId)]
        const isMoved = from && to && (from.start !== to.start || from.end !== to.end)
        if (!isMoved || task.revision === revision) return task // another view has moved it
        const moved = { ...task, frame: movedFrame(frame, from, to) }
        return isLocalTask(task)
          ? { ...moved, localEdit: movedEdit(task.localEdit, from, to) }
          : moved
      })
    },
  }
}

/**
 * Where a shortened scene has lost the moment, the frame lies beyond its end. The note is then refused, rather than
 * moved to a moment that nobody meant.
 */
function movedFrame(frame: number, from?: Span, to?: Span): number {
  const isInScene = from && frame >= from.start && frame < from.end
  return isInScene && to ? Math.min(to.start + frame - from.start, VIDEO_MAX_FRAMES) : frame
}

/** A text that shows in the whole scene still does when that has another length. */
function movedEdit(edit: VideoLocalEdit, from: Span, to: Span): VideoLocalEdit {
  const { writeTarget, start, end } = edit
  if (start < from.start || end > from.end) return edit
  const frame = movedFrame(writeTarget.frame, from, to)
  if (start === from.start && end === from.end) {
    const shown = Math.min(frame, to.end - 1)
    const clip = { localFrame: shown - to.start, localDurationFrames: to.end - to.start }
    const isClip = writeTarget.localDurationFrames !== undefined
    return { ...edit, ...to, writeTarget: { ...writeTarget, frame: shown, ...(isClip && clip) } }
  }
  const last = Math.min(to.start + end - from.start, VIDEO_MAX_FRAMES)
  const first = Math.min(to.start + start - from.start, last - 1)
  return { ...edit, start: first, end: last, writeTarget: { ...writeTarget, frame } }
}

const storedSpans = (spans: Spans) =>
  JSON.stringify(
    Array.from(spans, ([id, { start, end }]) => ({ id, start, durationFrames: end - start })),
  )

function readSpans(key: string): Spans {
  try {
    const scenes: (Pick<VideoScene, 'id' | 'durationFrames'> & { start?: number })[] = JSON.parse(
      localStorage.getItem(key) ?? '[]',
    )
    const inOrder = sceneSpans(scenes) // as earlier versions have stored them
    return new Map(
      scenes.map(({ id, start = inOrder.get(id)!.start, durationFrames }) => [
        id,
        { start, end: start + durationFrames },
      ]),
    )
  } catch {
    return new Map()
  }
}
