/** Appends styles. A new one is the cell's own with only the changed properties replaced, and none that exists is touched. */
import { child, outerXml, parseXml, type XmlNode } from '../../package/xml'
import { contentRange, element, replacing, rewrite, splice } from '../../package/xml-edit'
import type { Style } from '../model'
import { FIXED_FORMATS } from '../read/number-formats'
import { idOf, type Styles } from '../read/styles'
import {
  alignmentOf,
  borderOf,
  changeBorder,
  changeFont,
  difference,
  fillOf,
  fontOf,
  patternOf,
} from './formats'

const STYLE_SHEET_ORDER = ['numFmts', 'fonts', 'fills', 'borders', 'cellStyleXfs', 'cellXfs']
const FIRST_OWN_FORMAT = 164
/**
 * Indexes start at 0, so the last one that deriveStyle accepts is 65,489.
 */
const MAX_CELL_STYLES = 65_490
/** Excel expects each list to begin with these. */
const FIRST_ITEMS = {
  fonts: ['<font><sz val="11"/><name val="Calibri"/></font>'],
  fills: ['none', 'gray125'].map(type => `<fill><patternFill patternType="${type}"/></fill>`),
  borders: ['<border><left/><right/><top/><bottom/><diagonal/></border>'],
  cellXfs: ['<xf numFmtId="0" fontId="0" fillId="0" borderId="0"/>'],
}

export type StyleWriter = ReturnType<typeof createStyleWriter>

/**
 * The lists only grow at their end, so every index that a cell of the file already uses keeps its
 * meaning. Call toXml after the last derive, since later styles would be missing from its result.
 */
export function createStyleWriter(styles: Styles) {
  const { root } = styles
  const listOf = (name: keyof typeof FIRST_ITEMS) =>
    createList(name, root, styles.lists[name], FIRST_ITEMS[name])
  const [fonts, fills, borders] = [listOf('fonts'), listOf('fills'), listOf('borders')]
  const xfs = listOf('cellXfs')
  const formats = createList('numFmts', root, child(root, 'numFmts')?.children ?? [], [])
  // Maps a pattern to its id. A fixed format is left out where the file gives its id another
  // meaning. Where a pattern has both a file id and a fixed one, the fixed id wins, because the
  // later entry overwrites the earlier.
  const formatIds = new Map<string, number>([
    ...[...styles.formats].map(([id, pattern]) => [pattern, id] as const),
    ...Object.entries(FIXED_FORMATS).flatMap(([id, pattern]) =>
      styles.formats.has(Number(id)) ? [] : [[pattern, Number(id)] as const],
    ),
  ])
  // Conditional formats have number formats too, with ids of the same series.
  const usedIds = Array.from(root.source.matchAll(/numFmtId=["'](\d+)/g), match => Number(match[1]))
  // Starts at 163 at least, so the first new id is 164 or higher. If the highest id anywhere in
  // the part is 170, the next format gets 171.
  let lastFormatId = usedIds.reduce((most, id) => Math.max(most, id), FIRST_OWN_FORMAT - 1)
  const usual = styles.ofCell(styles.lists.cellXfs[0])
  const derived = new Map<string, number>()

  return {
    /** The number of the style that looks as wanted, and is otherwise like the file's style `base`. */
    derive(base: number, wanted: Style): number {
      // The JSON begins with a brace, so the digits of base can't run into it. Equal styles with
      // their properties in another order miss this cache, but still end at the same index, as the
      // lists find equal XML.
      const key = base + JSON.stringify(wanted)
      if (!derived.has(key)) derived.set(key, deriveStyle(base, wanted))
      return derived.get(key)!
    },

    /** Nothing when no style was added. */
    toXml(): string | undefined {
      // Every added font, fill, border or format is used by a new xf, so looking at this one list
      // is enough.
      if (!xfs.hasGrown()) return undefined
      const lists = [formats, fonts, fills, borders, xfs]
      const children = Object.fromEntries(lists.map(list => [list.name, list.toXml()]))
      return splice(root, [replacing(root, rewrite(root, { children, order: STYLE_SHEET_ORDER }))])
    },
  }

  function deriveStyle(base: number, wanted: Style): number {
    // Looks only among the styles that were there at the start. An index returned by derive is no
    // valid base: it would fall back to style 0.
    const xf = xfs.at(base)
    const present = styles.ofCell(xf)
    const attributes: Record<string, number> = {}
    const apply = (what: string, idName: string, id: number) =>
      Object.assign(attributes, { [idName]: id, [`apply${what}`]: 1 })

    const font = difference(fontOf(present, usual), fontOf(wanted, usual))
    if (font) {
      // The cell's own font is the one edited, so parts that Style can't express, such as a theme
      // colour with a tint, stay. The font of style 0 goes along as the usual one.
      const [own, usualFont] = [xf, xfs.at(0)].map(one => fonts.at(idOf(one, 'fontId')))
      apply('Font', 'fontId', fonts.add(changeFont(own!, font, fontOf(usual, usual), usualFont!)))
    }
    // A fill is replaced as a whole, unlike fonts and borders, which are edited from the cell's
    // present one.
    if (fillOf(present) !== fillOf(wanted)) apply('Fill', 'fillId', fills.add(fillOf(wanted)))
    const border = difference(borderOf(present), borderOf(wanted))
    if (border)
      apply(
        'Border',
        'borderId',
        borders.add(changeBorder(borders.at(idOf(xf, 'borderId')), border)),
      )
    if (present.n?.pattern !== wanted.n?.pattern && patternOf(present) !== patternOf(wanted))
      apply('NumberFormat', 'numFmtId', formatIdOf(patternOf(wanted)))
    const alignment = difference(alignmentOf(present), alignmentOf(wanted))
    // Alignment has no list and no id. It is a child of the xf itself, so only the flag is set
    // here.
    if (alignment) attributes.applyAlignment = 1
    // Nothing differs, so the cell keeps its style and no list grows.
    if (!Object.keys(attributes).length) return base

    const aligned = child(xf, 'alignment') ?? parseXml('<alignment/>')
    const children = { alignment: alignment && rewrite(aligned, { attributes: alignment }) }
    // Rewriting the old xf keeps its other attributes and its protection. An equal xf that exists
    // already is reused instead of added.
    const index = xfs.add(rewrite(xf, { attributes, children, order: ['alignment', 'protection'] }))
    if (index >= MAX_CELL_STYLES) throw new RangeError('there are more styles than Excel reads')
    return index
  }

  function formatIdOf(formatCode: string): number {
    if (!formatIds.has(formatCode)) {
      formatIds.set(formatCode, ++lastFormatId)
      formats.add(element('numFmt', { numFmtId: lastFormatId, formatCode }))
    }
    return formatIds.get(formatCode)!
  }
}

/** One of the part's numbered lists, filled up to its first items where the file lacks them. */
function createList(name: string, root: XmlNode, present: XmlNode[], first: string[]) {
  // Only the missing tail is added: a file with one fill gets just the gray125 one, at index 1,
  // and a file with two or more gets nothing.
  const added = first.slice(present.length)
  const nodes = [...present, ...added.map(xml => parseXml(xml))]
  // Reversed, so that among equal items the lowest index is set last and wins.
  const indexes = new Map(nodes.map((node, index) => [outerXml(node), index] as const).reverse())
  const count = () => present.length + added.length

  return {
    name,
    at: (index: number) => nodes[index] ?? nodes[0]!,
    // The first items that were filled in are in nodes too, so they don't count as growth.
    hasGrown: () => count() > nodes.length,

    add(xml: string): number {
      if (!indexes.has(xml)) {
        // The count before the push is the index of the new item, so these two lines can't be
        // swapped.
        indexes.set(xml, count())
        added.push(xml)
      }
      return indexes.get(xml)!
    },

    toXml(): string | undefined {
      if (!added.length) return undefined
      const list = child(root, name) ?? parseXml(element(name))
      const { start, end } = contentRange(list)
      // The old items are copied as source text and the new ones follow, so nothing that exists is
      // written anew.
      const content = list.source.slice(start, end) + added.join('')
      return rewrite(list, { attributes: { count: count() }, content })
    },
  }
}
