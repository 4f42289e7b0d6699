/**
 * Names every element that a project's code draws. A name stands for file, top-level declaration, tag and the how-many-th
 * of that tag there, so that it outlives changes to texts and styles.
 */
import { createHash } from 'node:crypto'
import { type ParserOptions, type ParserPlugin, parse } from '@babel/parser'
import type { File, JSXElement, Node, Statement } from '@babel/types'

export interface SourcePlace {
  id: string
  /** Inside the project, with "/". */
  file: string
  /** The top-level declaration that draws the element. */
  declaration: string
  tag: string
  /** A plain element of the page, not a component. */
  isNative: boolean
  node: JSXElement
  /** From the file's root down to the element's parent. */
  parents: Node[]
}

const PLUGINS: Record<string, ParserPlugin[]> = {
  tsx: ['typescript', 'jsx'],
  ts: ['typescript'],
  jsx: ['jsx'],
  js: ['jsx'],
}

/** Quickly rules out a film's long data: every element has a `</` or a `/>`. */
export const mayHaveElements = (text: string) => /<\/|\/>/.test(text)

export function parseSource(text: string, file: string, options: ParserOptions = {}): File {
  const plugins = PLUGINS[/\.([jt]sx?)$/.exec(file)?.[1] ?? 'tsx']!
  return parse(text, { sourceType: 'module', plugins, ...options })
}

/** In the order of the text. Line breaks are part of a text and have no name. */
export function placesIn(tree: File, text: string, file: string): SourcePlace[] {
  const places: SourcePlace[] = []
  const counts = new Map<string, number>()
  if (!mayHaveElements(text)) return places
  for (const statement of tree.program.body) {
    const declaration = nameOf(statement)
    walk(statement, [tree.program], (node, parents) => {
      if (node.type !== 'JSXElement') return
      const { name } = node.openingElement
      const tag = text.slice(name.start!, name.end!)
      if (tag === 'br') return
      const key = `${file}\0${declaration}\0${tag}`
      const ordinal = counts.get(key) ?? 0
      counts.set(key, ordinal + 1)
      const hash = createHash('sha256').update(`${key}\0${ordinal}`).digest('hex')
      places.push({
        id: `n${hash.slice(0, 24)}`,
        file,
        declaration,
        tag,
        isNative: /^[a-z][^.]*$/.test(tag),
        node,
        parents: [...parents],
      })
    })
  }
  return places
}

/** The text of a literal; undefined for anything else. */
export function literalText(node: Node): string | undefined {
  if (node.type === 'TemplateLiteral' && !node.expressions.length)
    return node.quasis[0]!.value.cooked ?? undefined
  const isText =
    node.type === 'JSXText' || node.type === 'StringLiteral' || node.type === 'NumericLiteral'
  return isText ? String(node.value) : undefined
}

/** Visits the node and all below it, parents first. The list of parents is one and the same all along. */
export function walk(
  node: Node,
  parents: Node[],
  visit: (node: Node, parents: Node[]) => void,
): void {
  visit(node, parents)
  parents.push(node)
  for (const key in node) {
    if (key.endsWith('omments')) continue
    const value: unknown = node[key as keyof Node]
    for (const child of Array.isArray(value) ? value : [value])
      if (typeof child?.type === 'string') walk(child, parents, visit)
  }
  parents.pop()
}

function nameOf(statement: Statement): string {
  if (statement.type === 'ExportDefaultDeclaration') {
    const { declaration } = statement
    const id = 'id' in declaration ? declaration.id : undefined
    return id && 'name' in id ? String(id.name) : 'default'
  }
  const declaration =
    statement.type === 'ExportNamedDeclaration' ? (statement.declaration ?? statement) : statement
  if (declaration.type === 'VariableDeclaration') {
    const id = declaration.declarations[0]?.id
    return id?.type === 'Identifier' ? id.name : declaration.type
  }
  const id = 'id' in declaration ? declaration.id : undefined
  return id && 'name' in id ? String(id.name) : declaration.type
}
