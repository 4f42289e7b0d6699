/** The signs and numbers before paragraphs. */
import type { XmlNode } from '../../package/xml'
import { lookUp, numberOf } from './values'

const USUAL_SIGN = '•'
/** Wingdings puts its signs in the place of letters, and not every system has it. */
const WINGDINGS: Record<string, string> = {
  l: '●',
  n: '■',
  p: '□',
  q: '❑',
  u: '◆',
  v: '❖',
  '§': '▪',
  Ø: '➢',
  ü: '✓',
  à: '→',
}
/**
 * Runs from high to low with pairs such as IV in their place, so the first value that fits is the
 * next sign.
 */
const ROMAN = Object.entries({ C: 100, XC: 90, L: 50, XL: 40, X: 10, IX: 9, V: 5, IV: 4, I: 1 })
/**
 * Nothing stands at index 0, so 20 is written 二十, without a digit at its end.
 */
const CHINESE_DIGITS = ['', ...'一二三四五六七八九']
const MAX_START = 32_767
const MAX_WORD_LENGTH = 40

const NUMERALS: [RegExp, (count: number) => string][] = [
  [/^alphaLc/, count => letters(count).toLowerCase()],
  [/^alphaUc/, letters],
  [/^romanLc/, count => roman(count).toLowerCase()],
  [/^romanUc/, roman],
  [/^ea1/, chinese],
  [/^circle/, count => (count > 20 ? `${count}` : String.fromCharCode(0x245f + count))],
]
/**
 * The first match counts, so `JpnChsDbPeriod` must come before `Period`, which would match it too.
 */
const ENDINGS: [RegExp, string][] = [
  [/ParenBoth$/, '(#)'],
  [/ParenR$/, '#)'],
  [/JpnChsDbPeriod$/, '#、'],
  [/Period$/, '#.'],
]

/** Returns a function that gives each paragraph its bullet. It must be called for all paragraphs of a text in order. */
export function createBullets() {
  const counts: ({ scheme: string; count: number } | undefined)[] = []

  return (node: XmlNode | undefined, level: number, font: string, isEmpty: boolean) => {
    const { type = 'arabicPeriod', startAt = '1', char = USUAL_SIGN } = node?.attributes ?? {}
    const isNumbered = node?.name === 'a:buAutoNum'
    const first = Math.min(Math.max(Math.round(numberOf(startAt)), 1), MAX_START)
    const kind = type.slice(0, MAX_WORD_LENGTH)
    // A list goes on only while both type and start stay the same. A change of either begins again
    // at `first`.
    const scheme = kind + first
    const count = counts[level]?.scheme === scheme ? counts[level].count + 1 : first
    // An empty paragraph neither counts nor ends a list. Any other drops the counts of deeper
    // levels: numbered paragraphs at levels 0, 1, 1, 0, 1 get 1, 1, 2, 2, 1.
    if (!isEmpty) {
      counts.length = level
      counts[level] = isNumbered ? { scheme, count } : undefined
    }
    if (!node || node.name === 'a:buNone') return undefined
    return isNumbered ? writeNumber(kind, count) : toSign(char.slice(0, MAX_WORD_LENGTH), font)
  }
}

function toSign(char: string, font: string): string {
  if (!/^(Wingdings|Webdings|Symbol)/i.test(font)) return char
  const code = char.charCodeAt(0)
  // The letter may be stored in the private use area: 0xf06c becomes 0x6c, an "l", which is drawn
  // as ●.
  const letter = String.fromCharCode(code >= 0xf000 ? code - 0xf000 : code)
  return (/^Wingdings$/i.test(font) && lookUp(WINGDINGS, letter)) || USUAL_SIGN
}

/**
 * The type's beginning chooses the numeral and its end the signs around it: `romanUcParenBoth`
 * with 4 gives "(IV)". An unknown type gives the bare number.
 */
function writeNumber(type: string, count: number): string {
  const numeral = NUMERALS.find(([start]) => start.test(type))?.[1] ?? String
  return (ENDINGS.find(([end]) => end.test(type))?.[1] ?? '#').replace('#', numeral(count))
}

/**
 * After Z the letter is repeated: 27 is AA and 28 is BB, not AB.
 */
function letters(count: number): string {
  return String.fromCharCode(65 + ((count - 1) % 26)).repeat(Math.ceil(count / 26))
}

/**
 * Takes the largest value off and goes on with the rest: 14 is X, then IV. At 0 nothing fits,
 * which ends it.
 */
function roman(count: number): string {
  const [sign, value] = ROMAN.find(([, value]) => value <= count) ?? []
  return value ? sign + roman(count - value) : ''
}

function chinese(count: number): string {
  if (count > 99) return `${count}`
  // A single ten has no digit before it: 12 is 十二, but 32 is 三十二.
  const tens = Math.floor(count / 10)
  return `${tens > 1 ? CHINESE_DIGITS[tens] : ''}${tens ? '十' : ''}${CHINESE_DIGITS[count % 10]}`
}
