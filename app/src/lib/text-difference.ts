/** Finds what differs between a text and a new one, so that the rest can stay as it is. */

export const WORDS = new Intl.Segmenter(undefined, { granularity: 'word' })

/** How many letters are looked through for runs that are still there. What isn't found by then counts as new. */
const MAX_SEARCHED = 10_000_000
/** Pairs of an old and a new word. A text with more is compared in a quicker way that finds less. */
export const MAX_COMPARISONS = 4_000_000

/** A piece of the old text, and where it begins. */
export interface Run {
  from: number
  text: string
}

/** Offsets count in the old text. */
export interface Replacement {
  from: number
  to: number
  text: string
}

/** A run that is still there, and its place in the new text. */
export type Kept = Run & { place: number }

export const splitsCharacter = (text: string, offset: number) =>
  (text.codePointAt(offset - 1) ?? 0) > 0xffff

/** What differs between those of the runs that are still there. They come in the order of the text. */
export function differencesBetween(
  runs: Run[],
  old: Run,
  text: string,
  search = { letters: 0 },
): Replacement[] {
  return differencesAround(findKept(runs, text, search), old, text)
}

export function differencesAround(
  kept: Kept[],
  old: Run,
  text: string,
  compare: (old: Run, text: string) => Replacement | Replacement[] | undefined = difference,
): Replacement[] {
  const end = old.from + old.text.length
  let [at, place] = [old.from, 0]
  return [...kept, { from: end, text: '', place: text.length }].flatMap(next => {
    const gap = { from: at, text: old.text.slice(at - old.from, next.from - old.from) }
    const found = compare(gap, text.slice(place, next.place))
    at = next.from + next.text.length
    place = next.place + next.text.length
    return found ?? []
  })
}

/** Longer runs come first. They keep their order, so each is looked for between its neighbours. */
export function findKept(runs: Run[], text: string, search: { letters: number }) {
  const kept: Kept[] = []
  for (const run of runs.toSorted((one, other) => other.text.length - one.text.length)) {
    if (search.letters > MAX_SEARCHED) break
    if (!run.text) break
    const at = countBefore(kept, run.from)
    const before = kept[at - 1]
    const first = before ? before.place + before.text.length : 0
    const room = text.slice(first, kept[at]?.place)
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
export function countBefore(runs: Run[], position: number): number {
  let [low, high] = [0, runs.length]
  while (low < high) {
    const middle = (low + high) >> 1
    if (runs[middle]!.from < position) low = middle + 1
    else high = middle
  }
  return low
}

/** Without the equal start and end. Nothing if the texts are the same. */
export function difference(old: Run, text: string): Replacement | undefined {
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

/**
 * What lies between the pieces, such as lines or words, that both texts have in common. If there are more pairs of them
 * than `maxComparisons`, all counts as one gap.
 */
export function gapsBetweenEqual(old: string[], pieces: string[], maxComparisons: number) {
  const width = pieces.length + 1
  if (old.length * width > maxComparisons) return [{ first: 0, count: old.length, added: pieces }]
  const common = new Uint32Array((old.length + 1) * width)
  const commonFrom = (i: number, j: number) => common[i * width + j]!
  for (let i = old.length - 1; i >= 0; i--) {
    for (let j = pieces.length - 1; j >= 0; j--) {
      const skipping = Math.max(commonFrom(i + 1, j), commonFrom(i, j + 1))
      common[i * width + j] = old[i] === pieces[j] ? commonFrom(i + 1, j + 1) + 1 : skipping
    }
  }
  const gaps = [{ first: 0, count: 0, added: [] as string[] }]
  for (let i = 0, j = 0; i < old.length || j < pieces.length; ) {
    const gap = gaps.at(-1)!
    if (old[i] === pieces[j]) {
      gaps.push({ first: ++i, count: 0, added: [] })
      j++
    } else if (
      i < old.length &&
      (j === pieces.length || commonFrom(i + 1, j) === commonFrom(i, j))
    ) {
      gap.count++
      i++
    } else gap.added.push(pieces[j++]!)
  }
  return gaps
}

/** The places of equal pieces that stand in the same order in both. */
export function pairsOfEqual(
  old: string[],
  next: string[],
  maxComparisons = MAX_COMPARISONS,
): [number, number][] {
  const most = Math.min(old.length, next.length)
  let [start, end] = [0, 0]
  while (start < most && old[start] === next[start]) start++
  while (start + end < most && old.at(-1 - end) === next.at(-1 - end)) end++
  const pairs = Array.from({ length: start }, (_, index): [number, number] => [index, index])
  const within = [old, next].map(all => all.slice(start, all.length - end)) as [string[], string[]]
  let [at, place] = [start, start]
  for (const { count, added } of gapsBetweenEqual(...within, maxComparisons).slice(0, -1)) {
    at += count
    place += added.length
    pairs.push([at++, place++])
  }
  for (; end > 0; end--) pairs.push([old.length - end, next.length - end])
  return pairs
}
