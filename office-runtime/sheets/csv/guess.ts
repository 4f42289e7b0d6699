/** Tells in which of the older encodings a text is written: by its bytes, and by the country that the computer is set to. */
import { EncodingDetector } from 'chardetng-wasm/dist/chardetng_wasm.js'

/** From here on the detector is surer than anything that the country says. A letter is a byte above 0x7F. */
const ENOUGH_LETTERS = 10
const ENOUGH_AMBIGUOUS_LETTERS = 40
/** Of those that have such letters. The detector takes seconds for a whole file of 10 MB. */
const ENOUGH_LINES = 10_000
/** Words of other languages are often valid in these. */
const AMBIGUOUS = [
  'gb18030',
  'big5',
  'euc-kr',
  'windows-874',
  'windows-1251',
  'windows-1253',
  'windows-1255',
  'windows-1256',
]
/** Ends at no letter's second byte, as these begin at "@". */
const WORD = /[^\0-?]+/g
/** GB18030 has "£" and "²" in four bytes, two of them digits. */
const FOUR_BYTE_LETTERS = /(?:[\x81-\xfe]\d){2}/g
/** The Western apostrophe and the no-break space stand between words, and so for themselves. */
const LEGACY_RUN = /[\x92\xa0]|[^\0-\x7f\x92\xa0]+/g
/** "£20", "it’s" and "3 m³" as Latin-1, where other encodings have letters. None of two bytes begins or ends so. */
const SIGNS =
  /(?<![A-Za-z\x80-\xff])[¡-¿×Ø÷](?=[\0-?]|$)|(?<![\x80-\xff])(?:\x80+|[\x82\x84-\x87\x89\x91-\x97\x99])(?=[\0-?]|$)|(?<=[A-Za-z])\x92(?=[a-z])|(?<=m)[²³](?=[\0-?]|$)|(?<=[\d ])(?:µ(?=m[\0-?])|°(?=C[\0-?]))/g
const UTF8_LETTERS = /[\xc2-\xdf][\x80-\xbf]|[\xe0-\xef][\x80-\xbf]{2}|[\xf0-\xf4][\x80-\xbf]{3}/g
/** Punctuation and signs that stand in texts of any language. */
const PUNCTUATION = /[\s’‘“”„–—…€£°§©®«»¼½¾]/

/** What spreadsheet programs write in place of an encoding that has fewer letters. */
const SUPERSETS: Record<string, string> = {
  gbk: 'gb18030',
  'iso-8859-2': 'windows-1250',
  'iso-8859-8': 'windows-1255',
}

/** What countries with another alphabet, or with none, write in. */
const OTHER_SCRIPTS: Record<string, string> = {
  big5: 'TW HK MO',
  shift_jis: 'JP',
  'euc-kr': 'KR',
  'windows-874': 'TH',
  'windows-1251': 'RU BY UA BG MK KZ KG MN',
  'windows-1253': 'GR CY',
  'windows-1255': 'IL',
  'windows-1256': 'AE BH DZ EG IQ IR JO KW LB LY MA OM PK QA SA SD SY TN YE',
}
/** The letters that a language has besides the English ones, with its encoding and countries. */
const LATIN: [encoding: string, countries: string, letters: string][] = [
  ['windows-1252', '', 'äöüß'],
  ['windows-1252', '', 'àâæçèéêëîïôœùûüÿ'],
  ['windows-1252', '', 'áéíñóúü¿¡'],
  ['windows-1252', '', 'àáâãçéêíóôõúü'],
  ['windows-1252', '', 'àèéìíîòóùú'],
  ['windows-1252', '', 'áéèëêïíóöúü'],
  ['windows-1252', '', 'åäöé'],
  ['windows-1252', '', 'æøåéöäóòôü'],
  ['windows-1252', '', 'àçèéíïòóúü·'],
  ['windows-1252', 'IS FO', 'áéíóúýæöøðþ'],
  ['windows-1250', 'PL', 'ąćęłńóśźż'],
  ['windows-1250', 'CZ', 'áčďéěíňóřšťúůýž'],
  ['windows-1250', 'SK', 'áäčďéíĺľňóôŕšťúýž'],
  ['windows-1250', 'HU', 'áéíóöőúüű'],
  ['windows-1250', 'HR SI BA ME RS', 'čćđšž'],
  ['windows-1250', 'RO MD', 'ăâîşţ'],
  ['windows-1254', 'TR', 'âçğıîöşüû'],
  ['windows-1257', 'LT', 'ąčęėįšųūž'],
  ['windows-1257', 'LV', 'āčēģīķļņšūž'],
  ['windows-1257', 'EE', 'äõöüšž'],
]

/** The likeliest comes first. `region` is the two letters of a country, or empty. */
export function guessEncodings(file: Buffer, region: string): string[] {
  const lines = file.toString('latin1').split('\n')
  const hasLetters = (line: string) => /[\x80-\xff]/.test(line)
  const text = lines
    .filter(hasLetters)
    .slice(0, ENOUGH_LINES)
    .join('\n')
    .replace(FOUR_BYTE_LETTERS, '')
  // UTF-8 that was cut or damaged is in no country's encoding, and most of it can't be read as Chinese either.
  if (countLetters(text) > 10 * countLetters(text.replace(UTF8_LETTERS, '')))
    return [looksWestern(text) ? 'windows-1252' : 'gb18030']

  // A word or sign that a column repeats says no more than a single one.
  const words = [...new Set(text.replace(SIGNS, ' ').match(WORD))].join('\n')
  const count = countLetters(words)
  const isWestern = looksWestern(count ? words : text)

  const isOwn = ([, countries]: [string, string, ...string[]]) =>
    region !== '' && countries.includes(region)
  const ownScript = Object.entries(OTHER_SCRIPTS).find(isOwn)?.[0]
  const ownLatin = LATIN.filter(isOwn)
  const usual = isWestern ? (ownLatin[0]?.[0] ?? 'windows-1252') : (ownScript ?? 'gb18030')

  if (!count && isWestern) {
    // The country's own encoding also takes what is typed, if it has the same signs.
    const [own, western] = [usual, 'windows-1252'].map(name => new TextDecoder(name).decode(file))
    return [own === western ? usual : 'windows-1252']
  }
  const isElsewhere = ownScript !== undefined || ownLatin.length > 0
  const bytes = Buffer.from(words, 'latin1')
  let found = detect(bytes, '')
  if (count < (AMBIGUOUS.includes(found) ? ENOUGH_AMBIGUOUS_LETTERS : ENOUGH_LETTERS)) {
    if (isElsewhere || !isWestern) found = detect(bytes, isElsewhere ? region : 'CN')
    // Fewer may be signs, as in "£m" and "½lb".
    else if (count < 4 || !LATIN.some(([encoding]) => encoding === found)) return [usual]
  }
  if (found in OTHER_SCRIPTS || found === 'gb18030') return [found, usual]

  const latin = LATIN.filter(([encoding]) => encoding === found)
  if (!latin.length || (!isWestern && (ownScript || found === 'windows-1252'))) return [usual]
  // The detector confuses the Latin encodings more often than users open files from far away.
  const own = ownLatin.length ? ownLatin : LATIN.filter(([, countries]) => !countries)
  return oddLetters(bytes, own) <= oddLetters(bytes, latin) ? [own[0]![0], usual] : [found, usual]
}

/**
 * Western text is often valid GB18030 too. Read as Western, Chinese is runs of signs and letters of either case, and a
 * Latin letter may stand before or behind one, as in "USB线".
 */
function looksWestern(text: string): boolean {
  let score = 0
  for (const { 0: run, index } of text.matchAll(LEGACY_RUN)) {
    const neighbours = text.charAt(index - 1) + text.charAt(index + run.length)
    const isWestern =
      run.length === 1 ||
      (/^[À-ß]+$/.test(run) && /^[a-z]{2}$/i.test(neighbours)) ||
      (/^[ß-ÿ]+$/.test(run) && /[a-z]/i.test(neighbours))
    score += isWestern ? -1 : Math.floor(run.length / 2)
  }
  return score < 0
}

const countLetters = (text: string) => text.replace(/[\0-\x7f]+/g, '').length

/** How many letters the language lacks that fits best. */
function oddLetters(bytes: Buffer, languages: typeof LATIN): number {
  const text = new TextDecoder(languages[0]![0]).decode(bytes).toLowerCase()
  const letters = [...text.replace(/[\0-\x7f]/g, '')].filter(letter => !PUNCTUATION.test(letter))
  return Math.min(
    ...languages.map(([, , known]) => letters.filter(letter => !known.includes(letter)).length),
  )
}

/** Asks the detector of Firefox. With a country it takes what is usual there, unless the text forbids it. */
function detect(bytes: Buffer, country: string): string {
  const detector = EncodingDetector.new()
  detector.feed(bytes, true)
  const found = detector.guess(country.toLowerCase() || undefined, false).toLowerCase()
  return SUPERSETS[found] ?? found
}
