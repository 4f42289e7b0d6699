/** Builds the editor's page in an installed tree, from its sources and the packages that were installed there. */
const path = require('node:path')
const { build } = require('esbuild')

exports.buildVideoWorkbench = (root, output, { source, modules }) =>
  build({
    absWorkingDir: root,
    entryPoints: { workbench: path.join(source, 'ui', 'main.tsx') },
    outdir: output,
    nodePaths: modules,
    bundle: true,
    minify: true,
    jsx: 'automatic',
    format: 'iife',
    target: 'es2022',
    tsconfigRaw: '{}',
    logLevel: 'warning',
  })
