/** The text of a paragraph as agents read it, and where it stands in the document. */
import type { Mark, Node } from '@tiptap/pm/model'
import type { Run } from '../../lib/text-difference'
import type { Span } from './text-operations.page'

/** Text of one format, a line break or an object. Pictures and the like read as a line feed, a field as its words. */
export interface Piece extends Run {
  node: Node
  position: number
}

/** A link as far as an edit covers it. */
export interface LinkWords extends Run {
  mark: Mark
  nodes: Node[]
  /** Whether it has words outside the edit. */
  isOpen: boolean
}

export const isBreak = ({ node }: Piece) => node.type.name === 'hardBreak'
/** Objects can be kept or deleted, but no part of them can be changed. */
export const isObject = (piece: Piece) => !piece.node.isText && !isBreak(piece)
export const isLink = (mark: Mark): boolean => !!mark.type.spec.isLink?.(mark)
export const hasWords = ({ text }: { text: string }) => /[\p{L}\p{N}]/u.test(text)
export const endOf = ({ from, text }: Run) => from + text.length

/** The span lies within one paragraph. */
export function piecesOf(doc: Node, { from, to }: Span): Piece[] {
  const pieces: Piece[] = []
  let length = 0
  doc.nodesBetween(from, to, (node, start) => {
    if (!node.isInline) return true
    const own = node.text?.slice(Math.max(from - start, 0), to - start)
    const text = own ?? (node.isLeaf ? '\n' : node.textContent)
    pieces.push({ node, text, from: length, position: node.isText ? Math.max(from, start) : start })
    length += text.length
    return false
  })
  return pieces
}

/** The offset never lies within an object. */
export function positionAt(pieces: Piece[], offset: number): number {
  const { node, from, position } = pieces.findLast(piece => piece.from <= offset)!
  if (node.isText) return position + offset - from
  return offset > from ? position + node.nodeSize : position
}

export function offsetAt(pieces: Piece[], place: number): number {
  const piece = pieces.findLast(({ position }) => position <= place)
  if (!piece) return 0
  return piece.node.isText
    ? piece.from + place - piece.position
    : place > piece.position
      ? endOf(piece)
      : piece.from
}

/** The links in a span within one paragraph, whose pieces these are. */
export function linksIn(doc: Node, { from, to }: Span, pieces: Piece[]): LinkWords[] {
  const links: LinkWords[] = []
  for (const piece of pieces) {
    const mark = piece.node.marks.find(isLink)
    if (!mark) continue
    const last = links.at(-1)
    if (last && endOf(last) === piece.from && mark.eq(last.mark)) {
      last.text += piece.text
      last.nodes.push(piece.node)
    } else
      links.push({ from: piece.from, text: piece.text, mark, nodes: [piece.node], isOpen: false })
  }
  const around = [doc.resolve(from).nodeBefore, doc.resolve(to).nodeAfter]
  for (const [index, node] of around.entries()) {
    const link = links.at(-index)
    const isAtEdge = link && (index ? endOf(link) === endOf(pieces.at(-1)!) : link.from === 0)
    if (isAtEdge && node && link.mark.isInSet(node.marks)) link.isOpen = true
  }
  return links
}
