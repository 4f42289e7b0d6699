/** For tests: a small project in a work folder of its own. */
import fs from 'node:fs'
import path from 'node:path'
import { onTestFinished } from 'vitest'
import { scratchFolder } from '../../lib/scratch-folder.fixture'
import { buildWorker } from './bundle-worker.fixture'
import { readSource } from './source/sources'
import { createSourceWorker } from './source-worker-host'
import { VideoService } from './VideoService'

export const HEADING = 'export default () => <h1>你好</h1>\n'

const FILM = {
  version: 2,
  width: 320,
  height: 180,
  fps: 30,
  scenes: [
    { id: 'intro', name: '开场', durationFrames: 6, elements: [] },
    {
      id: 'end',
      name: '结尾',
      durationFrames: 6,
      elements: [{ id: 'bye', text: '再见', x: 20, y: 20, fontSize: 24, color: '#ff0000' }],
    },
  ],
}

export function createProject(files: Record<string, string> = {}) {
  const workspace = scratchFolder()
  const all = {
    '流光视频编辑器.workbench': '{"type":"orvo-video-workbench","version":1}',
    'orvo-video.json': '{"format":"lattice","scenes":{"intro":"src/Intro.tsx"}}',
    'project.json': JSON.stringify(FILM),
    'src/Intro.tsx': HEADING,
    ...files,
  }
  const project = path.join(workspace, 'video-project')
  for (const [name, content] of Object.entries(all)) {
    fs.mkdirSync(path.dirname(path.join(project, name)), { recursive: true })
    fs.writeFileSync(path.join(project, name), content)
  }
  return {
    workspace,
    project,
    read: (name: string) => fs.readFileSync(path.join(project, name), 'utf8'),
    write: (name: string, content: string | Buffer) =>
      fs.writeFileSync(path.join(project, name), content),
  }
}

export function serve(workspace: string, canWrite = async () => true, limitMs?: number) {
  const service = VideoService({
    resolveWorkspace: async id => (id === 'task' ? workspace : null),
    canWrite,
    sources: createSourceWorker({ script: sourceWorkerScript(), limitMs }),
  })
  onTestFinished(service.dispose)
  return service
}

/** Compiled, in a folder of the test's own. */
export function sourceWorkerScript(): string {
  const script = path.join(scratchFolder(), 'source-worker.cjs')
  buildWorker('source-worker.ts', script)
  return script
}

/** The colour is defined by itself, so that a search for its origin never ends. */
export const ENDLESS = {
  'src/Endless.tsx':
    'const a = [a.b.c, a.d.e]\nexport default () => <h2 style={{ color: a }}>x</h2>',
}

export function endlessTarget() {
  const [[file, text]] = Object.entries(ENDLESS) as [[string, string]]
  const sourceId = readSource(text, file).places[0]!.id
  return { sceneId: 'intro', frame: 0, sourceId, instance: { path: [{ sourceId }] } }
}

/** Designs for the heading and for the element of the last scene, as the editor's page sends them. */
export async function headingTarget(service: VideoService) {
  const { folder } = await service.snapshot('task')
  const file = 'src/Intro.tsx'
  const { id } = readSource(fs.readFileSync(path.join(folder, file), 'utf8'), file).places[0]!
  const target = { path: [0], tag: 'h1', signature: 'h1|||', label: '' }
  const instance = { path: [{ sourceId: id }] }
  return { sceneId: 'intro', frame: 0, sourceId: id, instance, target }
}

export const ELEMENT_TARGET = {
  sceneId: 'end',
  frame: 7,
  elementId: 'bye',
  target: { path: [0], tag: 'div', signature: 'div|||', label: '' },
}
