/** Finds what differs between a shape's text and a whole new one, so that the rest can stay as it is. */
import type { EditedParagraph, Replacement } from './text'

/** If there are more pairs of paragraphs than this, the texts aren't compared paragraph by paragraph. */
const MAX_COMPARISONS = 250_000
/** If a shorter run also occurs in the new text, that is probably by chance. */
const MIN_KEPT_RUN = 2

type Span = { from: number; text: string }

/** The differences in the order of the text. They don't overlap. */
export function differences(paragraphs: EditedParagraph[], text: string): Replacement[] {
  const [old, lines] = [paragraphs.map(one => one.text), text.split('\n')]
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
        narrow({ from: starts[first + at]!, text: line }, added[at]!, runsOf(first + at)),
      )
    }
    if (count && added.length) {
      const runs = removed.flatMap((_, at) => runsOf(first + at))
      return narrow({ from, text: removed.join('\n') }, added.join('\n'), runs)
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

/** Leaves out the equal start and end, then the longest run that is still there, and goes on at both sides of it. */
function narrow(old: Span, text: string, runs: Span[]): Replacement[] {
  if (old.text === text) return []
  const most = Math.min(old.text.length, text.length)
  let [same, sameAtEnd] = [0, 0]
  while (same < most && old.text[same] === text[same]) same++
  if (splitsCharacter(old.text, same)) same--
  while (same + sameAtEnd < most && old.text.at(-1 - sameAtEnd) === text.at(-1 - sameAtEnd))
    sameAtEnd++
  if (splitsCharacter(old.text, old.text.length - sameAtEnd)) sameAtEnd--
  const [from, to] = [old.from + same, old.from + old.text.length - sameAtEnd]
  const middle = text.slice(same, text.length - sameAtEnd)

  const within = runs.filter(run => run.from >= from && run.from + run.text.length <= to)
  const kept = within
    .filter(run => run.text.length >= MIN_KEPT_RUN)
    .sort((one, other) => other.text.length - one.text.length)
    .find(run => middle.includes(run.text))
  if (!kept) return [{ from, to, text: middle }]
  const part = (start: number, end: number) => ({
    from: start,
    text: old.text.slice(start - old.from, end - old.from),
  })
  const place = middle.indexOf(kept.text)
  return [
    ...narrow(part(from, kept.from), middle.slice(0, place), within),
    ...narrow(
      part(kept.from + kept.text.length, to),
      middle.slice(place + kept.text.length),
      within,
    ),
  ]
}
