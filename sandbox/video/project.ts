/** The sample project: two scenes with a list, an animated part, a picture, a clip with sound and music that fades. */
import fs from 'node:fs'
import path from 'node:path'
import type { FilmSource } from '../../app/src/video-workspace/engine/bundle-worker-host.ts'

export const SAMPLE_PROJECT = path.join(import.meta.dirname, 'video-project')
export const ENTRY_NAME = '流光视频编辑器.workbench'

/** What the engine compiles a film from; the sample needs none of its checks. */
export function sampleFilm(): FilmSource {
  const read = (file: string) =>
    JSON.parse(fs.readFileSync(path.join(SAMPLE_PROJECT, file), 'utf8'))
  const { scenes } = read('orvo-video.json')
  return { project: SAMPLE_PROJECT, revision: '0'.repeat(64), film: read('project.json'), scenes }
}
