/** Changes the text of a `p:txBody`. Paragraphs, runs and fields that an edit doesn't touch keep their XML. */
import type { Replacement } from '../../../app/src/lib/text-difference'
import { child, childrenNamed, outerXml, type XmlNode } from '../../package/xml'
import { element, escapeXml, rewrite } from '../../package/xml-edit'
import { inlinesOf } from '../read/text'

const LINKS = ['a:hlinkClick', 'a:hlinkMouseOver']

export interface TextReplacement extends Replacement {
  /** The paragraphs of `text`, if it was copied from this deck. */
  copied?: CopiedParagraph[]
  /** What `text` looks like where it isn't typed into a link. Otherwise it is like the letter before. */
  look?: Look
}

export interface Look extends Pick<Inline, 'style'> {
  /** Of a link that is typed over: how many blanks it still takes, or the rest of the sentence would be linked too. */
  blanks?: number
}

export interface CopiedParagraph {
  inlines: Inline[]
  /** Copied with its line end, a paragraph brings its properties along, and other text only the style of its letters. */
  isListItem: boolean
  properties?: XmlNode
}

type Relink = (link: XmlNode) => XmlNode | undefined

interface Inline {
  text: string
  /** An `a:rPr` or `a:endParaRPr`. */
  style?: XmlNode
  /** Its XML in the file, unless the inline has been changed. */
  node?: XmlNode
}

export interface EditedParagraph {
  /** The `a:p` that it continues. */
  node: XmlNode
  /** An `a:pPr`. Pasted paragraphs bring their own. */
  properties?: XmlNode
  inlines: Inline[]
  text: string
  /** The style that new text gets while the paragraph is empty. */
  endStyle?: XmlNode
}

export function paragraphsOf(body: XmlNode, slideNumber: number): EditedParagraph[] {
  return childrenNamed(body, 'a:p').map(paragraph => {
    const inlines = inlinesOf(paragraph, slideNumber).map(({ node, text }) => ({
      node,
      text,
      style: child(node, 'a:rPr'),
    }))
    return {
      node: paragraph,
      properties: child(paragraph, 'a:pPr'),
      inlines,
      text: textOf(inlines),
      endStyle: child(paragraph, 'a:endParaRPr'),
    }
  })
}

export function copyText(paragraphs: EditedParagraph[], from: number, to: number) {
  const [start, end] = [locate(paragraphs, from), locate(paragraphs, to)]
  return paragraphs.slice(start.index, end.index + 1).map((paragraph, at): CopiedParagraph => {
    const isLast = start.index + at === end.index
    const inlines = slice(paragraph.inlines, at ? 0 : start.offset, isLast ? end.offset : Infinity)
    return {
      inlines: inlines.map(({ text, style }) => ({ text, style })),
      isListItem: start.index < end.index && textOf(inlines) === paragraph.text,
      properties: paragraph.properties,
    }
  })
}

/** `relink` gets each link, and returns what takes its place. */
export function forPasting(copied: CopiedParagraph[], relink: Relink) {
  return copied.map(({ inlines, isListItem, properties }) => ({
    inlines: inlines.map(({ text, style }) => ({ text, style: withoutReferences(style, relink) })),
    isListItem,
    properties: withoutReferences(properties, relink),
  }))
}

/**
 * What the next letters look like after an edit within a paragraph: like the deleted ones, and linked where a link's words
 * are typed over.
 */
export function lookAfter(
  paragraphs: EditedParagraph[],
  { from, to, text }: Replacement,
): Look | undefined {
  const [start, end] = [locate(paragraphs, from), locate(paragraphs, to)]
  if (from === to || start.index < end.index) return
  const { [start.index]: paragraph } = paragraphs
  const style = styleAt(paragraph!, start.offset, to - from, text.includes('\n'))
  if (!text) return { style: withoutLink(style) }
  // A paste or an input method brings whole words, and Chinese has no blanks that would end the link.
  if (!/^\P{Script=Han}$/u.test(text)) return
  const blanks = countBlanks(paragraph!.text.slice(start.offset, end.offset)) - countBlanks(text)
  return addressOf(style) && blanks >= 0 ? { style, blanks } : undefined
}

/** What is left of a look for `text` and what follows it. */
export function continueLook(look: Look, text: string): Look | undefined {
  if (look.blanks === undefined) return look
  const blanks = look.blanks - countBlanks(text)
  return blanks >= 0 ? { ...look, blanks } : undefined
}

/**
 * Each new line takes the place of one of the paragraphs in the range; further lines are like the last of them. Offsets
 * count in the text with "\n" between its paragraphs.
 */
export function replace(
  paragraphs: EditedParagraph[],
  { from, to, text, copied, look }: TextReplacement,
) {
  if (from === to && !text) return paragraphs
  const [start, end] = [locate(paragraphs, from), locate(paragraphs, to)]
  const [first, last] = [paragraphs[start.index]!, paragraphs[end.index]!]
  const head = slice(first.inlines, 0, start.offset)
  const tail = slice(last.inlines, end.offset, Infinity)
  const lines = text.split('\n')
  const found = styleAt(first, start.offset, to - from, lines.length > 1)
  // What follows "12 m²" isn't raised too, unless it goes on with the number or the word, or stands within it.
  const isWithin = from < to || tail[0]?.style === found
  const near = isWithin || /^[\p{L}\p{N}]/u.test(text) ? found : level(found)
  const style = look && !addressOf(near) ? look.style : near

  const made = lines.map((line, at): EditedParagraph => {
    const isFinal = at === lines.length - 1
    const before = at ? [] : head
    const isOnlyTail = !before.length && !line && (tail.length > 0 || end.offset === 0)
    const isLast = isFinal && (isOnlyTail || (at > 0 && tail.length > 0))
    const source = isLast ? last : paragraphs[Math.min(start.index + at, end.index)]!
    const isAtCaret = source === first && (!at || !line)
    const own = isAtCaret ? style : withoutLink(source.inlines[0]?.style ?? source.endStyle)
    const pasted = addressOf(near) ? undefined : copied?.[at]
    // A paste may leave out the last line break.
    const copy = pasted && slice(pasted.inlines, 0, line.length)
    const typed = join(before, copy ?? (line ? [{ text: line, style: own }] : []))
    const inlines = join(typed, isFinal ? tail : [], from === to && !before.length)
    const isEmptied = !inlines.length && source.inlines.length > 0
    const isNewItem = pasted?.isListItem && !before.length && !(isFinal && tail.length)
    const { properties } = isNewItem ? pasted : source
    const endStyle = isEmptied ? withoutLink(own) : source.endStyle
    return { node: source.node, properties, inlines, text: textOf(inlines), endStyle }
  })
  return paragraphs.slice(0, start.index).concat(made, paragraphs.slice(end.index + 1))
}

export function writeBody(body: XmlNode, paragraphs: EditedParagraph[]): string {
  return rewrite(body, { children: { 'a:p': paragraphs.map(writeParagraph).join('') } })
}

const textOf = (inlines: Inline[]) => inlines.map(one => one.text).join('')

export function locate(paragraphs: EditedParagraph[], position: number) {
  let [index, offset] = [0, position]
  while (offset > paragraphs[index]!.text.length) offset -= paragraphs[index++]!.text.length + 1
  return { index, offset }
}

const countBlanks = (text: string) => text.split(/\s/).length - 1

/** The XML of a run's link, or an empty text. */
export const addressOf = (style: XmlNode | undefined) =>
  (style?.children ?? [])
    .filter(one => LINKS.includes(one.name))
    .map(outerXml)
    .join('')

/** A piece of a field is a plain run. */
function slice(inlines: Inline[], from: number, to: number): Inline[] {
  let end = 0
  return inlines.flatMap(inline => {
    const start = end
    end += inline.text.length
    if (start >= from && end <= to && start < to) return [inline]
    const text = inline.text.slice(Math.max(from - start, 0), Math.max(to - start, 0))
    return text ? [{ text, style: inline.style }] : []
  })
}

/** That of the first replaced letter, or else of the letter before. A link holds new text only from within. */
export function styleAt(
  { inlines, endStyle }: EditedParagraph,
  offset: number,
  length: number,
  isSplit: boolean,
) {
  let end = 0
  for (const [at, inline] of inlines.entries()) {
    const start = end
    end += inline.text.length
    if (length ? end <= offset : end < offset) continue
    // A link with bold words in it consists of several runs.
    const address = addressOf(inline.style)
    let linkEnd = end
    for (let next = at + 1; address && addressOf(inlines[next]?.style) === address; next++)
      linkEnd += inlines[next]!.text.length
    const isWithin = length ? offset + length <= linkEnd : start < offset && offset < linkEnd
    return isWithin && !isSplit ? inline.style : withoutLink(inline.style)
  }
  return withoutLink(inlines.at(-1)?.style ?? endStyle)
}

export function withoutLink(style: XmlNode | undefined): XmlNode | undefined {
  if (!style || !addressOf(style)) return style
  return { ...style, children: style.children.filter(one => !LINKS.includes(one.name)) }
}

function level(style: XmlNode | undefined): XmlNode | undefined {
  if (!style || !parseFloat(style.attributes.baseline ?? '0')) return style
  const { baseline: _, ...attributes } = style.attributes
  return { ...style, attributes }
}

/** Links, pictures and extensions depend on the slide's own part. */
function withoutReferences(style: XmlNode | undefined, relink: Relink) {
  if (!style) return
  const isFree = (one: XmlNode) =>
    one.name.startsWith('a:') && /^<a:(?!.*[\s<](?!a:)[^\s<>="'/]+:)/s.test(outerXml(one))
  const attributes = Object.entries(style.attributes).filter(([name]) => !name.includes(':'))
  return {
    ...style,
    attributes: Object.fromEntries(attributes),
    children: style.children.flatMap(one =>
      LINKS.includes(one.name) ? (relink(one) ?? []) : isFree(one) ? one : [],
    ),
  }
}

/**
 * Merges the runs that meet, or every keystroke would leave a run of its own. A whole run after the seam stays as it
 * is, unless the new text is typed at its start.
 */
function join(before: Inline[], after: Inline[], isTypedAtStart = false): Inline[] {
  const [one, other] = [before.at(-1), after[0]]
  const isRun = ({ node }: Inline) => !node || node.name === 'a:r'
  const isMerged =
    one &&
    other &&
    [one, other].every(isRun) &&
    (!other.node || isTypedAtStart) &&
    writeStyle(one.style) === writeStyle(other.style)
  if (!isMerged) return [...before, ...after]
  const merged = { text: one.text + other.text, style: one.style }
  return [...before.slice(0, -1), merged, ...after.slice(1)]
}

function writeParagraph({ node, properties, inlines, endStyle }: EditedParagraph): string {
  const ownProperties = child(node, 'a:pPr')
  const ownEnd = child(node, 'a:endParaRPr')
  const own = inlinesOf(node, undefined)
  const isSame =
    own.length === inlines.length && own.every((one, at) => one.node === inlines[at]!.node)
  if (isSame && properties === ownProperties && endStyle === ownEnd) return outerXml(node)
  const content = [
    properties && properties === ownProperties
      ? outerXml(properties)
      : writeStyle(properties, 'a:pPr'),
    ...inlines.map(writeInline),
    writeStyle(endStyle, 'a:endParaRPr'),
  ]
  return rewrite(node, { content: content.join('') })
}

function writeInline({ node, text, style }: Inline): string {
  if (node) return outerXml(node)
  const properties = writeStyle(style)
  return text
    .split('\v')
    .map(escapeXml)
    .map(line => line && element('a:r', {}, properties + element('a:t', {}, line)))
    .join(element('a:br', {}, properties))
}

export function writeStyle(style: XmlNode | undefined, name = 'a:rPr'): string {
  return style ? element(name, style.attributes, style.children.map(outerXml).join('')) : ''
}
