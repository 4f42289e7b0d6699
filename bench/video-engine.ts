/**
 * Compiling and exporting films: the sample, 180 frames of 1280 by 720, a third of them like the frame before, and one
 * with large clips.
 */
import { execFileSync } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { build } from 'esbuild'
import type { FilmSource } from '../app/src/video-workspace/engine/bundle-worker-host.ts'
import { openPages } from '../lattice/renderer/capture.ts'
import { createClipFrames } from '../lattice/renderer/clip-frames.ts'
import { createCompositor } from '../lattice/renderer/compositor.ts'
import { serveSite } from '../lattice/renderer/site.ts'
import { sampleFilm } from '../sandbox/video/project.ts'
import { BUILD_FOLDER } from '../scripts/build-folder.ts'
import { stageNativeRuntime } from '../scripts/video-runtime.ts'
import type { Bench } from './harness/bench.ts'

type Layouts = typeof import('../app/src/video-workspace/runtime-layout.ts')
type Protocol = typeof import('../app/src/video-workspace/engine/bundle-worker-host.ts')

const PLATFORM = 'darwin'
/** A page draws this many frames in a row. */
const RUN = 15
/** The sample's picture moves until frame 30 and stands until frame 90. */
const STILL_RUN = 4

export default async function ({ compare, report, load, folder }: Bench) {
  const { resolveSplitVideoRuntime } = load('src/video-workspace/runtime-layout') as Layouts
  const { createBundleWorker } = load('src/video-workspace/engine/bundle-worker-host') as Protocol
  const native = path.join(folder, 'native')
  stageNativeRuntime(native, PLATFORM)
  const name = `${PLATFORM}-${process.arch}`
  const common = path.join(BUILD_FOLDER, 'resources', 'bundled-video-preview', name)
  const layout = resolveSplitVideoRuntime(common, native, PLATFORM, process.arch)
  const worker = createBundleWorker({ layout })
  const film = sampleFilm()
  const output = path.join(folder, 'film.mp4')

  const sources = writeSources(film, common, folder)
  await compare('compile a preview, against esbuild alone on the same sources', {
    ours: () => worker.compilePreview({ ...film, output: path.join(folder, 'preview') }),
    bare: () => build(sources),
    rounds: 25, // both get faster with use, as while somebody edits a film
    limit: { ratio: 2 },
  })

  const bundle = path.join(folder, 'bundle')
  const keepBundle = () =>
    fs.cpSync(path.join(`${output}.partial`, 'bundle'), bundle, { recursive: true })
  const exportOf = (film: FilmSource, rounds: number) => ({
    ours: () => worker.render({ ...film, output }, { onProgress: keepBundle }),
    bare: () => draw(film, { drawsOnCommand: false }),
    rounds,
    limit: { ratio: 0.5 },
  })
  await compare(
    'export three clips of 1080p and one of 4K, against one page',
    exportOf(filmOfClips(path.join(folder, 'clips')), 1), // a round takes more than a minute
  )
  await compare('export a film, against one page with a picture of every frame', exportOf(film, 3))
  await worker.dispose()

  const runs = await draw(film, { drawsOnCommand: true })
  const changed = runs[1]! / RUN
  const unchanged = (runs[STILL_RUN]! - changed) / (RUN - 1)
  const limit = { ratio: 0.1 }
  report('draw a frame like the one before, against another', {
    ours: unchanged,
    bare: changed,
    limit,
  })

  /** Returns how long each run took. */
  async function draw(film: FilmSource, { drawsOnCommand }: { drawsOnCommand: boolean }) {
    const { width, height, fps, scenes } = film.film
    const frames = scenes.reduce((sum, { durationFrames }) => sum + durationFrames, 0)
    const compositor = createCompositor(layout.binariesDirectory!)
    const scratch = fs.mkdtempSync(path.join(folder, 'browser-'))
    const site = await serveSite({
      bundle,
      assets: path.join(film.project, 'public'),
      font: layout.font!,
      clips: createClipFrames(compositor, scratch),
    })
    const size = { width, height, fps, frames }
    const browser = layout.browserExecutable!
    const pages = await openPages({ browser, browsers: 1, scratch, site, size, drawsOnCommand })
    const times = [performance.now()]
    let frame = 0
    for await (const _ of pages.frames()) if (++frame % RUN === 0) times.push(performance.now())
    await pages.close()
    site.close()
    await compositor.stop()
    return times.slice(1).map((time, i) => time - times[i]!)
  }
}

/** Two seconds, with all clips in the picture at once. */
function filmOfClips(project: string): FilmSource {
  const files = ['1920x1080', '1920x1080', '1920x1080', '3840x2160'].map((size, i) => {
    const file = path.join(project, 'public', `${i}.mp4`)
    fs.mkdirSync(path.dirname(file), { recursive: true })
    const source = `testsrc2=size=${size}:rate=30:duration=2`
    execFileSync('ffmpeg', ['-v', 'error', '-f', 'lavfi', '-i', source, file])
    return path.basename(file)
  })
  const source = `import { asset, Clip } from 'lattice'
    export default () => ${JSON.stringify(files)}.map((file, i) =>
      <Clip key={file} src={asset(file)} style={{ position: 'absolute', left: 320 * i, width: 320 }} />)`
  fs.writeFileSync(path.join(project, 'Clips.tsx'), source)
  const scenes = [{ id: 'clips', name: '', durationFrames: 60, elements: [] }]
  const film = { version: 2 as const, width: 1280, height: 720, fps: 30, scenes }
  return { project, revision: '', film, scenes: { clips: 'Clips.tsx' } }
}

/** The modules that the engine makes for a film, as files, for a compiler that resolves by itself. */
function writeSources(
  { project, film, scenes }: ReturnType<typeof sampleFilm>,
  common: string,
  folder: string,
) {
  const template = (name: string) => JSON.stringify(path.join(common, 'runtime', name))
  const imports = Object.values(scenes).map(
    (file, i) => `import Scene${i} from '${project}/${file}'`,
  )
  const scene = path.join(folder, 'scene.js')
  fs.writeFileSync(
    scene,
    `${imports.join('\n')}\nexport default props => props.x ? Scene0(props) : Scene1(props)`,
  )
  const composition = path.join(folder, 'composition.js')
  fs.writeFileSync(composition, `export { Video } from ${template('Composition')}`)
  const nodes = path.join(BUILD_FOLDER, 'src/video-workspace/engine/VideoPreviewDrag.ts')
  return {
    entryPoints: [path.join(common, 'runtime', 'preview.tsx')],
    outfile: path.join(folder, 'alone.js'),
    bundle: true,
    format: 'iife' as const,
    jsx: 'automatic' as const,
    nodePaths: [path.join(common, 'dependencies', 'node_modules')],
    alias: {
      'lattice-scene': scene,
      'lattice-composition': composition,
      'video-nodes': nodes,
    },
    define: {
      VIDEO_PROJECT: JSON.stringify(film),
      VIDEO_REVISION: '"0"',
      'process.env.NODE_ENV': '"production"',
    },
  }
}
