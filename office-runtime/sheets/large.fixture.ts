/** A large workbook: in each row two texts, seven numbers and their sum. */
import { workbookOf } from './workbooks.fixture'

const COLUMNS = 'ABCDEFGHIJ'

export function largeWorkbook(cellCount = 100_000) {
  const rows = Array.from({ length: cellCount / COLUMNS.length }, (_, at) => at + 1)
  const regions = ['华东', '华南', '华北', '西南']
  const strings = [...regions, ...rows.map(row => `订单 ${row}`)]
  return workbookOf({
    sheet: `<dimension ref="A1:J${rows.length}"/><sheetData>${rows.map(rowXml).join('')}</sheetData>`,
    sharedStrings: strings.map(text => `<si><t>${text}</t></si>`).join(''),
  })

  function rowXml(row: number): string {
    const numbers = [2, 3, 4, 5, 6, 7, 8].map(column => (row * column * 7919) % 10_007)
    const sum = numbers.reduce((total, number) => total + number)
    const cells = [
      ` t="s"><v>${regions.length + row - 1}</v>`,
      ` t="s"><v>${row % regions.length}</v>`,
      ...numbers.map(number => `><v>${number}</v>`),
      `><f>SUM(C${row}:I${row})</f><v>${sum}</v>`,
    ]
    const xml = cells.map((cell, at) => `<c r="${COLUMNS[at]}${row}"${cell}</c>`)
    return `<row r="${row}" spans="1:10">${xml.join('')}</row>`
  }
}

/** 16,000 formulas, of which half are sums. */
export function largeCalculation(): Promise<Uint8Array> {
  const rows = Array.from({ length: 8000 }, (_, index) => {
    const row = index + 1
    const formulas = [`A${row}*B${row}`, `SUM(A${row}:B${row + 9})`]
    return `<row><c><v>${row}</v></c><c><v>2</v></c>${formulas.map(formula => `<c><f>${formula}</f><v>0</v></c>`).join('')}</row>`
  })
  return workbookOf({ sheet: `<sheetData>${rows.join('')}</sheetData>` })
}
