/** Builds the PDF editor's worker, which its page imports as text. */
import path from 'node:path'
import { build, type Plugin } from 'esbuild'
import { readMended } from './mended-library.ts'

const ROOT = path.join(import.meta.dirname, '..')
const LIBRARY = path.join(ROOT, 'node_modules/pdfjs-dist/build/pdf.worker.mjs')
/** The library exports none of these. The build fails when an update renames one. */
const INTERNALS =
  'ChoiceWidgetAnnotation, Dict, FreeTextAnnotation, Name, Stream, StringStream, TextWidgetAnnotation, WidgetAnnotation, stringToPDFString'

const MENDS: [fault: string, mend: string][] = [
  // It reads the values of an XFA form as Latin-1 and writes them as such, so that every other letter is garbled.
  [
    'writeXFADataForAcroform(datasets.getString(), changes)',
    `utf8StringToString(writeXFADataForAcroform(
      new TextDecoder().decode(datasets.getBytes()), changes, xref.trailer.get("Root").get("AcroForm")))`,
  ],
  // It looks for a field's value by the last part of its name, whosever it is, and deep within each group.
  ['const path = this._title.str;', 'const path = this._title.str && data.fieldName;'],
  ['xfaDatasets.getValue(path)', 'xfaDatasets.getValue(path, annotationGlobals.acroForm)'],
  ['getValue(path) {', 'getValue(path, form) {'],
  ['this.node.searchNode(parseXFAPath(path), 0)', 'findValue(this.node, path, form)'],
  ['writeXFADataForAcroform(str, changes) {', 'writeXFADataForAcroform(str, changes, form) {'],
  [
    `let node = xml.documentElement.searchNode(nodePath, 0);
    if (!node && nodePath.length > 1) {
      node = xml.documentElement.searchNode([nodePath.at(-1)], 0);
    }`,
    'const node = findValue(xml.documentElement, path, form);',
  ],
  // Of buttons that share a field, one that is now off would clear the value of the one that is on.
  [
    'if (!path || value === null) {',
    `if (!path || value === null ||
      !value && [...changes].some(({ xfa: other }) => other?.path === path && other.value)) {`,
  ],
  // It fails to save a file, even a note in it, whose XFA form keeps no values in a part of their own.
  [
    'acroForm.get("XFA") || null',
    'acroForm.get("XFA")?.includes?.("datasets") && acroForm.get("XFA") || null',
  ],
]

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
        async () => `import { findValue } from './office-runtime/pdf/worker/xfa-values.page'
          ${readMended(LIBRARY, MENDS)}\nexport { ${INTERNALS} }`,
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
        resolveDir: ROOT,
      }))
    },
  }
}
