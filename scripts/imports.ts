/**
 * Checks two rules. Only the composition root knows everybody: a subsystem may take a neighbour's types, constants and
 * plain functions, but what creates or starts something is handed to it. And no modules import each other in a circle,
 * types included: what they share lies below them.
 */
import fs from 'node:fs'
import path from 'node:path'
import { readModules } from './modules.ts'

const SOURCE = path.join(import.meta.dirname, '..', 'app')
const IMPORT = /^(?:import|export) (?!type )([^'=()]*?) from '([^']+)'|\brequire\('([^']+)'\)/gm
const WITHOUT_CIRCLES = ['app', 'devshell', 'lattice', 'office-runtime']
const FACTORY = /^(create|start)[A-Z]/

/** One line for each import that breaks the rule. */
export function findForbiddenImports(): string[] {
  return fs
    .readdirSync(SOURCE, { recursive: true, encoding: 'utf8' })
    .map(file => file.replaceAll(path.sep, '/'))
    .filter(file => /\.tsx?$/.test(file) && !/\.(test|fixture)\.tsx?$|^node_modules/.test(file))
    .flatMap(file => forbiddenImportsOf(file, fs.readFileSync(path.join(SOURCE, file), 'utf8')))
}

/** One line for each circle. */
export function findCircles(
  modules: Map<string, { imports: string[] }> = readModules(WITHOUT_CIRCLES),
): string[] {
  const circles: string[] = []
  const done = new Set<string>()
  for (const file of modules.keys()) follow(file, [])
  return circles

  function follow(file: string, way: string[]) {
    if (way.includes(file)) {
      const circle = [...way.slice(way.indexOf(file)), file]
      circles.push(`Modules import each other: ${circle.join(' -> ')}`)
      return
    }
    if (done.has(file)) return
    for (const next of modules.get(file)!.imports) follow(next, [...way, file])
    done.add(file)
  }
}

/** The file is named from the application's folder. */
export function forbiddenImportsOf(file: string, source: string): string[] {
  return Array.from(source.matchAll(IMPORT)).flatMap(([, clause = '', imported, required]) => {
    const target = imported ?? required!
    const names = clause.split(/[{},]/).map(name => name.trim())
    const values = names.filter(name => name && !name.startsWith('type '))
    const reason = whyForbidden(file, target, values)
    return reason ? [`app/${file} imports ${target}: ${reason}`] : []
  })
}

function whyForbidden(file: string, target: string, names: string[]): string | undefined {
  const from = subsystemOf(file)
  if (target === 'electron') return whyNotElectron(file, names)
  if (!target.startsWith('.') || target.endsWith('.json')) return
  const to = subsystemOf(path.posix.join(path.posix.dirname(file), target))
  if (from === to || from === 'root' || to === 'lib') return
  if (to === 'root') return 'only the entry and the composition root may know the composition root'
  if (from === 'lib') return 'lib knows nothing of the client'
  if (from === 'foundation') return 'the foundation stands on lib alone'
  if (from === 'preload' || to === 'foundation') return
  const factory = names.find(name => FACTORY.test(name))
  if (factory) return `${factory} is for the composition root, which hands over its result`
}

function whyNotElectron(file: string, names: string[]): string | undefined {
  if (subsystemOf(file) === 'root' || file === 'src/lib/messages.preload.ts') return
  if (!file.endsWith('.preload.ts')) return 'the composition root hands over what it needs'
  if (names.includes('ipcRenderer')) return 'messages go through lib/messages.preload'
}

/** The script override counts as part of the entry: it runs before the composition root could hand it anything. */
function subsystemOf(file: string): string {
  const [top, folder] = file.split('/')
  return top !== 'src' || folder === 'js-override' ? 'root' : folder!
}

if (import.meta.main)
  for (const fault of [...findForbiddenImports(), ...findCircles()]) console.error(fault)
