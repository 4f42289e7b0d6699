/**
 * Electron carries a function into a page's own world as its text. This writes everything that `installPageWorld` uses
 * into that text, so that its source can be ordinary modules.
 */
import { build, type Plugin } from 'esbuild'

const PAGE_WORLD = /\/page-world\.page$/

export const PAGE_WORLD_FUNCTION: Plugin = {
  name: 'page-world-function',
  setup({ onLoad, resolve, onResolve }) {
    onResolve({ filter: PAGE_WORLD }, async ({ path, resolveDir, kind, pluginData }) => {
      if (pluginData === PAGE_WORLD) return undefined // it comes from `resolve` below
      const { path: file } = await resolve(path, { resolveDir, kind, pluginData: PAGE_WORLD })
      return { path: file, namespace: 'page-world' }
    })
    onLoad({ filter: /.*/, namespace: 'page-world' }, async ({ path }) => {
      const { outputFiles } = await build({
        entryPoints: [path],
        bundle: true,
        write: false,
        format: 'iife',
        globalName: 'pageWorld',
        target: 'chrome150',
        minifyWhitespace: true,
        minifySyntax: true,
      })
      const contents = `export function installPageWorld(settings) {
        ${outputFiles[0]!.text}
        return pageWorld.installPageWorld(settings)
      }`
      return { contents, loader: 'js' }
    })
  },
}
