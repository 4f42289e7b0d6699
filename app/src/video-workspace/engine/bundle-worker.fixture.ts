/** For tests: the worker's script, compiled, and a layout of this checkout that can preview and export. */
import fs from 'node:fs'
import path from 'node:path'
import { buildSync } from 'esbuild'
import { HEADLESS_SHELL } from '../../../../devshell/chromium/headless-shell'
import type { VideoRuntimeLayout } from '../runtime-layout'

const WORKSPACE = path.join(__dirname, '..')

/** Both lie in `folder`, a new folder of the test's own: `createBundleWorker(prepareBundleWorker(folder))`. */
export function prepareBundleWorker(folder: string): {
  script: string
  layout: VideoRuntimeLayout
} {
  const script = path.join(folder, 'bundle-worker.cjs')
  buildWorker('bundle-worker.ts', script)
  for (const [name, program] of Object.entries({
    ffmpeg: 'ffmpeg',
    ffprobe: 'ffprobe',
    lattice: 'ffmpeg',
  }))
    fs.symlinkSync(`/usr/bin/${program}`, path.join(folder, name))
  const layout = {
    resources: path.join(WORKSPACE, 'runtime'),
    modules: path.join(WORKSPACE, '..', '..', '..'),
    font: path.join(WORKSPACE, 'fonts', 'DroidSansFallback.ttf'),
    browserExecutable: HEADLESS_SHELL,
    binariesDirectory: folder,
  }
  return { script, layout }
}

/** Writes the worker's compiled script, and beside it the thread that guards its process. */
export function buildWorker(source: string, script: string) {
  fs.writeFileSync(script, compiled(source))
  const guard = 'process-guard.worker'
  fs.writeFileSync(path.join(path.dirname(script), `${guard}.js`), compiled(`${guard}.ts`))
}

const texts = new Map<string, string>()

function compiled(source: string): string {
  const text =
    texts.get(source) ??
    buildSync({
      entryPoints: [path.join(__dirname, source)],
      write: false,
      bundle: true,
      platform: 'node',
      define: { __dirname: JSON.stringify(__dirname) },
    }).outputFiles[0]!.text
  texts.set(source, text)
  return text
}
