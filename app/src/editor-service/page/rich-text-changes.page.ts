/** Finds what an agent has changed in a paragraph, so that the links, formats and objects beside it can stay. */
import {
  difference,
  differencesBetween,
  gapsBetweenEqual,
  type Replacement,
  type Run,
} from '../../lib/text-difference'
import { endOf, isObject, lettersIn, type Piece } from './rich-text-pieces.page'

/** Each change is a step of the transaction, which keeps the document before each of them. */
const MAX_CHANGES = 100
/** Pairs of an old and a new word. A text with more is compared in a quicker way that finds less. */
const MAX_COMPARISONS = 4_000_000
/** More than a few letters, which two texts can easily share. */
const TELLING = /\p{Script=Han}{2}|[\p{L}\p{N}]{4}/u
const WORDS = new Intl.Segmenter(undefined, { granularity: 'word' })

/** The changes come in the order of the text. One that touches an object would delete it. */
export function changesTo(
  pieces: Piece[],
  text: string,
  isForObjects: boolean,
  isPlain: (piece: Piece) => boolean,
): Replacement[] {
  const old = pieces.map(piece => piece.text).join('')
  const objects = pieces.filter(isObject)
  const isGone = (piece: Piece, lost: number) =>
    !isObject(piece) && lost * 2 > lettersIn(piece) && !isPlain(piece)
  const region = changedRegion(old, text, pieces, isGone)
  if (!region) return []
  const split = wordSplitter(objects)
  const words = split(region.text)
  const oldWords = wordsWithin(pieces, region, split)
  const found =
    oldWords.length * (words.length + 1) > MAX_COMPARISONS
      ? changesInLongText(old, region, pieces)
      : withoutChanceWords(
          gapsBetweenEqual(
            oldWords.map(word => word.text),
            words,
            MAX_COMPARISONS,
          ),
          oldWords,
          isGone,
        ).map(({ first, count, added }) => ({
          from: oldWords[first]?.from ?? region.to,
          to: oldWords[first + count]?.from ?? region.to,
          text: added.join(''),
        }))
  const changes = found.length > MAX_CHANGES ? joinChanges(found, old, objects) : found
  return isForObjects ? changes : changes.map(change => besideObjects(change, objects))
}

/** Line by line if there are as many as before, so that at least pictures and notes stay in their places. */
function changesInLongText(old: string, { from, to, text }: Replacement, pieces: Piece[]) {
  const changed = { from, text: old.slice(from, to) }
  const [lines, newLines] = [changed.text.split('\n'), text.split('\n')]
  if (lines.length === 1 || lines.length !== newLines.length) {
    const within = pieces.filter(piece => piece.from >= from && endOf(piece) <= to)
    return differencesBetween(within, changed, text)
  }
  let end = from - 1
  return lines.flatMap((line, index) => {
    const start = end + 1
    end = start + line.length
    return difference({ from: start, text: line }, newLines[index]!) ?? []
  })
}

/** Whether a link or another format doesn't fit what is left of its text, after so many lost letters. */
type IsGone = (piece: Piece, lost: number) => boolean

/** From the first to the last difference. No object is cut, and no link or format of which little would stay. */
function changedRegion(
  old: string,
  text: string,
  pieces: Piece[],
  isGone: IsGone,
): Replacement | undefined {
  const whole = difference({ from: 0, text: old }, text)
  if (!whole) return
  const cut = pieces.filter(piece => {
    if (piece.from >= whole.to || endOf(piece) <= whole.from) return false
    const part = old.slice(Math.max(piece.from, whole.from), Math.min(endOf(piece), whole.to))
    return isObject(piece) || isGone(piece, lettersIn({ text: part }))
  })
  const from = Math.min(whole.from, ...cut.slice(0, 1).map(piece => piece.from))
  const to = Math.max(whole.to, ...cut.slice(-1).map(endOf))
  return { from, to, text: text.slice(from, text.length - old.length + to) }
}

/**
 * Any two texts share some words, such as "the". Where most of a link or format is gone, its other words count as new
 * too, else what stands between them now would get it.
 */
function withoutChanceWords(gaps: Gap[], words: Word[], isGone: IsGone) {
  const lost = new Map<Piece, number>()
  for (const { first, count } of gaps) {
    for (const word of words.slice(first, first + count))
      lost.set(word.piece, (lost.get(word.piece) ?? 0) + lettersIn(word))
  }
  const gone = new Set([...lost.keys()].filter(piece => isGone(piece, lost.get(piece)!)))
  const isOfGone = ({ piece }: Word) => gone.has(piece)
  const covers = ({ first, count }: Gap) => words.slice(first, first + count).some(isOfGone)
  const joinOver = (gaps: Gap[], isChance: (between: Word[], last: Gap, next: Gap) => boolean) => {
    const joined: Gap[] = []
    for (const next of gaps) {
      const last = joined.at(-1)
      const between = last ? words.slice(last.first + last.count, next.first) : []
      if (last && isChance(between, last, next)) {
        last.count = next.first + next.count - last.first
        const kept = between.map(word => word.text)
        last.added = last.added.concat(kept, next.added)
      } else joined.push(next)
    }
    return joined
  }
  const changed = joinOver(gaps, between => between.every(isOfGone)).filter(
    ({ count, added }) => count || added.length,
  )
  // Its new words can be told from those beside it only by what stands between them.
  return joinOver(
    changed,
    (between, last, next) =>
      !between.some(({ piece }) => isObject(piece)) &&
      !TELLING.test(between.map(word => word.text).join('')) &&
      (covers(last) || covers(next)),
  )
}

type Gap = ReturnType<typeof gapsBetweenEqual>[number]
type Word = Run & { piece: Piece }

/** An object counts as one word. */
function wordsWithin(pieces: Piece[], { from, to }: Replacement, split: Splitter): Word[] {
  return pieces
    .filter(piece => piece.from < to && endOf(piece) > from)
    .flatMap(piece => {
      if (isObject(piece)) return [{ from: piece.from, text: piece.text, piece }]
      let end = Math.max(piece.from, from)
      return split(piece.text.slice(end - piece.from, to - piece.from)).map(text => {
        end += text.length
        return { from: end - text.length, text, piece }
      })
    })
}

type Splitter = (text: string) => string[]

/** Splits a text into words, Chinese ones too, but leaves whole what the objects say. */
function wordSplitter(objects: Piece[]): Splitter {
  const names = new Set(objects.filter(({ node }) => !node.isLeaf).map(({ text }) => text))
  const pattern = [...names]
    .sort((one, other) => other.length - one.length)
    .map(name => name.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&'))
    .join('|')
  const whole = RegExp(`(?<!\\d)(${pattern || '(?!)'})(?!\\d)`)
  return text =>
    text
      .split(whole)
      .flatMap((part, index) =>
        index % 2 ? part : Array.from(WORDS.segment(part), ({ segment }) => segment),
      )
}

/** Makes one change of those between which no object stands. */
function joinChanges(changes: Replacement[], old: string, objects: Piece[]): Replacement[] {
  const joined: Replacement[] = []
  for (const next of changes) {
    const last = joined.at(-1)
    if (!last || objects.some(({ from }) => from >= last.to && from < next.from)) {
      joined.push({ ...next })
      continue
    }
    last.text += old.slice(last.to, next.from) + next.text
    last.to = next.to
  }
  return joined
}

/** The line feed that stands for a picture or a note is easily left out. It stays beside the words that stay. */
function besideObjects({ from, to, text }: Replacement, objects: Piece[]): Replacement {
  const isSpared = (offset: number) =>
    from < to && objects.some(({ node, from }) => node.isLeaf && from === offset)
  while (isSpared(to - 1)) to--
  while (isSpared(from)) from++
  return { from, to, text }
}
