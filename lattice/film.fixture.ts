/** For tests: a film of one component, bundled and rendered with the programs of this computer. */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { onTestFinished } from 'vitest'
import { HEADLESS_SHELL } from '../devshell/chromium/headless-shell.ts'
import { bundleForExport, bundleForPreview } from './bundler/index.ts'
import { type RenderOptions, render } from './renderer/index.ts'

const ROOT = path.join(import.meta.dirname, '..')
const SIZE = { width: 320, height: 180, fps: 30, frames: 12 }

export interface Film {
  folder: string
  /** Takes further files of the project, such as `public/photo.png`. */
  project: string
  bundle: string
  size: typeof SIZE
}

/** `source` is the module of the component `Film`; `page` starts the bundle in place of the export's page. */
export async function bundleFilm(
  source: string,
  {
    size = SIZE,
    page,
    animations = [],
  }: { size?: typeof SIZE; page?: string; animations?: string[] } = {},
): Promise<Film> {
  const folder = fs.realpathSync(fs.mkdtempSync(path.join(os.tmpdir(), 'film-')))
  onTestFinished(() => fs.rmSync(folder, { recursive: true, force: true, maxRetries: 10 }))
  const [project, templates, bundle] = ['project', 'templates', 'bundle'].map(name => {
    fs.mkdirSync(path.join(folder, name))
    return path.join(folder, name)
  }) as [string, string, string]
  fs.mkdirSync(path.join(project, 'public'))
  fs.writeFileSync(path.join(project, 'Film.tsx'), source)
  const start = `
    import { register } from 'lattice'
    import { Film } from 'film'
    import '@lattice/renderer/page'
    register({ id: 'Film', component: Film, input: {}, ...SIZE })`
  await (page ? bundleForPreview : bundleForExport)({
    entry: 'start',
    output: path.join(bundle, 'film.js'),
    define: { SIZE: size, LATTICE_ANIMATIONS: animations },
    project,
    templates,
    modules: ROOT,
    aliases: {},
    generated: {
      start: page ?? start,
      film: `export { Film } from ${JSON.stringify(path.join(project, 'Film'))}`,
      // A film's own elements become these only when the engine has prepared its source.
      'lattice-source': `export { PlainMedia, useAnimatedBackground } from 'lattice/host'`,
    },
    transform: text => text,
  })
  const html =
    '<!doctype html><body style="margin:0;background:black"><div id="root"></div><script src="film.js"></script>'
  fs.writeFileSync(path.join(bundle, 'index.html'), html)
  return { folder, project, bundle, size }
}

/** Resolves to the MP4 file. */
export async function renderFilm(
  { folder, project, bundle, size }: Film,
  options: Partial<RenderOptions> = {},
): Promise<string> {
  const output = path.join(folder, 'film.mp4')
  await render({
    size,
    bundle,
    assets: path.join(project, 'public'),
    font: '',
    output,
    scratch: `${output}.partial`,
    browser: HEADLESS_SHELL,
    compositor: stageCompositor(folder),
    browsers: 2,
    ...options,
  })
  return output
}

/** Returns a folder with the programs that the compositor starts. */
export function stageCompositor(folder: string): string {
  const compositor = path.join(folder, 'compositor')
  fs.mkdirSync(compositor)
  for (const [name, program] of Object.entries({
    ffmpeg: 'ffmpeg',
    ffprobe: 'ffprobe',
    lattice: 'ffmpeg',
  }))
    fs.symlinkSync(`/usr/bin/${program}`, path.join(compositor, name))
  return compositor
}
