import { DateSystem } from '@univerjs/core'
import { expect, test } from 'vitest'
import { FORMATS, VALUES } from '../formats.fixture'
import {
  type CellSetting,
  editText,
  isDayFirstIn,
  isForeign,
  isSum,
  readNumber,
  readShownDate,
  readWrittenDate,
} from './typed-numbers'

const LOCALES = ['en', 'zh-CN'] as const
const THIS_YEAR = new Date().getFullYear()
const MILLISECOND = 1 / 86_400_000

const setting = (pattern: string, locale: CellSetting['locale'] = 'en') => ({
  pattern: pattern === 'General' ? undefined : pattern,
  locale,
  dateSystem: DateSystem.Date1900,
})

test.each(LOCALES)(
  'in the client for %s, every number in every format reads as it is shown',
  locale => {
    const wrong: string[] = []
    for (const dateSystem of [DateSystem.Date1900, DateSystem.Date1904]) {
      for (const { pattern } of FORMATS.filter(format => format.pattern !== '@')) {
        for (const { number } of Object.values(VALUES)) {
          if (number === undefined) continue
          const cell = { ...setting(pattern, locale), dateSystem }
          const text = editText(number, cell)
          const { value = Number.NaN } = readNumber(text, cell) ?? {}
          if (Math.abs(value - number) < MILLISECOND) continue
          wrong.push(`${number} in ${pattern} is shown as ${text} and read as ${value}`)
        }
      }
    }
    expect(wrong).toEqual([])
  },
)

test.each([
  [46149, 'dd/mm/yyyy', '2026-05-07'],
  [46149.5625, 'm/d/yyyy', '2026-05-07 13:30:00'],
  [0.5625, 'h:mm AM/PM', '13:30:00'],
  [1.09375, '[h]:mm', '26:15:00'],
  [0.5, '# ?/?', '0.5'],
  [0.07, '0%', '7%'],
  [1 / 3, '0.00', '0.333333333333333'],
  [-0.5, 'h:mm', '-0.5'],
])('%d in a cell formatted %s is edited as %s', (number, pattern, text) => {
  expect(editText(number, setting(pattern))).toBe(text)
  expect(editText(number, setting(pattern, 'zh-CN'))).toBe(text)
})

/** Beside the value, the format that a cell without one takes. LibreOffice reads these alike, but for percent cells. */
test.each<[string, string, number | undefined, string?]>([
  ['12', '0%', 0.12],
  ['1,234', '0%', 12.34],
  ['0.5', '0%', 0.5],
  ['12%', 'General', 0.12, '0%'],
  ['2026-05-07%', '0%', 46_149, 'yyyy-mm-dd'],
  ['10-15%', '0%', undefined],
  ['1,234.5', 'General', 1234.5, '#,##0.00'],
  ['7', '0.0"%"', 7],
  ['26:15', 'General', 1.09375, '[h]:mm:ss'],
  ['26:15:30', 'h:mm', 94_530 / 86_400],
  ['13:30', 'General', 0.5625, 'hh:mm'],
  ['1/2', '# ?/?', 0.5],
  ['1/2', '0.00', 46_024 + daysSince2026()],
  ['1 1/2', 'General', 1.5, '# ?/?'],
  ['-1 1/2', 'yyyy', -1.5],
  ['1/0', '# ?/?', undefined],
  ['5/7/2026', 'dd/mm/yyyy', 46_149],
  ['05.07.2026', 'dd.mm.yyyy', 46_208],
  ['June 5', 'General', 46_178 + daysSince2026()],
  ['2026年5月17日', 'General', undefined],
  ['12345678901234567890', 'General', undefined],
  ['7 pieces', '0', undefined],
  ['05.02.2026 14:30', 'General', undefined],
])('%s typed into a cell formatted %s is %s', (text, pattern, value, format) => {
  const read = readNumber(text, setting(pattern))
  expect(read?.value).toBe(value)
  if (format) expect(read?.pattern).toBe(format)
})

test.each([
  ['5/3/2026', 46_086, 'd/m/yyyy'],
  ['13/03/26 14:30', 46_094 + 14.5 / 24, 'dd/mm/yy hh:mm'],
  ['7-5', 46_149 + daysSince2026(), 'd-m'],
  ['1.2.10', undefined, undefined],
  ['3/13/2026', 46_094, 'm/d/yyyy'],
  ['31/4/2026', undefined, undefined],
  ['5.3', 5.3, undefined],
])('where the day comes first, %s is %s', (text, value, pattern) => {
  const read = readNumber(text, { ...setting('General'), isDayFirst: true })
  expect([read?.value, read?.pattern]).toEqual([value, pattern])
})

test.each([
  ['05/01/2027', 'dd/mm/yyyy'],
  ['5/1/27', 'd/m/yy'],
  ['05.01.2027', 'dd.mm.yyyy'],
  ['5 Jan 2027', 'd mmm yyyy'],
  ['2027-01-31', 'yyyy-mm-dd'],
  ['5:30 pm', 'h:mm AM/PM'],
  ['01-02-03', undefined],
  ['1.2.10', undefined],
  ['12/15', undefined],
  ['2027-01', undefined],
  ['16:9', undefined],
  ['10.0.0.1', undefined],
])('%s in a csv file is a date or time written as %s', (text, pattern) => {
  const dayFirst = { ...setting('d.m.yyyy'), isDayFirst: true }
  expect(readWrittenDate(text, dayFirst)?.pattern).toBe(pattern)
})

test.each([
  ['GB', 'en-US', true],
  ['US', 'en-GB', false],
  ['IN', 'en-GB', true],
  ['CN', 'zh-CN', false],
  ['', 'en-AU', true],
  ['', 'en-US', false],
])('in the region "%s" and the language %s the day comes first: %s', (region, language, expected) =>
  expect(isDayFirstIn(region, language)).toBe(expected),
)

test.each([
  ['05/02/2026', 'dd/mm/yyyy', 46_058],
  ['05/02/2026', '[$-409]mmmm d, yyyy;@', 46_144],
  ['05.02.26 14:30', 'dddd, d.m.yy h:mm', 46_058 + 14.5 / 24],
  ['7-5', 'h:mm d/m', 46_149 + daysSince2026()],
  ['13/02/2026', 'm/d/yyyy', null],
  ['05/02/2026', 'yyyy-mm-dd', null],
  ['2/17/2026', 'yyyy/m/d', null],
  ['17.2.2026', 'yyyy/m/d', null],
  ['26/2/17', 'yy/m/d', null],
  ['05/26', 'mm/yy', null],
  ['05/2026', 'mm/yyyy', undefined],
  ['2026-02-05', 'dd/mm/yyyy', undefined],
  ['5.2', 'dd/mm/yyyy', undefined],
])('%s, which an agent writes into a cell formatted %s, is %s', (text, pattern, value) => {
  for (const locale of LOCALES) expect(readShownDate(text, setting(pattern, locale))).toBe(value)
})

test.each([
  ['2026年5月17日', 46_159, 'yyyy"年"m"月"d"日"'],
  ['2026年5月17日 13时30分', 46_159.5625, 'yyyy"年"m"月"d"日"'],
  ['5月17日', 46_159 + daysSince2026(), 'm"月"d"日"'],
  ['１２．５％', 0.125, '0.00%'],
  ['－5', -5, undefined],
  ['￥9000', 9000, '¥#,##0'],
  ['2026年5月', 46_143, 'yyyy"年"m"月"'],
  ['2026年13月1日', undefined, undefined],
  ['5月', undefined, undefined],
])('in the Chinese client %s is %s', (text, value, pattern) => {
  const read = readNumber(text, setting('General', 'zh-CN'))
  expect([read?.value, read?.pattern]).toEqual([value, pattern])
})

test('a formula with a comma that ends in a rate is no foreign number', () =>
  expect(isForeign('=ROUND(A1,2)*5%', 'en')).toBe(false))

test.each(['7,5%', '19,5 %', '7,50%'])('%s is none of another size', text => {
  for (const locale of LOCALES) expect(readNumber(text, setting('0%', locale))).toBeUndefined()
})

test.each([
  ['+23.40+5', true],
  ['+B2+$C$3', true],
  ['+5', false],
  ['+49-30-1234', false],
  ['+49 30 1234', false],
])('%s is a sum: %s', (text, expected) => expect(isSum(text)).toBe(expected))

/** A date without its year is one of this year. */
function daysSince2026(): number {
  return (Date.UTC(THIS_YEAR, 4, 1) - Date.UTC(2026, 4, 1)) / 86_400_000
}
