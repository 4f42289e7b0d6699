import { expect, test } from 'vitest'
import { parseXml } from '../../package/xml'
import { formulaText } from './formula'

const within = (name: string, ...content: string[]) => `<m:${name}>${content.join('')}</m:${name}>`
const text = (words: string) => within('r', within('t', words))
const sum = within('d', within('dPr'), within('e', text('a+b')))

test.each([
  ['1/25', within('f', within('num', text('1')), within('den', text('25')))],
  ['2 1/2', text('2') + within('f', within('num', text('1')), within('den', text('2')))],
  ['(a+b)/(2 km)', within('f', within('num', text('a+b')), within('den', text('2 km')))],
  ['10⁻³', within('sSup', within('e', text('10')), within('sup', text('−3')))],
  ['(a+b)^x', within('sSup', within('e', sum), within('sup', text('x')))],
  ['CO₂', within('sSub', within('e', text('CO')), within('sub', text('2')))],
  ['√(x+1)', within('rad', within('deg'), within('e', text('x+1')))],
  [
    '∑₀ⁿ x',
    within(
      'nary',
      within('naryPr', '<m:chr m:val="∑"/>'),
      within('sub', text('0')),
      within('sup', text('n')),
      within('e', text('x')),
    ),
  ],
])('a formula reads %s in one line', (line, content) => {
  expect(formulaText(parseXml(within('oMath', content)))).toBe(line)
})
