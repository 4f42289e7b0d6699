/** Finds what differs between a shape's text and a whole new one, so that the rest can stay as it is. */
import {
  countBefore,
  difference,
  differencesAround,
  findKept,
  gapsBetweenEqual,
  type Kept,
  pairsOfEqual,
  type Replacement,
  type Run,
  WORDS,
} from '../../../app/src/lib/text-difference'
import { isOff, isOn } from '../read/values'
import { addressOf, type EditedParagraph } from './text'

/** Pairs of an old and a new paragraph, or of words in one. Texts with more aren't compared piece by piece. */
const MAX_COMPARISONS = 250_000
/** Each replacement goes through the text's runs. With more of both, all that lies between them is replaced at once. */
const MAX_REPLACED_RUNS = 1_000_000

/** What ends a label, with the signs of other languages. "10:30", "3.5", "Dr." and a line's number have none of them. */
const LABEL_ENDS = [
  /[:：](?![\d/])/,
  /(?<=\s)[-–—]|—/,
  /(?<!^\d+|\b(\p{Lu}\p{L}?|Mrs|Prof))\.(?=\s)|[!?](?=\s)|[。！？]/u,
  /,(?=\s)|[，、]/,
  /\v/,
]

type Inline = Run & { isField: boolean; style?: EditedParagraph['endStyle'] }

/**
 * Puts the lines that stand elsewhere in the new text there, so that they keep their links and looks. Animations stay in
 * their places: the first line still appears first.
 */
export function inNewOrder(paragraphs: EditedParagraph[], text: string): EditedParagraph[] {
  const old = paragraphs.map(one => one.text)
  const gaps = gapsBetweenEqual(old, text.split('\n'), MAX_COMPARISONS).map(gap => ({
    ...gap,
    removed: Array.from({ length: gap.count }, (_, at) => gap.first + at),
  }))
  const removed = Map.groupBy(
    gaps.flatMap(gap => gap.removed),
    at => old[at]!,
  )
  const sources = gaps.map(gap =>
    gap.added.map(line => (line.trim() ? removed.get(line)?.shift() : undefined)),
  )
  const moved = new Set(sources.flat())
  const order = gaps.flatMap(({ first, count, removed }, at) => {
    const others = removed.filter(one => !moved.has(one))
    const lines = sources[at]!.flatMap(source => source ?? others.shift() ?? [])
    return [...lines, ...others, first + count] // the equal line that follows
  })
  return order.every((from, at) => from === at)
    ? paragraphs
    : paragraphs.map(({ node }, at) => ({ ...paragraphs[order[at]!]!, node }))
}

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
  const search = { letters: 0 }
  const starts = [0]
  for (const line of old) starts.push(starts.at(-1)! + line.length + 1)
  const runsOf = (index: number): Inline[] => {
    let end = starts[index]!
    return paragraphs[index]!.inlines.map(({ node, text, style }) => {
      end += text.length
      return { from: end - text.length, text, style, isField: node?.name === 'a:fld' }
    })
  }
  return gapsBetweenEqual(old, lines, MAX_COMPARISONS).flatMap(({ first, count, added }) => {
    const from = starts[first]!
    const removed = old.slice(first, first + count)
    if (count === added.length) {
      return removed.flatMap((line, at) =>
        narrow({ from: starts[first + at]!, text: line }, added[at]!, runsOf(first + at), search),
      )
    }
    if (count && added.length) {
      const runs = removed.flatMap((_, at) => runsOf(first + at))
      return narrow({ from, text: removed.join('\n') }, added.join('\n'), runs, search)
    }
    // Whole paragraphs come and go with the line feed before them, the first ones with that after them.
    const to = starts[first + count]!
    const isAtEnd = first + count === old.length
    if (!count && first) return [{ from: from - 1, to: from - 1, text: `\n${added.join('\n')}` }]
    if (!count) return [{ from, to, text: `${added.join('\n')}\n` }]
    return [isAtEnd ? { from: from - 1, to: to - 1, text: '' } : { from, to, text: '' }]
  })
}

/** What differs between the runs and the words that are still there. */
function narrow(
  old: Run,
  text: string,
  runs: Inline[],
  search: { letters: number },
): Replacement[] {
  const whole = difference(old, text)
  if (!whole) return []
  const { from, to } = whole
  const within = runs.filter(run => run.from >= from && run.from + run.text.length <= to)
  const kept = findKept(within, whole.text, search)
  for (const run of kept) run.place += from - old.from
  // What follows a label may be the old price or a link, which other words don't become.
  const stays = new Set(kept.map(run => run.from))
  const isLost = runs.some(
    run => run.from < to && endOf(run) > from && hasMeaning(run) && !stays.has(run.from),
  )
  for (const one of isLost ? [] : labelSeams(old, text, runs, whole)) {
    const at = countBefore(kept, one.from)
    const [before, after] = [kept[at - 1], kept[at]]
    const isBehind = !before || (endOf(before) <= one.from && endOfPlace(before) <= one.place)
    if (isBehind && (!after || one.place <= after.place)) kept.splice(at, 0, one)
  }
  const found = differencesAround(kept, old, text, differencesInWords)
  return found.map((one, at) => {
    const longer = wholeWord(one, runs)
    // Beside new text, Chinese may divide into other words, which reach into the next change.
    return longer.to > (found[at + 1]?.from ?? longer.to) ? one : longer
  })
}

/**
 * In "Price: from 89 €" with a bold label, only the "Preis:" of "Preis: ab 89 €" is bold: both labels end with the first
 * such sign of their text. A label that changes alone ends where the equal text begins: "Dr. Ann. Head of Sales".
 */
function labelSeams(old: Run, text: string, runs: Inline[], whole: Replacement): Kept[] {
  const [first, ...others] = runs.filter(run => /[\p{L}\p{N}]/u.test(run.text))
  const next = others.find(run => isPlainer(run, first!))
  if (!next || whole.from >= next.from || whole.to <= next.from || old.text.includes('\n'))
    return []
  // Without its label, a text begins with what followed it.
  const [word, newWord] = [next, { from: 0, text }].map(one => wordsOf(one)[0]?.text.toLowerCase())
  if (!whole.text || word === newWord) return []
  for (const sign of LABEL_ENDS) {
    const [end, newEnd] = [gapAt(old, sign), gapAt({ from: 0, text }, sign)]
    if (end && newEnd && end.from <= next.from && next.from <= endOf(end))
      return [{ from: end.from, text: '', place: newEnd.from }, seam(end, newEnd)]
  }
  return []
}

/** The first such sign, with the blanks around it. */
function gapAt({ from, text }: Run, sign: RegExp): Run | undefined {
  const found = sign.exec(text)
  if (!found) return
  const start = text.slice(0, found.index).trimEnd().length
  const end = text.length - text.slice(found.index + 1).trimStart().length
  return { from: from + start, text: text.slice(start, end) }
}

const hasMeaning = ({ style }: Inline) =>
  !!addressOf(style) || /^(sng|dbl)/.test(style?.attributes.strike ?? '')

/** Whether it is less bold. A text that doesn't say may be bold like its box. */
function isPlainer(one: Inline, other: Inline): boolean {
  const [bold, otherBold] = [one, other].map(({ style }) => style?.attributes.b)
  return isOn(otherBold) ? !isOn(bold) : otherBold === undefined && isOff(bold)
}

/**
 * Each changed word is replaced by itself, so that those between keep their formats. But in a rewording small words are equal
 * by chance: there must be as many of them as there are changed ones on either side.
 */
function differencesInWords(old: Run, text: string): Replacement[] {
  const [words, newWords] = [wordsOf(old), wordsOf({ from: 0, text })]
  const [was, now] = [words, newWords].map(all => all.map(word => word.text))
  const pairs = pairsOfEqual(was!, now!, MAX_COMPARISONS)
  const kept: Kept[] = []
  let equal: Kept[] = []
  let [last, at, place] = [0, 0, 0]
  for (const [next, newNext] of [...pairs, [words.length, newWords.length] as const]) {
    const [removed, added] = [words.slice(at, next), newWords.slice(place, newNext)]
    if (removed.length || added.length) {
      // "1 099" is one number, but two prices side by side stay two.
      const areNumbers = [...removed, ...added].every(word => /^\d/.test(word.text))
      const size = areNumbers ? 1 : Math.max(removed.length, added.length)
      if (equal.length >= Math.max(last, size)) kept.push(...equal)
      if (areNumbers && removed.length === added.length)
        kept.push(...removed.slice(1).map((_, index) => seam(removed[index]!, added[index]!)))
      ;[equal, last] = [[], size]
    }
    if (next < words.length) equal.push({ ...words[next]!, place: newWords[newNext]!.from })
    ;[at, place] = [next + 1, newNext + 1]
  }
  return differencesAround([...kept, ...equal], old, text)
}

const seam = (word: Run, newWord: Run): Kept => ({
  from: endOf(word),
  text: '',
  place: endOf(newWord),
})

const endOfPlace = ({ place, text }: Kept) => place + text.length

const endOf = ({ from, text }: Run) => from + text.length

const wordsOf = ({ from, text }: Run): Run[] =>
  Array.from(WORDS.segment(text))
    .filter(({ isWordLike }) => isWordLike)
    .map(({ index, segment }) => ({ from: from + index, text: segment }))

/**
 * "investors" and "shareholders" end with the same letters. Where the new word has the format of an earlier run, they take
 * it too.
 */
function wholeWord(one: Replacement, runs: Inline[]): Replacement {
  const next = countBefore(runs, one.to)
  const run = runs[next - 1]
  if (one.from === one.to && runs[next]?.from === one.to) return beforeRun(one, runs[next]!, run)
  if (!run || one.from >= run.from) return one
  const rest = run.text.slice(one.to - run.from)
  const word = WORDS.segment(one.text + rest).containing(one.text.length)
  if (!word || word.index === one.text.length) return one
  const added = word.index + word.segment.length - one.text.length
  return { ...one, to: one.to + added, text: one.text + rest.slice(0, added) }
}

/**
 * What comes before a run's first word and makes it longer is like it: "5%" may become "15%". But a slide's number stays a
 * field in "P12" or "02". A longer number is none: if only the "1 May" of "21 May" were today's date, it would be "22 May"
 * tomorrow.
 */
function beforeRun(one: Replacement, { text, isField }: Inline, last?: Run): Replacement {
  if (isField) {
    const isLongerNumber = /[1-9]\d*$/.test(one.text) && /^\d/.test(text)
    return isLongerNumber ? { ...one, to: one.to + 1, text: one.text + text[0] } : one
  }
  const before = last?.text.slice(-1) ?? ''
  const start = before.length + one.text.length
  const word = WORDS.segment(before + one.text + text).containing(start)
  if (!word || word.index !== before.length) return one
  const added = word.index + word.segment.length - start
  return { ...one, to: one.to + added, text: one.text + text.slice(0, added) }
}
