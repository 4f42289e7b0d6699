/** Text that was copied in another deck or box. Its levels and looks come from outside: each is checked, and written anew. */
import { fieldsOf, parseJson, textOf } from '../../../app/src/lib/values'
import { outerXml, parseXml, type XmlNode } from '../../package/xml'
import { element, rewrite } from '../../package/xml-edit'
import type { CarriedParagraph, OwnLook } from '../model'
import type { ReadContext } from '../read/context'
import { checkedLook, readOwnLook } from '../read/own-look'
import { FILLS } from '../read/paint'
import { numberOf } from '../read/values'
import { linkMaker } from './links'
import {
  type CopiedParagraph,
  copyText,
  type EditedParagraph,
  locate,
  styleAt,
  type TextReplacement,
  withoutLink,
  writeStyle,
} from './text'

/** Of the JSON. A text of the greatest length takes less, unless each of its words has a look of its own. */
const MAX_LENGTH = 4_000_000
const LAST_LEVEL = 8
/** What a whole paragraph doesn't take over from the text around it. */
const MARKS = ['b', 'i', 'u', 'strike', 'baseline']
/** What else an `a:rPr` can hold stands last. */
const STYLE_ORDER = [
  'a:ln',
  ...FILLS,
  ...['a:effectLst', 'a:effectDag', 'a:highlight', 'a:uLnTx', 'a:uLn', 'a:uFillTx', 'a:uFill'],
  ...['a:latin', 'a:ea', 'a:cs', 'a:sym', 'a:hlinkClick'],
]
/** The usual kinds of numbers. PowerPoint doesn't open a file with one that it doesn't know. */
const NUMBERING = /^((alpha|roman)[LU]c|arabic)(ParenBoth|ParenR|Period)$|^ea1ChsPeriod$/
const PROPERTIES_ORDER = [
  ...['a:lnSpc', 'a:spcBef', 'a:spcAft', 'a:buClrTx', 'a:buClr', 'a:buSzTx', 'a:buSzPct'],
  ...['a:buSzPts', 'a:buFontTx', 'a:buFont', 'a:buNone', 'a:buAutoNum', 'a:buChar', 'a:buBlip'],
]

interface Place {
  paragraphs: EditedParagraph[]
  /** Its layout has a look for the first level only. Further ones may be dark on dark. */
  isTitle: boolean
  context: ReadContext
  /** Whether the text is a line of another box of this deck. */
  isSameDeck: boolean
}

/** Nothing if it isn't the text that is pasted. */
export function fromElsewhere(
  carried: unknown,
  { from, to, text, look }: TextReplacement,
  { paragraphs, isTitle, context, isSameDeck }: Place,
): Pick<TextReplacement, 'text' | 'copied'> | undefined {
  const lines = readCarried(carried)
  const whole = lines.map(({ runs }) => runs.map(run => run.text).join('')).join('\n')
  // The clipboard has a line feed where the text has a line break, and a paste may leave out the last one.
  const pasted = whole.replaceAll('\v', '\n')
  if (!text || (pasted !== text && pasted !== `${text}\n`)) return undefined

  const { index, offset } = locate(paragraphs, from)
  const place = paragraphs[index]!
  // A new line begins in the look of the last word above, which may be red.
  const above = paragraphs
    .slice(0, index)
    .findLast(one => one.text)
    ?.inlines.at(-1)?.style
  const isNewLine = !place.text && writeStyle(place.endStyle) === writeStyle(withoutLink(above))
  const like = (level: number | undefined) => {
    const alike = [place, ...paragraphs].filter(one => levelOf(one) === level)
    return alike.find(one => one.text || (one === place && !isNewLine)) ?? alike[0]
  }
  const near = isNewLine
    ? withoutMarks(usualStyle(like(levelOf(place))!))
    : withoutLink(styleAt(place, offset, to - from, lines.length > 1))
  const words = look ? look.style : near
  const levels = Array.from({ length: LAST_LEVEL + 1 }, (_, level) => {
    const found = like(level)
    const style = withoutMarks(usualStyle(found ?? place))
    return { style, properties: found ? found.properties : atLevel(place, level) }
  })
  const linkTo = linkMaker(context.part.addresses)
  const all = lines.flatMap(line => line.runs)
  const replaced = copyText(paragraphs, from, to)
    .flatMap(line => line.inlines)
    .map(({ style }) => ({ style: withoutLink(style), own: readOwnLook(style, context) }))
  // One card's price over another's: each part is like the one whose place it takes. Words that look the same stay so.
  const looks = all.map(({ own }) => lookOf(own))
  const isAlike =
    new Set(looks).size > 1 &&
    looks.every((look, at) => replaced[at] && look === lookOf(replaced[at].own))
  const likes = new Map(isAlike ? all.map((run, at) => [run, replaced[at]!]) : [])
  // Elsewhere the copied sizes may be far too large, but not if they are there already.
  const [sizes, oldSizes] = [all, replaced].map(some => new Set(some.map(({ own }) => own?.sz)))
  const isSized = sizes!.size > 1 && [...sizes!].every(sz => oldSizes!.has(sz))
  const copied = lines.map(({ level, numbering, runs }): CopiedParagraph => {
    const { style, properties } = levels[isTitle && level ? 0 : (level ?? -1)] ?? { style: words }
    return {
      inlines: (isSameDeck ? withoutCommonLook(runs) : runs).map(({ text, own = {} }, at) => {
        const { address, sz = null, ...look } = own
        const like = likes.get(runs[at]!)
        if (like) return { text, style: dress(like.style, { address }) }
        return { text, style: dress(style, { ...look, address, ...(isSized && { sz }) }) }
      }),
      isListItem: level !== undefined,
      properties: numbering && !isTitle ? numbered(place, properties, numbering) : properties,
    }
  })
  return { text: whole.slice(0, text.length), copied }

  function dress(
    style: XmlNode | undefined,
    { color, address, ...marks }: Record<string, string | null | undefined>,
  ) {
    const link = address && linkTo(address)
    if (!color && !link && !Object.keys(marks).length) return style
    const content = (style?.children ?? []).map(outerXml).join('')
    const node = parseXml(element('a:rPr', style?.attributes, content), place.node.scope)
    const children = {
      ...(color && {
        ...Object.fromEntries(FILLS.map(name => [name, null])),
        'a:solidFill': element('a:solidFill', {}, element('a:srgbClr', { val: color })),
      }),
      ...(link && { 'a:hlinkClick': element('a:hlinkClick', { 'r:id': link }) }),
    }
    const changed = rewrite(node, { attributes: marks, children, order: STYLE_ORDER })
    return parseXml(changed, place.node.scope)
  }
}

const lookOf = ({ address: _, ...look }: OwnLook = {}) => JSON.stringify(look)

/** What all words of a line have in common belongs to their box. Here it may be blue on blue. */
function withoutCommonLook(runs: CarriedParagraph['runs']): CarriedParagraph['runs'] {
  const isKept = ([name, value]: [string, unknown]) =>
    name === 'address' || runs.some(({ own }) => own?.[name as keyof OwnLook] !== value)
  return runs.map(({ text, own = {} }) => ({
    text,
    own: Object.fromEntries(Object.entries(own).filter(isKept)),
  }))
}

function readCarried(carried: unknown): CarriedParagraph[] {
  const json = textOf(carried)
  const lines = json.length <= MAX_LENGTH ? parseJson(json) : undefined
  return listOf(lines).map(line => {
    const { level, numbering, runs } = fieldsOf(line)
    const isLevel = Number.isInteger(level) && Number(level) >= 0 && Number(level) <= LAST_LEVEL
    return {
      level: isLevel ? Number(level) : undefined,
      numbering: NUMBERING.test(textOf(numbering)) ? textOf(numbering) : undefined,
      runs: listOf(runs)
        .map(fieldsOf)
        .filter(run => textOf(run.text))
        .map(({ text, own }) => ({ text: textOf(text), own: checkedLook(fieldsOf(own)) })),
    }
  })
}

const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])

const levelOf = ({ properties }: EditedParagraph) => numberOf(properties?.attributes.lvl)

/** Of most of its letters, since a paragraph often begins with a bold word. */
function usualStyle({ inlines, endStyle }: EditedParagraph): XmlNode | undefined {
  const [longest] = inlines.toSorted((one, other) => other.text.length - one.text.length)
  return withoutLink(longest ? longest.style : endStyle)
}

function withoutMarks(style: XmlNode | undefined): XmlNode | undefined {
  const kept = Object.entries(style?.attributes ?? {}).filter(([name]) => !MARKS.includes(name))
  return style && { ...style, attributes: Object.fromEntries(kept) }
}

/** Its own indents are those of another level. */
function atLevel({ node, properties }: EditedParagraph, lvl: number): XmlNode {
  const { marL, indent, ...attributes } = properties?.attributes ?? {}
  const content = (properties?.children ?? []).map(outerXml).join('')
  return parseXml(element('a:pPr', { ...attributes, lvl }, content), node.scope)
}

/** The font of the bullets here may have signs in place of digits. */
function numbered({ node }: EditedParagraph, properties: XmlNode | undefined, type: string) {
  const old = properties ?? parseXml(element('a:pPr'), node.scope)
  const children = {
    ...{ 'a:buFontTx': null, 'a:buNone': null, 'a:buChar': null, 'a:buBlip': null },
    'a:buFont': element('a:buFont', { typeface: '+mj-lt' }),
    'a:buAutoNum': element('a:buAutoNum', { type }),
  }
  return parseXml(rewrite(old, { children, order: PROPERTIES_ORDER }), node.scope)
}
