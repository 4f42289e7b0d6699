/** Parses a sheet or the shared strings piece by piece. As one tree they would take several times the memory. */
import { unreadable } from '../../package/failure'
import { child, childrenNamed, parseXml, type XmlNode } from '../../package/xml'
import { MAX_COLUMNS, MAX_ROWS } from '../model'
import { columnOf, parseRange } from './address'

const PIECE_LENGTH = 32 * 1024
/** What looks like a tag inside these is none. */
const NO_MARKUP = String.raw`<!--[^]*?(?:-->|$)|<!\[CDATA\[[^]*?(?:\]\]>|$)|<\?[^]*?(?:\?>|$)`

export interface LargePart {
  /** The part with its list left empty. */
  root: XmlNode
  /** The list's content, cut between items. */
  pieces: string[]
  /** Returns an element around the piece's items. */
  parse(piece: string): XmlNode
}

export interface Placed {
  node: XmlNode
  index: number
}

export function splitPart(text: string, list: string, item: string): LargePart {
  const tags = RegExp(`${NO_MARKUP}|<(/?)(?:[\\w.-]+:)?(${list}|${item})(?=[\\s/>])`, 'g')
  const cuts: number[] = []
  let isInList = false
  for (const { 1: slash, 2: name, index } of text.matchAll(tags)) {
    if (name === list) {
      isInList = !slash && text[text.indexOf('>', index) - 1] !== '/'
      if (isInList) continue
      if (cuts.length) cuts.push(index)
      break
    }
    if (!name || slash || !isInList) continue
    if (!cuts.length || index - cuts.at(-1)! > PIECE_LENGTH) cuts.push(index)
  }
  if (isInList) throw unreadable('corrupted', `${list} doesn't end`)

  const root = parseXml(cuts.length ? text.slice(0, cuts[0]) + text.slice(cuts.at(-1)) : text)
  const { scope } = child(root, list) ?? root
  return {
    root,
    pieces: cuts.slice(1).map((end, at) => text.slice(cuts[at], end)),
    parse: piece => parseXml(`<piece>${piece}</piece>`, scope),
  }
}

export const splitSheet = (text: string) => splitPart(text, 'sheetData', 'row')

/** A row without a number follows the one before it, unless its cells say otherwise. */
export function rowsOf(piece: XmlNode, previous: number): Placed[] {
  return place(childrenNamed(piece, 'row'), previous, MAX_ROWS, row =>
    row.attributes.r
      ? Number(row.attributes.r) - 1
      : parseRange(child(row, 'c')?.attributes.r)?.startRow,
  )
}

export function cellsOf(row: XmlNode): Placed[] {
  return place(childrenNamed(row, 'c'), -1, MAX_COLUMNS, ({ attributes }) =>
    attributes.r ? columnOf(attributes.r) : undefined,
  )
}

function place(
  nodes: XmlNode[],
  previous: number,
  count: number,
  statedIndex: (node: XmlNode) => number | undefined,
): Placed[] {
  return nodes.map(node => {
    const index = statedIndex(node) ?? previous + 1
    if (!(Number.isInteger(index) && index > previous && index < count))
      throw unreadable('corrupted', 'rows or cells are out of order')
    previous = index
    return { node, index }
  })
}
