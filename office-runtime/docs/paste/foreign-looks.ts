/** Decides what text from elsewhere looks like: mostly like the text around it. */
import { undo } from '@tiptap/pm/history'
import type { Attrs, Mark, Node, ResolvedPos } from '@tiptap/pm/model'
import type { EditorState } from '@tiptap/pm/state'
import { child } from '../../package/xml'
import { isInStyle } from '../edit/formatting'
import { linkOf, runOfParagraph } from '../edit/new-text'
import { lookInPlaceOf } from '../edit/prompts'
import type { WordFile } from '../model'
import { runOf, wrapperOf } from '../schema'
import type { ForeignParagraph } from './foreign-paragraph'

/** These mostly mark a few words, such as the labels and blanks of a form. */
const MARKINGS = ['underline', 'strike', 'script', 'highlight']
const EMPHASES = ['bold', 'italic', ...MARKINGS]
const HEADING = /^(heading \d|title|subtitle)$/i

/** In the middle or at the right, as dates and titles are. */
export const isAside = (align: unknown) => align === 'center' || align === 'right'

/** The reds that people mark words with, by their names in a style. Other colours can belong to a whole text. */
export const REDS: Record<string, string> = {
  red: '#FF0000',
  'rgb(255, 0, 0)': '#FF0000',
  'rgb(238, 0, 0)': '#EE0000',
  'rgb(192, 0, 0)': '#C00000',
  'rgb(201, 33, 30)': '#C9211E',
}

/** Black and pale letters belong to their ground: without its dark cell, a white head would vanish. */
export const COLOR_OF_GROUND = /^#(000000|([c-f]\w){3})$/i

export type Place = ReturnType<typeof placeBetween>
export type Looks = ReturnType<typeof chooseLooks>

interface Look {
  attrs: Attrs
  run: Mark
}

export const isHeading = ({ styles }: WordFile, { attrs }: Node) =>
  HEADING.test(styles.find('paragraph', attrs.style)?.name ?? '')

/** Not the title. */
export const isChapter = ({ styles }: WordFile, { attrs, childCount }: Node) =>
  childCount > 0 && /^heading \d$/i.test(styles.find('paragraph', attrs.style)?.name ?? '')

/** Where text from elsewhere goes, and what it replaces there. */
export function placeBetween(file: WordFile, $from: ResolvedPos, $to: ResolvedPos) {
  const { doc, parent } = $from
  const host = parent.isTextblock ? parent : doc.type.schema.node('paragraph')
  const isInHeading = isHeading(file, host)
  const isAtStart =
    $from.parentOffset === 0 && $from.depth === 1 && !file.numbering.itemOf(host.attrs)
  return {
    $from,
    $to,
    host,
    isInHeading,
    isAtStart,
    isBlank: isAtStart && !isInHeading && !host.childCount,
    /** Apart from what is replaced. */
    hasText: !!doc.textBetween(0, $from.pos) || !!doc.textBetween($to.pos, doc.content.size),
  }
}

/**
 * Whole paragraphs that replace a heading or a bold label with the text behind it look like that text, also if all of it was deleted
 * first. The only line that is then left still looks like the headline.
 */
export function chooseLooks(
  file: WordFile,
  place: Place,
  paragraphs: ForeignParagraph[],
  hasHeadings: boolean,
  $deleted?: ResolvedPos,
) {
  const { $from, $to, host, isInHeading, isAtStart } = place
  const isLines = paragraphs.length > 1 || !!paragraphs[0]?.table
  // Only these say that a line is no heading.
  const hasFormats = paragraphs.some(({ table, heading }) => table || heading !== undefined)
  const replaced = $to.pos > $from.pos ? $from.nodeAfter : null
  const inField = replaced && $to.sameParent($from) && lookInPlaceOf(file, host, replaced)
  const run =
    inField ||
    (!isLines && lookOfWords(file, $from, $to)) ||
    $from.marks().find(mark => mark.type.name === 'run') ||
    lookOfEmptyLine(file, place, isLines && hasFormats)
  const line: Look = { attrs: host.attrs, run }
  const looks = { line, others: line, isLikeText: false, partial: lookOfRest(paragraphs) }
  if (!isLines || (inField && !isInHeading)) return looks
  const isPoint = !isInHeading && !!file.numbering.itemOf(host.attrs)
  const old = $deleted && !isPoint && plainLook(file, $deleted, endOf($deleted)).plain
  if (old) {
    const plain = Object.fromEntries(MARKINGS.map(name => [name, null]))
    return {
      ...looks,
      others: { ...old, run: old.run.type.create({ ...old.run.attrs, ...plain }) },
    }
  }
  // Before a heading or a bold line, lines look like the text below it. What replaces or fills a heading is one.
  const isBefore = (isInHeading || isAtStart) && host.childCount > 0 && $from.pos === $to.pos
  // A chapter brings its heading, so the others of its lines are none, also where it replaces only a heading and a list.
  const isChapter = isInHeading && hasHeadings
  const $last = isBefore || isChapter ? $from.doc.resolve($from.doc.content.size) : $to
  const { plain, aside = line } = plainLook(file, $from, $last)
  const ordinary = host.type.create()
  // In a contract, all the text below a heading can be clauses.
  const rest =
    isChapter || (isBefore && isInHeading)
      ? { attrs: ordinary.attrs, run: runOfParagraph(file.body, ordinary) }
      : aside
  return { ...looks, others: plain ?? rest, isLikeText: !!plain }
}

/** Within the last paragraph. */
const endOf = ({ doc }: ResolvedPos) => doc.resolve(doc.content.size - 1)

/**
 * Where the usual text began below the headline, if the user has just deleted all: an undo would bring it back. Where a look was
 * chosen for the empty line since then, undo only takes that back. Of a text that began with a table, no line is left.
 */
export function findDeletedText(state: EditorState): ResolvedPos | undefined {
  let text: Node | undefined
  const isEmpty = state.doc.childCount === 1 && !state.doc.textContent
  if (isEmpty) undo(state, ({ doc }) => (text = doc))
  if (!text?.firstChild?.isTextblock) return
  const size = usualFormat(text, 'size')
  const isUsual = ({ attrs }: Mark) => attrs.size === size && isBlack(attrs)
  let [headline, usual]: number[] = []
  text.forEach((line, offset) => {
    const runs = line.isTextblock ? line.children.flatMap(node => runOf(node) ?? []) : []
    const words = runs.find(({ attrs }) => !attrs.bold)
    if (runs.length && headline === undefined) headline = offset
    else if (words && isUsual(words)) usual ??= offset
  })
  return usual === undefined ? undefined : text.resolve(usual)
}

const isSmallPrint = ({ attrs }: Mark) => attrs.size !== null && attrs.size < 10

const isBlack = ({ color }: Attrs) => [null, '#000000'].includes(color)

/** Returns the size, colour or other format that most letters have, apart from small print. */
function usualFormat(text: Node, name: string): unknown {
  const letters = new Map<unknown, number>()
  text.descendants(node => {
    const run = node.isText && runOf(node)
    if (!run || isSmallPrint(run)) return
    const format = run.attrs[name]
    letters.set(format, (letters.get(format) ?? 0) + node.nodeSize)
  })
  const [most] = [...letters].sort(([, one], [, other]) => other - one)
  return most?.[0]
}

/**
 * Enter makes the line below a bold one bold, too. Text from elsewhere knows itself what is bold, and lines with formats also what is
 * coloured, highlighted or struck through.
 */
function lookOfEmptyLine(file: WordFile, { $from, host, isBlank }: Place, hasFormats: boolean) {
  const run = runOfParagraph(file.body, host)
  if (!isBlank || host.attrs.source !== null) return run
  const { color } = run.attrs
  // White words stand on a dark ground.
  const isMark =
    hasFormats && !COLOR_OF_GROUND.test(color) && color !== usualFormat($from.doc, 'color')
  const colors = hasFormats ? ['highlight', 'strike', ...(isMark ? ['color'] : [])] : []
  const formats = ['bold', 'italic', 'underline', ...colors].filter(name => run.attrs[name])
  const plain = Object.fromEntries(formats.map(name => [name, null]))
  return run.type.create({ ...run.attrs, ...plain })
}

/** Where only some of the words are bold, they would no longer stand out in bold text. */
function lookOfRest(paragraphs: ForeignParagraph[]) {
  const words = paragraphs.flatMap(({ runs }) => runs.filter(({ text }) => text.trim()))
  const isPartial = (name: string) =>
    words.some(({ formats }) => formats[name]) && !words.every(({ formats }) => formats[name])
  return Object.fromEntries(EMPHASES.filter(isPartial).map(name => [name, null]))
}

/** A tick's font has signs in the place of letters. */
export const hasSigns = (run: Mark | undefined) =>
  /^(Symbol|Webdings|Wingdings)/i.test(run?.attrs.font)

/**
 * Words that replace others look like them, as when they are typed, but not as a link or the pale prompt of a form. Where only
 * some of those stand out, such as a bold label, the new ones look like the rest.
 */
export function lookOfWords(
  file: WordFile,
  $from: ResolvedPos,
  $to: ResolvedPos,
): Mark | undefined {
  const end = $to.sameParent($from) ? $to.parentOffset : undefined
  const replaced = $from.parent.cut($from.parentOffset, end)
  const texts = replaced.children.filter(node => node.isText)
  const letters = texts.filter(node => !hasSigns(runOf(node)))
  const [first, ...others] = letters.length ? letters : texts
  if (!first) return
  // The comma behind a bold word isn't bold, but is often replaced with it. So is the small print behind a title or a sum.
  const sizeOf = (node: Node) => runOf(node)?.attrs.size
  const isLike = (node: Node) => /[\p{L}\p{N}_]/u.test(node.text!) && sizeOf(node) === sizeOf(first)
  const words = [first, ...others.filter(isLike)]
  const countEmphases = ({ attrs }: Mark) =>
    [
      ...EMPHASES.map(name => attrs[name]),
      !isBlack(attrs),
      child(file.body.runProperties[attrs.properties], 'w:rStyle'),
    ].filter(Boolean).length
  const [plainest] = words
    .flatMap(node => (linkOf(node) || isPrompt(file, node) ? [] : (runOf(node) ?? [])))
    .sort((one, other) => countEmphases(one) - countEmphases(other))
  if (!plainest) return
  const isShared = (name: string) => words.every(node => runOf(node)?.attrs[name])
  const partial = EMPHASES.filter(name => plainest.attrs[name] && !isShared(name))
  const plain = Object.fromEntries(partial.map(name => [name, null]))
  return plainest.type.create({ ...plainest.attrs, ...plain })
}

const isPrompt = ({ body }: WordFile, node: Node) => !!body.wrappers[wrapperOf(node) ?? -1]?.prompt

/**
 * That of the first text between these places which is no heading, link or prompt and not bold, and that of the first date at the
 * right or caption before it. The letter before comes first: what goes on in a plain line isn't red because a red word is
 * replaced.
 */
function plainLook(file: WordFile, $from: ResolvedPos, $to: ResolvedPos) {
  const { styles, numbering } = file
  let plain: Look | undefined
  let [emphasised, aside]: Look[] = []
  $from.doc.nodesBetween($from.pos - 1, $to.pos, (node, position, parent) => {
    if (plain || (node.type.name === 'table' && position >= $from.pos)) return false
    const run = node.isText && runOf(node)
    if (!run || run.attrs.bold || linkOf(node) || isPrompt(file, node) || !parent) return true
    const name = styles.find('paragraph', parent.attrs.style)?.name ?? ''
    const isOther = parent !== $from.parent
    if (HEADING.test(name) || (isOther && numbering.itemOf(parent.attrs))) return false
    const { align } = parent.attrs
    const look = { attrs: parent.attrs, run }
    const isCaption = isOther && /^caption$/i.test(name)
    if (isCaption || (isAside(align) && align !== $from.parent.attrs.align)) aside ??= look
    else if (!$from.sameParent($to) && isEmphasised(run, position)) emphasised ??= look
    else plain = look
    return false
  })
  return { plain: plain ?? emphasised, aside }

  /** An introduction in italics, or a headline in a style of its own. */
  function isEmphasised({ attrs }: Mark, position: number) {
    const $place = $from.doc.resolve(position)
    return attrs.italic || ['bold', 'italic'].some(one => isInStyle(file, $place, attrs, one))
  }
}
