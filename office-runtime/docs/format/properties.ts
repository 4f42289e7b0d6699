/**
 * The formats that can be edited, as attributes of a paragraph and of a run. Null means that the style decides.
 * Only a format that differs from the source's is rewritten; everything else in the properties stays as it is.
 */
import { isRecord } from '../../../app/src/lib/values'
import { child, outerXml, parseXml, type XmlNode } from '../../package/xml'
import { element, rewrite } from '../../package/xml-edit'
import { flag, half, hexColor, numberOf, points, val } from './values'

const RUN_ORDER = order(`ins del moveFrom moveTo rStyle rFonts b bCs i iCs caps smallCaps strike
  dstrike outline shadow emboss imprint noProof snapToGrid vanish webHidden color spacing w kern
  position sz szCs highlight u effect bdr shd fitText vertAlign rtl cs em lang eastAsianLayout
  specVanish oMath`)
export const PARAGRAPH_ORDER = order(`pStyle keepNext keepLines pageBreakBefore framePr
  widowControl numPr suppressLineNumbers pBdr shd tabs suppressAutoHyphens kinsoku wordWrap
  overflowPunct topLinePunct autoSpaceDE autoSpaceDN bidi adjustRightInd snapToGrid spacing ind
  contextualSpacing mirrorIndents suppressOverlap jc textDirection textAlignment textboxTightWrap
  outlineLvl divId cnfStyle rPr sectPr pPrChange`)
const CELL_ORDER = order(`cnfStyle tcW gridSpan hMerge vMerge tcBorders shd noWrap tcMar
  textDirection tcFitText vAlign hideMark headers cellIns cellDel cellMerge tcPrChange`)
const ALIGNMENTS: Record<string, string> = {
  left: 'left',
  start: 'left',
  center: 'center',
  right: 'right',
  end: 'right',
  both: 'justify',
}
const HIGHLIGHTS = new Map(
  `black:000000 blue:0000FF cyan:00FFFF green:00FF00 magenta:FF00FF red:FF0000 yellow:FFFF00
  white:FFFFFF darkBlue:000080 darkCyan:008080 darkGreen:008000 darkMagenta:800080 darkRed:800000
  darkYellow:808000 darkGray:808080 lightGray:C0C0C0`
    .split(/\s+/)
    .map(pair => pair.replace(':', ':#').split(':') as [name: string, color: string]),
)
export const LIST_LEVELS = 9
const MAX_FONT_SIZE = 1638
const MAX_FONT_NAME = 31

// biome-ignore lint/suspicious/noExplicitAny: ProseMirror's attributes; `accepts` checks each before it is written
export type Formats = Record<string, any>
type Children = Record<string, string | null>

interface Format {
  read(properties: XmlNode): unknown
  accepts(value: unknown): boolean
  /** Gets all formats, as some of them share an element. */
  write(formats: Formats, properties: XmlNode, isStrict: boolean): Children
}

const valued = (name: string, value: unknown) =>
  value === null ? null : element(name, { 'w:val': String(value) })
const isColor = (value: unknown) => typeof value === 'string' && /^#[0-9a-f]{6}$/i.test(value)
const isBoolean = (value: unknown) => typeof value === 'boolean'

export const RUN_FORMATS: Record<string, Format> = {
  bold: toggle('bold', 'w:b', 'w:bCs'),
  italic: toggle('italic', 'w:i', 'w:iCs'),
  strike: toggle('strike', 'w:strike'),
  underline: {
    read: run => child(run, 'w:u') && (val(run, 'w:u') ?? 'none') !== 'none',
    accepts: isBoolean,
    write: ({ underline }) => ({
      'w:u': underline === null ? null : valued('w:u', underline ? 'single' : 'none'),
    }),
  },
  script: {
    read: run => val(run, 'w:vertAlign'),
    accepts: value => ['baseline', 'superscript', 'subscript'].includes(value as string),
    write: ({ script }) => ({ 'w:vertAlign': valued('w:vertAlign', script) }),
  },
  font: typeface('w:ascii'),
  eastAsianFont: typeface('w:eastAsia'),
  size: {
    read(run) {
      const size = val(run, 'w:sz')
      return size?.endsWith('pt') ? points(child(run, 'w:sz'), 'w:val') : half(numberOf(size))
    },
    accepts: value =>
      typeof value === 'number' &&
      Number.isInteger(value * 2) &&
      value >= 1 &&
      value <= MAX_FONT_SIZE,
    write: ({ size }) => ({
      'w:sz': valued('w:sz', size && size * 2),
      'w:szCs': valued('w:szCs', size && size * 2),
    }),
  },
  color: {
    read: run => hexColor(val(run, 'w:color')),
    accepts: isColor,
    write: ({ color }) => ({ 'w:color': valued('w:color', color?.slice(1) ?? null) }),
  },
  highlight: {
    read: run =>
      HIGHLIGHTS.get(val(run, 'w:highlight') ?? '') ??
      hexColor(child(run, 'w:shd')?.attributes['w:fill']),
    accepts: isColor,
    // Word has sixteen highlighters; any other colour is a shading.
    write({ highlight }) {
      const name = [...HIGHLIGHTS.keys()].find(name => HIGHLIGHTS.get(name) === highlight) ?? null
      const shading = { 'w:val': 'clear', 'w:color': 'auto', 'w:fill': highlight?.slice(1) }
      return {
        'w:highlight': valued('w:highlight', name),
        'w:shd': highlight && !name ? element('w:shd', shading) : null,
      }
    },
  },
}

/** Whether a style or a list exists is for the caller to check. */
export const PARAGRAPH_FORMATS: Record<string, Format> = {
  style: {
    read: paragraph => val(paragraph, 'w:pStyle'),
    accepts: value => typeof value === 'string',
    write: ({ style }) => ({ 'w:pStyle': valued('w:pStyle', style) }),
  },
  align: {
    read: paragraph => ALIGNMENTS[val(paragraph, 'w:jc') ?? ''],
    accepts: value => Object.values(ALIGNMENTS).includes(value as string),
    write({ align }, _, isStrict) {
      const names = Object.keys(ALIGNMENTS).filter(name => ALIGNMENTS[name] === align)
      return { 'w:jc': valued('w:jc', names.at(isStrict ? -1 : 0) ?? null) }
    },
  },
  list: {
    read: paragraph => val(paragraph, 'w:numPr', 'w:numId'),
    accepts: value => typeof value === 'string',
    write: writeList,
  },
  level: {
    read: paragraph => numberOf(val(paragraph, 'w:numPr', 'w:ilvl')),
    accepts: value =>
      typeof value === 'number' && Number.isInteger(value) && value >= 0 && value < LIST_LEVELS,
    write: writeList,
  },
}

/** These can't be edited, but go along into other files. Anything but their known attributes would damage such a file. */
export const LAYOUT_FORMATS: Record<string, Format> = {
  'w:ind': measures('w:ind', /^w:((left|right)(Chars)?=-?|(firstLine|hanging)(Chars)?=)\d{1,5}$/),
  'w:spacing': measures(
    'w:spacing',
    /^w:((before|after)((Lines)?=\d{1,5}|Autospacing=[01])|line=\d{1,5}|lineRule=(auto|exact|atLeast))$/,
  ),
}

export const RUN = formatting(RUN_FORMATS, '<w:rPr/>', RUN_ORDER)
export const PARAGRAPH = formatting(PARAGRAPH_FORMATS, '<w:pPr/>', PARAGRAPH_ORDER)
export const LAYOUT = formatting(LAYOUT_FORMATS, '<w:pPr/>', PARAGRAPH_ORDER)

/** Properties without the record of a tracked change, which belongs to the original alone. */
export function untracked(properties: XmlNode): string {
  const mark = child(properties, 'w:rPr')
  const names = order('ins del moveFrom moveTo rPrChange pPrChange trPrChange')
  const children = Object.fromEntries(names.map(name => [name, null]))
  return rewrite(properties, { children: { ...children, 'w:rPr': mark && untracked(mark) } })
}

/** The properties of a table cell with some of their children changed. */
export function cellProperties(cell: XmlNode, children: Children): string {
  const properties = child(cell, 'w:tcPr')
  if (!properties) return element('w:tcPr', {}, Object.values(children).join(''))
  return rewrite(properties, { children, order: CELL_ORDER })
}

/** Without those that a style decides. */
export const stated = (formats: Formats): Formats =>
  Object.fromEntries(Object.entries(formats).filter(([, value]) => (value ?? null) !== null))

function formatting(table: Record<string, Format>, empty: string, order: string[]) {
  const names = Object.keys(table)
  const known = new WeakMap<XmlNode, Formats>()
  const none = parseXml(empty)

  function read(source = none): Formats {
    if (!known.has(source)) {
      const values = names.map(name => [name, table[name]!.read(source) ?? null])
      known.set(source, Object.fromEntries(values))
    }
    return known.get(source)!
  }

  const changed = (source: XmlNode | undefined, formats: Formats) =>
    names.filter(name => formats[name] !== read(source)[name])

  /** The source's properties with these formats; empty when nothing is left of them. */
  function write(source = none, formats: Formats, isStrict = false): string {
    const changes = changed(source, formats).map(name =>
      table[name]!.write(formats, source, isStrict),
    )
    if (!changes.length) return source === none ? '' : outerXml(source)
    return rewrite(source, { children: Object.assign({}, ...changes), order })
  }

  return {
    read,
    write,
    changed,

    accepts: (source: XmlNode | undefined, formats: Formats) =>
      changed(source, formats).every(
        name => formats[name] === null || table[name]!.accepts(formats[name]),
      ),

    /** What `write` gives, parsed. */
    apply: (source = none, formats: Formats): XmlNode =>
      changed(source, formats).length ? parseXml(write(source, formats), source.scope) : source,
  }
}

function toggle(format: string, ...names: string[]): Format {
  return {
    read: run => flag(run, names[0]!),
    accepts: isBoolean,
    write({ [format]: isOn }) {
      const xml = (name: string) => (isOn ? element(name) : valued(name, isOn === null ? null : 0))
      return Object.fromEntries(names.map(name => [name, xml(name)]))
    },
  }
}

function typeface(name: 'w:ascii' | 'w:eastAsia'): Format {
  return {
    read: run => namedFont(run, name),
    accepts: value =>
      typeof value === 'string' && /^[^\p{C}]+$/u.test(value) && value.length <= MAX_FONT_NAME,
    write({ font, eastAsianFont }, run) {
      const attributes: Children = {}
      const set = (name: string, value: string | null) =>
        Object.assign(attributes, { [name]: value, [`${name}Theme`]: null })
      if (font !== namedFont(run, 'w:ascii'))
        for (const one of ['w:ascii', 'w:hAnsi']) set(one, font)
      if (eastAsianFont !== namedFont(run, 'w:eastAsia')) set('w:eastAsia', eastAsianFont)
      const fonts = child(run, 'w:rFonts')
      return {
        'w:rFonts': fonts ? rewrite(fonts, { attributes }) : element('w:rFonts', attributes),
      }
    },
  }
}

/** A theme's font wins over the one that is named. */
function namedFont(run: XmlNode, name: string): string | null {
  const attributes = child(run, 'w:rFonts')?.attributes ?? {}
  return attributes[`${name}Theme`] ? null : (attributes[name] ?? null)
}

function measures(name: string, known: RegExp): Format {
  return {
    read: paragraph => child(paragraph, name)?.attributes,
    accepts: value =>
      isRecord(value) && Object.entries(value).every(one => known.test(one.join('='))),
    write: ({ [name]: attributes }) => ({ [name]: attributes && element(name, attributes) }),
  }
}

function writeList({ list, level }: Formats): Children {
  const content = (valued('w:ilvl', level) ?? '') + (valued('w:numId', list) ?? '')
  return { 'w:numPr': content ? element('w:numPr', {}, content) : null }
}

export function order(names: string): string[] {
  return names.split(/\s+/).map(name => `w:${name}`)
}
