/** Builds the document editors, with all their libraries, into the folder where the client looks for them. */
import fs from 'node:fs'
import { createRequire } from 'node:module'
import path from 'node:path'
import { type BuildOptions, build, type Plugin } from 'esbuild'
import { type Mend, readMended } from './mended-library.ts'
import { generatedModule, PDF_WORKER } from './pdf-worker.ts'

const ROOT = path.join(import.meta.dirname, '..')
const SOURCE = path.join(ROOT, 'office-runtime')
const POLICY = [
  "default-src 'none'",
  // Without 'self': on a page from a file that is every file, and the styles of a pasted table could ask a server for one.
  "style-src 'unsafe-inline'",
  'img-src blob: data:',
  "font-src 'self' data:",
  "base-uri 'none'",
  "form-action 'none'",
]

interface Module {
  /** For the bundle of its page. */
  page?: BuildOptions
  policy?: string[]
  /** It has a script for the main process. */
  hasMain?: boolean
  /** Files and folders of libraries that its page loads: the name beside the page, and the source. */
  assets?: Record<string, string>
}

/** Agents read the source of the rich-text editors' commands, names included. */
const READABLE = { minify: false, minifyWhitespace: true }

/** Univer would load these patterns, over 4 MB, to hyphenate documents. Cells are never hyphenated. */
const WITHOUT_HYPHENATION: Plugin = {
  name: 'without-hyphenation',
  setup: ({ onResolve }) =>
    onResolve({ filter: /^\.\// }, ({ kind, importer }) => {
      const isPattern = kind === 'dynamic-import' && importer.includes('engine-render')
      return isPattern ? { external: true } : undefined
    }),
}

/**
 * Where Univer has neither a setting nor a service for it, the build changes one of its scripts, and fails once an update has
 * changed that place.
 */
function mendUniver(script: string, mends: Mend[]): Plugin {
  const fail = (fault: string) => ({
    errors: [
      {
        text: `${fault}. Look for what does the same in the new Univer, and change the mend in scripts/office-runtime.ts. Remove it if Univer no longer has the fault that its comment tells.`,
      },
    ],
  })
  return {
    name: 'mend-univer',
    setup({ onLoad, onEnd }) {
      let isFound = false
      onLoad({ filter: RegExp(`@univerjs/${script}$`.replaceAll('/', '[\\\\/]')) }, ({ path }) => {
        isFound = true
        try {
          return { contents: readMended(path, mends) }
        } catch (error) {
          return fail((error as Error).message)
        }
      })
      onEnd(() => (isFound ? undefined : fail(`Univer no longer has the script ${script}`)))
    },
  }
}

/**
 * Univer colours a formula and frames its references some time after each change. It would do so with the text as it
 * was then, and undo what a drag over cells has written since.
 */
const WITH_CURRENT_FORMULA = mendUniver('sheets-formula-ui/lib/es/index.js', [
  [
    'highTextRef.current = text;',
    `if (!isNeedResetSelection) {
      const { body } = editorRef.current.getDocumentData()
      text = BuildTextUtils.transform.getPlainText(body?.dataStream ?? '')
    }
    highTextRef.current = text;`,
  ],
  // Where a click or an arrow key writes a reference: see `office-runtime/sheets/page/pointing.page.ts`.
  [
    'const calculateSelectingType = useEvent(() => {',
    `const calculateSelectingType = useEvent(() => {
      if (isFocus) setIsSelecting(lexerTreeBuilder.isPointing() ? 1 : 0);
      return;`,
  ],
  [
    'const { nodeIndex, updatingRefIndex, formulaText, sequenceNodes, offset } = ctx;',
    `const written = lexerTreeBuilder.writeReference(getLastFormulaSelection(selections));
    if (written) return handleRangeChange(...written, isEnd);
    const { nodeIndex, updatingRefIndex, formulaText, sequenceNodes, offset } = ctx;`,
  ],
])

/** Univer knows full-width signs in formulas only in Chinese, and not beside texts, as in =IF(A1>9，"是"，"否"）. */
const WITH_FULL_WIDTH_SIGNS = mendUniver('sheets-ui/lib/es/index.js', [
  [
    'if (normalStr.startsWith("=")) return normalizeFormulaString(',
    `if (str.startsWith("=")) normalStr = str.replace(/("[^"]*"?|'[^']*'?)|[^]/g, (sign, text) => text ?? toHalfWidth(sign));
    if (normalStr.startsWith("=")) return normalizeFormulaString(`,
  ],
])

/** Univer would read "190.00 €" as an amount, but "1,250.00 €" and "-$1,250.00" as texts, which no sum counts. */
const WITH_ALL_AMOUNTS = mendUniver('core/lib/es/index.js', [
  [
    'unwrapParens(value).replace(CURRENCY_SYMBOL_PREFIX_REG, "")',
    `unwrapParens(value).replace(CURRENCY_SYMBOL_PREFIX_REG, "").replace(/\\s*\\p{Sc}\\s*/u, "")`,
  ],
])

/** Of 10/3 a column shows some five decimals. With one less than Univer would count, the 16 of its value, it shows "####". */
const WITH_SHOWN_DECIMALS = mendUniver('sheets-numfmt/lib/es/index.js', [
  ['.exec(String(cell.v))', '.exec(numfmtService.shownNumber(target.worksheet, row, col, cell.v))'],
])

/**
 * At each entry Univer looks at every formula of the workbook. It would search each one's parts for functions such as NOW
 * and OFFSET again, though a parsed formula never changes, and define the fields of its record one by one.
 */
const WITH_QUICK_ENTRIES: Mend[] = [
  [
    'return this._detectForcedRecalculationNodeRecursion(node);',
    'return node.isVolatile ??= this._detectForcedRecalculationNodeRecursion(node);',
  ],
  [
    '= this._getAddressFunctionNodeList(node);',
    '= node.addressFunctionNodes ??= this._getAddressFunctionNodeList(node);',
  ],
  [
    /var FormulaDependencyTree\w* = class.*?\n};/gs,
    classes => classes.replaceAll(/_defineProperty\(this, "(\w+)", /g, '(this.$1 = '),
  ],
]

/**
 * In Univer's formulas only "~*" and "~?" stand for the sign itself, so that COUNTIF finds no "~~". In Excel a tilde does this
 * for any sign. And Excel knows wildcards neither where A1="?" compares texts, nor in criteria such as ">a*".
 *
 * Where the client speaks Chinese, Univer would order "张三" before "a", and search in vain in what Excel has sorted. Of equal
 * values LOOKUP would take any, but Excel takes the last one, which is what LOOKUP(,0/(A1:A9="x"),B1:B9) is for.
 */
const WITH_EXCELS_COMPARISONS = mendUniver('engine-formula/lib/es/plugin-.*', [
  ...WITH_QUICK_ENTRIES,
  ['function isWildcard(', 'let isComparing = false;\nfunction isWildcard('],
  [
    'return str.indexOf("*") > -1 || str.indexOf("?") > -1;',
    'return !isComparing && /[*?~]/.test(str);',
  ],
  [
    'return variant1.compare(variant2, this._compareType);',
    `isComparing = true;
    try { return variant1.compare(variant2, this._compareType) } finally { isComparing = false }`,
  ],
  [
    'if (isWildcard(value)) return this._checkWildcard(',
    'if ((operator === "=" || operator === "<>") && isWildcard(value)) return this._checkWildcard(',
  ],
  [
    'escapeRegExpForWildcard(value).replace(/~?[*?]/g, (match) => {',
    `value.replace(/~[^]|[^*?~]+|[^]/g, (match) => {
      if (match !== "*" && match !== "?") return RegExp.escape(match.replace(/^~(?=[^])/, ""));`,
  ],
  [
    'function getCompare() {',
    `const collator = new Intl.Collator();
    const ideographs = /\\p{Ideographic}/gu;
    // The first ideograph is U+3006. U+FFFF comes after all letters.
    const withHanLast = (value) =>
      /[\\u3006-\\uffff]/.test(value) ? String(value).replace(ideographs, "\\uffff$&") : value;
    function compareTexts(a, b) {
      return collator.compare(withHanLast(a), withHanLast(b));
    }
    function getCompare() {`,
  ],
  ['return new Intl.Collator(void 0, { numeric: false }).compare;', 'return compareTexts;'],
  ['currentValue.localeCompare(value)', 'operator !== "=" && compareTexts(currentValue, value)'],
  ['leftText.localeCompare(rightText)', 'compareTexts(leftText, rightText)'],
  [
    'exactMatchIndex = middle;',
    `exactMatchIndex = middle;
    if (matchType === 1 && searchType === 0) { start = middle + 1; continue }`,
  ],
  [
    'const comparison = _compareWithLookup(itemValue);',
    `if (searchType === 0) return; // only an equal value counts
    const comparison = _compareWithLookup(itemValue);`,
  ],
])

const FOR_PAGES: BuildOptions = { format: 'iife', target: 'chrome150', minify: true }

/** The slides editor's worker, which its page imports as text. */
const SLIDES_WORKER = generatedModule('slides:worker-text', 'text', async () => {
  const { outputFiles } = await build({
    ...FOR_PAGES,
    entryPoints: [path.join(SOURCE, 'slides/worker.page.ts')],
    bundle: true,
    write: false,
  })
  return outputFiles[0]!.text
})

const MODULES: Record<string, Module> = {
  docs: { page: READABLE },
  sheets: {
    page: {
      plugins: [
        WITHOUT_HYPHENATION,
        WITH_CURRENT_FORMULA,
        WITH_FULL_WIDTH_SIGNS,
        WITH_ALL_AMOUNTS,
        WITH_SHOWN_DECIMALS,
        WITH_EXCELS_COMPARISONS,
      ],
    },
  },
  slides: {
    page: { plugins: [SLIDES_WORKER] },
    policy: ["script-src 'self'", 'worker-src blob:'],
  },
  markdown: { page: READABLE, hasMain: true },
  pdf: {
    page: {
      plugins: [PDF_WORKER],
      loader: { '.svg': 'dataurl', '.gif': 'dataurl' },
      define: { 'import.meta.url': '""' },
    },
    hasMain: true,
    policy: [
      "script-src 'self' 'wasm-unsafe-eval'",
      "worker-src 'self' blob:",
      "connect-src 'self'",
    ],
    assets: {
      cmaps: 'pdfjs-dist/cmaps',
      standard_fonts: 'pdfjs-dist/standard_fonts',
      // The picture decoders alone: the folder also holds an engine for documents' scripts.
      ...Object.fromEntries(
        ['JBIG2', 'OPENJPEG']
          .flatMap(name => [
            `${name.toLowerCase()}.wasm`,
            `LICENSE_${name}`,
            `LICENSE_PDFJS_${name}`,
          ])
          .map(file => [`wasm/${file}`, `pdfjs-dist/wasm/${file}`]),
      ),
    },
  },
}

/** Libraries of the editors that lie beside the video editor's would otherwise take its older React. */
const EDITORS_REACT = Object.fromEntries(
  ['react', 'react-dom'].map(name => {
    const manifest = createRequire(path.join(SOURCE, 'package.json')).resolve(
      `${name}/package.json`,
    )
    return [name, path.dirname(manifest)]
  }),
)

/** koffi is a native library, so the editors use the one in the client's own package. */
const CLIENTS_KOFFI: Plugin = {
  name: 'clients-koffi',
  setup({ onLoad, onResolve }) {
    onResolve({ filter: /^koffi$/ }, ({ path }) => ({ path, namespace: 'client' }))
    onLoad({ filter: /./, namespace: 'client' }, ({ path }) => ({
      contents: `module.exports = require('node:module').createRequire(
        require('electron').app.getAppPath() + '/package.json')('${path}')`,
    }))
  },
}

/** Node.js imports WebAssembly like a script. In a bundle its bytes are part of the script, which instantiates them. */
const WASM: Plugin = {
  name: 'wasm',
  setup({ onLoad }) {
    onLoad({ filter: /\.wasm$/ }, async ({ path }) => {
      const bytes = await fs.promises.readFile(path)
      const module = new WebAssembly.Module(bytes)
      const imported = [...new Set(WebAssembly.Module.imports(module).map(({ module }) => module))]
      return {
        contents: `${imported.map((name, at) => `import * as import${at} from '${name}'`).join('\n')}
          const bytes = Buffer.from('${bytes.toString('base64')}', 'base64')
          const imports = { ${imported.map((name, at) => `'${name}': import${at}`)} }
          const { exports } = new WebAssembly.Instance(new WebAssembly.Module(bytes), imports)
          export const { ${WebAssembly.Module.exports(module).map(({ name }) => name)} } = exports`,
      }
    })
  },
}

const FOR_NODE: BuildOptions = {
  platform: 'node',
  format: 'cjs',
  external: ['electron'],
  plugins: [CLIENTS_KOFFI, WASM],
}

/** The modules' own scripts use the entry script's state, not a copy of it. */
const SHARE_ENTRY: Plugin = {
  name: 'share-entry',
  setup: ({ onResolve }) =>
    onResolve({ filter: /\/host\/entry$/ }, () => ({
      path: '../../../runtime/index.js',
      external: true,
    })),
}

/** Returns the files that went into it, by their paths from the top of the checkout. */
export async function buildOfficeRuntime(output: string, sourcemap = false) {
  const inputs = new Set<string>()
  fs.rmSync(output, { recursive: true, force: true })
  await Promise.all([
    bundle('host/entry.ts', 'runtime/index.js', FOR_NODE),
    // An installation has the sidecar of its own system directly in `native`.
    ...['darwin', 'win32'].map(system => {
      const name = `xlsx-sidecar${system === 'win32' ? '.exe' : ''}`
      return bundle('sheets/sidecar.ts', `native/${system}-${process.arch}/${name}`, FOR_NODE)
    }),
    ...Object.keys(MODULES).map(buildModule),
  ])
  fs.writeFileSync(path.join(output, 'LICENSES.txt'), gatherLicences(inputs))
  // Node.js would otherwise ask any package.json above the installation, such as one in the user's home.
  for (const folder of ['runtime', 'modules'])
    fs.writeFileSync(path.join(output, folder, 'package.json'), '{ "type": "commonjs" }\n')
  return inputs

  async function buildModule(name: string) {
    const { page, policy, hasMain, assets = {} } = MODULES[name]!
    const folder = `modules/${name}`
    await Promise.all([
      bundle(`${name}/index.page.ts`, `${folder}/renderer/index.js`, { ...FOR_PAGES, ...page }),
      bundle('host/bridge.preload.ts', `${folder}/preload/index.js`, {
        format: 'cjs',
        external: ['electron'],
        sourcemap: sourcemap && 'inline', // it has no address of its own
      }),
      hasMain &&
        bundle(`${name}/main.ts`, `${folder}/main/index.js`, {
          ...FOR_NODE,
          plugins: [SHARE_ENTRY],
        }),
    ])
    const renderer = path.join(output, folder, 'renderer')
    if (!sourcemap) writeInAscii(path.join(renderer, 'index.js'))
    const styles = path.join(renderer, 'index.css')
    const html = pageHtml(fs.readFileSync(styles, 'utf8'), policy)
    fs.writeFileSync(path.join(renderer, 'index.html'), html)
    fs.rmSync(styles)
    for (const [target, source] of Object.entries(assets)) {
      const from = path.join(ROOT, 'node_modules', source)
      fs.cpSync(from, path.join(renderer, target), { recursive: true })
    }
  }

  async function bundle(entry: string, target: string, options: BuildOptions) {
    const { metafile } = await build({
      sourcemap,
      ...options,
      absWorkingDir: ROOT,
      entryPoints: [path.join(SOURCE, entry)],
      outfile: path.join(output, target),
      bundle: true,
      alias: EDITORS_REACT,
      metafile: true,
      logLevel: 'warning',
    })
    for (const input of Object.keys(metafile.inputs)) inputs.add(input)
  }
}

/**
 * Chromium compiles a script of one-byte characters faster and keeps it in half the memory: the workbooks' has eight
 * million. esbuild writes all that way but regular expressions and tagged templates. In a template like `String.raw` the
 * escape would show as it stands, so the editors use such templates for plain characters only.
 */
function writeInAscii(script: string) {
  const escaped = fs
    .readFileSync(script, 'utf8')
    .replace(/[^\0-\x7f]/g, unit => `\\u${unit.charCodeAt(0).toString(16).padStart(4, '0')}`)
  fs.writeFileSync(script, escaped)
}

function pageHtml(styles: string, policy = ["script-src 'self'"]): string {
  return `<!doctype html>
<html data-theme="light">
  <head>
    <meta charset="utf-8">
    <meta http-equiv="Content-Security-Policy" content="${[...POLICY, ...policy].join('; ')}">
    <style>${styles}</style>
    <script src="index.js" defer></script>
  </head>
  <body></body>
</html>
`
}

/** The licence of every package that went into a bundle. */
function gatherLicences(inputs: Set<string>): string {
  const folders = [...inputs].flatMap(
    input => input.match(/^.*node_modules\/(?:@[^/]+\/)?[^/]+/) ?? [],
  )
  return [...new Set(folders)]
    .sort()
    .map(folder => {
      const read = (name: string) => fs.readFileSync(path.join(ROOT, folder, name), 'utf8')
      const { name, version, license } = JSON.parse(read('package.json'))
      const files = fs.readdirSync(path.join(ROOT, folder))
      const texts = files.filter(file => /^(licen[cs]e|notice)/i.test(file)).map(read)
      return [`${name} ${version} (${license})`, ...texts].join('\n\n')
    })
    .join(`\n\n${'-'.repeat(80)}\n\n`)
}
