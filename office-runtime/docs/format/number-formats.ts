/** How a list or a note writes its numbers, and the characters of the symbol fonts that bullets use. */

const MAX_SPELLED = 3999
const ROMAN = {
  m: 1000,
  cm: 900,
  d: 500,
  cd: 400,
  c: 100,
  xc: 90,
  l: 50,
  xl: 40,
  x: 10,
  ix: 9,
  v: 5,
  iv: 4,
  i: 1,
}

/** By the character's code in Symbol or Wingdings, which few systems have. */
const SYMBOLS: Record<number, string> = {
  45: '–',
  82: '☑',
  108: '●',
  110: '■',
  111: '□',
  113: '❑',
  117: '◆',
  118: '❖',
  163: '☐',
  167: '▪',
  168: '☐',
  178: '✧',
  183: '•',
  216: '➢',
  224: '→',
  251: '✗',
  252: '✓',
  253: '☒',
  254: '☑',
}

const from = (characters: string) => (number: number) => characters[number - 1]
const DIGITS = '〇一二三四五六七八九'
const chinese = (number: number) => spell(number, DIGITS, '十百千').replace(/^一十/, '十')
const circled = from('①②③④⑤⑥⑦⑧⑨⑩⑪⑫⑬⑭⑮⑯⑰⑱⑲⑳')
const aiueo = from(
  'アイウエオカキクケコサシスセソタチツテトナニヌネノハヒフヘホマミムメモヤユヨラリルレロワヲン',
)
const iroha = from(
  'イロハニホヘトチリヌルヲワカヨタレソツネナラムウヰノオクヤマケフコエテアサキユメミシヱヒモセスン',
)

export const FORMATS = new Map<string, (number: number) => string | undefined>(
  Object.entries({
    none: () => '',
    decimalZero: number => String(number).padStart(2, '0'),
    lowerLetter: letters,
    upperLetter: number => letters(number).toUpperCase(),
    lowerRoman: roman,
    upperRoman: number => roman(number).toUpperCase(),
    chineseCounting: chinese,
    chineseCountingThousand: chinese,
    japaneseCounting: chinese,
    taiwaneseCounting: chinese,
    taiwaneseCountingThousand: chinese,
    ideographDigital: chinese,
    chineseLegalSimplified: number => spell(number, '零壹贰叁肆伍陆柒捌玖', '拾佰仟'),
    ideographTraditional: from('甲乙丙丁戊己庚辛壬癸'),
    ideographZodiac: from('子丑寅卯辰巳午未申酉戌亥'),
    japaneseDigitalTenThousand: number => String(number).replace(/\d/g, digit => DIGITS[+digit]!),
    aiueo,
    aiueoFullWidth: aiueo,
    iroha,
    irohaFullWidth: iroha,
    ganada: from('가나다라마바사아자차카타파하'),
    russianLower: from('абвгдежзиклмнопрстуфхцчшщэюя'),
    russianUpper: from('АБВГДЕЖЗИКЛМНОПРСТУФХЦЧШЩЭЮЯ'),
    decimalEnclosedCircle: circled,
    decimalEnclosedCircleChinese: circled,
    decimalEnclosedParen: number => `(${number})`,
  } satisfies Record<string, (number: number) => string | undefined>),
)

/** Any other format shows as decimal. */
export function formatNumber(number: number, format = ''): string {
  const canBeSpelled = Number.isInteger(number) && number > 0 && number <= MAX_SPELLED
  return (canBeSpelled ? FORMATS.get(format)?.(number) : undefined) ?? String(number)
}

/** Word stores the characters of symbol fonts in Unicode's private range; other programs use their plain codes. */
export function replaceSymbols(text: string, font = ''): string {
  const symbols = /^(Symbol|Wingdings)/.test(font) ? /[!-\xff\uf020-\uf0ff]/g : /[\uf020-\uf0ff]/g
  return text.replace(symbols, symbol => SYMBOLS[symbol.charCodeAt(0) & 0xff] ?? '•')
}

function letters(number: number): string {
  return String.fromCharCode(97 + ((number - 1) % 26)).repeat(Math.ceil(number / 26))
}

function roman(number: number): string {
  const [numeral, value] = Object.entries(ROMAN).find(([, value]) => value <= number) ?? []
  return value ? numeral + roman(number - value) : ''
}

function spell(number: number, digits: string, units: string): string {
  const spelled = [...String(number)].map((digit, at, all) =>
    digit === '0' ? '0' : digits[+digit] + (units[all.length - at - 2] ?? ''),
  )
  return spelled.join('').replace(/0+$/, '').replace(/0+/, digits[0]!)
}
