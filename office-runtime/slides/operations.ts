/** The edits of a deck. They come from the page or from an agent, so each checks its arguments; a refusal is thrown. */
import { codedError } from '../../app/src/lib/coded-error'
import { splitsCharacter } from '../../app/src/lib/text-difference'
import { type Fields, fieldsOf } from '../../app/src/lib/values'
import { child, descendants, outerXml, parseXml, type XmlNode } from '../package/xml'
import { element } from '../package/xml-edit'
import type { Operation, Shape } from './model'
import { identityOf, placeholderOf } from './read/context'
import { changePieces, type SlideState, withMembers } from './read/slide'
import { lookUp } from './read/values'
import { renumber } from './slide-numbers'
import { followParagraphs } from './write/animations'
import { fromElsewhere } from './write/carried-text'
import { writeFrame } from './write/frame'
import { keepLinks, linkMaker } from './write/links'
import { replacedIn } from './write/pieces'
import { removeShape } from './write/removal'
import {
  addressOf,
  type CopiedParagraph,
  continueLook,
  copyText,
  type EditedParagraph,
  forPasting,
  type Look,
  lookAfter,
  paragraphsOf,
  replace,
  type TextReplacement,
  writeBody,
} from './write/text'
import { differences, inNewOrder } from './write/text-difference'

const MAX_TEXT_LENGTH = 100_000
/** In points. PowerPoint keeps coordinates in 32 bits. */
const MAX_COORDINATE = 50_000

type Slides = SlideState[]
type Edit = (slide: SlideState, op: Fields, memory?: Memory) => SlideState

/** What the user's next words may come from. */
export interface Memory {
  copy?: Copy
  /** The look of his next words, where it isn't that of the letter before. */
  look?: Look
}

/** The text that was last copied or cut. The clipboard only knows its name. */
export interface Copy {
  name: string
  text: string
  paragraphs: CopiedParagraph[]
  slideId: string
  shapeId: unknown
  /** Of the links on its slide, by their ids. */
  addresses: Map<string, string>
}

const OPERATIONS: Record<Operation['op'], (slides: Slides, op: Fields, memory?: Memory) => Slides> =
  {
    replaceText: onSlide(replaceText),
    setText: onSlide(setText),
    setFrame: onSlide(setFrame),
    deleteShape: onSlide(deleteShape),
    moveSlide,
  }

/** Returns the new slides, which share what is unchanged with the old ones, and the id of the last one edited. */
export function applyOperations(before: Slides, ops: unknown, memory?: Memory) {
  if (!Array.isArray(ops) || !ops.length) throw invalid('a transaction has at least one operation')
  let [slides, slideId] = [before, '']
  for (const op of Array.from(ops, fieldsOf)) {
    const apply = typeof op.op === 'string' && lookUp(OPERATIONS, op.op)
    if (!apply) throw invalid('there is no such operation')
    slideId = slides[positionOf(slides, op)]!.view.id
    slides = apply(slides, op, memory)
  }
  return { slides, slideId }
}

/** Keeps the style of a text. Nothing if it isn't there any more, since an agent may have changed it. */
export function copyFrom(slides: Slides, { name, text, from, ...op }: Fields): Copy | undefined {
  const slide = slides[positionOf(slides, op)]!
  const { paragraphs } = findText(slide, op)
  const whole = paragraphs.map(one => one.text).join('\n')
  const start = integer(from, 'from', whole.length)
  if (typeof name !== 'string' || typeof text !== 'string' || !whole.startsWith(text, start)) return
  const copied = copyText(paragraphs, start, start + text.length)
  const shapeId = fieldsOf(op.target).el
  const { addresses } = slide.context.part
  return { name, text, paragraphs: copied, slideId: slide.view.id, shapeId, addresses }
}

function onSlide(edit: Edit) {
  return (slides: Slides, op: Fields, memory?: Memory) => {
    const position = positionOf(slides, op)
    return slides.with(position, edit(slides[position]!, op, memory))
  }
}

function replaceText(slide: SlideState, op: Fields, memory: Memory = {}): SlideState {
  const { copy, look } = memory
  return changeText(slide, op, (paragraphs, isTitle) => {
    const whole = paragraphs.map(one => one.text).join('\n')
    const to = integer(op.to, 'to', whole.length)
    const from = integer(op.from, 'from', to)
    if (splitsCharacter(whole, from) || splitsCharacter(whole, to))
      throw invalid('an offset lies inside a character')
    const text = withLineFeeds(checkedText(op.text))
    const near = look && continueLook(look, text)
    const typed = { from, to, text, look: from === to ? near : undefined }
    memory.look = near?.blanks === undefined ? lookAfter(paragraphs, typed) : near
    const place = { paragraphs, isTitle, context: slide.context }
    const carried = (isSameDeck: boolean) => [
      { ...typed, ...fromElsewhere(op.carried, typed, { ...place, isSameDeck }) },
    ]
    if (!copy || copy.name !== op.copied) return carried(false)
    // The clipboard has a line feed where the text has a line break, and a paste may leave out the last one.
    const pasted = copy.text.replaceAll('\v', '\n')
    if (pasted !== text && pasted !== `${text}\n`) return [typed]
    const isSameSlide = copy.slideId === slide.view.id
    const isSameBox = isSameSlide && copy.shapeId === fieldsOf(op.target).el
    if (!isSameBox && !copy.text.includes('\n')) {
      // Words of another box may be far too large for this one, or white on white. Links stay, and a line's bold words.
      const [first, ...others] = copy.paragraphs[0]!.inlines
      return others.length || addressOf(first?.style) ? carried(true) : [typed]
    }
    const linkTo = linkMaker(slide.context.part.addresses)
    const relink = (link: XmlNode) => {
      const isCut = !slide.pieces.some(
        ({ node }) => node && outerXml(node).includes(outerXml(link)),
      )
      if (isCut && isSameSlide) return link
      // A run may have one for a click, and one for the mouse above it.
      const isForClick = link.name === 'a:hlinkClick'
      const address = isForClick && copy.addresses.get(link.attributes['r:id'] ?? '')
      const id = address && linkTo(address)
      return id ? parseXml(element('a:hlinkClick', { 'r:id': id }), link.scope) : undefined
    }
    const copied = forPasting(copy.paragraphs, relink)
    return [{ from, to, text: copy.text.slice(0, text.length), copied }]
  })
}

function setText(slide: SlideState, op: Fields): SlideState {
  const listOf = (value: unknown) => {
    if (Array.isArray(value)) return Array.from(value, fieldsOf)
    throw invalid('paragraphs must be a list of { runs: [{ text }] }')
  }
  const lineOf = ({ runs }: Fields) =>
    listOf(runs)
      .map(run => checkedText(run.text))
      .join('')
  const text = withLineFeeds(checkedText(listOf(op.paragraphs).map(lineOf).join('\n')))
  const plan = (old: EditedParagraph[]) => keepLinks(old, differences(old, text), text)
  return changeText(slide, op, plan, old => inNewOrder(old, text))
}

function changeText(
  slide: SlideState,
  op: Fields,
  plan: (old: EditedParagraph[], isTitle: boolean) => TextReplacement[],
  arrange = (old: EditedParagraph[]) => old,
) {
  const { piece, outer, label, body, isTitle, paragraphs: old } = findText(slide, op)
  const arranged = arrange(old)
  const paragraphs = plan(arranged, isTitle).reduceRight(replace, arranged)
  if (paragraphs === old) return slide
  const xml = replacedIn(outer, [[body, writeBody(body, paragraphs)]])
  const animations = followParagraphs(slide, label?.attributes.id, old, paragraphs)
  return changePieces(slide, new Map([[piece, xml], ...animations]))
}

function findText(slide: SlideState, op: Fields) {
  const { piece, shape } = findShape(slide, op, 'editText')
  const outer = piece.node!
  const label = descendants(outer, 'p:cNvPr')[piece.ids.indexOf(shape.id)]
  const owner = [outer, ...descendants(outer, 'p:sp')].find(
    one => child(identityOf(one), 'p:cNvPr') === label,
  )
  const body = child(owner, 'p:txBody')!
  const isTitle = /title$/i.test(placeholderOf(owner!)?.type ?? '')
  return { piece, outer, label, body, isTitle, paragraphs: paragraphsOf(body, slide.view.number) }
}

function setFrame(slide: SlideState, op: Fields): SlideState {
  const { piece, shape } = findShape(slide, op, 'move')
  const frame = { ...shape.frame }
  const sides = (['x', 'y', 'width', 'height'] as const).filter(name => op[name] !== undefined)
  if (!sides.length) throw invalid('one of x, y, width and height is needed')
  for (const name of sides) {
    const least = name === 'x' || name === 'y' ? -MAX_COORDINATE : 0
    const value = op[name]
    if (typeof value !== 'number' || !(value >= least && value <= MAX_COORDINATE))
      throw invalid(`${name} must be a number from ${least} to ${MAX_COORDINATE}`)
    frame[name] = value
  }
  const isResized = frame.width !== shape.frame.width || frame.height !== shape.frame.height
  if (isResized && !shape.can.resize) throw forbidden(shape, 'resize')
  if (sides.every(name => frame[name] === shape.frame[name])) return slide
  // The content of a shape is relative to its corner, so a move needs no second reading.
  const moved = isResized ? undefined : { ...shape, frame }
  return changePieces(slide, new Map([[piece, writeFrame(piece.node!, frame)]]), () => moved)
}

function deleteShape(slide: SlideState, op: Fields): SlideState {
  // Connectors that lose a connection look as before.
  return changePieces(
    slide,
    removeShape(slide, findShape(slide, op, 'delete').piece),
    ({ shape }) => shape,
  )
}

/** The slide joins the section of the one whose place it takes, so every section stays in one piece. */
function moveSlide(slides: Slides, op: Fields): Slides {
  const [from, to] = [positionOf(slides, op), integer(op.to, 'to', slides.length - 1)]
  if (from === to) return slides
  const moved = { ...slides[from]!, section: slides[to]!.section }
  return slides
    .toSpliced(from, 1)
    .toSpliced(to, 0, moved)
    .map((slide, at) => ({ ...slide, view: renumber(slide.view, slides[at]!.view.number) }))
}

function findShape(slide: SlideState, op: Fields, right: keyof Shape['can']) {
  const { el } = fieldsOf(op.target)
  const piece = slide.pieces.find(one => one.ids.some(id => id === el))
  const shape = piece?.shape && withMembers([piece.shape]).find(one => one.id === el)
  if (!piece || !shape) throw invalid('target.el is the id of no shape on that slide')
  if (!shape.can[right]) throw forbidden(shape, right)
  return { piece, shape }
}

const positionOf = (slides: Slides, op: Fields) =>
  integer(fieldsOf(op.target).slide, 'target.slide', slides.length - 1)

function integer(value: unknown, name: string, most: number): number {
  if (typeof value === 'number' && Number.isInteger(value) && value >= 0 && value <= most)
    return value
  throw invalid(`${name} must be a whole number from 0 to ${most}`)
}

function checkedText(value: unknown): string {
  if (typeof value === 'string' && value.length <= MAX_TEXT_LENGTH) return value
  throw invalid(`text must be a string of at most ${MAX_TEXT_LENGTH} characters`)
}

/** Other programs show a carriage return as a paragraph of its own. */
const withLineFeeds = (text: string) => text.replaceAll('\r\n', '\n').replaceAll('\r', '\v')

const invalid = (message: string) => codedError('invalid', message)

const forbidden = (shape: Shape, right: string) =>
  codedError('forbidden', `shape ${shape.id} doesn't allow "${right}"`)
