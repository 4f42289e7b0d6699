/** Builds the video editor's page, with all its libraries, into one script and one style sheet. */
import { copyFile } from 'node:fs/promises'
import { createRequire } from 'node:module'
import path from 'node:path'
import { build } from 'esbuild'

const APPLICATION = path.join(import.meta.dirname, '..', 'app')
const SOURCE = path.join(APPLICATION, 'src', 'video-workspace', 'ui')

/** Hooks work only when the page and every library share one React, wherever a library lies. */
const ONE_REACT = Object.fromEntries(
  ['react', 'react-dom'].map(name => {
    const manifest = createRequire(path.join(APPLICATION, 'package.json')).resolve(
      `${name}/package.json`,
    )
    return [name, path.dirname(manifest)]
  }),
)

/** Writes `index.html`, `workbench.js` and `workbench.css`. */
export async function buildVideoPage(outdir: string, sourcemap = false) {
  await build({
    entryPoints: { workbench: path.join(SOURCE, 'main.tsx') },
    outdir,
    sourcemap,
    alias: ONE_REACT,
    bundle: true,
    minify: true,
    jsx: 'automatic',
    format: 'iife',
    target: 'chrome150',
    logLevel: 'warning',
  })
  await copyFile(path.join(SOURCE, 'index.html'), path.join(outdir, 'index.html'))
}
