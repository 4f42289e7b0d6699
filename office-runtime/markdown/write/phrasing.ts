/** Turns the editor's marked runs of text into markdown's nested spans. */
import type { JSONContent } from '@tiptap/core'
import type * as Md from 'mdast'
import type { Definitions } from '../read/content'

declare module 'mdast' {
  /** Written as it stands. */
  interface Source extends Literal {
    type: 'source'
  }
  interface RootContentMap {
    source: Source
  }
  interface BlockContentMap {
    source: Source
  }
  interface PhrasingContentMap {
    source: Source
  }
}

type Attributes = NonNullable<JSONContent['attrs']>

interface Surroundings {
  definitions: Definitions
  canWrap: boolean
  isCell?: boolean
}

/** A word, one blank or one inline node. */
interface Piece {
  node: Md.PhrasingContent
  /** The spans around it, each as the JSON text of its node without children. */
  spans: string[]
}

/** Of spans of equal length the earlier one goes outside. Next to letters, stars work inside a link's brackets only. */
const SPANS = { link: 'link', strike: 'delete', italic: 'emphasis', bold: 'strong' }

export function phrasing(
  content: JSONContent[] = [],
  { definitions, canWrap, isCell }: Surroundings,
): Md.PhrasingContent[] {
  return nest(withoutLostBlanks(content.flatMap(piecesOf), isCell))

  function piecesOf(node: JSONContent): Piece[] {
    const markOf = (name: string) => node.marks?.find(mark => mark.type === name)
    const spans = Object.entries(SPANS).flatMap(([name, type]) => {
      const mark = markOf(name)
      if (!mark) return []
      return JSON.stringify(name === 'link' ? target('link', mark.attrs!) : { type })
    })
    const isCode = markOf('code') && textIn(node)
    // Lines that were copied from code keep their ends, but a heading is one line.
    const hasLines = !isCode && (canWrap || isCell)
    if (node.type !== 'text' && !isCode) return [{ node: inlineNode(node), spans }]

    const isWrap = canWrap && node.text === ' ' && markOf('lineWrap')
    const text = isWrap
      ? '\n'
      : textIn(node)
          .replace(hasLines ? /\r/g : /[\r\n]/g, ' ')
          .replaceAll('\0', '\uFFFD')
    if (isCode) return [{ node: { type: 'inlineCode', value: text }, spans }]
    const toNode = (value: string): Md.PhrasingContent =>
      value === '\n' && !isWrap ? { type: 'break' } : { type: 'text', value }
    return text.match(/\s|\S+/g)!.map(value => ({ node: toNode(value), spans }))
  }

  function inlineNode(node: JSONContent): Md.PhrasingContent {
    if (node.type === 'hardBreak') return { type: 'break' }
    if (node.type === 'sourceInline') return sourceNode(node)
    return { ...target('image', node.attrs!), alt: node.attrs!.alt ?? '' } as Md.Image
  }

  /** A reference stays one for as long as its definition says the same. */
  function target(
    type: string,
    { href, src, title, identifier, label, referenceType }: Attributes,
  ) {
    const url = href ?? src
    const defined = definitions.get(identifier)
    return defined && defined.url === url && (defined.title || '') === (title || '')
      ? { type: `${type}Reference`, identifier, label, referenceType }
      : { type, url, title: title || null }
  }
}

export const textIn = (node: JSONContent): string =>
  node.text ?? node.content?.map(textIn).join('') ?? ''

export const sourceNode = (node: JSONContent): Md.Html | Md.Source => ({
  type: node.attrs!.kind === 'html' ? 'html' : 'source',
  value: textIn(node),
})

const isText = ({ node }: Piece, pattern: RegExp) =>
  node.type === 'text' && pattern.test(node.value)
const isBreak = (piece: Piece) => piece.node.type === 'break'
const isBlank = (piece: Piece) => isBreak(piece) || isText(piece, /^\s/)

/**
 * Markdown has no spaces around the end of a line, and neither spaces nor breaks at the ends of a block. A cell can have
 * breaks there.
 */
function withoutLostBlanks(pieces: Piece[], isCell = false): Piece[] {
  const kept: Piece[] = []
  let blanks: Piece[] = []
  for (const piece of pieces) {
    if (isBreak(piece) || isText(piece, /^[ \t\n]/)) {
      blanks.push(piece)
      continue
    }
    const breaks = blanks.filter(isBreak)
    const wrap = blanks.find(blank => isText(blank, /\n/))
    if (kept.length) kept.push(...(breaks.length ? breaks : wrap ? [wrap] : blanks))
    else if (isCell) kept.push(...breaks)
    kept.push(piece)
    blanks = []
  }
  return isCell ? [...kept, ...blanks.filter(isBreak)] : kept
}

/** The longest span that begins at a piece goes outside. */
function nest(pieces: Piece[]): Md.PhrasingContent[] {
  const nodes: Md.PhrasingContent[] = []
  for (let start = 0; start < pieces.length; ) {
    const { node, spans } = pieces[start]!
    const ends = spans.map(span => endOfSpan(pieces, start, span))
    const end = Math.max(start, ...ends)
    if (end > start) {
      const span = spans[ends.indexOf(end)]!
      const inner = pieces
        .slice(start, end)
        .map(({ node, spans }) => ({ node, spans: spans.filter(other => other !== span) }))
      nodes.push({ ...JSON.parse(span), children: nest(inner) })
      start = end
      continue
    }
    const last = nodes.at(-1)
    const isRun = node.type === 'text' || node.type === 'inlineCode'
    if (isRun && last?.type === node.type) last.value += node.value
    else nodes.push({ ...node })
    start++
  }
  for (const node of nodes) {
    // Code keeps its spaces, so its line can wrap only between two words.
    if (node.type === 'inlineCode') node.value = node.value.replace(/(?<!\S)\n|\n(?!\S)/g, ' ')
  }
  return nodes
}

/** Emphasis can neither begin nor end with a blank. */
function endOfSpan(pieces: Piece[], start: number, span: string): number {
  const isLink = span.startsWith('{"type":"link')
  if (!isLink && isBlank(pieces[start]!)) return start
  let end = start
  while (pieces[end]?.spans.includes(span)) end++
  while (!isLink && isBlank(pieces[end - 1]!)) end--
  return end
}
