/** Writes a note about a place in the film so that the task's agent finds everything it needs in one file. */
import { randomUUID } from 'node:crypto'
import path from 'node:path'
import type { VideoAnnotation, VideoPrepared, VideoRegion } from '../../shared/videoEdit'
import { PROJECT_FOLDER } from '../entry'
import type { ProjectSnapshot } from '../project/snapshot'
import { storeFolder, writeWhole } from '../project/store'
import type { SourcePosition } from '../source-worker-protocol'

export interface PreparedNote extends VideoPrepared {
  /** For people. */
  text: string
}

/** Enough of a note to find it in the list. */
const QUOTED_CHARACTERS = 20

export async function writeNote(
  workspace: string,
  snapshot: ProjectSnapshot,
  note: VideoAnnotation,
  film: {
    draw(frame: number, region: VideoRegion): Promise<Uint8Array>
    locate(sourceId: string): Promise<SourcePosition | undefined>
  },
): Promise<PreparedNote> {
  const { project, modules, revision } = snapshot
  const { scene, start } = sceneAt(snapshot, note)
  const { sessionId, draftId, includeScreenshot, sourceId, ...content } = note
  const id = randomUUID()
  const folder = await storeFolder(workspace, 'notes')
  const contextPath = path.join(folder, `画面批注-${id}.json`)
  const imagePath = includeScreenshot ? path.join(folder, `${id}.png`) : undefined
  if (imagePath) await writeWhole(workspace, imagePath, await film.draw(note.frame, note.region!))

  const context = {
    format: 'orvo-video-annotation/1',
    id,
    ...content,
    revision,
    projectPath: PROJECT_FOLDER,
    scene: {
      id: scene.id,
      name: scene.name,
      module: modules[scene.id],
      frame: note.frame - start,
      durationFrames: scene.durationFrames,
    },
    video: { width: project.width, height: project.height, fps: project.fps },
    // The agent finds the place without it, if the sources can't be read.
    source: sourceId && { id: sourceId, ...(await film.locate(sourceId).catch(() => {})) },
    screenshot: imagePath && path.basename(imagePath),
  }
  await writeWhole(workspace, contextPath, `${JSON.stringify(context, null, 2)}\n`)

  const targetLabel = note.selection?.name || note.target?.label
  return {
    text: `${scene.name} · 第 ${note.frame} 帧\n${note.note}`,
    annotation: {
      id,
      note: note.note,
      sceneName: scene.name,
      frame: note.frame,
      fps: project.fps,
      ...(targetLabel && { targetLabel }),
      ...(imagePath && { hasScreenshot: true }),
    },
    contextPath,
    ...(imagePath && { imagePath }),
  }
}

function sceneAt({ project }: ProjectSnapshot, { sceneId, frame, note }: VideoAnnotation) {
  let start = 0
  for (const scene of project.scenes) {
    const isHere = frame >= start && frame < start + scene.durationFrames
    if (isHere && scene.id === sceneId) return { scene, start }
    start += scene.durationFrames
  }
  const isLong = note.length > QUOTED_CHARACTERS
  const quoted = isLong ? `${note.slice(0, QUOTED_CHARACTERS)}…` : note
  throw new Error(`批注“${quoted}”所在画面已变化，请重新选择`)
}
