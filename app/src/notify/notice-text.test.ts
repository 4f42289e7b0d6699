/*
 * Pins how a task's fields are trimmed, cut and joined into the title and body of a notice, and
 * how its identifiers become one string.
 */
import { expect, test } from 'vitest'
import { buildCid, buildContent, truncateCJK } from './notice-text'

test.each([
  [
    { title: ` ${'题'.repeat(35)} `, outcome: ' 完成 ' },
    { title: '题'.repeat(35), body: '完成' },
  ],
  [
    { title: '题'.repeat(36), outcome: '果'.repeat(81), artifacts: '物'.repeat(81) },
    {
      title: `${'题'.repeat(35)}…`,
      body: `${'果'.repeat(80)}…\n📋 产出：${'物'.repeat(80)}…`,
    },
  ],
  [
    { title: 5 as never, artifacts: 'a.docx' },
    { title: '', body: '\n📋 产出：a.docx' },
  ],
])('%j becomes a notice that fits', (payload, content) => {
  expect(buildContent(payload)).toEqual(content)
})

test('a cut never leaves half a character behind', () => {
  // The picture character takes two code units, so a cut at 3 keeps only its first half, and that
  // half is dropped as well.
  expect(truncateCJK('ab📋d', 3)).toBe('ab…')
  expect(truncateCJK('ab📋d', 4)).toBe('ab📋…')
})

test('missing identifiers leave their place empty', () => {
  expect(buildCid({ sessionId: 's' })).toBe(':s:')
})
