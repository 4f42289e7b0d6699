/** Changes of a text box's text, at the offsets of `textOfBody`. */
import { difference, pairsOfEqual } from '../../../app/src/lib/text-difference'
import type { CarriedParagraph, Paragraph, Run } from '../model'

export type Span = { from: number; to: number }
type Replacement = Span & { text: string }

/** What the model's answer will probably be, to be shown until it arrives. */
export function replaceIn(paragraphs: Paragraph[], { from, to, text }: Replacement): Paragraph[] {
  const lengths = paragraphs.map(lengthOf)
  const [start, end] = [locate(lengths, from), locate(lengths, to)]
  const first = paragraphs[start.index]!
  const head = sliceRuns(first.runs, 0, start.offset)
  const tail = sliceRuns(paragraphs[end.index]!.runs, end.offset, Infinity)
  const [replaced] = sliceRuns(first.runs, start.offset, start.offset + to - from)
  const style = replaced ?? head.at(-1) ?? first.runs[0]!
  const lines = text.split('\n').map((line, index, all) => {
    const own = { ...style, text: line }
    const runs = [...(index ? [] : head), own, ...(index < all.length - 1 ? [] : tail)]
    return { ...first, runs: runs.some(hasText) ? runs.filter(hasText) : [own] }
  })
  return paragraphs.toSpliced(start.index, end.index - start.index + 1, ...lines)
}

/** What another deck needs to know of a copied text. */
export function carry(paragraphs: Paragraph[], { from, to }: Span): CarriedParagraph[] {
  const lengths = paragraphs.map(lengthOf)
  const [start, end] = [locate(lengths, from), locate(lengths, to)]
  return paragraphs.slice(start.index, end.index + 1).map((paragraph, at, all) => {
    const isLast = at === all.length - 1
    const runs = sliceRuns(paragraph.runs, at ? 0 : start.offset, isLast ? end.offset : Infinity)
    const isWhole = all.length > 1 && lengthOf({ runs }) === lengthOf(paragraph)
    return {
      level: isWhole ? paragraph.level : undefined,
      numbering: isWhole ? paragraph.bullet?.numbering : undefined,
      runs: runs.map(({ text, own }) => ({ text, own })),
    }
  })
}

/** The paragraph that holds an offset, given their lengths, and the offset within it. */
export function locate(lengths: number[], offset: number) {
  let index = 0
  for (; index < lengths.length - 1 && offset > lengths[index]!; index++)
    offset -= lengths[index]! + 1
  return { index, offset: Math.min(offset, lengths[index]!) }
}

/** What new text takes the place of: whole lines keep the end of the last one, or the next would be joined to it. */
export function withoutLastEnd(text: string, { from, to }: Span): Span {
  const isEnd = (at: number) => /[\n\v]/.test(text.charAt(at))
  const areWhole = from < to && isEnd(to - 1) && (!from || isEnd(from - 1))
  return { from, to: areWhole ? to - 1 : to }
}

/**
 * A copied cell, line or sentence often ends with a line end. It is meant only where whole lines are pasted before other
 * words.
 */
export function withoutSpareEnd(pasted: string, text: string, { from, to }: Span): string {
  const isBeforeWords = from === to && from < text.length && text[from] !== '\n'
  const areLines = !from || text[from - 1] === '\n' || pasted.slice(0, -1).includes('\n')
  return isBeforeWords && areLines ? pasted : pasted.replace(/\n$/, '')
}

/** Moves a span to the same place in a text that somebody else has changed. It never includes their change. */
export function carryOver({ from, to }: Span, before: string, after: string): Span {
  const moved = shiftOfLine({ from, to }, before, after)
  if (moved !== undefined) return { from: from + moved, to: to + moved }
  // A translation has as many lines. Words that are being typed go on in theirs, not behind the last one.
  const [old, now] = [before.split('\n'), after.split('\n')]
  const index = before.slice(0, from).split('\n').length - 1
  const newIndex = old.length > 1 ? placeOfLine(index, old, now) : undefined
  const start = startOfLine(old, index)
  if (newIndex !== undefined && to <= start + old[index]!.length) {
    const newStart = startOfLine(now, newIndex)
    const within = carryOver({ from: from - start, to: to - start }, old[index]!, now[newIndex]!)
    return { from: newStart + within.from, to: newStart + within.to }
  }
  const change = difference({ from: 0, text: before }, after)
  if (!change || to <= change.from) return { from, to }
  const shift = after.length - before.length
  if (from >= change.to) return { from: from + shift, to: to + shift }
  return { from: change.to + shift, to: change.to + shift }
}

/** Where a changed line is, if there are as many between the nearest equal ones as before. */
function placeOfLine(index: number, old: string[], now: string[]): number | undefined {
  const ends: [number, number] = [old.length, now.length]
  const pairs: [number, number][] = [[-1, -1], ...pairsOfEqual(old, now), ends]
  const next = pairs.findIndex(([at]) => at > index)
  const [[first, newFirst], [last, newLast]] = [pairs[next - 1]!, pairs[next]!]
  const isSure = index === first || last - first === newLast - newFirst
  return isSure ? newFirst + index - first : undefined
}

const startOfLine = (lines: string[], index: number) =>
  lines.slice(0, index).join('\n').length + (index && 1)

/** How far a span's line has moved, if it is unchanged and surely the same one. Others may have changed those around it. */
function shiftOfLine({ from, to }: Span, before: string, after: string): number | undefined {
  const start = before.slice(0, from).lastIndexOf('\n') + 1
  const [line] = before.slice(start).split('\n', 1)
  if (!line || to > start + line.length) return undefined
  const [old, now] = [before.split('\n'), after.split('\n')]
  if ([old, now].some(lines => lines.indexOf(line) !== lines.lastIndexOf(line))) return undefined
  const index = now.indexOf(line)
  return index < 0 ? undefined : startOfLine(now, index) - start
}

/** Pasted text, with line feeds only and without the characters that a file can't hold. */
export const plainText = (text: string) =>
  text
    .toWellFormed()
    .replace(/\r\n?/g, '\n')
    .replace(/(?![\t\n\v])[\p{Cc}\uFFFE\uFFFF]/gu, '')

const lengthOf = ({ runs }: Pick<Paragraph, 'runs'>) =>
  runs.reduce((sum, run) => sum + run.text.length, 0)

const hasText = (run: Run) => run.text !== ''

function sliceRuns(runs: Run[], from: number, to: number): Run[] {
  let end = 0
  const parts = runs.map(run => {
    const start = end
    end += run.text.length
    return { ...run, text: run.text.slice(Math.max(from - start, 0), Math.max(to - start, 0)) }
  })
  return parts.filter(hasText)
}
