/** Finds a caret's place again after others have changed the text around it. */

/** So many lines on each side tell a line from others with the same text, such as empty ones. */
const NEIGHBOURS = 20
/** Their beginnings are enough, and a whole one may be a picture's data. */
const beginningOf = (text?: string) => text?.slice(0, 100)

export interface Caret {
  line: number
  column: number
}

export interface CaretPlace extends Caret {
  text: string
  /** The nearest line first, as in `after`. */
  before: (string | undefined)[]
  after: (string | undefined)[]
}

export function describeCaret(lines: string[], { line, column }: Caret): CaretPlace {
  return {
    line,
    column,
    text: lines[line] ?? '',
    before: lines
      .slice(Math.max(0, line - NEIGHBOURS), line)
      .reverse()
      .map(beginningOf),
    after: lines.slice(line + 1, line + 1 + NEIGHBOURS).map(beginningOf),
  }
}

/** The caret stays in its line, wherever that is now, or else between the line's neighbours. */
export function findCaret(lines: string[], place: CaretPlace): Caret {
  let best = { line: Math.min(place.line, lines.length - 1), score: 0 }
  for (const [line, text] of lines.entries()) {
    const before = countSame(place.before, distance => lines[line - distance])
    const after = countSame(place.after, distance => lines[line + distance])
    const score = before + after + (text === place.text ? 2 * NEIGHBOURS + 1 : 0)
    const isNearer = Math.abs(line - place.line) < Math.abs(best.line - place.line)
    if (score > best.score || (score === best.score && score > 0 && isNearer))
      best = { line, score }
  }
  return { line: best.line, column: findColumn(lines[best.line] ?? '', place) }
}

function countSame(
  neighbours: CaretPlace['after'],
  lineAt: (distance: number) => string | undefined,
): number {
  const end = neighbours.findIndex((text, position) => beginningOf(lineAt(position + 1)) !== text)
  return end < 0 ? neighbours.length : end
}

function findColumn(text: string, { text: former, column }: CaretPlace): number {
  const rest = former.slice(column)
  const isMoved = !text.startsWith(former.slice(0, column)) && text.endsWith(rest)
  return isMoved ? text.length - rest.length : Math.min(column, text.length)
}
