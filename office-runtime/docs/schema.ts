/** The shape of the editor's document. Numbers in attributes are indexes into the lists of the body's `Story`. */
import { type Attributes, Mark, Node } from '@tiptap/core'
import type { Mark as ModelMark, Node as ModelNode } from '@tiptap/pm/model'
import { PARAGRAPH_FORMATS, RUN_FORMATS } from './format/properties'

/** Word wants a paragraph at the end of the body and of each cell. */
const BLOCKS = 'block* paragraph'

/** No attribute is ever written to HTML or taken from it. */
function attributes(names: string[], defaults: Record<string, unknown> = {}) {
  const declare = (name: string) => ({
    default: defaults[name] ?? null,
    rendered: false,
    parseHTML: () => null,
    keepOnSplit: name !== 'source',
  })
  return (): Attributes => Object.fromEntries(names.map(name => [name, declare(name)]))
}

export const NODES = [
  Node.create({ name: 'doc', topNode: true, content: BLOCKS }),
  Node.create({
    name: 'paragraph',
    group: 'block',
    content: 'inline*',
    addAttributes: attributes([
      'source',
      'properties',
      'wrapper',
      ...Object.keys(PARAGRAPH_FORMATS),
    ]),
    parseHTML: () => [{ tag: 'p' }],
  }),
  Node.create({ name: 'text', group: 'inline' }),
  Node.create({
    name: 'hardBreak',
    group: 'inline',
    inline: true,
    selectable: false,
    parseHTML: () => [{ tag: 'br' }],
    renderText: () => '\n',
  }),
  Node.create({ name: 'object', group: 'inline', inline: true, addAttributes: attributes(['id']) }),
  // An object whose words are its content, so that agents and the selection toolbar read them. The caret never enters.
  Node.create({
    name: 'field',
    group: 'inline',
    inline: true,
    atom: true,
    content: 'text*',
    marks: '',
    addAttributes: attributes(['id']),
  }),
  Node.create({
    name: 'blockObject',
    group: 'block',
    addAttributes: attributes(['id', 'wrapper']),
  }),
  Node.create({
    name: 'table',
    group: 'block',
    content: 'tableRow+',
    isolating: true,
    addAttributes: attributes(['properties', 'wrapper']),
    extendNodeSchema: ({ name }) => ({ tableRole: TABLE_ROLES[name] }),
  }),
  Node.create({
    name: 'tableRow',
    content: 'tableCell*',
    addAttributes: attributes(['source', 'properties', 'wrapper']),
  }),
  // A cell without properties fills the gap beside a short row. It stays empty and is not written.
  Node.create({
    name: 'tableCell',
    content: BLOCKS,
    isolating: true,
    addAttributes: attributes(['properties', 'wrapper', 'colspan', 'rowspan'], {
      colspan: 1,
      rowspan: 1,
    }),
  }),
]

const TABLE_ROLES: Record<string, string> = { table: 'table', tableRow: 'row', tableCell: 'cell' }

/** Text typed at the end of a `control` belongs to it; at the end of any other `wrapper` it does not. */
export const MARKS = [
  ...['wrapper', 'control'].map(name =>
    Mark.create({
      name,
      inclusive: name === 'control',
      excludes: 'wrapper control',
      keepOnSplit: false,
      addAttributes: attributes(['id']),
    }),
  ),
  Mark.create({
    name: 'run',
    addAttributes: attributes(['properties', ...Object.keys(RUN_FORMATS)]),
  }),
]

export const runOf = (node: ModelNode) => node.marks.find(mark => mark.type.name === 'run')

export const isWrapper = ({ type }: ModelMark) => type.name !== 'run'

/** The innermost one. */
export function wrapperOf(node: ModelNode): number | null {
  if (!node.isInline) return node.attrs.wrapper ?? null
  return node.marks.find(isWrapper)?.attrs.id ?? null
}
