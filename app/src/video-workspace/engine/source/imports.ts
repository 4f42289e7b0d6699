/** Sees to it that a project names each module that it loads. */
import type { Node } from '@babel/types'
import { parseSource, walk } from './places'

/** What an `import` statement can't be, and the name `require`, also with its letters as codes. */
const MAY_LOAD = /\bimport\s*[^\s\w$'"{*]|\brequire\b|\\u(00[67]|\{)/

/** They begin a comment in a script, and mean something else in a module. */
const HTML_COMMENT = /<!--|-->/

/** A compiler would search the disk for every file that a computed name might mean, and put them all into the film. */
export function refuseSearches(text: string, file: string) {
  if (!MAY_LOAD.test(text)) return
  refuseSearchesIn(text, file, 'module')
  if (HTML_COMMENT.test(text)) refuseSearchesIn(text, file, 'script')
}

function refuseSearchesIn(text: string, file: string, sourceType: 'module' | 'script') {
  // Libraries in a film may be written for older rules.
  const { program } = parseSource(text, file, { errorRecovery: true, sourceType })
  walk(program, [], node => {
    if (node.type !== 'CallExpression' && node.type !== 'OptionalCallExpression') return
    const callee = withoutTypes(node.callee)
    const name = callee.type === 'Import' ? 'import' : 'name' in callee && callee.name
    const [target] = node.arguments
    if (!target || isPlainText(target) || (name !== 'import' && name !== 'require')) return
    const { line, column } = node.loc!.start
    throw new Error(`${name}() takes a plain string only (${line}:${column})`)
  })
}

function withoutTypes(node: Node): Node {
  return /^TS/.test(node.type) && 'expression' in node
    ? withoutTypes(node.expression as Node)
    : node
}

const isPlainText = (node: Node) =>
  node.type === 'StringLiteral' || (node.type === 'TemplateLiteral' && !node.expressions.length)
