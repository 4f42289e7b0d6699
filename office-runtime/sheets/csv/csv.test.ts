/*
 * Checks that reading a CSV file and writing it back changes no more than the edit did, and that
 * its encoding is recognised from bytes, extension and region. Most tests go through `rowsOf`,
 * which reads a file into plain rows, or `save`, which reads, edits and writes it. The writer gets
 * the original bytes along with the new rows, so expected results hold the old quoting, line
 * breaks and encoding. Files that aren't UTF-8 are given in hex or Latin-1, so that no editor or
 * source encoding can alter them.
 */
import fs from 'node:fs'
import { expect, test } from 'vitest'
import type { Bytes } from '../../package/zip'
import { readCsv } from './read'
import { writeCsv } from './write'

const SAMPLE = new Uint8Array(fs.readFileSync(new URL('../samples/sample.csv', import.meta.url)))
/**
 * Without an encoding the text becomes UTF-8. With 'latin1' each character up to U+00FF becomes
 * one byte, and 'hex' gives the bytes themselves.
 */
const bytesOf = (text: string, encoding?: BufferEncoding) =>
  new Uint8Array(Buffer.from(text, encoding))

/**
 * An edit changes the rows in place. What it returns is ignored, so a bare `splice` or `map` will
 * do.
 */
type Edit = (rows: string[][]) => unknown
const set =
  (row: number, column: number, text: string): Edit =>
  rows => {
    // A row far below the last leaves holes above it, which become null in the draft that `save`
    // makes.
    rows[row] ??= []
    rows[row][column] = text
  }

/** As the page sends them. */
function rowsOf(file: Bytes, extension = 'csv', region?: string): string[][] {
  // Cells are keyed by column and may have gaps. `Object.assign` puts each at its index and
  // `Array.from` visits the holes too, so cells 0 and 2 become three texts with '' in the middle,
  // and later columns don't shift.
  const rows = Object.values(readCsv(file, extension, region).sheets[0]!.cellData)
  return rows.map(cells =>
    Array.from(Object.assign([], cells), (cell?: { v: unknown }) => String(cell?.v ?? '')),
  )
}

function save(file: Bytes, edit: Edit, extension = 'csv', region?: string): Buffer {
  const rows = rowsOf(file, extension, region)
  edit(rows)
  // The round trip through JSON gives the writer what a message would: holes turn into null, and
  // no array is shared with the rows read above.
  const draft = { format: 'csv', rows: JSON.parse(JSON.stringify(rows)) } as const
  return Buffer.from(writeCsv(file, extension, draft, region))
}

test('one edit changes one field, and numerals stay as they were written', () => {
  expect(rowsOf(SAMPLE)[1]).toEqual(['007', '张三', '第一行\n第二行', '12.50'])
  // Eighteen digits are beyond 2^53, so a number would have lost the last ones.
  expect(rowsOf(SAMPLE)[3]![0]).toBe('110101199003074477')
  // `replace` with a string changes the first match alone, so the rest of the file must come back
  // as it was.
  expect(String(save(SAMPLE, set(1, 1, '赵六')))).toBe(
    String(Buffer.from(SAMPLE)).replace('张三', '赵六'),
  )
})

// Each case has a name, the file, the edit and the file expected. New rows are filled up to the
// width of the table: in 'a row after an open end', setting row 3 of a two-row file first gives
// the last line its missing `\r\n`, then writes the skipped row as `,` and the new one as `e,`,
// again without a break at the end. In 'the only column left' no semicolon remains to show the
// delimiter, so `1,5` gets quotes.
test.each<[string, string, Edit, string]>([
  ['nothing', 'a,"b"\n\n"c"x,\r\n,\n\n', () => {}, 'a,"b"\n\n"c"x,\r\n,\n\n'],
  ['quoting', 'a,b\nc,d', set(1, 0, 'x,"\ny'), 'a,b\n"x,""\ny",d'],
  ['all quoted', '"a","b"\n', set(1, 0, 'c'), '"a","b"\n"c",""\n'],
  ['semicolons', 'a;b\n1,5;2,5\n', set(1, 1, '3,5'), 'a;b\n1,5;3,5\n'],
  [
    'semicolons in uneven records',
    'a;b\n1,5;2;x\n2,5;3;y\n3,5;4\n',
    set(3, 1, '5'),
    'a;b\n1,5;2;x\n2,5;3;y\n3,5;5\n',
  ],
  ['records of different lengths', 'a;b;c\nd;e\n', set(1, 1, 'f'), 'a;b;c\nd;f\n'],
  ['a declared delimiter', 'sep=|\na,b|c\n', set(0, 1, 'd'), 'sep=|\na,b|d\n'],
  ['a row after an open end', 'a,b\r\nc,d', set(3, 0, 'e'), 'a,b\r\nc,d\r\n,\r\ne,'],
  ['a row into the empty end', 'a,b\n,\n,\n', set(1, 1, 'c'), 'a,b\n,c\n,\n'],
  ['a row below a blank line', 'a,b\nc,d\n\n', set(3, 0, 'e'), 'a,b\nc,d\n\ne,\n'],
  ['a row like a later one', 'a\nb\n"a"\n"c"\n', set(1, 0, 'c'), 'a\nc\n"a"\n"c"\n'],
  ['a cleared last field', 'a,b\nc,d\n', set(1, 1, ''), 'a,b\nc,\n'],
  ['a cell beyond the others', 'a,b\nc,d\n', set(1, 2, 'e'), 'a,b\nc,d,e\n'],
  ['an unclosed quote', '"a,b\nc,d\n', set(1, 0, ','), '"""a",b\n",",d\n'],
  ['a stray quote', '"a,b\nc,d\n', set(1, 0, 'e'), '"a,b\ne,d\n'],
  [
    'a control character in several lines',
    '"a\v\nb"\nc',
    rows => rows.splice(0, 2, ['a\nb'], ['d']),
    '"a\v\nb"\nd',
  ],
  [
    'a further column, partly filled',
    'a,b\n1,2\n3,\n',
    rows => [set(0, 2, 'c')(rows), set(1, 2, 'x')(rows)],
    'a,b,c\n1,2,x\n3,\n',
  ],
  ['an empty file', '', set(0, 1, 'a'), ',a\r\n'],
  ['a deleted last row', 'a\nb\n\n', rows => rows.splice(1, 1), 'a\n\n'],
  [
    'rows in and out',
    'h,i\n"1",a\r\n2,"b"\n3,c\n"4",d\n',
    rows => rows.splice(0, 4, rows[0]!, ['new'], rows[1]!, rows[2]!),
    'h,i\nnew,\n"1",a\r\n2,"b"\n"4",d\n',
  ],
  [
    'a deleted column',
    'a,b,c\n"1",2,3\n4,,\n',
    rows => rows.map(row => row.splice(1, 1)),
    'a,c\n"1",3\n4,\n',
  ],
  [
    'the only column left',
    'a;b\n1,5;2\n3,5;4\n',
    rows => rows.map(row => row.splice(1, 1)),
    'a\n"1,5"\n"3,5"\n',
  ],
  [
    'a new column',
    'a,b\n1,"2"\n3,\n',
    rows => rows.map(row => row.splice(1, 0, '')),
    'a,,b\n1,,"2"\n3,,\n',
  ],
])('%s', (_, before, edit, after) => {
  expect(String(save(bytesOf(before), edit))).toBe(after)
})

// The first line is a single field here, so the new cell follows a tab and its comma needs no
// quotes.
test('a tsv file splits at tabs alone', () => {
  expect(String(save(bytesOf('a,b\n'), set(0, 1, 'c,d'), 'tsv'))).toBe('a,b\tc,d\n')
})

// The last column is the whole saved file. In the GB18030 case 镕 takes two bytes (e946), while ¥
// and 😀 take four each. The last file has no line break, so 0d0a is put before the new row.
test.each([
  ['UTF-16', 'fffe2d4e0a006100', '中', '文', 'fffe2d4e0a008765'],
  ['UTF-16, high byte first', 'feff4e2d000a0061', '中', '文', 'feff4e2d000a6587'],
  ['GB18030', 'd6d0cec40a61', '中文', '镕¥😀', 'd6d0cec40ae946813084369439fc36'],
  ["GB18030 with Excel's euro sign", 'd6d0cec4800a61', '中文€', 'b', 'd6d0cec4800a62'],
  ['Western', '4de9740a61', 'Mét', 'ü€', '4de9740afc80'],
  ['Western without accents', '4a9273', 'J’s', 'ü', '4a92730d0afc'],
])('%s is kept', (_, before, first, typed, after) => {
  expect(rowsOf(bytesOf(before, 'hex'))[0]).toEqual([first])
  // Comparing bytes instead of decoded text also covers the byte order mark and the order of
  // bytes.
  expect(save(bytesOf(before, 'hex'), set(1, 0, typed)).toString('hex')).toBe(after)
})

// The words must stay within Latin-1 for `bytesOf`. What is typed may go beyond it: „, œ, ’ and €
// have their places between 0x80 and 0x9f in windows-1252.
test.each([
  ['Größe', 'GRÖßE'],
  ['Größe;Menü', 'für\xa0„Öl“'],
  ['Descrição', 'DESCRIÇÃO'],
  ['DESCRIÇÃO', 'não'],
  ['Activité\xa0;Créée', 'l’été à l’œuvre, 5\xa0€'],
  ['Año;Índice', '¿Qué?'],
  ['Città;Perché', 'più'],
  ['Åäö Försäljning', 'RÄKSMÖRGÅS'],
  ['Købspris;Beløb', 'Ærø'],
  ['Onderdeel;Categorieën', 'één'],
  ['Adreça;Població', 'col·lecció'],
  ['1\xa0250 EUR', 'Ça'],
  ['£m', 'µg'],
])('Western words keep their letters, and so does what is typed: %s', (word, typed) => {
  for (const encoding of ['latin1', 'utf8'] as const) {
    const file = bytesOf(`${word}\n`, encoding)
    expect(rowsOf(file)[0]!.join(';')).toBe(word)
    const saved = new Uint8Array(save(file, set(1, 0, typed)))
    // The second save has to recognise the encoding anew, now with the typed letters in the file.
    const again = new Uint8Array(save(saved, set(2, 0, typed)))
    expect(rowsOf(again).map(([first]) => first)).toEqual([word.split(';')[0], typed, typed])
  }
})

// These bytes make Western text as well: e6c3e6c3 would be æÃæÃ in windows-1252.
test.each([
  ['婷婷', 'e6c3e6c3'],
  ['T恤', '54d0f4'],
  ['A股,电话', '41b9c92cb5e7bbb0'],
  ['编号,血型\n1,A型', 'b1e0bac52cd1aad0cd0a312c41d0cd'],
  ['USB线', '555342cfdf'],
  ['國際電話號碼', '87f8eb48eb8ad492cc96b461'],
])('Chinese stays Chinese: %s', (text, hex) => {
  // Joining the rows puts commas between the fields of each, so the result compares with the CSV
  // text directly.
  expect(rowsOf(bytesOf(hex, 'hex')).join('\n')).toBe(text)
})

// Each case has a region, names with their bytes, and a word to type with the bytes it must be
// saved as.
test.each([
  [
    'TW',
    '高雄,臺北市,桃園市,花蓮縣,新竹市,嘉義縣,屏東縣,宜蘭縣,彰化縣,雲林縣,臺東縣',
    'b0aab6af2cbb4fa55fa5ab2caee7b6e9a5ab2caae1bdacbfa42cb773a6cba5ab2cb9c5b871bfa42cabccaa46bfa42ca979c4f5bfa42cb9fca4c6bfa42cb6b3aa4cbfa42cbb4faa46bfa4',
    '桃園',
    'aee7b6e9',
  ],
  ['JP', '東京,ソウル,京都,大阪', '938c8b9e2c835c8345838b2c8b9e93732c91e58de3', '京都', '8b9e9373'],
  [
    'KR',
    '서울,부산,대구,인천,광주,대전,울산,세종,수원,창원',
    'bcadbfef2cbacebbea2cb4ebb1b82cc0cec3b52cb1a4c1d62cb4ebc0fc2cbfefbbea2cbcbcc1be2cbcf6bff82cc3a2bff8',
    '제주',
    'c1a6c1d6',
  ],
  ['TH', 'กรุงเทพ', 'a1c3d8a7e0b7be', 'ชลบุรี', 'aac5bad8c3d5'],
  [
    'RU',
    'Москва,Омск,Казань,Самара,Воронеж,Новосибирск',
    'cceef1eae2e02cceecf1ea2ccae0e7e0edfc2cd1e0ece0f0e02cc2eef0eeede5e62ccdeee2eef1e8e1e8f0f1ea',
    'Ёлкино',
    'a8ebeae8edee',
  ],
  ['GR', 'Αθήνα,Πάτρα', 'c1e8deede12cd0dcf4f1e1', 'Χανιά', 'd7e1ede9dc'],
  ['IL', 'ירושלים,חיפה', 'e9f8e5f9ece9ed2ce7e9f4e4', 'עכו', 'f2ebe5'],
  ['SA', 'الرياض,جدة', 'c7e1d1edc7d62ccccfc9', 'تبوك', 'cac8e6df'],
  [
    'PL',
    'Łódź,Świętosław,Gdańsk',
    'a3f3649f2c8c7769ea746f73b361772c476461f1736b',
    'Żary',
    'af617279',
  ],
  ['CZ', 'Jiří,Plzeň,Děčín', '4a69f8ed2c506c7a65f22c44ece8ed6e', 'Škůdce', '8a6bf9646365'],
  [
    'RO',
    'Iaşi,Târgu Mureş,Braşov',
    '4961ba692c54e2726775204d757265ba2c427261ba6f76',
    'Galaţi',
    '47616c61fe69',
  ],
  [
    'TR',
    'Muğla,Kırşehir,Eskişehir',
    '4d75f06c612c4bfd72fe656869722c45736b69fe65686972',
    'Iğdır',
    '49f064fd72',
  ],
  [
    'LT',
    'Šiauliai,Panevėžys,Plungė',
    'd06961756c6961692c50616e6576ebfe79732c506c756e67eb',
    'Vilnių',
    '56696c6e69f8',
  ],
])(
  'a file from %s opens there, and with more letters anywhere',
  (region, names, hex, typed, typedHex) => {
    // One line need only be read on a computer of its own region. Repeated five times, the same
    // names must be recognised on the others too.
    for (const [lines, regions] of [
      [1, [region]],
      [5, [region, 'CN', 'US', 'BR']],
    ] as const) {
      const file = bytesOf(`${hex}0a`.repeat(lines), 'hex')
      for (const computer of regions) {
        const rows = rowsOf(file, 'csv', computer)
        expect(rows.join('\n')).toBe(`${names}\n`.repeat(lines).trim())
        const saved = save(file, set(lines, 0, typed), 'csv', computer).toString('hex')
        // A string given to `toMatch` may be found anywhere, so the delimiters that follow the
        // typed word in a wider table don't matter.
        expect(saved).toMatch(`${hex}0a${typedHex}`)
      }
    }
  },
)

test('on a computer of that country even a single word is read, if its encoding allows it', () => {
  expect(rowsOf(bytesOf('a3f3649f', 'hex'), 'csv', 'PL')).toEqual([['Łódź']])
  expect(rowsOf(bytesOf('938c8b9e', 'hex'), 'csv', 'JP')).toEqual([['東京']])
  // Both are valid Big5.
  const units = bytesOf('b4dcc1f62cb8e9c0fb28a7b3292cb0a1b0dd', 'hex')
  expect(rowsOf(units, 'csv', 'KR')).toEqual([['단지', '면적(㎡)', '가격']])
  const stock = bytesOf('8fa49569bab0c4de2c8fa4956996bc2c8ddd8cc9', 'hex')
  // The kana in ｺｰﾄﾞ are half-width, one byte each, among characters of two bytes.
  expect(rowsOf(stock, 'csv', 'JP')).toEqual([['商品ｺｰﾄﾞ', '商品名', '在庫']])
  expect(rowsOf(bytesOf('c4e3bac3', 'hex'), 'csv', 'CN')).toEqual([['你好']])
  // The words alone are valid GB18030 too, but the dash isn't.
  const thai = bytesOf('e2b7c3c8d1beb7ec2caad4c5d52c319635', 'hex')
  // 0x96 is the dash in windows-874. In GB18030, 0x96 and 0x35 would begin a character of four
  // bytes, but the file ends there.
  expect(rowsOf(thai, 'csv', 'TH')).toEqual([['โทรศัพท์', 'ชิลี', '1–5']])
})

// The signs in the last case are 0xa3 and 0xb3, which are Ł and ł in windows-1250.
test.each([
  [
    'Chinese, with few letters',
    '合计,电话,订单号\n尼泊尔卢比,件',
    'bacfbcc62cb5e7bbb02cb6a9b5a5bac50ac4e1b2b4b6fbc2acb1c82cbcfe',
  ],
  [
    'one Chinese word many times',
    `${'价格\n'.repeat(20)}价格`,
    `${'bcdbb8f10a'.repeat(20)}bcdbb8f1`,
  ],
  ['Chinese that is valid Big5', '房间,面积㎡\n客厅,51', 'b7bfbce42cc3e6bbfda94f0abfcdccfc2c3531'],
  ['Chinese with a letter of four bytes', '地址\n济南,£5', 'b5d8d6b70abcc3c4cf2c8130843535'],
  [
    'restaurants by their prices',
    `${'Japón,€€\n'.repeat(9)}Perú,€€€`,
    `${'4a6170f36e2c80800a'.repeat(9)}506572fa2c808080`,
  ],
  [
    'signs that are letters elsewhere',
    `${'£20,3 m³\n'.repeat(25)}£1`,
    `${'a332302c33206db30a'.repeat(25)}a331`,
  ],
])('a file stays readable on a Chinese or Western computer: %s', (_, text, hex) => {
  for (const region of ['CN', 'US'])
    expect(rowsOf(bytesOf(hex, 'hex'), 'csv', region).join('\n')).toBe(text)
})

// The letters that tell the encoding stand in the head alone, while the sign comes twenty times.
// Read as windows-1252, a94f would be ©O.
test.each([
  ['CN', '韩国,面积', 'baabb9fa2cc3e6bbfd0a', '51㎡', '3531a94f'],
  ['GR', 'Κίνα,Τιμή', 'cadfede12cd4e9ecde0a', '5€', '3580'],
])('a sign in each row makes no Western file of one from %s', (region, head, hex, cell, sign) => {
  const [first, ...others] = rowsOf(bytesOf(hex + `${sign}0a`.repeat(20), 'hex'), 'csv', region)
  expect([first!.join(), ...others.flat()]).toEqual([head, ...Array(20).fill(cell)])
})

test('a Western file whose only other letters are signs opens in every country', () => {
  // In other encodings these bytes are letters: 0x80 is Ђ in windows-1251, and 0xb0 is a
  // half-width ｰ in Shift_JIS.
  const file = bytesOf('69749273203235b043206120962062203580', 'hex')
  for (const region of ['JP', 'TW', 'KR', 'RU', 'PL'])
    expect(rowsOf(file, 'csv', region)).toEqual([['it’s 25°C a – b 5€']])
})

test('a long line without such letters holds nothing up', () => {
  const picture = 'A'.repeat(1e6)
  const startedAt = performance.now()
  expect(rowsOf(bytesOf(`\xe9\n${picture}`, 'latin1'), 'csv', 'FR')).toEqual([['é'], [picture]])
  // The bound is wide enough for a slow computer, yet work that grows with the square of the
  // line's length, here 10^12 steps, would exceed it.
  expect(performance.now() - startedAt).toBeLessThan(10_000)
})

test('UTF-8 that was cut in the middle of a letter is damaged in every country', () => {
  // Each of these characters has three bytes in UTF-8, so the last 市 keeps two of them.
  const cut = bytesOf('臺北市,高雄市,桃園市').subarray(0, -1)
  // Windows-1251 has a character for nearly every byte, so falling back to the region's encoding
  // would show nonsense instead of failing.
  for (const region of ['CN', 'TW', 'RU'])
    expect(() => readCsv(cut, 'csv', region)).toThrow('no known encoding')
})

test("a Korean file with a syllable that can't be decoded opens as no Chinese one", () => {
  const file = bytesOf(
    'c0ccb8a72cb5b5bdc32cb1ddbed70a94eeb9f02cbcadbfef2c31320ac0ccbfb5c8f12cbacebbea2c31330ab9dab9cebcf62cb4ebb1b82c31340ac3d6c1f6bfec2cc0cec3b52c31350ac1a4bfecbcba2cb1a4c1d62c31360ac7d1b0a1c0ce2cb4ebc0fc2c31370abcdbb0adc8a32cbfefbbea2c3138',
    'hex',
  )
  // Most pairs of bytes in this file are Chinese characters in GB18030, so an error is better than
  // opening it with wrong text.
  expect(() => readCsv(file, 'csv', 'KR')).toThrow('no known encoding')
})

test('a character that the encoding lacks fails the save, until the user agrees to another encoding', () => {
  const file = bytesOf('Mét', 'latin1')
  expect(() => save(file, set(1, 0, '中'))).toThrow('windows-1252')
  // `save` never sets `isUnicode`, so the draft is built by hand.
  const draft = { format: 'csv', rows: [['Mét'], ['中']], isUnicode: true } as const
  const saved = writeCsv(file, 'csv', draft as never)
  // The agreed encoding is UTF-8 with a byte order mark, and é is converted along with the new
  // text.
  expect(Buffer.from(saved).toString()).toBe('\ufeffMét\r\n中')
})

// The first file starts with the signature of a ZIP archive. The second has the mark of UTF-8, in
// which 0xff never occurs. The third has 201 rows of 10,000 fields, 2,010,000 in all.
test.each([
  ['type_mismatch', 'PK\x03\x04\0\0'],
  ['encoding_error', '\xef\xbb\xbf\xff'],
  ['too_large', `${','.repeat(9999)}\n`.repeat(201)],
])('an unusable file fails as %s', (code, text) => {
  expect(() => rowsOf(bytesOf(text, 'latin1'))).toThrow(expect.objectContaining({ code }))
})
