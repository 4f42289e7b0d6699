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
  /** Whether no other line has the same text. */
  isUnique: boolean
  lineCount: number
  /** The nearest line first, as in `after`. */
  before: (string | undefined)[]
  after: (string | undefined)[]
}

export function describeCaret(lines: string[], { line, column }: Caret): CaretPlace {
  const text = lines[line] ?? ''
  return {
    line,
    column,
    text,
    isUnique: lines.indexOf(text) === lines.lastIndexOf(text),
    lineCount: lines.length,
    before: lines
      .slice(Math.max(0, line - NEIGHBOURS), line)
      .reverse()
      .map(beginningOf),
    after: lines.slice(line + 1, line + 1 + NEIGHBOURS).map(beginningOf),
  }
}

/** The caret stays in its line, wherever that is now, or else between the line's neighbours. */
export function findCaret(lines: string[], place: CaretPlace): Caret {
  // Where no line was added, others have rather changed this one than moved it to where an equal one was.
  const isMoved = place.isUnique || lines.length !== place.lineCount
  const ownWeight = isMoved ? 2 * NEIGHBOURS + 1 : 1
  let best = { line: Math.min(place.line, lines.length - 1), score: 0 }
  for (const [line, text] of lines.entries()) {
    const before = countSame(place.before, distance => lines[line - distance])
    const after = countSame(place.after, distance => lines[line + distance])
    const score = before + after + (text === place.text ? ownWeight : 0)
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
