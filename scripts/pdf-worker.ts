/** Builds the PDF editor's worker, which its page imports as text. */
import fs from 'node:fs'
import path from 'node:path'
import { build, type Plugin } from 'esbuild'

const ROOT = path.join(import.meta.dirname, '..')
const LIBRARY = path.join(ROOT, 'node_modules/pdfjs-dist/build/pdf.worker.mjs')
/** The library exports none of these. The build fails when an update renames one. */
const INTERNALS =
  'ChoiceWidgetAnnotation, Dict, FreeTextAnnotation, Name, Stream, StringStream, TextWidgetAnnotation, WidgetAnnotation'

export const PDF_WORKER = generatedModule('pdf:worker-text', 'text', async () => {
  const { outputFiles } = await build({
    entryPoints: [path.join(ROOT, 'office-runtime/pdf/worker/index.page.ts')],
    bundle: true,
    write: false,
    minify: true,
    define: { 'import.meta.url': '""' },
    plugins: [
      generatedModule(
        'pdf:worker-internals',
        'js',
        async () => `${fs.readFileSync(LIBRARY, 'utf8')}\nexport { ${INTERNALS} }`,
      ),
    ],
  })
  return outputFiles[0]!.text
})

/** A module that exists only in a bundle. */
export function generatedModule(
  name: string,
  loader: 'text' | 'js',
  make: () => Promise<string>,
): Plugin {
  return {
    name,
    setup({ onResolve, onLoad }) {
      onResolve({ filter: new RegExp(`^${name}$`) }, () => ({ path: name, namespace: 'generated' }))
      onLoad({ filter: /./, namespace: 'generated' }, async () => ({
        contents: await make(),
        loader,
      }))
    },
  }
}
