/** Finds what differs between a shape's text and a whole new one, so that the rest can stay as it is. */
import {
  difference,
  gapsBetweenEqual,
  type Replacement,
  type Run,
} from '../../../app/src/lib/text-difference'
import type { EditedParagraph } from './text'

/** If there are more pairs of paragraphs than this, the texts aren't compared paragraph by paragraph. */
const MAX_COMPARISONS = 250_000
/** The same for the words of a paragraph. */
const MAX_WORD_COMPARISONS = 4_000_000
const WORDS = new Intl.Segmenter(undefined, { granularity: 'word' })
/** Each replacement goes through the text's runs. With more of both, all that lies between them is replaced at once. */
const MAX_REPLACED_RUNS = 1_000_000

/** The differences in the order of the text. They don't overlap. */
export function differences(paragraphs: EditedParagraph[], text: string): Replacement[] {
  const found = findDifferences(paragraphs, text)
  const runs = paragraphs.reduce((sum, one) => sum + one.inlines.length, paragraphs.length)
  if (found.length < 2 || found.length * runs <= MAX_REPLACED_RUNS) return found
  const length = paragraphs.reduce((sum, one) => sum + one.text.length + 1, -1)
  const [from, to] = [found[0]!.from, found.at(-1)!.to]
  return [{ from, to, text: text.slice(from, text.length - (length - to)) }]
}

function findDifferences(paragraphs: EditedParagraph[], text: string): Replacement[] {
  const [old, lines] = [paragraphs.map(one => one.text), text.split('\n')]
  const starts = [0]
  for (const line of old) starts.push(starts.at(-1)! + line.length + 1)
  return gapsBetweenEqual(old, lines, MAX_COMPARISONS).flatMap(({ first, count, added }) => {
    const from = starts[first]!
    const removed = old.slice(first, first + count)
    if (count === added.length) {
      return removed.flatMap((line, at) =>
        narrow({ from: starts[first + at]!, text: line }, added[at]!),
      )
    }
    if (count && added.length) {
      return narrow({ from, text: removed.join('\n') }, added.join('\n'))
    }
    // Whole paragraphs come and go with the line feed before them, the first ones with that after them.
    const to = starts[first + count]!
    const isAtEnd = first + count === old.length
    if (!count && first) return [{ from: from - 1, to: from - 1, text: `\n${added.join('\n')}` }]
    if (!count) return [{ from, to, text: `${added.join('\n')}\n` }]
    return [isAtEnd ? { from: from - 1, to: to - 1, text: '' } : { from, to, text: '' }]
  })
}

/** What differs between the words that are still there, so that each of them keeps its format. */
function narrow(old: Run, text: string): Replacement[] {
  const [words, newWords] = [wordsOf(old.text), wordsOf(text)]
  const [one, other] = [words, newWords].map(all => all.map(word => word.text))
  let place = 0
  return gapsBetweenEqual(one!, other!, MAX_WORD_COMPARISONS).flatMap(({ first, count, added }) => {
    const gap = gapIn(old.text, words, first, count)
    const newGap = gapIn(text, newWords, place, added.length)
    place += added.length + 1
    return difference({ from: old.from + gap.from, text: gap.text }, newGap.text) ?? []
  })
}

function wordsOf(text: string): Run[] {
  const words = Array.from(WORDS.segment(text)).filter(({ isWordLike }) => isWordLike)
  return words.map(({ index, segment }) => ({ from: index, text: segment }))
}

/** These words, with all that stands between their neighbours. */
function gapIn(text: string, words: Run[], first: number, count: number): Run {
  const before = words[first - 1]
  const from = before ? before.from + before.text.length : 0
  return { from, text: text.slice(from, words[first + count]?.from) }
}
