/** The text of a paragraph as agents read it, and where it stands in the document. */
import { Mark, type Node } from '@tiptap/pm/model'
import type { Run } from '../../lib/text-difference'
import type { Span } from './text-operations.page'

/** How many formats of a text are compared. No honest paragraph has more. */
const MAX_FORMATS = 50

/** Text of one format, a line break or an object. Pictures and the like read as a line feed, a field as its words. */
export interface Piece extends Run {
  node: Node
  position: number
}

/** Objects can be kept or deleted, but no part of them can be changed. */
export const isObject = ({ node }: Piece) => !node.isText && node.type.name !== 'hardBreak'
export const hasWords = ({ text }: Run) => /[\p{L}\p{N}]/u.test(text)
/** Blanks and punctuation marks don't count. */
export const lettersIn = ({ text }: { text: string }) => text.replace(/[^\p{L}\p{N}]/gu, '').length
export const linkIn = (node: Node) => node.marks.find(mark => mark.type.spec.isLink?.(mark))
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

/** The format of most letters, links aside. */
export function usualMarks(pieces: Piece[]): readonly Mark[] | undefined {
  const formats: { marks: readonly Mark[]; letters: number }[] = []
  for (const piece of pieces) {
    const { node } = piece
    if (!node.isText || linkIn(node)) continue
    const known = formats.find(({ marks }) => Mark.sameSet(marks, node.marks))
    if (known) known.letters += lettersIn(piece)
    else if (formats.length < MAX_FORMATS)
      formats.push({ marks: node.marks, letters: lettersIn(piece) })
  }
  return formats.toSorted((one, other) => other.letters - one.letters)[0]?.marks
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
