/** What floats above a sheet's cells: pictures, charts, and frames for all else. */
import { readChart } from '../../package/chart'
import type { OfficePackage } from '../../package/package'
import type { Theme } from '../../package/theme'
import { child, descendants, type XmlNode } from '../../package/xml'
import type { Corner, Drawing, DrawingContent, Sheet, Workbook } from '../model'
import { cover } from './sheet'
import { isOn, numberOf } from './values'

/**
 * An inch has 914,400 of these units, and 96 pixels.
 */
const EMU_PER_PIXEL = 9525
/** The chart of a chart sheet fills the window, and often states no size. */
const WHOLE_SHEET = { width: 900, height: 560 }
/** Chromium goes by a bitmap's bytes where its name lies. */
const PICTURE = /\.(png|jpe?g|gif|bmp|webp)$/i

interface DrawingContext {
  file: OfficePackage
  theme: Theme
  pictures: Workbook['pictures']
}

/**
 * Reads the anchors one after another, so the drawings keep the file's order. Pictures aren't
 * returned but added to the context's record, and each drawing refers to its picture by name.
 */
export async function readDrawings(part: string, sheet: Sheet, context: DrawingContext) {
  const { file, theme, pictures } = context
  // Only parts that are in the package stay, so a name found here can be read. An unknown id finds
  // nothing, and its drawing becomes a frame.
  const targets = new Map(
    (await file.relationships(part))
      .filter(one => !one.isExternal && file.has(one.target))
      .map(one => [one.id, one.target]),
  )
  // Made once for all anchors, as it adds up the sizes of every row and column.
  const place = createPlacer(sheet)
  const drawings: Drawing[] = []
  for (const anchor of (await file.xml(part)).children.map(chosen)) {
    const properties = descendants(anchor, 'xdr:cNvPr')[0]?.attributes
    if (!properties || isOn(properties.hidden)) continue
    // Only a box without both width and height is left out: a level line has no height and must
    // stay.
    const drawing = { name: properties.name ?? '', ...place(anchor) }
    // Filtered rows take their pictures with them.
    if (!drawing.box.width && !drawing.box.height) continue
    drawings.push({ ...drawing, ...(await readContent(anchor)) })
    // The lower right corner can lie beyond the sheet's counts, as the axes go on past them.
    cover(sheet, drawing.to.row, drawing.to.column)
  }
  return drawings

  async function readContent(anchor: XmlNode): Promise<DrawingContent> {
    const parts = anchor.children.map(chosen)
    const find = (name: string) => parts.find(one => one.name === name)
    if (find('xdr:pic')) return readPicture(find('xdr:pic')!)
    const data = child(find('xdr:graphicFrame'), 'a:graphic', 'a:graphicData')
    // The newer chart kind (`chartex`) matches too, but without a `c:chart` element it gets no
    // name and ends as an empty chart frame, like a chart that readChart gives nothing for.
    if (/chart(ex)?$/.test(data?.attributes.uri ?? '')) {
      const name = targets.get(child(data, 'c:chart')?.attributes['r:id'] ?? '')
      const chart = name && readChart(await file.xml(name), { theme })
      return chart ? { kind: 'chart', chart } : { kind: 'frame', what: 'chart', text: '' }
    }
    return { kind: 'frame', what: data ? 'object' : 'shape', text: data ? '' : textOf(anchor) }
  }

  // The type comes from the part's file name alone: "image1.JPG" gives "jpeg". A format outside
  // the list, such as EMF, becomes a frame.
  async function readPicture(picture: XmlNode): Promise<DrawingContent> {
    const name = targets.get(descendants(picture, 'a:blip')[0]?.attributes['r:embed'] ?? '')
    const type = name?.match(PICTURE)?.[1]?.toLowerCase().replace('jpg', 'jpeg')
    if (!name || !type) return { kind: 'frame', what: 'picture', text: '' }
    // A part that is already in the record is neither read nor encoded again, however many
    // drawings show it.
    pictures[name] ??=
      `data:image/${type};base64,${Buffer.from(await file.bytes(name)).toString('base64')}`
    return { kind: 'picture', picture: name }
  }
}

/**
 * Takes the first element of the preferred branch in place of the wrapper, so that the lookups by
 * name find it. Other nodes come back as they are.
 */
function chosen(node: XmlNode): XmlNode {
  return (node.name === 'mc:AlternateContent' && child(node, 'mc:Choice')?.children[0]) || node
}

/**
 * Each paragraph is a line. Its runs are joined without a space, since a change of font can split
 * a word.
 */
function textOf(anchor: XmlNode): string {
  const lineOf = (paragraph: XmlNode) => descendants(paragraph, 'a:t').map(one => one.text)
  const lines = descendants(anchor, 'a:p').map(paragraph => lineOf(paragraph).join(''))
  return lines.join('\n').trim()
}

/** An anchor gives two corners, or one corner and a size, or a position and a size. The grid needs all of them. */
function createPlacer(sheet: Sheet) {
  // A hidden row counts as 0 pixels, while one without a stated height gets the usual one from
  // createAxis.
  const rows = createAxis(sheet.rowCount, sheet.defaultRowHeight, index =>
    sheet.rowData[index]?.hd ? 0 : sheet.rowData[index]?.h,
  )
  const columns = createAxis(sheet.columnCount, sheet.defaultColumnWidth, index =>
    sheet.columnData[index]?.hd ? 0 : sheet.columnData[index]?.w,
  )
  // A missing, unreadable or negative number counts as 0, so positions never lie before the first
  // cell.
  const whole = (text?: string) => Math.max(Math.floor(numberOf(text) ?? 0), 0)
  const pixels = (emu?: string) => Math.round(whole(emu) / EMU_PER_PIXEL)

  return (anchor: XmlNode): Pick<Drawing, 'from' | 'to' | 'box'> => {
    const position = child(anchor, 'xdr:pos')?.attributes
    const extent = child(anchor, 'xdr:ext')?.attributes
    const start = pointOf(child(anchor, 'xdr:from')) ?? {
      x: pixels(position?.x),
      y: pixels(position?.y),
    }
    // The size of the whole sheet stands in for a size of 0 too, but only at an anchor with a
    // position. One with a corner and no size stays empty and is left out by readDrawings.
    const end = pointOf(child(anchor, 'xdr:to')) ?? {
      x: start.x + (pixels(extent?.cx) || (position ? WHOLE_SHEET.width : 0)),
      y: start.y + (pixels(extent?.cy) || (position ? WHOLE_SHEET.height : 0)),
    }
    const [width, height] = [Math.max(end.x - start.x, 0), Math.max(end.y - start.y, 0)]
    const box = { left: start.x, top: start.y, width, height }
    // Both corners are worked out anew from the pixels, so they agree with the box whichever kind
    // of anchor it was.
    return {
      from: cornerAt(start.x, start.y),
      to: cornerAt(start.x + width, start.y + height),
      box,
    }
  }

  function pointOf(marker: XmlNode | undefined) {
    const field = (name: string) => child(marker, `xdr:${name}`)?.text
    if (!marker) return undefined
    return {
      x: columns.positionOf(whole(field('col')), pixels(field('colOff'))),
      y: rows.positionOf(whole(field('row')), pixels(field('rowOff'))),
    }
  }

  function cornerAt(x: number, y: number): Corner {
    const [row, rowOffset] = rows.lineAt(y)
    const [column, columnOffset] = columns.lineAt(x)
    return { row, column, rowOffset, columnOffset }
  }
}

/** The rows or the columns. Those beyond the count have the usual size. */
function createAxis(count: number, usual: number, sizeOf: (index: number) => number | undefined) {
  // Holds where each line starts, and last where the final one ends: three rows of 20 give 0, 20,
  // 40, 60.
  const starts = [0]
  for (let index = 0; index < count; index++) starts.push(starts[index]! + (sizeOf(index) ?? usual))
  const startOf = (index: number) => starts[index] ?? starts[count]! + (index - count) * usual

  return {
    // An offset can't reach past its own line: row 1 of those three with an offset of 30 ends at
    // 40, not 50.
    positionOf: (index: number, offset: number) =>
      Math.min(startOf(index) + offset, startOf(index + 1)),

    lineAt(position: number): [index: number, offset: number] {
      const beyond = Math.max(Math.floor((position - starts[count]!) / usual), 0)
      // Hidden lines share their start with the next one, and the last match is the one that
      // shows. Past the end, whole lines of the usual size are added: with three rows of 20,
      // position 105 gives 3 + 2 = 5 and an offset of 5.
      const index = starts.findLastIndex(start => start <= position) + beyond
      return [index, position - startOf(index)]
    },
  }
}
