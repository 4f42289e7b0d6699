/** The text of a paragraph as agents read it, and where it stands in the document. */
import type { Node } from '@tiptap/pm/model'
import type { Run } from '../../lib/text-difference'
import type { Span } from './text-operations.page'

/** Text of one format, a line break or an object. Pictures and the like read as a line feed, a field as its words. */
export interface Piece extends Run {
  node: Node
  position: number
}

/** Objects can be kept or deleted, but no part of them can be changed. */
export const isObject = ({ node }: Piece) => !node.isText && node.type.name !== 'hardBreak'
export const hasWords = ({ text }: Run) => /[\p{L}\p{N}]/u.test(text)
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

/** No position lies within an object: an offset there leads to its start or end. */
export function positionAt(
  pieces: Piece[],
  offset: number,
  side: 'start' | 'end' = 'start',
): number {
  const { node, text, from, position } = pieces.findLast(piece => piece.from <= offset)!
  if (node.isText) return position + offset - from
  const isBehind = offset === from + text.length || (side === 'end' && offset > from)
  return isBehind ? position + node.nodeSize : position
}
