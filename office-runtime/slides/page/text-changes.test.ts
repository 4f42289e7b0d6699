import { expect, test } from 'vitest'
import { carryOver, plainText } from './text-changes.ts'

test.each<[string, string, string, string]>([
  ['before their change', 'a[b]c d', 'abc xyz', 'a[b]c xyz'],
  ['behind their change', 'a b[c]', 'xyz bc', 'xyz b[c]'],
  ['at the same place', 'ab[]', 'abc', 'ab[]c'],
  ['within their change', 'a[bc]d!', 'xyz!', 'xyz[]!'],
  ['around their change', '[abc]', 'a123c', 'a123[]c'],
  ['over half-equal characters', '[😀]😁', '😄😁', '😄[]😁'],
])('a span %s never takes in what another wrote', (_, marked, after, expected) => {
  const span = { from: marked.indexOf('['), to: marked.indexOf(']') - 1 }
  const { from, to } = carryOver(span, marked.replace(/[[\]]/g, ''), after)
  expect(`${after.slice(0, from)}[${after.slice(from, to)}]${after.slice(to)}`).toBe(expected)
})

test('pasted text loses what a file cannot hold', () => {
  expect(plainText('a\r\nb\rc\td\0\x1b\uffff\ud83d😀')).toBe('a\nb\nc\td\ufffd😀')
})
