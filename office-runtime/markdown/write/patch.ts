/** Carries an edit over into the author's own text of a block, so that as little of it changes as can be. */
/** Where a line begins. Blank lines stay with the one above: the writer would even out their number in a whole list. */
const LINE_START = /\n(?=[ \t>]*[^ \t>\n])/
/** Indentation, quote signs and a list item's marker. */
const MARGIN = /^[ \t>]*(?:(?:[-*+]|\d+[.)])(?:[ \t]+|(?=\n|$)))?/
/** How many characters before and after a change are tried to find its place. */
const CONTEXTS = [12, 3].flatMap(size => [
  { left: size, right: size },
  { left: size, right: 0 },
  { left: 0, right: size },
])

/**
 * `fresh` and `freshBefore` are the writer's spelling of the block after and before the edit. Returns guesses, the
 * finest first, which the caller must read back.
 */
export function inAuthorsHand(fresh: string, freshBefore: string, source: string): string[] {
  const linesOf = (text: string) => text.replace(/\r\n?/g, '\n').split(LINE_START)
  const [after, before, authors] = [linesOf(fresh), linesOf(freshBefore), linesOf(source)]
  if (before.length !== authors.length) return []

  const marginOf = (line: string) => MARGIN.exec(line)![0]
  const wordsOf = (line: string) => line.slice(marginOf(line).length)
  const lines = new Map(before.map((line, index) => [line, authors[index]!]))
  const words = new Map(before.map((line, index) => [wordsOf(line), wordsOf(authors[index]!)]))
  const margins = new Map(before.map((line, index) => [marginOf(line), marginOf(authors[index]!)]))
  for (const [at, line] of after.entries()) {
    const margin = marginOf(line)
    if (margins.has(margin)) continue
    // An item at a new depth hangs below the words of the item that holds it.
    const depth = /^[ \t>]*/.exec(margin)![0].length
    const holder = marginOf(after.slice(0, at).findLast(it => marginOf(it).length <= depth) ?? '')
    const outer = (margins.get(holder) ?? holder).replace(/[^\s>]/g, ' ')
    const withWords = margins.get(`${margin} `)
    margins.set(margin, withWords?.trimEnd() ?? outer + margin.slice(holder.length))
  }
  const untouched = after.map((line, at) => (line === before[at] ? authors[at] : lines.get(line)))
  const byLine = after.map(
    (line, at) =>
      untouched[at] ?? margins.get(marginOf(line))! + (words.get(wordsOf(line)) ?? wordsOf(line)),
  )
  if (after.length !== before.length) return [byLine.join('\n')]
  const byCharacter = after.map(
    (line, at) => untouched[at] ?? patchLine(line, before[at]!, authors[at]!) ?? byLine[at],
  )
  return [byCharacter.join('\n'), byLine.join('\n')]
}

function patchLine(after: string, before: string, authors: string): string | undefined {
  const shortest = Math.min(after.length, before.length)
  let [head, tail] = [0, 0]
  while (head < shortest && after[head] === before[head]) head++
  while (head + tail < shortest && after.at(-1 - tail) === before.at(-1 - tail)) tail++

  for (const { left, right } of CONTEXTS) {
    const start = Math.max(head - left, 0)
    const around = (line: string) => line.slice(start, line.length - tail + right)
    const context = around(before)
    const parts = authors.split(context)
    // A table has many equal cells: the third stays the third.
    const place = before.slice(0, start).split(context).length
    if (context && parts.length === before.split(context).length) {
      return parts.slice(0, place).join(context) + around(after) + parts.slice(place).join(context)
    }
  }
}
