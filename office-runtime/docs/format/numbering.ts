/**
 * Lists. A paragraph names its list by the file's number ("0" for none) or, for one begun in the editor, as
 * "bullet-1" or "ordered-2"; those get their numbers when the file is written. One from another file has its signs in its name.
 */
import { child, childrenNamed, parseXml, type XmlNode } from '../../package/xml'
import { element } from '../../package/xml-edit'
import { FORMATS, formatNumber, replaceSymbols } from './number-formats'
import { type Formats, LIST_LEVELS, PARAGRAPH } from './properties'
import type { Styles } from './styles'
import { flag, numberOf, points, val } from './values'

const INDENT = '-?[12]?\\d{1,4}'
/**
 * Describes one level of a list, with colons between: the number format; "0" if it never begins anew below a higher level; "1" if
 * the numbers of higher levels are written as digits; what follows the number; the indent; by how much the first line begins
 * before that; and the text around the numbers.
 */
const SIGN = `(?:bullet|decimal|${[...FORMATS.keys()].join('|')}):0?:1?:(?:tab|space|nothing):${INDENT}:${INDENT}:[^\\p{C}<>"&|]{0,30}`
const NEW_LIST = new RegExp(`^(bullet|ordered|${SIGN}(\\|${SIGN}){0,8})-\\d{1,9}$`, 'u')
const BULLETS = ['•', '◦', '▪']
const NUMBER_FORMATS = ['decimal', 'lowerLetter', 'lowerRoman']
const INDENT_TWIPS = 420

export type ListKind = 'bullet' | 'ordered'
export type Numbering = ReturnType<typeof readNumbering>

interface List {
  levels: (XmlNode | undefined)[]
  /** Lists with the same definition count on from each other, except at the levels that this one restarts. */
  definition: XmlNode | undefined
  restarts: Map<number, number>
}

export interface ListItem {
  list: string
  level: number
  kind: ListKind
  /** Its `w:lvl`. */
  node: XmlNode
}

export const isNewList = (list: unknown): list is string => NEW_LIST.test(String(list))

export function readNumbering(root: XmlNode | undefined, styles: Styles) {
  const byId = (name: string, id: string) =>
    new Map(childrenNamed(root, name).map(node => [node.attributes[id], node]))
  const definitions = byId('w:abstractNum', 'w:abstractNumId')
  const instances = byId('w:num', 'w:numId')
  const lists = new Map<string, List>()

  return {
    has: (list: string) => list === '0' || instances.has(list) || isNewList(list),

    /** The list that a paragraph with these formats is in, by itself or through its style. */
    itemOf(formats: Formats): ListItem | undefined {
      const layers = styles.chain('paragraph', formats.style)
      const all = [...layers.map(style => PARAGRAPH.read(child(style, 'w:pPr'))), formats]
      const list: string | undefined = all.findLast(one => one.list !== null)?.list
      if (!list || list === '0') return
      const { levels } = listOf(list)
      const ofStyle = levels.findIndex(one => val(one, 'w:pStyle') === formats.style)
      const level = all.findLast(one => one.level !== null)?.level ?? Math.max(ofStyle, 0)
      const node = levels[level]
      const kind = val(node, 'w:numFmt') === 'bullet' ? 'bullet' : 'ordered'
      return node && { list, level, kind, node }
    },

    /** For another file. */
    signsOf(list: string): string {
      const { levels } = listOf(list)
      return levels
        .slice(0, levels.findLastIndex(Boolean) + 1)
        .map(signOf)
        .join('|')
    },

    /** Whether two points have the same signs. */
    isAlike(...items: [ListItem, ListItem]) {
      const [one, other] = items.map(({ node }) => val(node, 'w:numFmt') + textOf(node))
      return one === other
    },

    /** Returns a function that gives the numbers and labels of a story's items, one after the other. */
    count() {
      const counters = new Map<XmlNode | undefined, (number | undefined)[]>()
      const restarted = new Set<string>()

      return ({ list, level, node }: ListItem) => {
        const { levels, definition, restarts } = listOf(list)
        const start = (at: number) => restarts.get(at) ?? numberOf(val(levels[at], 'w:start')) ?? 0
        const counts = counters.get(definition) ?? Array(LIST_LEVELS)
        counters.set(definition, counts)
        if (restarts.has(level) && !restarted.has(`${list} ${level}`)) counts[level] = undefined
        restarted.add(`${list} ${level}`)
        for (let at = 0; at < LIST_LEVELS; at++) {
          if (at < level) counts[at] ??= start(at)
          else if (at === level) counts[at] = (counts[at] ?? start(at) - 1) + 1
          else if (val(levels[at], 'w:lvlRestart') !== '0') counts[at] = undefined
        }
        const label = textOf(node).replace(/%([1-9])/g, (_, digit) => {
          const format = flag(node, 'w:isLgl') ? 'decimal' : val(levels[digit - 1], 'w:numFmt')
          return formatNumber(counts[digit - 1] ?? start(digit - 1), format)
        })
        return { number: counts[level]!, label }
      }
    },
  }

  function listOf(list: string): List {
    if (!lists.has(list)) lists.set(list, readList(list))
    return lists.get(list)!
  }

  function readList(list: string): List {
    const definition = isNewList(list) ? parseXml(defineList(list, 0)) : definitionOf(list)
    const overrides = childrenNamed(instances.get(list), 'w:lvlOverride')
    const levelOf = (node: XmlNode) => Number(node.attributes['w:ilvl'])
    const all = [definition, ...overrides].flatMap(node => childrenNamed(node, 'w:lvl'))
    const starts = overrides.flatMap(node => {
      const start = numberOf(val(node, 'w:startOverride'))
      return start === undefined ? [] : [[levelOf(node), start] as const]
    })
    const levels = Array.from({ length: LIST_LEVELS }, (_, level) =>
      all.findLast(node => levelOf(node) === level),
    )
    return { definition, levels, restarts: new Map(starts) }
  }

  /** A definition may only point to a list style, which names the list that has the levels. */
  function definitionOf(list: string): XmlNode | undefined {
    const of = (list?: string) => definitions.get(val(instances.get(list), 'w:abstractNumId'))
    const style = styles.all.get(val(of(list), 'w:numStyleLink') ?? '')
    return of(val(style?.node, 'w:pPr', 'w:numPr', 'w:numId') ?? list)
  }
}

function textOf(level: XmlNode | undefined): string {
  const font = child(level, 'w:rPr', 'w:rFonts')?.attributes['w:ascii']
  const text = val(level, 'w:lvlText') ?? ''
  if (val(level, 'w:numFmt') !== 'bullet') return replaceSymbols(text)
  const sign = replaceSymbols(text, font)
  // Word's second bullet is a letter of an ordinary font.
  return sign === 'o' ? BULLETS[1]! : sign
}

function signOf(node: XmlNode | undefined, level: number): string {
  const format = val(node, 'w:numFmt') ?? 'decimal'
  const restart = val(node, 'w:lvlRestart') === '0' ? 0 : ''
  const legal = flag(node, 'w:isLgl') ? 1 : ''
  const follows = val(node, 'w:suff') ?? 'tab'
  const indent = child(node, 'w:pPr', 'w:ind')
  const twips = (...names: string[]) => Math.round((points(indent, ...names) ?? 0) * 20)
  // Some lists leave their indents to their paragraphs.
  const isUsual = !indent && follows === 'tab'
  const side = isUsual ? INDENT_TWIPS * (level + 1) : twips('w:left', 'w:start')
  const hanging = isUsual ? INDENT_TWIPS : twips('w:hanging') || -twips('w:firstLine')
  return [format, restart, legal, follows, side, hanging, textOf(node)].join(':')
}

/** The `w:abstractNum` of a list that was begun in the editor or comes from another file. */
export function defineList(list: string, id: number, isStrict = false): string {
  const kind = list.slice(0, list.lastIndexOf('-'))
  const signs = kind.includes(':') ? kind.split('|') : []
  // In another file, a list can have fewer levels. The usual ones follow, as far in as its last one asks for.
  const lastIndent = Number(signs.at(-1)?.split(':')[4] ?? 0)
  const wider = Math.max(lastIndent - INDENT_TWIPS * signs.length, 0)
  const usualSign = (level: number) => {
    const indents = `:::tab:${INDENT_TWIPS * (level + 1) + wider}:${INDENT_TWIPS}:`
    return kind.startsWith('bullet')
      ? `bullet${indents}${BULLETS[level % BULLETS.length]}`
      : `${NUMBER_FORMATS[level % NUMBER_FORMATS.length]}${indents}%${level + 1}.`
  }
  const levels = Array.from({ length: LIST_LEVELS }, (_, level) =>
    defineLevel(signs[level] ?? usualSign(level), level, isStrict ? 'start' : 'left'),
  )
  const content = `<w:multiLevelType w:val="hybridMultilevel"/>${levels.join('')}`
  return element('w:abstractNum', { 'w:abstractNumId': id }, content)
}

function defineLevel(sign: string, level: number, side: 'left' | 'start'): string {
  const [format, restart, legal, follows, indent, hanging, ...text] = sign.split(':')
  const first = Number(hanging)
  const indents = {
    [`w:${side}`]: indent!,
    [first < 0 ? 'w:firstLine' : 'w:hanging']: Math.abs(first),
  }
  const content = [
    valued('start', 1),
    valued('numFmt', format),
    restart && valued('lvlRestart', restart),
    legal && valued('isLgl', legal),
    valued('suff', follows),
    valued('lvlText', text.join(':')),
    valued('lvlJc', side),
    element('w:pPr', {}, element('w:ind', indents)),
  ]
  return element('w:lvl', { 'w:ilvl': level }, content.join(''))
}

const valued = (name: string, value: string | number = '') =>
  element(`w:${name}`, { 'w:val': value })
