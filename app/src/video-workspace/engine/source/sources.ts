/** A project's code as trees, and what its names mean. */
import path from 'node:path'
import type { File, Function as FunctionNode, Node, Statement } from '@babel/types'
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
}

/** By the path inside the project. */
export type Sources = ReadonlyMap<string, SourceFile>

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

const ENDINGS = ['.tsx', '.ts', '.jsx', '.js']
const EXTENSIONS = ['', ...ENDINGS, ...ENDINGS.map(ending => `/index${ending}`)]

export function readSource(text: string, file: string): SourceFile {
  const tree = parseSource(text, file)
  const assigned = new Set<string>()
  const values = new Set<string>()
  walk(tree.program, [], (node, parents) => {
    if (node.type === 'AssignmentExpression') assigned.add(rootName(node.left))
    else if (node.type === 'UpdateExpression') assigned.add(rootName(node.argument))
    else if (node.type === 'Identifier' && isValue(node, parents.at(-1)!)) values.add(node.name)
  })
  return { file, text, tree, places: placesIn(tree, text, file), assigned, values }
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
export function resolveImport(sources: Sources, importer: string, name: string) {
  if (!name.startsWith('.')) return
  const base = path.posix.join(path.posix.dirname(importer), name)
  for (const extension of EXTENSIONS) {
    const source = sources.get(base + extension)
    if (source) return source
  }
}

/** What a file exports under the name, which may be `default`. */
export function findExport(source: SourceFile, name: string): Located | undefined {
  const program = source.tree.program
  const inside = { node: program as Node, parents: [program as Node], source }
  for (const statement of program.body) {
    if (statement.type === 'ExportDefaultDeclaration' && name === 'default') {
      const { declaration } = statement
      return declaration.type === 'Identifier'
        ? definitionOf(findBinding(declaration.name, inside))
        : { node: declaration, parents: [program, statement], source }
    }
    if (statement.type !== 'ExportNamedDeclaration' || statement.source) continue
    if (statement.declaration) {
      const found = declaredBy(statement, name, { node: program, parents: [], source })
      if (found) return definitionOf(found)
    }
    for (const specifier of statement.specifiers) {
      if (specifier.type !== 'ExportSpecifier') continue
      const { exported, local } = specifier
      const exportedName = exported.type === 'Identifier' ? exported.name : exported.value
      if (exportedName === name) return definitionOf(findBinding(local.name, inside))
    }
  }
}

function definitionOf(binding: Binding | undefined): Located | undefined {
  if (binding?.kind === 'function') return binding.value
  if (binding?.kind === 'value' && !binding.path.length) return binding.value
}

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
      const { imported } = specifier
      const original = imported.type === 'Identifier' ? imported.name : imported.value
      return { kind: 'import', from, name: original }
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

function isValue(node: Node, parent: Node): boolean {
  if (/^(Import|Export)\w*Specifier$|^ExportDefaultDeclaration$/.test(parent.type)) return false
  if ('id' in parent && parent.id === node) return false
  if ('key' in parent && parent.key === node && !('shorthand' in parent && parent.shorthand))
    return false
  return !(parent.type === 'MemberExpression' && parent.property === node && !parent.computed)
}
