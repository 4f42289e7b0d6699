/** The two packaged parts of the video runtime render a film without the rest of the checkout. */
import { execFileSync, spawnSync } from 'node:child_process'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { HEADLESS_SHELL } from '../devshell/chromium/headless-shell.ts'
import { sampleFilm } from '../sandbox/video/project.ts'
import { BUILD_FOLDER } from '../scripts/build-folder.ts'
import { stageNativeRuntime } from '../scripts/video-runtime.ts'

const ROOT = path.join(import.meta.dirname, '..')
const REGISTER = path.join(ROOT, 'devshell', 'register.cjs')

/** Compiles a preview, then renders the film. */
const SCRIPT = `
  const { resolveSplitVideoRuntime } = require('./src/video-workspace/runtime-layout')
  const { createBundleWorker } = require('./src/video-workspace/engine/bundle-worker-host')
  const { film, platform } = JSON.parse(process.argv[1])
  const layout = resolveSplitVideoRuntime(process.cwd() + '/common', 'native', platform)
  const worker = createBundleWorker({ layout })
  worker.compilePreview({ ...film, output: process.cwd() + '/preview' })
    .then(() => worker.render({ ...film, output: process.cwd() + '/film.mp4' }))
    .then(result => console.log(JSON.stringify({ platform: process.platform, ...result })))
    .finally(worker.dispose)`

test.each([
  { name: 'a client on macOS', platform: 'darwin', plays: true },
  { name: 'a client on Windows', platform: 'win32', plays: true },
  { name: "an agent's own Node.js", platform: 'darwin', plays: false },
])('$name renders a film', ({ platform, plays }) => {
  expect(fs.existsSync(HEADLESS_SHELL)).toBe(true)
  const folder = fs.realpathSync(fs.mkdtempSync(path.join(os.tmpdir(), 'video-runtime-')))
  onTestFinished(() => fs.rmSync(folder, { recursive: true, force: true, maxRetries: 10 }))
  const place = (from: string, to: string) =>
    fs.cpSync(from, path.join(folder, to), { recursive: true })
  place(path.join(BUILD_FOLDER, 'src', 'lib'), 'src/lib')
  place(path.join(BUILD_FOLDER, 'src', 'video-workspace'), 'src/video-workspace')
  place(path.join(ROOT, 'node_modules/@babel/parser'), 'node_modules/@babel/parser')
  const halves = path.join(BUILD_FOLDER, 'resources', 'bundled-video-preview')
  place(path.join(halves, `${platform}-${process.arch}`), 'common')
  stageNativeRuntime(path.join(folder, 'native'), platform)

  const film = shortFilm()
  place(film.project, 'project')
  const input = JSON.stringify({
    platform,
    film: { ...film, project: path.join(folder, 'project') },
  })
  const { stdout, stderr } = spawnSync(
    process.execPath,
    [...(plays ? ['--require', REGISTER] : []), '-e', SCRIPT, input],
    {
      cwd: folder,
      encoding: 'utf8',
      env: plays
        ? { ...process.env, DEVSHELL_PLATFORM: platform, ELECTRON_RUN_AS_NODE: '1' }
        : process.env,
    },
  )
  expect(stderr).toBe('')
  expect(JSON.parse(stdout)).toMatchObject({ platform: plays ? platform : 'linux', frames: 12 })
  const entries = 'stream=codec_name,pix_fmt,color_space,duration,nb_frames'
  const probe = [
    '-v',
    'error',
    '-show_entries',
    entries,
    '-of',
    'json',
    path.join(folder, 'film.mp4'),
  ]
  expect(JSON.parse(execFileSync('ffprobe', probe, { encoding: 'utf8' })).streams).toEqual([
    expect.objectContaining({
      codec_name: 'h264',
      pix_fmt: 'yuv420p',
      color_space: 'bt709',
      nb_frames: '12',
    }),
    expect.objectContaining({ codec_name: 'aac', duration: '0.400000' }),
  ])
})

/** Six frames of each scene, at a quarter of their size. */
function shortFilm() {
  const { film, ...rest } = sampleFilm()
  const scenes = film.scenes.map(scene => ({ ...scene, durationFrames: 6 }))
  return { ...rest, film: { ...film, width: 320, height: 180, scenes } }
}
