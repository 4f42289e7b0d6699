/**
 * Holds the rule that only the composition root knows everybody: a subsystem may take types and pure functions from
 * a neighbour, never what holds state, starts something or touches the system.
 */
import fs from 'node:fs'
import path from 'node:path'
import { build } from 'esbuild'

const SOURCE = path.join(import.meta.dirname, '..', 'app')
/** Modules of Node.js that only compute. Whoever imports another one, directly or not, isn't pure. */
const PURE = new Set([
  'node:buffer',
  'node:crypto',
  'node:path',
  'node:url',
  'node:util',
  'node:querystring',
])

type Graph = Map<string, { files: string[]; outside: string[] }>

/** One line for each import that breaks the rule. */
export function findForbiddenImports(graph: Graph): string[] {
  const faults: string[] = []
  for (const [file, imports] of graph) {
    if (
      imports.outside.includes('electron') &&
      subsystemOf(file) !== 'root' &&
      !/\.preload\.ts$/.test(file)
    )
      faults.push(`${file} imports electron: the composition root hands over what it needs`)
    for (const target of imports.files) {
      const reason = whyForbidden(graph, file, target)
      if (reason) faults.push(`${file} imports ${target}: ${reason}`)
    }
  }
  return faults
}

function whyForbidden(graph: Graph, file: string, target: string): string | undefined {
  const from = subsystemOf(file)
  const to = subsystemOf(target)
  if (from === to || from === 'root' || target.endsWith('.json')) return
  if (to === 'root') return 'only the entry and the composition root may know the composition root'
  if (from === 'lib') return 'lib knows nothing of the client'
  if (to === 'lib' || to === 'foundation') return
  if (from === 'foundation') return 'the foundation stands on lib alone'
  const impure = impureImportOf(graph, target)
  if (impure) return `hand it over from the composition root, since it reaches ${impure}`
}

/**
 * `app/src/<subsystem>/...`; the few files directly in `src` belong to the foundation. The scripts' replacement is
 * a piece of the entry: it runs before there is anybody to hand it something.
 */
function subsystemOf(file: string): string {
  const [top, folder, ...rest] = file.split('/')
  if (top !== 'src' || folder === 'js-override') return 'root'
  return rest.length ? folder! : 'foundation'
}

function impureImportOf(graph: Graph, file: string, seen = new Set<string>()): string | undefined {
  if (seen.has(file)) return
  seen.add(file)
  const imports = graph.get(file)
  const outside = imports?.outside.find(name => !PURE.has(name))
  if (outside) return outside
  for (const next of imports?.files ?? []) {
    const found = impureImportOf(graph, next, seen)
    if (found) return found
  }
}

/** What each file of the application imports at run time: imports of types alone are gone already. */
export async function readImports(): Promise<Graph> {
  const entryPoints = fs
    .readdirSync(SOURCE, { recursive: true, encoding: 'utf8' })
    .filter(file => /\.tsx?$/.test(file) && !/\.test\.ts$|^node_modules/.test(file))
  const { metafile } = await build({
    entryPoints: entryPoints.map(file => path.join(SOURCE, file)),
    absWorkingDir: SOURCE,
    outdir: SOURCE,
    bundle: true,
    write: false,
    metafile: true,
    platform: 'node',
    packages: 'external',
    logLevel: 'error',
  })
  return new Map(
    Object.entries(metafile.inputs).map(([file, input]) => [
      file,
      {
        files: input.imports.filter(item => !item.external).map(item => item.path),
        outside: input.imports.filter(item => item.external).map(item => item.path),
      },
    ]),
  )
}
