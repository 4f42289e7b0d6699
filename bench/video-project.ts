/** Looking at a large video project, as its open editor does every few seconds, and writing a change of one text. */
import fs from 'node:fs'
import path from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import type { Bench } from './harness/bench.ts'

type ServiceModule = typeof import('../app/src/video-workspace/engine/VideoService.ts')

const ELEMENT = { id: 'title', text: 'a', x: 0, y: 0, fontSize: 40, color: '#ffffff' }
const SCENE = { id: 'intro', name: 'Intro', durationFrames: 60, elements: [ELEMENT] }
const FILM = { version: 2, width: 1280, height: 720, fps: 30, scenes: [SCENE] }

export default async function ({ compare, load, folder }: Bench) {
  const { VideoService }: ServiceModule = load('src/video-workspace/engine/VideoService')
  const open = (workspace: string) =>
    VideoService({ resolveWorkspace: async () => workspace, canWrite: async () => true })

  const large = path.join(folder, 'large')
  const files = createProject(large, 500)
  const polled = open(large)
  const small = path.join(folder, 'small')
  createProject(small, 10)
  // A file counts as unchanged only when it was read well after it was written.
  await sleep(2100)
  await polled.open('task')
  await compare('opening an unchanged project of 500 files, against their status', {
    ours: () => polled.open('task'),
    bare: () => Promise.all(files.map(file => fs.promises.lstat(file))),
    rounds: 51,
    limit: { ratio: 1.5 },
  })

  const edited = open(small)
  let { revision } = await edited.open('task')
  let round = 0
  await compare('changing one text, against writing and flushing its files', {
    async ours() {
      const state = await edited.edit('task', revision, ELEMENT.id, { text: `text ${round++}` })
      revision = state.revision
    },
    bare: () => writeFilesOfChange(small),
    rounds: 31,
    limit: { ratio: 2 },
  })
}

function createProject(workspace: string, count: number): string[] {
  const texts = Array.from({ length: count - 2 }, (_, i) => [`public/${i % 10}/${i}.txt`, 'text'])
  const project = {
    'orvo-video.json': '{"format":"lattice"}',
    'project.json': JSON.stringify(FILM),
  }
  return [...texts, ...Object.entries(project)].map(([name, content]) => {
    const file = path.join(workspace, 'video-project', name!)
    fs.mkdirSync(path.dirname(file), { recursive: true })
    fs.writeFileSync(file, content!)
    return file
  })
}

/** The old content, the journal, the project's file and the history. */
async function writeFilesOfChange(workspace: string) {
  const film = fs.readFileSync(path.join(workspace, 'video-project', 'project.json'))
  const history = fs.readFileSync(path.join(workspace, '.video-workspace', 'history.json'))
  for (const [index, content] of [film, Buffer.alloc(300), film, history].entries()) {
    const file = path.join(workspace, String(index))
    const handle = await fs.promises.open(`${file}.tmp`, 'w')
    await handle.writeFile(content)
    await handle.sync()
    await handle.close()
    await fs.promises.rename(`${file}.tmp`, file)
  }
}
