/** Writes the document back: unchanged blocks and the gaps between them from the opened file, the rest anew. */
import type { Node as ModelNode } from '@tiptap/pm/model'
import { type Definitions, findDefinitions, LINE_END, startOf } from '../read/content'
import type { MarkdownFile } from '../read/file'
import type { Style } from '../read/style'
import { FRONT_MATTER, parseFragment } from '../read/syntax'
import { writeBlock } from './block'
import { findOrigins } from './origins'
import { blockTree } from './tree'

/** The usual way to end a list where the next block would otherwise continue it. */
const SEPARATOR = '<!-- -->'

/** No spelling of this top-level block would read back as what the editor shows. */
export class UnwritableBlock extends Error {
  constructor(readonly block: ModelNode) {
    super(`markdown can't hold this ${block.type.name}`)
  }
}

interface Piece {
  node: ModelNode
  /** The index of its block in the opened file, or NaN. */
  origin: number
  isKept: boolean
  text: string
}

/** `opened` is the document as it was made from `file`. */
export function writeMarkdown(file: MarkdownFile, opened: ModelNode, doc: ModelNode): Uint8Array {
  const { blocks, lineEnd } = file
  const definitions = definitionsIn(doc)
  const hasAllDefinitions =
    JSON.stringify([...definitions]) === JSON.stringify([...file.definitions])
  const nodes = doc.children.filter(node => node.type.name !== 'paragraph' || hasWords(node))
  const origins = findOrigins(opened.children.slice(0, blocks.length), nodes)
  const pieces = nodes.map((node, position): Piece => {
    const { index: origin = Number.NaN, isUnchanged = false } = origins[position] ?? {}
    const isKept = isUnchanged && !hasLostDefinition(node)
    return { node, origin, isKept, text: isKept ? blocks[origin]!.source : '' }
  })
  for (const [position, piece] of pieces.entries()) if (!piece.isKept) rewrite(position, true)
  const gaps = pieces.map((_, position) => gapAfter(position))
  const body = pieces.map(({ text }, position) => text + gaps[position]).join('')
  return new TextEncoder().encode(file.byteOrderMark + headBefore(body) + body)

  function hasWords(paragraph: ModelNode) {
    return /[^ \t\r\n]/.test(paragraph.textContent) || !!blockTree(paragraph.toJSON(), definitions)
  }

  /** Whether the definition of one of its links was deleted. Such a block is written anew, with the address in it. */
  function hasLostDefinition(node: ModelNode) {
    if (hasAllDefinitions) return false
    const treeWith = (known: Definitions) => JSON.stringify(blockTree(node.toJSON(), known))
    return treeWith(definitions) !== treeWith(file.definitions)
  }

  function rewrite(position: number, keepsLines: boolean) {
    const piece = pieces[position]!
    const old = blocks[piece.origin]
    const isSameKind = old && opened.child(piece.origin).type === piece.node.type
    const preferred = { ...file.style, ...old?.style }
    const style = apartFrom(preferred, piece, [pieces[position - 1], pieces[position + 1]])
    const tree = old && blockTree(opened.child(piece.origin).toJSON(), file.definitions)
    const canPatch = keepsLines && isSameKind && tree && style === preferred
    const before = canPatch ? { tree, source: old.source } : undefined
    const written = isFrontMatter(piece.node)
      ? piece.node.textContent
      : (writeBlock(piece.node.toJSON(), { definitions, style, before }) ?? fail(piece.node))
    // Some files mix them, even within a block.
    const lineEnds = old?.source.match(new RegExp(LINE_END, 'g')) ?? [lineEnd]
    let line = 0
    piece.text = written.replaceAll('\n', () => lineEnds[line++] ?? lineEnds[0]!)
    piece.isKept = false
  }

  function gapAfter(position: number): string {
    const [left, right] = [pieces[position]!, pieces[position + 1]]
    if (!right) return blocks.at(-1)?.gap ?? lineEnd
    const old = blocks[left.origin]?.gap ?? ''
    const wereNeighbours = right.origin === left.origin + 1
    if (wereNeighbours && left.isKept && right.isKept) return old

    const blank = lineEnd + lineEnd
    const usual = wereNeighbours || old.split(LINE_END).length > 2 ? old : blank
    if (isFrontMatter(left.node)) return usual
    const find = () =>
      [usual, blank, blank + SEPARATOR + blank].find(gap => staysApart(left.text, gap, right.text))
    const gap = find()
    if (gap !== undefined) return gap
    // A code block at the end of a file needs no closing fence until something follows it.
    rewrite(position, false)
    return find() ?? fail(right.node)
  }

  /** A rule in the first line would open front matter. */
  function headBefore(body: string): string {
    if (!pieces[0]) return file.head
    if (isFrontMatter(pieces[0].node)) return ''
    const head = blocks.length ? file.head : ''
    return head || (FRONT_MATTER.test(body) ? lineEnd : '')
  }
}

function fail(block: ModelNode): never {
  throw new UnwritableBlock(block)
}

export const isFrontMatter = (node: ModelNode) => node.attrs.kind === 'frontMatter'

function definitionsIn(doc: ModelNode): Definitions {
  const found: Definitions = new Map()
  doc.descendants(node => {
    if (node.type.name !== 'sourceBlock') return !node.isTextblock
    if (node.textContent.startsWith('[')) findDefinitions(parseFragment(node.textContent), found)
    return false
  })
  return found
}

/** Lists that follow each other stay two only with different markers. */
function apartFrom(style: Style, { node }: Piece, neighbours: (Piece | undefined)[]): Style {
  const taken = neighbours.map(it => it?.node.type === node.type && /[-*+.)]/.exec(it.text)?.[0])
  const choose = <Sign extends string>(choice: keyof Style, signs: Sign[]) => {
    const free = signs.find(sign => !taken.includes(sign)) ?? signs[0]
    return free === signs[0] ? style : { ...style, [choice]: free }
  }
  if (node.type.name === 'bulletList') return choose('bullet', [style.bullet ?? '-', '-', '*', '+'])
  if (node.type.name !== 'orderedList') return style
  return choose('bulletOrdered', [style.bulletOrdered ?? '.', '.', ')'])
}

/** Whether the second block still begins on its own first line, and is the kind of block that it is alone. */
export function staysApart(left: string, gap: string, right: string): boolean {
  const [alone] = parseFragment(right).children
  const last = parseFragment(left + gap + right).children.at(-1)!
  return last.type === alone?.type && startOf(last) === left.length + gap.length + startOf(alone)
}
