/** A project's code as trees, and what its names mean. */
import path from 'node:path'
import type {
  CallExpression,
  File,
  Function as FunctionNode,
  Identifier,
  Node,
  Statement,
  StringLiteral,
} from '@babel/types'
import { parseSource, placesIn, type SourcePlace, walk } from './places'

export interface SourceFile {
  file: string
  text: string
  tree: File
  places: SourcePlace[]
  /** Names that something is assigned to after their declaration, or to a part of them. */
  assigned: Set<string>
  /** Names that are used as values, and not only as an element's tag. */
  values: Set<string>
  /** What the file loads while it runs. */
  loaded: string[]
  /** The project's files whose addresses it asks for by their whole name. */
  assets: string[]
}

/** By the path inside the project. */
export type Sources = ReadonlyMap<string, SourceFile>
type FindSource = Pick<Sources, 'get'>

/** A node with what lies around it, which decides what the names in it mean. */
export interface Located<Kind extends Node = Node> {
  node: Kind
  parents: Node[]
  source: SourceFile
}

export type Binding =
  | { kind: 'value'; value: Located | undefined; path: string[]; defaults: Node[] }
  | {
      kind: 'parameter'
      of: Located<FunctionNode>
      index: number
      path: string[]
      defaults: Node[]
    }
  | { kind: 'function'; value: Located }
  | { kind: 'import'; from: string; name: string }

/** Longer code is data, not components. */
export const MAX_CHARACTERS = 500_000
const ENDINGS = ['.tsx', '.ts', '.jsx', '.js']
const EXTENSIONS = ['', ...ENDINGS, ...ENDINGS.map(ending => `/index${ending}`)]

export function readSource(text: string, file: string): SourceFile {
  const tree = parseSource(isData(file) ? scriptOf(text) : text, file)
  const assigned = new Set<string>()
  const values = new Set<string>()
  const loaded: string[] = []
  const assets: string[] = []
  const places = placesIn(tree, text, file)
  const source = { file, text, tree, places, assigned, values, loaded, assets }
  walk(tree.program, [], (node, parents) => {
    const { type } = node
    if (type === 'AssignmentExpression' && !isLabel(node.left)) assigned.add(rootName(node.left))
    if (type === 'UpdateExpression') assigned.add(rootName(node.argument))
    if (type === 'CallExpression' && isLoading(node.callee))
      loaded.push(...node.arguments.map(plainTextOf))
    if (type === 'CallExpression') assets.push(...assetsOf({ node, parents, source }))
    if (type !== 'Identifier' || !isValue(node, parents.at(-1)!)) return
    if (!isWrapped({ node, parents, source })) values.add(node.name)
  })
  return source
}

/** Undefined for a file with a fault in it, for a long one, and for one that isn't UTF-8. */
export function tryReadSource(content: Buffer, file: string): SourceFile | undefined {
  const text = content.toString()
  if (text.length > MAX_CHARACTERS || !content.equals(Buffer.from(text))) return
  try {
    return readSource(text, file)
  } catch {
    return
  }
}

/** Its content is the default export, and each member of it can be imported by its name. */
const isData = (file: string) => file.endsWith('.json')

function scriptOf(data: string): string {
  const json = data.replace(/^\uFEFF/, '')
  JSON.parse(json)
  return `export default ${json}`
}

function plainTextOf(node: Node): string {
  if (node.type === 'TemplateLiteral') return node.quasis[0]!.value.cooked ?? ''
  return node.type === 'StringLiteral' ? node.value : ''
}

/** The file that a call of `asset` names. A name that is put together while the film plays can't be known here. */
function assetsOf({ node, parents, source }: Located<CallExpression>): string[] {
  const {
    callee,
    arguments: [name],
  } = node
  if (callee.type !== 'Identifier' || !name) return []
  const text = name.type === 'TemplateLiteral' && name.expressions.length ? '' : plainTextOf(name)
  const isPart = /^(BinaryExpression|TemplateLiteral)$/.test(parents.at(-1)!.type)
  if (!text || text.endsWith('/') || isPart) return []
  const binding = findBinding(callee.name, { node, parents, source })
  const isAsset = binding
    ? binding.kind === 'import' && binding.from === 'lattice' && binding.name === 'asset'
    : callee.name === 'asset'
  return isAsset ? [path.posix.join('public', text)] : []
}

const isLoading = (callee: Node) =>
  callee.type === 'Import' || (callee.type === 'Identifier' && callee.name === 'require')

/** Whether it is what React's `memo` or `forwardRef` makes a component of. */
export function isWrapped({ node, parents, source }: Located): boolean {
  const call = parents.at(-1)
  if (call?.type !== 'CallExpression' || call.arguments[0] !== node) return false
  const { callee } = call
  const isMember = callee.type === 'MemberExpression' && callee.object.type === 'Identifier'
  const [holder, member] = isMember ? [callee.object, callee.property] : [callee, undefined]
  if (holder.type !== 'Identifier' || (member && member.type !== 'Identifier')) return false
  const binding = findBinding(holder.name, { node: call, parents: parents.slice(0, -1), source })
  if (binding?.kind !== 'import' || binding.from !== 'react') return false
  return /^(memo|forwardRef)$/.test(member?.name ?? binding.name)
}

export const isFunction = (node: Node | undefined): node is FunctionNode =>
  /^(Arrow)?Function(Expression|Declaration)$/.test(node?.type ?? '')

/** What the name means at this place; undefined for a name from outside, such as `Math`. */
export function findBinding(name: string, { parents, source }: Located): Binding | undefined {
  for (let depth = parents.length - 1; depth >= 0; depth--) {
    const around = parents[depth]!
    const above = parents.slice(0, depth)
    if (isFunction(around)) {
      for (const [index, parameter] of around.params.entries()) {
        const found = partOf(parameter, name)
        const of = { node: around, parents: above, source }
        if (found) return { kind: 'parameter', of, index, ...found }
      }
    } else if (around.type === 'Program' || around.type === 'BlockStatement')
      for (const statement of around.body) {
        const found = declaredBy(statement, name, { node: around, parents: above, source })
        if (found) return found
      }
  }
}

/** The project's file that an import means. */
export function resolveImport(sources: FindSource, importer: string, name: string) {
  if (!name.startsWith('.')) return
  const base = path.posix.join(path.posix.dirname(importer), name)
  for (const extension of EXTENSIONS) {
    const source = sources.get(path.posix.normalize(base + extension))
    if (source) return source
  }
}

/** What these modules are made of: they and all files that they load. */
export function filesBehind(sources: FindSource, modules: string[]): Set<SourceFile> {
  const files = new Set(modules.flatMap(file => sources.get(file) ?? []))
  for (const { file, tree, loaded } of files) {
    const named = tree.program.body.flatMap(statement =>
      'source' in statement && statement.source ? [statement.source.value] : [],
    )
    for (const name of [...named, ...loaded]) {
      const other = resolveImport(sources, file, name)
      if (other) files.add(other)
    }
  }
  return files
}

/** A value, or the part of it at the path. */
export interface Definition {
  value: Located
  path: string[]
}

/** What a name stands for that was found in the file, through all files that only hand it on. */
export function definitionOf(
  sources: Sources,
  file: string,
  binding: Binding | undefined,
  path: string[] = [],
  seen = new Set<string>(),
): Definition | undefined {
  if (binding?.kind === 'import') {
    const from = resolveImport(sources, file, binding.from)
    return from && findExport(sources, from, binding.name, path, seen)
  }
  if (binding?.kind === 'function') return { value: binding.value, path }
  if (binding?.kind === 'value' && binding.value && !binding.defaults.length)
    return { value: binding.value, path: [...binding.path, ...path] }
}

/** What a file exports under the name, which may be `default`, or "*" for all that it exports. */
export function findExport(
  sources: Sources,
  source: SourceFile,
  name: string,
  path: string[] = [],
  seen = new Set<string>(),
): Definition | undefined {
  if (name === '*') {
    const [member, ...rest] = path
    return member && member !== '*' ? findExport(sources, source, member, rest, seen) : undefined
  }
  if (isData(source.file) && name !== 'default')
    return findExport(sources, source, 'default', [name, ...path], seen)
  const key = `${source.file}\0${name}`
  if (seen.has(key)) return // files that import each other
  seen.add(key)

  const program = source.tree.program
  const define = (binding: Binding | undefined) =>
    definitionOf(sources, source.file, binding, path, seen)
  const local = (name: string) =>
    source.assigned.has(name) ? undefined : define(findBinding(name, topOf(source)))
  for (const statement of program.body) {
    if (statement.type === 'ExportDefaultDeclaration' && name === 'default') {
      const { declaration } = statement
      return declaration.type === 'Identifier'
        ? local(declaration.name)
        : { value: { node: declaration, parents: [program, statement], source }, path }
    }
    if (statement.type !== 'ExportNamedDeclaration') continue
    if (namesDeclaredBy(statement.declaration).includes(name)) return local(name)
    for (const specifier of statement.specifiers) {
      if (nameOf(specifier.exported) !== name) continue
      const original = specifier.type === 'ExportSpecifier' ? nameOf(specifier.local) : '*'
      const from = statement.source?.value
      return from ? define({ kind: 'import', from, name: original }) : local(original)
    }
  }
  if (name === 'default') return
  for (const statement of program.body) {
    if (statement.type !== 'ExportAllDeclaration') continue
    const found = define({ kind: 'import', from: statement.source.value, name })
    if (found) return found
  }
}

/** For `findBinding`: where all top-level names are known. */
export const topOf = (source: SourceFile): Located => ({
  node: source.tree.program,
  parents: [source.tree.program],
  source,
})

/** The top-level names of a file, also the imported ones. */
export const topLevelNames = ({ tree }: SourceFile): string[] =>
  tree.program.body.flatMap(statement => {
    if (statement.type === 'ImportDeclaration')
      return statement.specifiers.map(({ local }) => local.name)
    const isExport = /^Export(Named|Default)Declaration$/.test(statement.type)
    return namesDeclaredBy(
      isExport && 'declaration' in statement ? (statement.declaration as Node) : statement,
    )
  })

/** The names that a file exports, also those that it only hands on. */
export function namesExportedBy(
  sources: Sources,
  source: SourceFile,
  seen = new Set<SourceFile>(),
): string[] {
  if (seen.has(source)) return []
  seen.add(source)
  return source.tree.program.body.flatMap(statement => {
    if (statement.type === 'ExportDefaultDeclaration') return ['default']
    if (statement.type === 'ExportAllDeclaration') {
      const file = resolveImport(sources, source.file, statement.source.value)
      return file ? namesExportedBy(sources, file, seen) : []
    }
    if (statement.type !== 'ExportNamedDeclaration') return []
    const { declaration, specifiers } = statement
    return [...namesDeclaredBy(declaration), ...specifiers.map(({ exported }) => nameOf(exported))]
  })
}

function namesDeclaredBy(declaration: Node | null | undefined): string[] {
  if (declaration?.type === 'VariableDeclaration')
    return declaration.declarations.flatMap(({ id }) => namesIn(id))
  const id = declaration && 'id' in declaration ? declaration.id : undefined
  return id && typeof id === 'object' ? namesIn(id) : []
}

/** All names that a pattern declares. */
function namesIn(pattern: Node | null): string[] {
  if (pattern?.type === 'Identifier') return [pattern.name]
  if (pattern?.type === 'AssignmentPattern') return namesIn(pattern.left)
  if (pattern?.type === 'RestElement') return namesIn(pattern.argument)
  if (pattern?.type === 'ArrayPattern') return pattern.elements.flatMap(namesIn)
  if (pattern?.type !== 'ObjectPattern') return []
  return pattern.properties.flatMap(part =>
    namesIn(part.type === 'RestElement' ? part : part.value),
  )
}

const nameOf = (name: Identifier | StringLiteral) =>
  name.type === 'Identifier' ? name.name : name.value

function declaredBy(statement: Statement, name: string, around: Located): Binding | undefined {
  const parents = [...around.parents, around.node]
  const { source } = around
  if (statement.type === 'ImportDeclaration') {
    for (const specifier of statement.specifiers) {
      if (specifier.local.name !== name) continue
      const from = statement.source.value
      if (specifier.type === 'ImportDefaultSpecifier')
        return { kind: 'import', from, name: 'default' }
      if (specifier.type === 'ImportNamespaceSpecifier') return { kind: 'import', from, name: '*' }
      return { kind: 'import', from, name: nameOf(specifier.imported) }
    }
    return
  }
  const isExport = /^Export(Named|Default)Declaration$/.test(statement.type)
  const declaration = (isExport && 'declaration' in statement && statement.declaration) || statement
  if (declaration.type === 'FunctionDeclaration' && declaration.id?.name === name)
    return { kind: 'function', value: { node: declaration, parents, source } }
  if (declaration.type !== 'VariableDeclaration') return
  for (const declarator of declaration.declarations) {
    const found = partOf(declarator.id, name)
    if (!found) continue
    const value = declarator.init
      ? { node: declarator.init as Node, parents: [...parents, declarator], source }
      : undefined
    return { kind: 'value', value, ...found }
  }
}

/** Which part of the value a pattern gives this name, and what it is otherwise. */
function partOf(
  pattern: Node | null,
  name: string,
): { path: string[]; defaults: Node[] } | undefined {
  if (pattern?.type === 'Identifier')
    return pattern.name === name ? { path: [], defaults: [] } : undefined
  if (pattern?.type === 'AssignmentPattern') {
    const found = partOf(pattern.left, name)
    return found && { path: found.path, defaults: [...found.defaults, pattern.right] }
  }
  if (pattern?.type === 'RestElement') return partOf(pattern.argument, name)
  const parts: [string[], Node | null][] =
    pattern?.type === 'ObjectPattern'
      ? pattern.properties.map(property =>
          property.type === 'RestElement'
            ? [[], property]
            : [[keyOf(property) ?? '*'], property.value],
        )
      : pattern?.type === 'ArrayPattern'
        ? pattern.elements.map((element, index) => [[`${index}`], element])
        : []
  for (const [step, part] of parts) {
    const found = partOf(part, name)
    if (found) return { path: [...step, ...found.path], defaults: found.defaults }
  }
}

/** The name of an object's member; undefined for a computed one. */
export function keyOf(property: Node): string | undefined {
  if (!('key' in property) || ('computed' in property && property.computed)) return
  const key = property.key as Node
  if (key.type === 'Identifier') return key.name
  if (key.type === 'StringLiteral' || key.type === 'NumericLiteral') return String(key.value)
}

function rootName(node: Node): string {
  if (node.type === 'Identifier') return node.name
  return 'object' in node ? rootName(node.object as Node) : ''
}

/** The name that React's tools show for a component. */
const isLabel = (node: Node) =>
  node.type === 'MemberExpression' &&
  node.property.type === 'Identifier' &&
  node.property.name === 'displayName'

function isValue(node: Node, parent: Node): boolean {
  if (isLabel(parent)) return false
  if (/^(Import|Export)\w*Specifier$|^ExportDefaultDeclaration$/.test(parent.type)) return false
  if ('id' in parent && parent.id === node) return false
  if ('key' in parent && parent.key === node && !('shorthand' in parent && parent.shorthand))
    return false
  return !(parent.type === 'MemberExpression' && parent.property === node && !parent.computed)
}
