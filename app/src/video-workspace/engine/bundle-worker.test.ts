/*
 * Drives real worker processes through `createBundleWorker` and checks how they live, how they end
 * and what they render. Each test compiles the worker's script into its own scratch folder, so the
 * script's path identifies its processes for `pgrep`. The last test compares the pixels of a
 * rendered film with the positions that the preview shows.
 */
import { execFileSync, spawn } from 'node:child_process'
import fs from 'node:fs'
import path from 'node:path'
import { buildSync } from 'esbuild'
import { expect, it, onTestFinished, vi } from 'vitest'
import { isProcessAlive } from '../../lib/process-alive'
import { scratchFolder } from '../../lib/scratch-folder.fixture'
import { openStudio } from '../runtime/preview.fixture'
import { prepareBundleWorker } from './bundle-worker.fixture'
import { createBundleWorker } from './bundle-worker-host'

const FILM = {
  version: 2 as const,
  width: 320,
  height: 180,
  fps: 30,
  scenes: [{ id: 'intro', name: '', durationFrames: 6, elements: [] }],
}

/** The processes that `pgrep` finds. */
function find(...search: string[]): number[] {
  // `pgrep` exits with a failure when nothing matches, which `execFileSync` turns into an
  // exception.
  try {
    return execFileSync('pgrep', search, { encoding: 'utf8' }).trim().split('\n').map(Number)
  } catch {
    return [] // there are none
  }
}

it('compiles on after its compiler has died, and ends when nobody needs it', async () => {
  // Puts the host's idle timer under the test's control; its 300 seconds pass only through
  // `advanceTimersByTime`.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const folder = scratchFolder()
  const { script, layout } = prepareBundleWorker(folder)
  const worker = createBundleWorker({ layout, script })
  onTestFinished(() => worker.dispose())
  const project = path.join(folder, 'project')
  fs.mkdirSync(project)
  const compile = (name: string) => {
    const output = path.join(folder, name)
    // No module is given for the scene, so it gets the default one and the project folder can stay
    // empty.
    return worker.compilePreview({ project, revision: '', film: FILM, scenes: {}, output })
  }

  await compile('first')
  const [process_] = find('-f', script)
  // The compiler is a child of the worker. Killing it alone must leave the worker running, under
  // the same process id.
  const [compiler] = find('-P', String(process_))
  process.kill(compiler!, 'SIGKILL')
  await Promise.all([compile('second'), compile('third')])
  expect(find('-f', script)).toEqual([process_])

  // One second short of the idle limit. The fourth film clears the timer and its answer starts a
  // new one, so after another 299 seconds the process still lives; 2 more make 301 and end it.
  vi.advanceTimersByTime(299_000)
  await compile('fourth')
  vi.advanceTimersByTime(299_000)
  expect(find('-f', script)).toEqual([process_])
  vi.advanceTimersByTime(2000)
  await compile('fifth')
  expect(find('-f', script)).not.toContain(process_)
})

/** Each level is parsed twice. */
const ENDLESS = `type T = ${'(infer U extends '.repeat(40)}1${' ? 1 : 2)'.repeat(40)}\n`
/** Our own parser skips a file without elements: that one only keeps the compiler busy, which runs apart. */
const FILMS = [
  ['its compiler', `${ENDLESS}export default () => null`],
  ['its own thread', `${ENDLESS}export default () => <p>1</p>`],
]

/**
 * A second call with the same folder overwrites `Intro.tsx`, so one worker can be given a bad film
 * and then a good one.
 */
function filmOf(folder: string, text: string) {
  const project = path.join(folder, 'project')
  fs.mkdirSync(project, { recursive: true })
  fs.writeFileSync(path.join(project, 'Intro.tsx'), text)
  return { project, revision: '', film: FILM, scenes: { intro: 'Intro.tsx' } }
}

/** The processes that name the script, and their children. */
const treeOf = (script: string) =>
  find('-f', script).flatMap(pid => [pid, ...find('-P', String(pid))])

it('ends a film that never compiles, and compiles the next one', async () => {
  const folder = scratchFolder()
  const worker = createBundleWorker({ ...prepareBundleWorker(folder), limitMs: 10_000 })
  onTestFinished(() => worker.dispose())
  const output = path.join(folder, 'page')
  const compile = (text: string) => worker.compilePreview({ ...filmOf(folder, text), output })
  // These words come from the error that the host makes when the process exits, so a mere compile
  // error wouldn't match.
  await expect(compile(FILMS[1]![1]!)).rejects.toThrow('time or memory')
  await compile('export default () => null')
})

it.each(FILMS)('ends with its client while a film keeps %s busy', async (_, text) => {
  const folder = scratchFolder()
  const { script, layout } = prepareBundleWorker(folder)
  const film = filmOf(folder, text)
  const output = path.join(folder, 'film.mp4')
  const contents = `
    import { createBundleWorker } from './bundle-worker-host'
    const start = () => createBundleWorker(${JSON.stringify({ layout, script })})
    start().compilePreview(${JSON.stringify({ ...film, output: path.join(folder, 'page') })})
    start().render(${JSON.stringify({ ...film, output })})`
  const stdin = { contents, resolveDir: __dirname }
  const { outputFiles } = buildSync({ stdin, write: false, bundle: true, platform: 'node' })
  // The client's whole text is an argument of its command line and contains the script's path, so
  // `treeOf` finds the client too. The workers turn up twice, by their own command line and as its
  // children, hence the `Set` below.
  const client = spawn(process.execPath, ['-e', outputFiles[0]!.text], { stdio: 'ignore' })
  const bundle = path.join(`${output}.partial`, 'bundle')
  // The client, its two workers and the compiler of the preview.
  await expect.poll(() => new Set(treeOf(script)).size).toBeGreaterThan(3)
  // The render must have begun to write before the kill, or the last check would pass without
  // anything having been removed.
  await expect.poll(() => fs.existsSync(bundle)).toBe(true)
  // Listed before the kill, since orphans get another parent and could no longer be found through
  // the old one.
  const processes = treeOf(script)
  client.kill('SIGKILL')
  await expect.poll(() => processes.filter(isProcessAlive)).toEqual([])
  // The killed client can't run its own clean-up, so the folder has to go without it.
  expect(fs.existsSync(path.dirname(bundle))).toBe(false)
})

/**
 * One number is drawn when the module loads, the other when the component first renders. The
 * largest is 8 * 34 = 272, so a star 40 wide ends at 312, inside the 320 of the picture.
 */
const SKY = `
import { Layer } from 'lattice'
import { useState } from 'react'
const star = () => 8 * Math.floor(35 * Math.random())
const first = star()
export default function Sky() {
  const [second] = useState(star)
  return <Layer style={{ background: 'black' }}>
    {[first, second].map((left, i) => (
      <i key={i} style={{ position: 'absolute', left, top: 90 * i, width: 40, height: 90, background: 'white' }} />
    ))}
  </Layer>
}`

it('renders what a film places by random numbers where the editor shows it, in every frame', async () => {
  const scenes = ['a', 'b'].map(id => ({ id, name: '', durationFrames: 20, elements: [] }))
  const film = { ...FILM, scenes }
  const modules = { a: 'Sky.tsx', b: 'Sky.tsx' }
  const studio = await openStudio(film, modules, { 'Sky.tsx': SKY })
  onTestFinished(studio.close)
  await studio.open()
  const starsAt = async (frame: number) => {
    await studio.seek(frame)
    return studio.inPage(() =>
      Array.from(document.querySelectorAll('i'), star => star.getBoundingClientRect().x),
    )
  }
  // The later scene is visited first, unlike in a render, so numbers that depended on the order of
  // the visits would show up as a difference.
  const [last, first] = [await starsAt(25), await starsAt(5)]
  expect(last).not.toEqual(first)

  const folder = scratchFolder()
  const worker = createBundleWorker(prepareBundleWorker(folder))
  onTestFinished(() => worker.dispose())
  const project = path.join(folder, 'project')
  fs.mkdirSync(project)
  fs.writeFileSync(path.join(project, 'Sky.tsx'), SKY)
  const output = path.join(folder, 'film.mp4')
  await worker.render({ project, revision: '', film, scenes: modules, output })
  const reading = ['-v', 'error', '-i', output, '-vf', 'format=gray', '-f', 'rawvideo', '-']
  // One byte per pixel makes 320 * 180 * 40 = 2,304,000 bytes, more than `execFileSync` accepts by
  // default.
  const pixels = execFileSync('ffmpeg', reading, { maxBuffer: 2 ** 28 })
  const rendered = Array.from({ length: 40 }, (_, frame) =>
    [45, 135].map(y => {
      // 45 and 135 are the middles of the two stars' rows. For frame 1 and y 45 the line starts at
      // (180 + 45) * 320 = 72,000, and its first bright pixel is the star's left edge.
      const line = (180 * frame + y) * 320
      return pixels.subarray(line, line + 320).findIndex(brightness => brightness > 128)
    }),
  )
  // Frames 0 to 19 belong to scene `a`, seen at frame 5, and 20 to 39 to scene `b`, seen at frame
  // 25.
  expect(rendered).toEqual(rendered.map((_, frame) => (frame < 20 ? first : last)))
})
