/** Writes a note about a place in the film so that the task's agent finds everything it needs in one file. */
import { randomUUID } from 'node:crypto'
import path from 'node:path'
import type { VideoAnnotation, VideoPrepared, VideoRegion } from '../../shared/videoEdit'
import { PROJECT_FOLDER } from '../entry'
import type { ProjectSnapshot } from '../project/snapshot'
import { storeFolder, writeWhole } from '../project/store'
import type { SourcePosition } from '../source-worker-host'

export interface PreparedNote extends VideoPrepared {
  /** The note in the words that people read. */
  text: string
}

/** Enough to find a note in the list, or a scene in the film. */
const SHORT = 20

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
    // Without file and line if the sources can't be read: the agent finds the place all the same.
    source: sourceId && { id: sourceId, ...(await film.locate(sourceId).catch(() => {})) },
    screenshot: imagePath && path.basename(imagePath),
  }
  await writeWhole(workspace, contextPath, `${JSON.stringify(context, null, 2)}\n`)

  // The film's author has chosen these names, and they go into the user's message to the agent: so they are kept short.
  const sceneName = shorten(scene.name ?? '')
  const targetLabel = shorten(note.selection?.name || note.target?.label || '')
  return {
    text: `${sceneName} · 第 ${note.frame} 帧\n${note.note}`,
    annotation: {
      id,
      note: note.note,
      sceneName,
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
  throw new Error(`批注“${shorten(note)}”所在画面已变化，请重新选择`)
}

function shorten(text: string): string {
  const line = text.replace(/\s+/g, ' ').trim()
  return line.length > SHORT ? `${line.slice(0, SHORT)}…` : line
}
