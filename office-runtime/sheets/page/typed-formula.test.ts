import { expect, test } from 'vitest'
import { isReferenceDue } from './typed-formula'

test('a click chooses a reference where an operand may stand, and ends the typing anywhere else', () => {
  /** The brackets are the caret. */
  const isDue = (typed: string) => isReferenceDue(typed.replace('[]', ''), typed.indexOf('[]'))
  const there = ['=[]', '+[]', '＋[]', '+12+[]', '=A1*[]', '=SUM([])', '="a"&[]']
  there.push('=SUM（[]', '=SUM(A1，[]', '=IF(A1>0, []', '=IF(A1>0,[],0)')
  const elsewhere = ['=A1[]', '=A1*19%[]', '=A1 []', '=SUM(A1)[]', '=A1+#REF![]', '=[]A1+B1']
  elsewhere.push('="a, []', '-[]', '+/-[]', '+49 []', '+49 ([]', '5-[]', 'a+[]', '你好（[]', '[]')
  expect(there.filter(typed => !isDue(typed))).toEqual([])
  expect(elsewhere.filter(isDue)).toEqual([])
})
