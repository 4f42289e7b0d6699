/**
 * Numbers, dates and times as a user types them, and as a cell's editor shows them. What the editor shows reads as the
 * same number in every language, so that editing a date can't swap its day and month.
 */
import {
  type DateSystem,
  getNumfmtParseValueFilter,
  numfmt,
  willLoseNumericPrecision,
} from '@univerjs/core'

export interface CellSetting {
  /** The cell's number format. */
  pattern?: string
  /** Univer's name of the client's language. */
  locale: 'en' | 'zh-CN'
  dateSystem: DateSystem
  /** How the user writes dates. */
  isDayFirst?: boolean
}

interface TypedNumber {
  value: number
  /** The format that the way of typing asks for. Only a cell without a format takes it. */
  pattern?: string
}

const FRACTION = /^([-+]?)(?:(\d+) +)?(\d+)\/(\d+)$/
const DURATION = /^(\d{1,4}):([0-5]?\d)(?::([0-5]?\d(?:\.\d+)?))?$/
/** Univer would take the day for a year. */
const MONTH_AND_DAY =
  /^(jan(?:uary)?|feb(?:ruary)?|mar(?:ch)?|apr(?:il)?|may|june?|july?|aug(?:ust)?|sep(?:tember)?|oct(?:ober)?|nov(?:ember)?|dec(?:ember)?) (\d\d?)$/i
const CHINESE_DATE = /^(?:(\d{4})年)?(\d{1,2})月(?:(\d{1,2})日)?(?= |$)/
const CHINESE_TIME = /(\d{1,2})时(\d{1,2})分(?:(\d{1,2})秒)?$/
const CODE = /^(0\d+|\+\d{10,}|\d+E\d+|\d{16,})$/i
const SUM = /^(\+(\$?[A-Z]{1,3}\$?\d+|\d+(\.\d+)?)){2,}$/i
const PLAIN = /^[-+]?[\d.,]+$/
/** Such a comma parts no thousands. Univer would make 75 % of 7,5%. */
const COMMA_RATE = /^\s*[-+]?\d[\d.]*,(?!\d{3}(?!\d))[\d.,]*\s*%\s*$/
const DOTTED_DATE = /^\s*\d{1,2}\s*\.\s*\d{1,2}\s*\.\s*\d\d/
/** A year in front would tell the order of the day and the month. */
const DIGIT_DATE = /^\s*(\d\d?)(\s*[-/.]\s*)(\d\d?)(?:\2(\d{4}|\d\d))?(?= |$)/
const SHORT_CODE = /^\d\d?([-.])\d\d?\1\d\d?$/
export const HALF_A_MILLISECOND = 0.5 / 86_400_000
const DIGITS = 15

/** 05.02.2026, of which Univer would make 2 May in English, but a text of 13.02.2026. Or a rate with a decimal comma. */
export const isForeign = (text: string, locale: CellSetting['locale']) =>
  (locale === 'en' && DOTTED_DATE.test(text)) || COMMA_RATE.test(text)

/** As a number "007", "+8613800138000", "3E2" and that of a bank card would look different, or lose digits in Excel. */
export const isCode = (text: string) => CODE.test(text)

/** On the numeric keypad, a plus is nearer than the equals sign. "+49-30-1234" is no sum. */
export const isSum = (text: string) => SUM.test(text)

/** Whether 5 March is 5/3 there. Without the region, which not every system tells, the language decides. */
export function isDayFirstIn(region: string, language: string): boolean {
  const place = /^[a-z]{2}$/i.test(region) ? `und-${region}` : language
  const format = new Intl.DateTimeFormat(new Intl.Locale(place).maximize().minimize())
  const parts = format.formatToParts().map(({ type }) => type)
  return parts.indexOf('day') < parts.indexOf('month')
}

export function readNumber(typed: string, setting: CellSetting): TypedNumber | undefined {
  const { pattern = '', locale, dateSystem, isDayFirst } = setting
  const isChinese = locale === 'zh-CN'
  const text = isChinese ? withColons(toHalfWidth(typed.trim())) : typed.trim()
  // Over a percentage, Univer adds the sign to whatever begins with a digit.
  if (text.endsWith('%') && numfmt.isPercentFormat(pattern)) {
    const date = readNumber(text.slice(0, -1), setting)
    if (isWholeDate(date?.pattern)) return date
  }
  const own = readFraction(text, pattern) ?? readDuration(text)
  if (own) return own
  // 1.2.10 is a date only among dates. Elsewhere it may number a paragraph.
  const isDate = DOTTED_DATE.test(text) ? orderOfDate(pattern) === 'dayFirst' : isDayFirst
  const ownDate = isDate ? readDayFirst(text, dateSystem) : undefined
  if (ownDate) return ownDate
  if (isForeign(typed, locale)) return
  const [date, year, month, day] = (isChinese && CHINESE_DATE.exec(text)) || []
  // "5月" alone is a heading, and stays a text.
  if (date && (year || day)) {
    const iso = `${year ?? new Date().getFullYear()}-${month}-${day ?? 1}`
    const number = read(iso + text.slice(date.length))
    const shown = [year && 'yyyy"年"', 'm"月"', day && 'd"日"'].filter(Boolean).join('')
    return number && { ...number, pattern: shown }
  }
  const number = read(text.replace(MONTH_AND_DAY, '$2 $1')) ?? read(text)
  // Excel takes 12 in a percent cell as 12 %, and 0.12 too.
  const isPercent = number && PLAIN.test(text) && numfmt.isPercentFormat(pattern)
  if (isPercent && Math.abs(number.value) >= 1) return { value: rounded(number.value / 100) }
  return number

  function read(text: string): TypedNumber | undefined {
    const { v: value, z } = getNumfmtParseValueFilter(text, { locale, dateSystem }) ?? {}
    if (typeof value !== 'number') return
    // A long number without a format, such as that of a bank card, stays a text with all its digits.
    if (!z && !pattern && willLoseNumericPrecision(text)) return
    return { value: z?.includes('%') ? rounded(value) : value, pattern: z }
  }
}

/** Univer knows dates without a year only with the month first. */
function readDayFirst(text: string, dateSystem: DateSystem): TypedNumber | undefined {
  const [date, , sign = '', , year] = DIGIT_DATE.exec(text) ?? []
  if (!date || (!year && sign.includes('.'))) return // 5.2 is a number
  const monthFirst = text.replace(/(\d+)(\D+)(\d+)/, '$3$2$1')
  const { v: value, z } = getNumfmtParseValueFilter(monthFirst, { locale: 'en', dateSystem }) ?? {}
  if (typeof value !== 'number') return
  return { value, pattern: z?.replace(/(m+)(\W+)(d+)/, '$3$2$1') }
}

/**
 * What a csv file surely means as a date or time, and would write the same way again. 12-15 may be anything, 01-02-03 the code
 * of a bank, and 1.2.10 a version.
 */
export function readWrittenDate(
  text: string,
  setting: CellSetting,
): Required<TypedNumber> | undefined {
  if (SHORT_CODE.test(text)) return
  const { value = 0, pattern = '' } = readNumber(text, setting) ?? {}
  const isSure = /^h|d.*(y|mmm)|(y|mmm).*d/.test(pattern)
  if (isSure && writeDate(value, pattern, [text]) === text) return { value, pattern }
}

/** In small letters where the given texts are, as in "5:30 pm". */
export function writeDate(value: number, pattern: string, texts: string[]): string {
  const text = numfmt.format(pattern, value, { throws: false })
  return texts.some(one => one !== one.toLowerCase()) ? text : text.toLowerCase()
}

export const isWholeDate = (pattern = '') => /y.*d|d.*y/i.test(pattern)

/**
 * A date in digits, with the day and the month in the order in which its cell shows them. Null if the format doesn't tell
 * this order, and nothing if the text is no such date.
 */
export function readShownDate(
  text: string,
  { pattern = '', ...setting }: CellSetting,
): number | null | undefined {
  const [date, first, sign = '', second, digits] = DIGIT_DATE.exec(text) ?? []
  if (!date || (!digits && sign.includes('.'))) return // 5.2 is a number
  const order = orderOfDate(pattern)
  if (!order) return null
  const year = digits?.length === 2 ? fullYear(digits) : (digits ?? new Date().getFullYear())
  const [day, month] = order === 'dayFirst' ? [first, second] : [second, first]
  const clear = `${year}-${month}-${day}${text.slice(date.length)}`
  return readNumber(clear, setting)?.value ?? null
}

/** As in Excel. */
const fullYear = (digits: string) => (Number(digits) < 30 ? 2000 : 1900) + Number(digits)

function orderOfDate(pattern: string): 'dayFirst' | 'monthFirst' | undefined {
  const letters = numfmt
    .tokenize(pattern)
    .filter(({ type, value }) => type === 'datetime' && !/^ddd/i.test(String(value))) // a weekday
    .map(({ value }) => String(value)[0]!.toLowerCase())
    .join('')
    .replace(/hm|ms/g, '') // minutes
  if (/^d.*m/.test(letters)) return 'dayFirst'
  return /^m.*d/.test(letters) ? 'monthFirst' : undefined
}

export function editText(value: number, setting: CellSetting): string {
  const { pattern = 'General', dateSystem } = setting
  if (numfmt.isPercentFormat(pattern)) return `${plain(value * 100)}%`
  if (!numfmt.isDateFormat(pattern) || value < 0) return plain(value)
  const format = (code: string) => numfmt.format(code, value, { dateSystem, throws: false })
  const time = (hours: string) => format(`${hours}:mm:ss.000`).replace(/\.?0+$/, '')
  const parts = [value >= 1 && format('yyyy-mm-dd'), (value < 1 || value % 1) && time('hh')]
  const text = numfmt.getFormatDateInfo(pattern).isDuration
    ? time('[h]')
    : parts.filter(Boolean).join(' ')
  const read = readNumber(text, setting)?.value ?? Number.NaN
  return Math.abs(read - value) <= HALF_A_MILLISECOND ? text : plain(value)
}

/** 1/2 is a date but in a cell for fractions, and 1 1/2 is always a number. */
function readFraction(text: string, pattern: string): TypedNumber | undefined {
  const [, sign, whole, above, below] = FRACTION.exec(text) ?? []
  const isFraction = whole || numfmt.getFormatInfo(pattern).type === 'fraction'
  if (!isFraction || !Number(below)) return
  const size = Number(whole ?? 0) + Number(above) / Number(below)
  return { value: sign === '-' ? -size : size, pattern: below!.length > 1 ? '# ??/??' : '# ?/?' }
}

/** More than a day. */
function readDuration(text: string): TypedNumber | undefined {
  const [, hours, minutes, seconds = 0] = DURATION.exec(text) ?? []
  if (Number(hours ?? 0) < 24) return
  const value = (Number(hours) * 3600 + Number(minutes) * 60 + Number(seconds)) / 86_400
  return { value, pattern: '[h]:mm:ss' }
}

function plain(value: number): string {
  const number = rounded(value)
  const isLong = Math.abs(number) >= 10 ** DIGITS || (number && Math.abs(number) < 10 ** -DIGITS)
  return isLong
    ? number.toExponential().toUpperCase()
    : number.toLocaleString('en', { useGrouping: false, maximumFractionDigits: 2 * DIGITS })
}

const rounded = (value: number) => Number(value.toPrecision(DIGITS))

const withColons = (text: string) =>
  text.replace(
    CHINESE_TIME,
    (_, hours, minutes, seconds = '00') => `${hours}:${minutes}:${seconds}`,
  )

/** As Univer does, which would replace the cell's format with a number that isn't read here. */
export const toHalfWidth = (text: string) =>
  text
    .replace(/[！-～]/g, sign => String.fromCharCode(sign.charCodeAt(0) - 0xfee0))
    .replaceAll('　', ' ')
    .replaceAll('￥', '¥')
