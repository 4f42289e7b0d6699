import { expect, test } from 'vitest'
import { isReferenceDue } from './typed-formula'

test('a click chooses a reference where an operand may stand, and ends the typing anywhere else', () => {
  /** The brackets stand around what is marked, or are the caret. */
  const isDue = (typed: string) => {
    const [before = '', marked = '', after = ''] = typed.split(/[[\]]/)
    return isReferenceDue(before + marked + after, before.length, before.length + marked.length)
  }
  const there = ['=[]', '+[]', '＋[]', '+12+[]', '=A1*[]', '=SUM([])', '=SUM([A1:B2])', '="a"&[]']
  there.push('=SUM（[]', '=SUM(A1，[]', '=IF(A1>0, []', '=IF(A1>0,[],0)')
  const elsewhere = [
    '=A1[]',
    '=A1*19%[]',
    '=A1 []',
    '=SUM(A1)[]',
    '=A1+[]B1',
    '=A1+#REF![]',
    '=[A1]+B1',
  ]
  elsewhere.push('="a, []', '-[]', '+/-[]', '+49 []', '+49 ([]', '5-[]', 'a+[]', '你好（[]', '[]')
  expect(there.filter(typed => !isDue(typed))).toEqual([])
  expect(elsewhere.filter(isDue)).toEqual([])
})
