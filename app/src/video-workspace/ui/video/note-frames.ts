/** Keeps notes at their moment of the film when its scenes get longer or shorter. */
import { VIDEO_MAX_FRAMES, type VideoScene, type VideoState } from '../../shared/videoEdit'
import { sceneSpans } from '../../shared/videoTextIndex'
import type { Queue } from './queue'
import type { Session } from './session'
import type { TypedInputs } from './typed-inputs'

export type NoteFrames = ReturnType<typeof createNoteFrames>

export function createNoteFrames(
  workspace: Session,
  { storeQueue }: Queue,
  { moveTypedInputs }: TypedInputs,
) {
  /** Where the page stores the scenes' lengths to which the notes' frames refer. */
  const scenesKey = `video-note-scenes:${workspace.sessionId}`

  return {
    /** In a new film a scene may begin elsewhere. Notes, also unfinished ones, stay at their moment of the scene. */
    moveNotes({ project, revision }: VideoState) {
      const frameOf = followScenes(readScenes(scenesKey), project.scenes)
      moveTypedInputs(revision, frameOf)
      try {
        localStorage.setItem(scenesKey, JSON.stringify(project.scenes.map(lengthOf)))
      } catch {
        return // Without the new lengths, the next refresh or another view would move them a second time.
      }
      const { queue } = workspace.now
      const moved = queue.map(task => {
        const frame = task.localEdit ? task.frame : frameOf(task.sceneId, task.frame)
        return frame === task.frame ? task : { ...task, frame }
      })
      if (moved.some((task, index) => task !== queue[index])) storeQueue(moved)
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

/**
 * Where a shortened scene has lost the moment, the frame lies beyond its end. The note is then refused, rather than
 * moved to a moment that nobody meant.
 */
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
