/*
 * Sends a caret through `describeCaret` and `findCaret` and compares the result as text. Each case
 * holds a name, the text with its caret before the change, the changed text, and the same text
 * with the caret where it belongs. The bar is cut out before the lines are described and set again
 * at the place found, so one comparison covers line and column.
 */
import { expect, test } from 'vitest'
import { describeCaret, findCaret } from './caret-place'

/** The bar is the caret. */
const CASES = [
  ['lines above', 'a|b', 'x\n\nab', 'x\n\na|b'],
  ['one of several equal lines', '0\n0\n0|\n0', 'x\n0\n0\n0\n0', 'x\n0\n0\n0|\n0'],
  [
    'an empty line, and a new one above',
    'a\n\nb\n|\nc',
    'new\n\na\n\nb\n\nc',
    'new\n\na\n\nb\n|\nc',
  ],
  ['an equal line at the end', 'a\n|', 'a\n\nb\n', 'a\n|\nb\n'],
  ['the one of several equal lines', '0\n1\n0|\n1\n0', '0\n1\n2\n1\n0', '0\n1\n2|\n1\n0'],
  ['its own line, before the caret', 'a\nb|c\nd', 'x\na\n--bc\nd', 'x\na\n--b|c\nd'],
  ['its own line, behind the caret', 'a\nb|c\nd', 'x\na\nbcc\nd', 'x\na\nb|cc\nd'],
  ['a line that is shorter now', 'a\nbcd|e\nf', 'a\nx\nf', 'a\nx|\nf'],
  ['everything', 'a\nb\nc|', '', '|'],
] as const

test.each(CASES)('the caret keeps its place when others change %s', (_, before, text, after) => {
  const above = before.slice(0, before.indexOf('|')).split('\n')
  const caret = { line: above.length - 1, column: above.at(-1)!.length }
  const lines = text.split('\n')
  const { line, column } = findCaret(
    lines,
    describeCaret(before.replace('|', '').split('\n'), caret),
  )
  lines[line] = `${lines[line]!.slice(0, column)}|${lines[line]!.slice(column)}`
  expect(lines.join('\n')).toBe(after)
})
