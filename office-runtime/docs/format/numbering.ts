/**
 * Lists. A paragraph names its list by the file's number ("0" for none) or, for one begun in the editor, as
 * "bullet-1", "ordered-2" or by its sign, as "☐-3"; those get their numbers when the file is written.
 */
import { child, childrenNamed, parseXml, type XmlNode } from '../../package/xml'
import { element } from '../../package/xml-edit'
import { formatNumber, replaceSymbols } from './number-formats'
import { type Formats, LIST_LEVELS, PARAGRAPH } from './properties'
import type { Styles } from './styles'
import { flag, numberOf, val } from './values'

const NEW_LIST = /^(bullet|ordered|[^\p{L}\p{N}\p{C}\p{Z}<>"&])-\d{1,9}$/u
export const BULLETS = ['•', '◦', '▪']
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

interface ListItem {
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

function textOf(level: XmlNode): string {
  const font = child(level, 'w:rPr', 'w:rFonts')?.attributes['w:ascii']
  const text = val(level, 'w:lvlText') ?? ''
  return replaceSymbols(text, val(level, 'w:numFmt') === 'bullet' ? font : undefined)
}

const signOf = (kind: string, level: number) =>
  kind === 'bullet' ? BULLETS[level % BULLETS.length] : kind

/** The `w:abstractNum` of a list that was begun in the editor. */
export function defineList(list: string, id: number, isStrict = false): string {
  const kind = list.slice(0, list.lastIndexOf('-'))
  const isBullet = kind !== 'ordered'
  const side = isStrict ? 'start' : 'left'
  const levels = Array.from({ length: LIST_LEVELS }, (_, level) => {
    const format = isBullet ? 'bullet' : NUMBER_FORMATS[level % NUMBER_FORMATS.length]
    const text = isBullet ? signOf(kind, level) : `%${level + 1}.`
    const indent = `<w:ind w:${side}="${INDENT_TWIPS * (level + 1)}" w:hanging="${INDENT_TWIPS}"/>`
    const xml = `<w:start w:val="1"/><w:numFmt w:val="${format}"/><w:lvlText w:val="${text}"/><w:lvlJc w:val="${side}"/><w:pPr>${indent}</w:pPr>`
    return element('w:lvl', { 'w:ilvl': level }, xml)
  })
  const content = `<w:multiLevelType w:val="hybridMultilevel"/>${levels.join('')}`
  return element('w:abstractNum', { 'w:abstractNumId': id }, content)
}
