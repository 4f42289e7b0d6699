/** Finds what differs between a shape's text and a whole new one, so that the rest can stay as it is. */
import type { EditedParagraph, Replacement } from './text'

/** If there are more pairs of paragraphs than this, the texts aren't compared paragraph by paragraph. */
const MAX_COMPARISONS = 250_000
/** How many letters are looked through for runs that are still there. What isn't found by then counts as new. */
const MAX_SEARCHED = 10_000_000
/** Each replacement goes through the text's runs. With more of both, all that lies between them is replaced at once. */
const MAX_REPLACED_RUNS = 1_000_000

type Span = { from: number; text: string }
/** A run that is still there, and its place in the new text. */
type Kept = Span & { place: number }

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
  const runsOf = (index: number): Span[] => {
    let end = starts[index]!
    return paragraphs[index]!.inlines.map(({ text }) => {
      end += text.length
      return { from: end - text.length, text }
    })
  }
  return gapsBetweenEqual(old, lines).flatMap(({ first, count, added }) => {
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

export const splitsCharacter = (text: string, offset: number) =>
  (text.codePointAt(offset - 1) ?? 0) > 0xffff

/** What lies between the lines that both texts have in common. */
function gapsBetweenEqual(old: string[], lines: string[]) {
  const width = lines.length + 1
  if (old.length * width > MAX_COMPARISONS) return [{ first: 0, count: old.length, added: lines }]
  const common = new Uint32Array((old.length + 1) * width)
  const commonFrom = (i: number, j: number) => common[i * width + j]!
  for (let i = old.length - 1; i >= 0; i--) {
    for (let j = lines.length - 1; j >= 0; j--) {
      const skipping = Math.max(commonFrom(i + 1, j), commonFrom(i, j + 1))
      common[i * width + j] = old[i] === lines[j] ? commonFrom(i + 1, j + 1) + 1 : skipping
    }
  }
  const gaps = [{ first: 0, count: 0, added: [] as string[] }]
  for (let i = 0, j = 0; i < old.length || j < lines.length; ) {
    const gap = gaps.at(-1)!
    if (old[i] === lines[j]) {
      gaps.push({ first: ++i, count: 0, added: [] })
      j++
    } else if (
      i < old.length &&
      (j === lines.length || commonFrom(i + 1, j) === commonFrom(i, j))
    ) {
      gap.count++
      i++
    } else gap.added.push(lines[j++]!)
  }
  return gaps
}

/** What differs between the runs that are still there. */
function narrow(old: Span, text: string, runs: Span[], search: { letters: number }): Replacement[] {
  const whole = difference(old, text)
  if (!whole) return []
  const { from, to } = whole
  const start = from - old.from
  const end = start + whole.text.length
  const within = runs.filter(run => run.from >= from && run.from + run.text.length <= to)
  const kept = findKept(within, text, start, end, search)
  const ends = [...kept, { from: to, text: '', place: end }]
  let [at, place] = [from, start]
  return ends.flatMap(next => {
    const gap = { from: at, text: old.text.slice(at - old.from, next.from - old.from) }
    const found = difference(gap, text.slice(place, next.place))
    at = next.from + next.text.length
    place = next.place + next.text.length
    return found ?? []
  })
}

/** Longer runs come first. They keep their order, so each is looked for between its neighbours. */
function findKept(
  runs: Span[],
  text: string,
  start: number,
  end: number,
  search: { letters: number },
) {
  const kept: Kept[] = []
  for (const run of runs.toSorted((one, other) => other.text.length - one.text.length)) {
    if (search.letters > MAX_SEARCHED) break
    if (!run.text) break
    const at = countBefore(kept, run.from)
    const before = kept[at - 1]
    const first = before ? before.place + before.text.length : start
    const room = text.slice(first, kept[at]?.place ?? end)
    const offset = run.text.length > 1 ? room.indexOf(run.text) : placeOfWord(run.text, room)
    search.letters += (offset < 0 ? room.length : offset) + kept.length - at
    if (offset >= 0) kept.splice(at, 0, { ...run, place: first + offset })
  }
  return kept
}

/** A single letter may be anywhere by chance, but not a page's number as the only one that stands alone. */
function placeOfWord(letter: string, text: string): number {
  if (!/\w/.test(letter)) return -1
  const [before, ...others] = text.split(RegExp(`\\b${letter}\\b`), 3)
  return others.length === 1 ? before!.length : -1
}

/** How many of the runs, which are in the order of the text, begin before this position. */
function countBefore(runs: Span[], position: number): number {
  let [low, high] = [0, runs.length]
  while (low < high) {
    const middle = (low + high) >> 1
    if (runs[middle]!.from < position) low = middle + 1
    else high = middle
  }
  return low
}

/** Without the equal start and end. Nothing if the texts are the same. */
function difference(old: Span, text: string): Replacement | undefined {
  if (old.text === text) return
  const most = Math.min(old.text.length, text.length)
  let [same, sameAtEnd] = [0, 0]
  while (same < most && old.text[same] === text[same]) same++
  if (splitsCharacter(old.text, same)) same--
  while (same + sameAtEnd < most && old.text.at(-1 - sameAtEnd) === text.at(-1 - sameAtEnd))
    sameAtEnd++
  if (splitsCharacter(old.text, old.text.length - sameAtEnd)) sameAtEnd--
  return {
    from: old.from + same,
    to: old.from + old.text.length - sameAtEnd,
    text: text.slice(same, text.length - sameAtEnd),
  }
}
