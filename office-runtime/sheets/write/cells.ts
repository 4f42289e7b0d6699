/** One cell's XML, with a new content, result or style. */
import { child, type XmlNode } from '../../package/xml'
import { element, escapeXml, rewrite } from '../../package/xml-edit'
import { storedFormula } from '../formulas/stored'
import { parseFormula, type Term } from '../formulas/syntax'
import { type Content, MAX_TEXT_LENGTH, type Run, type Style, type Value } from '../model'
import { lockOf } from '../read/cells'
import { fontOf } from './formats'

const CELL_ORDER = ['f', 'v', 'is']
const ERRORS = ['#NULL!', '#DIV/0!', '#VALUE!', '#REF!', '#NAME?', '#NUM!', '#N/A']
/** A file can't hold these as a plain value. Excel works them out again. */
const NEWER_ERRORS = ['#SPILL!', '#CALC!', '#CYCLE!', '#GETTING_DATA', '#ERROR!']

export interface CellEdit {
  address: string
  /** The number of its style, where that changes. */
  style?: number
  content?: Content
  /** The cell's own style, which its text has wherever a run doesn't say otherwise. */
  look(): Style
  needsArray(formula: Term): boolean
  /** The new result of a formula that stays; null removes the stored one. */
  result?: Value | null
  /** For a member of a shared formula that is being dissolved, its own stored text. */
  ownFormula?: string
}

interface Stored {
  t: string | null
  children: Record<string, string | null>
}

export function rewriteCell(node: XmlNode, edit: CellEdit): string {
  const { address, style, content, result, ownFormula } = edit
  const formula = child(node, 'f')
  const attributes: Record<string, string | number | null | undefined> = {
    r: address,
    s: style === 0 ? null : style,
  }
  let stored: Stored | undefined
  if (content) {
    stored = storeContent(content, edit, formula)
    // These attributes belong to the old content: they say that it was a dynamic array or a picture.
    Object.assign(attributes, { cm: null, vm: null })
  } else if (result !== undefined && !node.attributes.vm) stored = storeResult(result)

  const children = { ...stored?.children }
  if (formula && ownFormula && !content) {
    const unshared = { t: null, ref: null, si: null }
    children.f = rewrite(formula, { attributes: unshared, content: escapeXml(ownFormula) })
  }
  return rewrite(node, { attributes: { ...attributes, t: stored?.t }, children, order: CELL_ORDER })
}

function storeContent(content: Content, edit: CellEdit, old: XmlNode | undefined): Stored {
  const { formula, runs } = content
  const parsed = formula && parseFormula(formula)
  if (parsed) {
    const wasArray = old?.attributes.t === 'array' && !lockOf(old)
    const isArray = wasArray || edit.needsArray(parsed)
    const attributes = isArray ? { t: 'array', ref: edit.address } : {}
    const { t, children } = storeResult(content.value ?? null)
    const f = element('f', attributes, escapeXml(storedFormula(formula)))
    return { t, children: { ...children, f } }
  }

  const value = formula || (content.value ?? null)
  const isText = typeof value === 'string' && !ERRORS.includes(value)
  if (runs?.length) return inline(runsXml(runs, edit.look()))
  if (isText) return inline(textXml(value))
  const { t, children } = storeResult(value)
  return { t, children: { ...children, f: null } }
}

function inline(xml: string): Stored {
  return { t: 'inlineStr', children: { f: null, v: null, is: element('is', {}, xml) } }
}

function storeResult(value: Value | null): Stored {
  const stored = (t: string | null, v: string | null) => ({ t, children: { v, is: null } })
  if (typeof value === 'boolean') return stored('b', `<v>${Number(value)}</v>`)
  if (typeof value === 'number') return stored(null, `<v>${value}</v>`)
  if (typeof value !== 'string' || NEWER_ERRORS.includes(value)) return stored(null, null)
  if (ERRORS.includes(value)) return stored('e', `<v>${value}</v>`)
  return value.length > MAX_TEXT_LENGTH ? stored(null, null) : stored('str', textXml(value, 'v'))
}

/** A run's font is complete, so it repeats what it takes from the cell. */
function runsXml(runs: Run[], cell: Style): string {
  checkLength(runs.map(run => run.text).join(''))
  const xml = runs.map(({ text, style }) => {
    const { name, ...rest } = fontOf({ ...cell, ...style }, cell)
    const font = Object.values(rest).join('') + (name?.replace('<name', '<rFont') ?? '')
    return text && element('r', {}, element('rPr', {}, font) + textXml(text))
  })
  return xml.join('') || textXml('')
}

function textXml(text: string, name = 't'): string {
  checkLength(text)
  const space = /^\s|\s$|\n/.test(text) ? 'preserve' : undefined
  return element(name, { 'xml:space': space }, escapeXml(escapeText(text)))
}

/** The file spells a carriage return "_x000D_", so a text that looks like that is itself escaped. */
export function escapeText(text: string): string {
  return text.replace(/_(?=x[\dA-Fa-f]{4}[_\r])/g, '_x005F_').replaceAll('\r', '_x000D_')
}

function checkLength(text: string) {
  if (text.length > MAX_TEXT_LENGTH) throw new RangeError('a text is longer than a cell holds')
}
