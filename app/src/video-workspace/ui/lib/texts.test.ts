import { describe, expect, test } from 'vitest'
import { cn } from './cn'
import { useUiText } from './ui-text'

test.each([
  [['lds-button', false, { 'is-active': true, hidden: 0 }], 'lds-button is-active'],
  [['text-ui-body', 'text-red-500'], 'text-ui-body text-red-500'],
  [['text-ui-body', ['text-ui-meta']], 'text-ui-meta'],
  [['text-ui-body', 'text-sm'], 'text-sm'],
  [['lds-a', 'p-2', 'lds-b', 'p-4'], 'lds-a lds-b p-4'],
])('class names %j', (values, joined) => {
  expect(cn(...values)).toBe(joined)
})

describe('texts', () => {
  const text = useUiText()
  test.each([
    ['饱和度 {0}%，亮度 {1}%', [40, 75], '饱和度 40%，亮度 75%'],
    ['标记 {0}', undefined, '标记 {0}'],
    ['{1}-{0}-{1}', ['a', 'b'], 'b-a-b'],
    ['{1}-{0}', ['a'], '{1}-a'],
    ['{0}{x}', [null], 'null{x}'],
    ['{0}', ['$&'], '$&'],
    [{ text: '甲{0}', source: '乙', values: [1] }, undefined, '甲1'],
    [{ source: '乙{0}', values: [1] }, [2], '乙2'],
    [undefined, [1], ''],
  ])('%j with %j', (source, values, shown) => {
    expect(text(source, values)).toBe(shown)
  })
})
