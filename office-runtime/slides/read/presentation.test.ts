/*
 * Opens the sample deck, as it is or with some parts changed, and compares what the reader made of
 * it with fixed values. Most tests go through `openDeck` and look a shape up by its slide, counted
 * from 0, and its id. Added shapes have ids of their own, such as 9, so that they can be found the
 * same way. Tests that need the raw bytes of a file call `openModel` directly, and the one for
 * preset outlines needs no deck at all. Lengths are expected in points, of which each is 12,700
 * units in the file.
 */
import { expect, test } from 'vitest'
import { partsOf, zipOf } from '../../package/archives.fixture.ts'
import { adding, openDeck, SAMPLE, shapeXml, type Variation } from '../decks.fixture.ts'
import { type ChartFrame, type Group, type KeptFrame, type Table, textOfBody } from '../model.ts'
import { openModel } from '../open-model.ts'
import { PRESETS, presetOutline } from '../outlines/presets.ts'

/**
 * 100 by 50 points at the origin. The outlines and the turned text box expected below are worked
 * out from this size.
 */
const BOX = '<a:xfrm><a:off x="0" y="0"/><a:ext cx="1270000" cy="635000"/></a:xfrm>'

test('placeholders take their place and style from the layout and the master', async () => {
  const deck = await openDeck()
  const title = deck.shape(0, '2')
  expect(title.frame).toMatchObject({ x: 80, y: 150, width: 640, height: 110 })
  expect(title.text).toMatchObject({ anchor: 'bottom' })
  expect(title.text!.paragraphs[0]!.runs).toEqual([
    {
      text: '2026 年度业务回顾',
      font: '"Georgia", "微软雅黑", sans-serif',
      size: 48,
      color: '#FFFFFF',
      bold: true,
    },
  ])
  expect(deck.shape(1, '2').frame).toMatchObject({ x: 60, y: 30 })

  const { paragraphs } = deck.shape(1, '3').text!
  expect(paragraphs.map(one => one.bullet?.text)).toEqual(['•', '–', '•', '1.', '2.', '•'])
  // The file's size of 18 is shrunk to 92.5%. Numbers are compared exactly, so the product is
  // written out rather than rounded.
  expect(paragraphs[1]).toMatchObject({ marginLeft: 54, runs: [{ size: 18 * 0.925 }] })
  expect(paragraphs[5]!.runs[1]).toMatchObject({ color: '#2563EB', underline: true })
})

test('slides share the shapes of their layout and master, unless those are hidden', async () => {
  const deck = await openDeck()
  const { backdrops } = deck
  const slides = deck.slides()
  const names = slides.map(slide => backdrops[slide.backdrop]!.map(shape => shape.name).join())
  expect(names.slice(0, 2)).toEqual(['远山,近山,太阳', '色条,页脚'])
  // The deck has more slides than this: those with the same layout, master, colours and background
  // share one entry.
  expect(backdrops).toHaveLength(2)
  expect(slides[0]!.background).toMatchObject({ kind: 'gradient', angle: 45 })
  expect(slides[1]!.background).toEqual({ kind: 'solid', color: '#FFFFFF' })
})

test('shape styles, groups, pictures, charts and what cannot be drawn', async () => {
  const deck = await openDeck()
  // The empty object accepts any second stop, but there must be exactly two.
  expect(deck.shape(2, '4').fill).toMatchObject({ stops: [{ color: '#0EA5A4' }, {}] })
  expect(deck.shape(2, '4').text!.paragraphs[0]!.runs[0]!.color).toBe('#FFFFFF')
  expect(deck.shape(2, '6').line).toMatchObject({ color: '#64748B', width: 2, tail: 'triangle' })
  // A shape inside a group can have its text edited, but can't be moved, resized or deleted on its
  // own.
  expect(deck.shape<Group>(2, '10').shapes[1]).toMatchObject({
    frame: { x: 212, y: 0, width: 228, height: 64 },
    can: { editText: true, move: false, resize: false, delete: false },
  })
  expect(deck.shape(1, '4').fill).toMatchObject({
    picture: 'ppt/media/image1.png',
    crop: { left: 0.2, top: 0 },
  })
  expect(deck.shape<ChartFrame>(4, '3').chart.series).toHaveLength(2)
  expect(deck.shape<KeptFrame>(4, '4').what).toBe('diagram')
})

test('a damaged chart shows as a frame', async () => {
  // The cut leaves XML that can't be parsed. Unlike a broken slide, a broken chart must not fail
  // the open.
  const deck = await openDeck({ 'charts/chart1.xml': xml => xml.slice(0, 300) })
  expect(deck.shape(4, '3')).toMatchObject({ kind: 'kept', what: 'chart' })
})

// The second case removes the style's definition from the file, so the reader has to know it by
// itself. Both cases must give the same look.
test.each<[string, Variation]>([
  ['the file holds', {}],
  [
    'only PowerPoint knows',
    { 'tableStyles.xml': xml => xml.replace(/<a:tblStyle .*tblStyle>/, '') },
  ],
])('a table has the style that %s', async (_, variation) => {
  const { rows } = (await openDeck(variation)).shape<Table>(3, '3')
  const [heading, odd, even, again] = rows.map(row => row.cells[0]!)
  expect(heading!.fill).toEqual({ kind: 'solid', color: '#2563EB' })
  expect(heading!.text.paragraphs[0]!.runs[0]).toMatchObject({ color: '#FFFFFF', bold: true })
  // Rows after the heading alternate between two fills: the first and third are alike, the second
  // differs.
  expect(odd!.fill).toEqual(again!.fill)
  expect(odd!.fill).not.toEqual(even!.fill)
  // Written as column+span. The first cell covers columns 0 and 1, so the next one listed starts
  // at 2.
  expect(rows[5]!.cells.map(cell => `${cell.column}+${cell.columnSpan}`)).toEqual([
    '0+2',
    '2+1',
    '3+1',
  ])
})

test('a custom outline follows its formulas and arcs', async () => {
  // In a box 100 wide `half` is 100 × 1 / 2 = 50. The arc starts at `cd2`, half a turn, and goes
  // on for another half.
  const geometry = `<a:custGeom><a:gdLst><a:gd name="half" fmla="*/ w 1 2"/></a:gdLst><a:pathLst><a:path>
    <a:moveTo><a:pt x="0" y="b"/></a:moveTo><a:arcTo wR="half" hR="h" stAng="cd2" swAng="cd2"/><a:close/>
    </a:path></a:pathLst></a:custGeom>`
  const deck = await openDeck(adding(shapeXml(9, BOX + geometry)))
  // The half turn comes out as two quarter arcs, from the left edge over the middle of the top to
  // the right edge.
  expect(deck.shape(0, '9').outline[0]!.d).toBe('M0 50A50 50 0 0 1 50 0A50 50 0 0 1 100 50Z')
})

test('a long outline and a long table are whole and in order', async () => {
  // Counting from 1 makes each point and each row different, so a lost or swapped one shows.
  const numbers = Array.from({ length: 250 }, (_, at) => at + 1)
  const points = numbers.map(x => `<a:lnTo><a:pt x="${x * 12_700}" y="0"/></a:lnTo>`).join('')
  const geometry = `<a:custGeom><a:pathLst><a:path>${points}</a:path></a:pathLst></a:custGeom>`
  const cell = (text: number) =>
    `<a:tc><a:txBody><a:p><a:r><a:t>${text}</a:t></a:r></a:p></a:txBody></a:tc>`
  const rows = numbers.map(text => `<a:tr h="0">${cell(text)}</a:tr>`).join('')
  const columns = '<a:tblGrid><a:gridCol w="0"/></a:tblGrid>'
  const table = `<p:graphicFrame><p:nvGraphicFramePr><p:cNvPr id="10"/></p:nvGraphicFramePr><a:graphic>
    <a:graphicData><a:tbl>${columns}${rows}</a:tbl></a:graphicData></a:graphic></p:graphicFrame>`
  const deck = await openDeck(adding(shapeXml(9, BOX + geometry) + table))
  // The path has no `a:moveTo`, so it is expected to start at the origin.
  const drawn = numbers.map(x => `L${x} 0`).join('')
  expect(deck.shape(0, '9').outline[0]!.d).toBe(`M0 0${drawn}`)
  const read = deck.shape<Table>(0, '10').rows.map(row => textOfBody(row.cells[0]!.text))
  expect(read).toEqual(numbers.map(String))
})

test('dashes, gradients, turned text and links look as the file says', async () => {
  // The rectangle shrinks to a point at the middle of the bottom edge, hence the centre of 0.5 and
  // 1.
  const gradient = `<a:gradFill><a:gsLst><a:gs pos="0"><a:srgbClr val="FFFF00"/></a:gs></a:gsLst>
    <a:path path="circle"><a:fillToRect l="50000" t="100000" r="50000"/></a:path></a:gradFill>`
  const line = `<a:ln><a:solidFill><a:srgbClr val="FF0000"/></a:solidFill>
    <a:custDash><a:ds d="600000" sp="300000"/></a:custDash></a:ln>`
  // The extension says which colour the link has: `tx` keeps the white of the run, `hlink` takes
  // the theme's colour for links.
  const link = (
    color: string,
  ) => `<a:p><a:r><a:rPr><a:solidFill><a:srgbClr val="FFFFFF"/></a:solidFill>
    <a:hlinkClick r:id="rId1"><a:extLst><a:ext uri="{A12FA001-AC4F-418D-AE19-62706E023703}">
    <ahyp:hlinkClr xmlns:ahyp="http://schemas.microsoft.com/office/drawing/2018/hyperlinkcolor" val="${color}"/>
    </a:ext></a:extLst></a:hlinkClick></a:rPr><a:t>link</a:t></a:r></a:p>`
  const xml = shapeXml(9, BOX + gradient + line, link('tx') + link('hlink'))
  // A quarter turn, and two columns that are 254000 / 12,700 = 20 points apart.
  const body = '<a:bodyPr rot="5400000" numCol="2" spcCol="254000"/>'
  const shape = (await openDeck(adding(xml.replace('<a:bodyPr/>', body)))).shape(0, '9')
  // The turned box swaps its sides but keeps its centre at 50, 25. With a width of 50 and a height
  // of 100 it begins at 50 - 25 = 25 and 25 - 50 = -25.
  expect(shape).toMatchObject({
    fill: { centre: { x: 0.5, y: 1 } },
    line: { dash: [6, 3] },
    text: { columnGap: 20, box: { x: 25, y: -25, width: 50, height: 100, rotation: 90 } },
  })
  const colors = shape.text!.paragraphs.map(({ runs }) => runs[0]!.color)
  expect(colors).toEqual(['#FFFFFF', '#2563EB'])
})

test('every preset shape can be drawn, whatever its handles', () => {
  // Each value is given to all five handles at once: zero, a usual one, one far below zero and one
  // far too large. The empty object below tries a shape's own defaults.
  const handles = [0, 50_000, -200_000, 21_600_000].map(value =>
    Object.fromEntries([1, 2, 3, 4, 5].map(index => [`adj${index}`, value])),
  )
  // `JSON.stringify` writes a number that is NaN or infinite as null, while inside the text of a
  // path it stays readable, so both forms are looked for.
  const isBroken = (name: string) =>
    [{}, ...handles].some(one =>
      /NaN|Infinity|undefined|null/.test(JSON.stringify(presetOutline(name, 100, 50, one))),
    )
  // Comparing lists makes a failure name the broken shapes.
  expect([...PRESETS.keys()].filter(isBroken)).toEqual([])
})

test('the page gets pictures on request, and no other part', async () => {
  const deck = await openDeck()
  const picture = (name: string) => deck.answer({ type: 'picture', picture: name })
  const { bytes } = (await picture('ppt/media/image1.png')) as { bytes: Uint8Array }
  expect(Buffer.from(bytes)).toEqual((await partsOf(SAMPLE))['ppt/media/image1.png'])
  // The part exists, but is no picture, so the answer is null.
  expect(await picture('ppt/presentation.xml')).toBeNull()
})

// `rId99` leads nowhere, and `rId3` makes two entries lead to the same part.
test.each<[string, string, Variation]>([
  ['a broken slide', 'corrupted', { 'slides/slide3.xml': xml => xml.slice(0, -20) }],
  [
    'a slide without a part',
    'corrupted',
    { 'presentation.xml': xml => xml.replace('rId4', 'rId99') },
  ],
  [
    'two slides in one part',
    'corrupted',
    { 'presentation.xml': xml => xml.replace('rId4', 'rId3') },
  ],
  ['another kind of document', 'type_mismatch', { 'presentation.xml': () => '<workbook/>' }],
])('%s fails the open', async (_, code, variation) => {
  await expect(openDeck(variation)).rejects.toMatchObject({ code })
})

test('a cut file and a ZIP bomb fail the open', async () => {
  const open = (bytes: Uint8Array<ArrayBuffer>) =>
    openModel({ bytes, editable: true, tellPage() {} })
  // A ZIP file keeps its directory at the end, which the cut takes away.
  await expect(open(SAMPLE.slice(0, 9000))).rejects.toMatchObject({ code: 'corrupted' })
  // 21 million spaces pack to very little, so only the unpacked size can give this part away.
  const bomb = { ...(await partsOf(SAMPLE)), 'ppt/slides/slide2.xml': Buffer.alloc(21e6, ' ') }
  await expect(open(await zipOf(bomb))).rejects.toMatchObject({ code: 'too_large' })
})
