/** A cell's value and formula, and the strings that cells share. */
import { child, childrenNamed, type XmlNode } from '../../package/xml'
import { movableFormula, shownFormula } from '../formulas/tokens'
import { CELL_TYPES, type Cell, type Lock, type Run } from '../model'
import { parseRange, rangeName } from './address'
import { splitPart } from './large-part'
import type { Styles } from './styles'
import { isOn, numberOf, unescapeText } from './values'

const DAY_MS = 86_400_000
/** The serial numbers of 1 January 1970. */
const UNIX_EPOCH = { from1900: 25_569, from1904: 24_107 }

type Text = string | Run[]

export interface CellContext {
  styles: Styles
  strings: Text[]
  is1904: boolean
}

export function readSharedStrings(part: string, styles: Styles): Text[] {
  const { pieces, parse } = splitPart(part, 'sst', 'si')
  return pieces.flatMap(piece => childrenNamed(parse(piece), 'si').map(si => readText(si, styles)))
}

/** Sheets are read top down, and the first cell of a shared formula is the one that has its text. */
export function createSharedFormulas() {
  const groups = new Map<string | undefined, (row: number, column: number) => string>()

  /** The stored text of a cell's formula; empty where it has none of its own. */
  return function textOf({ attributes, text }: XmlNode, row: number, column: number): string {
    if (attributes.t !== 'shared') return text
    if (!text) return groups.get(attributes.si)?.(row, column) ?? ''
    const move = movableFormula(text)
    groups.set(attributes.si, (toRow, toColumn) => move(toRow - row, toColumn - column))
    return text
  }
}

export function readCell(node: XmlNode, storedFormula: string, context: CellContext): Cell {
  const cell = readValue(node, context)
  if (!storedFormula) return cell
  cell.f = shownFormula(storedFormula)
  const { t, ref } = child(node, 'f')!.attributes
  const range = t === 'array' && parseRange(ref)
  if (range) cell.ref = rangeName(range)
  return cell
}

/** An array formula of one cell can be replaced as a whole, so it locks nothing. */
export function lockOf({ attributes: { t, ref } }: XmlNode): Lock | undefined {
  const range = (t === 'array' || t === 'dataTable') && parseRange(ref)
  if (!range) return undefined
  if (t === 'dataTable') return { range, reason: 'dataTable' }
  return rangeName(range).includes(':') ? { range, reason: 'arrayFormula' } : undefined
}

function readValue(node: XmlNode, { styles, strings, is1904 }: CellContext): Cell {
  const stored = child(node, 'v')?.text
  const inline = child(node, 'is')
  if (inline) return textCell(readText(inline, styles))
  if (stored === undefined) return {}
  switch (node.attributes.t) {
    case 's':
      return stored ? textCell(strings[Number(stored)] ?? '') : {}
    case 'str':
    case 'inlineStr':
    case 'e':
      return textCell(unescapeText(stored))
    case 'b':
      return { v: isOn(stored.trim()) ? 1 : 0, t: CELL_TYPES.boolean }
  }
  const v = node.attributes.t === 'd' ? serialOf(stored.trim(), is1904) : numberOf(stored)
  if (v !== undefined) return { v, t: CELL_TYPES.number }
  return stored ? textCell(stored) : {}
}

function textCell(text: Text): Cell {
  if (typeof text === 'string') return { v: text, t: CELL_TYPES.text }
  return { v: text.map(run => run.text).join(''), t: CELL_TYPES.text, runs: text }
}

/** The phonetic guides (`rPh`) are no part of the text. */
export function readText(item: XmlNode, styles: Styles): Text {
  const runs = item.children.flatMap((node): Run[] => {
    if (node.name === 't') return [{ text: unescapeText(node.text) }]
    if (node.name !== 'r') return []
    const text = unescapeText(child(node, 't')?.text ?? '')
    const font = child(node, 'rPr')
    // A run's font is complete: what it doesn't name is off, also in a bold cell.
    return [font ? { text, style: { bl: 0, it: 0, ...styles.readFont(font) } } : { text }]
  })
  return runs.some(run => run.style) ? runs : runs.map(run => run.text).join('')
}

/** A date or time in ISO 8601, which has no time zone here. */
function serialOf(text: string, is1904: boolean): number | undefined {
  const isTime = /^T?\d\d:/.test(text)
  const full = isTime ? `1970-01-01T${text.replace('T', '')}` : text
  const days = Date.parse(/T[^Z+-]*$/.test(full) ? `${full}Z` : full) / DAY_MS
  if (Number.isNaN(days)) return undefined
  if (isTime) return days
  if (is1904) return days + UNIX_EPOCH.from1904
  // The 1900 system counts a 29 February 1900, which never was.
  const serial = days + UNIX_EPOCH.from1900
  return serial < 61 ? Math.max(serial - 1, serial % 1) : serial
}
