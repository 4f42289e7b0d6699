/** For tests: the worker's script, compiled, and a layout of this checkout that can preview and export. */
import { symlinkSync } from 'node:fs'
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
  buildSync({
    entryPoints: [path.join(__dirname, 'bundle-worker.ts')],
    outfile: script,
    bundle: true,
    platform: 'node',
    define: { __dirname: JSON.stringify(__dirname) },
  })
  for (const [name, program] of Object.entries({
    ffmpeg: 'ffmpeg',
    ffprobe: 'ffprobe',
    lattice: 'ffmpeg',
  }))
    symlinkSync(`/usr/bin/${program}`, path.join(folder, name))
  const layout = {
    resources: path.join(WORKSPACE, 'runtime'),
    modules: path.join(WORKSPACE, '..', '..', '..'),
    font: path.join(WORKSPACE, 'fonts', 'DroidSansFallback.ttf'),
    browserExecutable: HEADLESS_SHELL,
    binariesDirectory: folder,
  }
  return { script, layout }
}
