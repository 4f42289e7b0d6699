/** The number formats that a file names by their id alone. */

/** The same in every language, so they can be written by their id too. */
export const FIXED_FORMATS: Record<number, string> = {
  0: 'General',
  1: '0',
  2: '0.00',
  3: '#,##0',
  4: '#,##0.00',
  9: '0%',
  10: '0.00%',
  11: '0.00E+00',
  12: '# ?/?',
  13: '# ??/??',
  45: 'mm:ss',
  46: '[h]:mm:ss',
  48: '##0.0E+0',
  49: '@',
}

const YEAR_MONTH = 'yyyy"年"m"月"'
const MONTH_DAY = 'm"月"d"日"'
const MINUTES = 'h"时"mm"分"'
const SECONDS = 'h"时"mm"分"ss"秒"'

/** Excel shows these in the way of the reader's region. Here they are as in China, which alone has all of them. */
const REGIONAL_FORMATS: [ids: number[], pattern: string][] = [
  [[5], '"¥"#,##0;"¥"-#,##0'],
  [[6], '"¥"#,##0;[Red]"¥"-#,##0'],
  [[7], '"¥"#,##0.00;"¥"-#,##0.00'],
  [[8], '"¥"#,##0.00;[Red]"¥"-#,##0.00'],
  [[14], 'yyyy/m/d'],
  [[15], 'd-mmm-yy'],
  [[16], 'd-mmm'],
  [[17], 'mmm-yy'],
  [[18], 'h:mm AM/PM'],
  [[19], 'h:mm:ss AM/PM'],
  [[20], 'h:mm'],
  [[21], 'h:mm:ss'],
  [[22], 'yyyy/m/d h:mm'],
  [[27, 36, 50, 52, 57], YEAR_MONTH],
  [[28, 29, 51, 53, 54, 58], MONTH_DAY],
  [[30], 'm-d-yy'],
  [[31], 'yyyy"年"m"月"d"日"'],
  [[32, 34, 55], MINUTES],
  [[33, 35, 56], SECONDS],
  [[37], '#,##0_);(#,##0)'],
  [[38], '#,##0_);[Red](#,##0)'],
  [[39], '#,##0.00_);(#,##0.00)'],
  [[40], '#,##0.00_);[Red](#,##0.00)'],
  [[41], '_ * #,##0_ ;_ * -#,##0_ ;_ * "-"_ ;_ @_ '],
  [[42], '_ "¥"* #,##0_ ;_ "¥"* -#,##0_ ;_ "¥"* "-"_ ;_ @_ '],
  [[43], '_ * #,##0.00_ ;_ * -#,##0.00_ ;_ * "-"??_ ;_ @_ '],
  [[44], '_ "¥"* #,##0.00_ ;_ "¥"* -#,##0.00_ ;_ "¥"* "-"??_ ;_ @_ '],
  [[47], 'mm:ss.0'],
]

export function builtInFormat(id: number): string | undefined {
  return FIXED_FORMATS[id] ?? REGIONAL_FORMATS.find(([ids]) => ids.includes(id))?.[1]
}
