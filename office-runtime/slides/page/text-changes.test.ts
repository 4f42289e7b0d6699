/*
 * Checks how spans and pasted text are adjusted around line ends and other people's changes.
 * Square brackets in the sample strings mark a span, and each test strips them before it calls the
 * function.
 */
import { expect, test } from 'vitest'
import { carryOver, plainText, withoutLastEnd, withoutSpareEnd } from './text-changes.ts'

// Each row holds a name, the marked text before the change, the text after it, and that text with
// the span expected in it.
test.each<[string, string, string, string]>([
  ['before their change', 'a[b]c d', 'abc xyz', 'a[b]c xyz'],
  ['behind their change', 'a b[c]', 'xyz bc', 'xyz b[c]'],
  ['at the same place', 'ab[]', 'abc', 'ab[]c'],
  ['within their change', 'a[bc]d!', 'xyz!', 'xyz[]!'],
  ['around their change', '[abc]', 'a123c', 'a123[]c'],
  ['in a line between those that they change', 'a\nb[c]d\ne', 'xyz\nbcd\nz', 'xyz\nb[c]d\nz'],
  [
    'in a line of a text that they translate',
    'one\ntwo 2[]\nsix',
    'eins\nzwei 2\nsechs',
    'eins\nzwei 2[]\nsechs',
  ],
  [
    'in a line that they reword below a new one',
    'one\ntwo 2[]\nsix',
    'new\none\ntwo 3',
    'new\none\ntwo 3[]',
  ],
  ['in a line that they move', '[a]\n\nb', '\nb\na', '\nb\n[a]'],
  ['over half-equal characters', '[😀]😁', '😄😁', '😄[]😁'],
])('a span %s never takes in what another wrote', (_, marked, after, expected) => {
  // The opening bracket shifts the closing one by a place, hence the -1: 'a[b]c d' gives 1 to 2,
  // which is 'b'.
  const span = { from: marked.indexOf('['), to: marked.indexOf(']') - 1 }
  const { from, to } = carryOver(span, marked.replace(/[[\]]/g, ''), after)
  expect(`${after.slice(0, from)}[${after.slice(from, to)}]${after.slice(to)}`).toBe(expected)
})

test('what is typed over the first line of a title leaves the line break', () => {
  expect(withoutLastEnd('ab\vc', { from: 0, to: 3 })).toEqual({ from: 0, to: 2 })
})

test('pasted text loses what a file cannot hold', () => {
  expect(plainText('a\r\nb\rc\td\0\x1b\uffff\ud83d😀')).toBe('a\nb\nc\td\ufffd😀')
})

// A single line loses its end within a line, but keeps it at the start of one, where it parts 'x'
// from 'b'.
test.each([
  ['a cell within a line', 'a[]b', 'x\n', 'x'],
  ['a cell over a word', '[a]b', 'x\n', 'x'],
  ['lines at the end of one', 'a[]\nb', 'x\ny\n', 'x\ny'],
  ['a line before others', 'a\n[]b', 'x\n', 'x\n'],
  ['lines within one', 'a[]b', 'x\ny\n', 'x\ny\n'],
])('the last line end of %s stays only if it parts lines', (_, marked, pasted, expected) => {
  const span = { from: marked.indexOf('['), to: marked.indexOf(']') - 1 }
  expect(withoutSpareEnd(pasted, marked.replace(/[[\]]/g, ''), span)).toBe(expected)
})
