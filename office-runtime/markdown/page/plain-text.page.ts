/** What programs without HTML get of a copied text: the words as they show, with the signs of lists and tabs between cells. */
import type { Node as ModelNode } from '@tiptap/pm/model'
import type { EditorState } from '@tiptap/pm/state'
import type { EditorProps } from '@tiptap/pm/view'

interface Line {
  position: number
  words: string
  /** The blocks that hold it, from the outermost on. Resolving each position would be slow in large documents. */
  holders: { node: ModelNode; position: number; index: number }[]
}

/** By what holds both lines. */
const BETWEEN: Record<string, string> = {
  ...{ bulletList: '\n', orderedList: '\n', listItem: '\n' },
  ...{ table: '\n', tableRow: '\t' },
}

const breakOf = ({ type }: ModelNode) => (type.name === 'hardBreak' ? '\n' : '')

export function plainText(): EditorProps {
  let copied = { text: '', words: '' }
  return {
    clipboardTextSerializer(_, { state }) {
      copied = textOf(state)
      return copied.text
    },
    // Pasted here without its format, a list would have its signs as words.
    transformPastedText: text => (text.replaceAll('\r', '') === copied.text ? copied.words : text),
  }
}

function textOf({ doc, selection }: EditorState) {
  const lines: Line[] = []
  const holders: Line['holders'] = []
  for (const { $from, $to } of selection.ranges.toSorted((a, b) => a.$from.pos - b.$from.pos)) {
    doc.nodesBetween($from.pos, $to.pos, (node, position, parent, index) => {
      while (holders.length && holders.at(-1)!.node !== parent) holders.pop()
      if (!node.isTextblock) return !!holders.push({ node, position, index })
      const from = Math.max($from.pos - position - 1, 0)
      const to = Math.min($to.pos - position - 1, node.content.size)
      const words = node.textBetween(from, to, '', breakOf)
      lines.push({ position, words, holders: [...holders] })
      return false
    })
  }
  const [first, ...more] = lines.filter(({ words }) => words)
  if (!first) return { text: '', words: '' }
  // A single line comes without its sign, and inner items alone aren't indented.
  const outer = countShared(first, more.at(-1) ?? first)
  const texts = lines.map((line, index) => {
    const above = lines[index - 1]
    const holder = above && line.holders[countShared(above, line) - 1]?.node.type.name
    const between = above ? (BETWEEN[holder ?? ''] ?? '\n\n') : ''
    const isCell = more.length && line.holders.at(-1)?.node.type.name === 'tableCell'
    const signs = line.words && between !== '\t' ? signsOf(line, outer) : ''
    return between + signs + (isCell ? line.words.replaceAll('\n', ' ') : line.words)
  })
  return { text: texts.join(''), words: lines.map(({ words }) => words).join('\n') }
}

function countShared(one: Line, other: Line): number {
  const end = one.holders.findIndex(
    ({ position }, depth) => position !== other.holders[depth]?.position,
  )
  return end < 0 ? one.holders.length : end
}

/** The sign of each item that begins here, and room below those of the others around it. */
function signsOf({ position, holders }: Line, outer: number): string {
  const signs = holders.map(({ node, position: start, index }, depth) => {
    if (depth < outer || node.type.name !== 'listItem') return ''
    const { start: number } = holders[depth - 1]!.node.attrs
    const sign = number === undefined ? '- ' : `${number + index}. `
    if (position - start !== holders.length - depth) return ' '.repeat(sign.length)
    const { checked } = node.attrs
    return sign + (checked === null ? '' : checked ? '[x] ' : '[ ] ')
  })
  return signs.join('')
}
