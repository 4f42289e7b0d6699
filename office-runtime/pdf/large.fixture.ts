/** PDFs made by hand. Their Chinese font is not embedded, so reading them takes the character maps. */

const FONT = `<< /Type /Font /Subtype /Type0 /BaseFont /STSong-Light /Encoding /UniGB-UCS2-H
  /DescendantFonts [<< /Type /Font /Subtype /CIDFontType0 /BaseFont /STSong-Light /W [1 95 500]
    /CIDSystemInfo << /Registry (Adobe) /Ordering (GB1) /Supplement 2 >>
    /FontDescriptor << /Type /FontDescriptor /FontName /STSong-Light /Flags 6 >> >>] >>`

/**
 * By default 200 pages of 40 lines. Lines are 18 points apart and start below 790, so they run
 * from 772 down to 70 and fit a page 842 high.
 */
export const largePdf = (pageCount = 200) =>
  pdfOf({
    pages: Array.from({ length: pageCount }, (_, page) => ({
      lines: Array.from(
        { length: 40 },
        (_, line) => `第${page + 1}页第${line + 1}行：本季度各地区的销售额均有增长，详见附表。`,
      ),
    })),
  })

interface Contents {
  /** `entries` go into the page's dictionary. */
  pages: { lines: string[]; entries?: string }[]
  catalog?: string
  /** They are numbered from 4. */
  objects?: string[]
}

export function pdfOf({ pages, catalog = '', objects = [] }: Contents): Buffer {
  // The catalog, the page tree and the font are 1 to 3, then come the extra objects, then two
  // numbers per page: the page and its content. With one extra object, the first page is 5, its
  // content 6, and the second page 7.
  const numberOf = (page: number) => 4 + objects.length + 2 * page
  const kids = pages.map((_, page) => `${numberOf(page)} 0 R`).join(' ')
  const all = [
    `<< /Type /Catalog /Pages 2 0 R ${catalog} >>`,
    `<< /Type /Pages /Kids [${kids}] /Count ${pages.length} /MediaBox [0 0 595 842]
      /Resources << /Font << /Song 3 0 R >> >> >>`,
    FONT,
    ...objects,
    ...pages.flatMap(({ lines, entries = '' }, page) => {
      // The font's encoding reads two bytes per character, high byte first. The `'` operator goes
      // to the next line before it shows the text.
      const shown = lines.map(
        line => `<${Buffer.from(line, 'utf16le').swap16().toString('hex')}> '`,
      )
      return [
        `<< /Type /Page /Parent 2 0 R /Contents ${numberOf(page) + 1} 0 R ${entries} >>`,
        streamOf(`BT /Song 12 Tf 18 TL 60 790 Td ${shown.join('\n')} ET`),
      ]
    }),
  ]
  let file = '%PDF-1.7\n'
  let table = `xref\n0 ${all.length + 1}\n0000000000 65535 f \n`
  for (const [index, object] of all.entries()) {
    // An entry must be exactly 20 bytes, hence the space before the line end. The offset is taken
    // before the object is added: the first is 9, the length of the header line.
    table += `${String(file.length).padStart(10, '0')} 00000 n \n`
    file += `${index + 1} 0 obj\n${object}\nendobj\n`
  }
  const trailer = `trailer\n<< /Size ${all.length + 1} /Root 1 0 R >>\nstartxref\n${file.length}\n%%EOF\n`
  return Buffer.from(file + table + trailer, 'latin1')
}

/**
 * Characters are counted as bytes, so the content must stay within Latin-1.
 */
export const streamOf = (content: string, entries = '') =>
  `<< /Length ${content.length} ${entries} >>\nstream\n${content}\nendstream`
