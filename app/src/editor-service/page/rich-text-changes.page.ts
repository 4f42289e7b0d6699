/** Finds what an agent has changed in a paragraph, so that the links, formats and objects beside it can stay. */
import {
  difference,
  differencesBetween,
  gapsBetweenEqual,
  type Replacement,
  type Run,
} from '../../lib/text-difference'
import { endOf, isObject, type Piece } from './rich-text-pieces.page'

/** Each change is a step of the transaction, which keeps the document before each of them. */
const MAX_CHANGES = 100
/** Pairs of an old and a new word. A text with more is compared in a quicker way that finds less. */
const MAX_COMPARISONS = 4_000_000
const WORDS = new Intl.Segmenter(undefined, { granularity: 'word' })

/** The changes come in the order of the text. One that touches an object would delete it. */
export function changesTo(pieces: Piece[], text: string, isForObjects: boolean): Replacement[] {
  const old = pieces.map(piece => piece.text).join('')
  const objects = pieces.filter(isObject)
  const region = changedRegion(old, text, objects)
  if (!region) return []
  const split = wordSplitter(objects)
  const words = split(region.text)
  const oldWords = wordsWithin(pieces, region, split)
  const found =
    oldWords.length * (words.length + 1) > MAX_COMPARISONS
      ? changesInLongText(old, region, oldWords)
      : gapsBetweenEqual(
          oldWords.map(word => word.text),
          words,
          MAX_COMPARISONS,
        )
          .filter(({ count, added }) => count || added.length)
          .map(({ first, count, added }) => ({
            from: oldWords[first]?.from ?? region.to,
            to: oldWords[first + count]?.from ?? region.to,
            text: added.join(''),
          }))
  const changes = found.length > MAX_CHANGES ? joinChanges(found, old, objects) : found
  return isForObjects ? changes : changes.map(change => besideObjects(change, objects))
}

/** Line by line if there are as many as before, so that at least pictures and notes stay in their places. */
function changesInLongText(old: string, { from, to, text }: Replacement, words: Run[]) {
  const changed = { from, text: old.slice(from, to) }
  const [lines, newLines] = [changed.text.split('\n'), text.split('\n')]
  if (lines.length === 1 || lines.length !== newLines.length)
    return differencesBetween(words, changed, text)
  let end = from - 1
  return lines.flatMap((line, index) => {
    const start = end + 1
    end = start + line.length
    return difference({ from: start, text: line }, newLines[index]!) ?? []
  })
}

/** From the first to the last difference. No object is cut. */
function changedRegion(old: string, text: string, objects: Piece[]): Replacement | undefined {
  const whole = difference({ from: 0, text: old }, text)
  if (!whole) return
  const cut = objects.filter(object => object.from < whole.to && endOf(object) > whole.from)
  const from = Math.min(whole.from, ...cut.slice(0, 1).map(object => object.from))
  const to = Math.max(whole.to, ...cut.slice(-1).map(endOf))
  return { from, to, text: text.slice(from, text.length - old.length + to) }
}

/** An object counts as one word. */
function wordsWithin(pieces: Piece[], { from, to }: Replacement, split: Splitter): Run[] {
  return pieces
    .filter(piece => piece.from < to && endOf(piece) > from)
    .flatMap(piece => {
      if (isObject(piece)) return [piece]
      let end = Math.max(piece.from, from)
      return split(piece.text.slice(end - piece.from, to - piece.from)).map(text => {
        end += text.length
        return { from: end - text.length, text }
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
