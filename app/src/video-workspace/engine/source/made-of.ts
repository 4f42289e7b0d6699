/**
 * What a scene is made of, as one hash: all its code, the data that this loads, and what `project.json` says of the scene.
 * While it stays the same, every text of the scene is what it was, whoever has saved the film meanwhile. Whole files
 * count, as a text may come from a list, a key, a function or a statement anywhere in them.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { Node } from '@babel/types'
import { lazy } from '../../../lib/lazy'
import type { VideoScene } from '../../shared/videoEdit'
import { hashOf, isCode } from '../project/files'
import { parseSource } from './places'
import { isFunction, MAX_CHARACTERS } from './sources'

/** The files that each file of the project imports, by their paths inside the project. */
export type Imports = Record<string, string[]>

/** Code that may load data while it runs. */
const LOADING = /\b(fetch|XMLHttpRequest|EventSource|Worker)\b/
/** Files of `public` that hold no texts. */
const MEDIA = /\.(a?png|jpe?g|gif|webp|avif|mp4|m4v|mov|webm|mp3|m4a|aac|wav|ogg|[ot]tf|woff2?)$/i
/** Where a node stands and how it is written. A string has its value beside this. */
const FORM = /^(start|end|loc|range|extra|errors|.*[cC]omments)$/

/** The module's own path is the first. */
export function filesOfModule(imports: Imports, module: string): Set<string> {
  const files = new Set([module])
  for (const file of files) for (const other of imports[file] ?? []) files.add(other)
  return files
}

/** Returns the hash of each scene, by its id. */
export function madeOf(
  project: string,
  scenes: VideoScene[],
  modules: Record<string, string>,
  imports: Imports,
): Record<string, string> {
  const data = lazy(() => dataIn(path.join(project, 'public')))
  const known = new Map<string, { text: string; code: string }>()
  function read(file: string) {
    if (!known.has(file)) {
      const text = fs.readFileSync(path.join(project, file), 'utf8')
      known.set(file, { text, code: plainCode(text, file) })
    }
    return known.get(file)!
  }

  return Object.fromEntries(
    scenes.map(({ instanceEdits, durationFrames, ...scene }) => {
      const module = modules[scene.id]
      const files = module === undefined ? [] : [...filesOfModule(imports, module)].sort()
      const sources = files.map(read)
      const names = (word: RegExp) => sources.some(({ text }) => word.test(text))
      const parts = [
        scene,
        module,
        files,
        sources.map(({ code }) => code),
        names(LOADING) && data(),
        names(/durationFrames/) && durationFrames, // components get the scene
      ]
      return [scene.id, hashOf(JSON.stringify(parts))]
    }),
  )
}

/** A hash of the code without styles, and without white space that changes nothing. */
function plainCode(text: string, file: string): string {
  const isPlain = !isCode(file) || text.length > MAX_CHARACTERS
  try {
    return hashOf(isPlain ? text : JSON.stringify(plainTree(parseSource(text, file).program)))
  } catch {
    return hashOf(text) // code that only the compiler understands
  }
}

/**
 * The syntax tree without styles, places and indents. With `isShown` it lacks the lists and functions inside it, of elements
 * inside it only the tags stay, and of properties those that are shown, if any is.
 */
export function plainTree(
  value: unknown,
  isShown?: (node: Node) => boolean,
  around?: Node,
): unknown {
  if (typeof value === 'bigint') return String(value)
  if (typeof value !== 'object' || value === null) return value
  if (Array.isArray(value)) {
    const isAnyShown = value.some(part => isShownProperty(part, isShown))
    return value
      .filter(part => !isStyle(part, around) && !isIndent(part))
      .filter(part => !isAnyShown || isShownProperty(part, isShown))
      .map(part => plainTree(part, isShown, around))
  }
  const node = value as Node
  if (node.type === 'JSXText') return withoutIndents(node.value)
  const isInner = isShown && around !== undefined
  if (isInner && (node.type === 'ArrayExpression' || isFunction(node))) return []
  const parts = isInner && node.type === 'JSXElement' ? { name: node.openingElement.name } : node
  return Object.entries(parts).flatMap(([key, part]) =>
    FORM.test(key) ? [] : [key, plainTree(part, isShown, node)],
  )
}

function isShownProperty(part: Node | null, isShown?: (node: Node) => boolean): boolean {
  if (!isShown || (part?.type !== 'JSXAttribute' && part?.type !== 'ObjectProperty')) return false
  return !!part.value && isShown(part.value)
}

/** Whether it is a style. A component may take a word by this name for anything else. */
function isStyle(part: Node | null, around?: Node): boolean {
  if (part?.type !== 'JSXAttribute' || part.name.name !== 'style') return false
  const isNative =
    around?.type === 'JSXOpeningElement' &&
    around.name.type === 'JSXIdentifier' &&
    /^[a-z]/.test(around.name.name)
  const { value } = part
  const isObject =
    value?.type === 'JSXExpressionContainer' && value.expression.type === 'ObjectExpression'
  return isNative || isObject
}

const isIndent = (part: Node | null) => part?.type === 'JSXText' && !withoutIndents(part.value)

/** Where lines end, white space isn't drawn. */
const withoutIndents = (text: string) =>
  text.replace(/[ \t]*[\r\n][ \t\r\n]*/g, '\n').replace(/^\n|\n$/g, '')

/** The contents of the files that may hold texts. */
function dataIn(folder: string): string[] {
  if (!fs.existsSync(folder)) return []
  const names = fs.readdirSync(folder, { recursive: true, encoding: 'utf8' })
  return names
    .filter(name => !MEDIA.test(name) && fs.statSync(path.join(folder, name)).isFile())
    .map(name => `${name}\0${hashOf(fs.readFileSync(path.join(folder, name)))}`)
    .sort()
}
