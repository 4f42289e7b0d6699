/*
 * Checks which levels, looks and links pasted text keeps when it comes from another deck or box.
 * The tests build slides from small pieces of XML, and take the `carried` JSON either from `carry`
 * or from a list written by hand. They pass it to a replaceText edit and compare the XML that is
 * saved. Where `copied` names a piece of the same deck, a copy call with that name has to come
 * before the edit. The name 'other' has no such call, and stands for text from another deck.
 */
import { expect, test } from 'vitest'
import { adding, openDeck, shapeXml, type Variation } from '../decks.fixture.ts'
import { textOfBody } from '../model.ts'
import { carry } from '../page/text-changes.ts'

const run = (text: string, style = '') => `<a:r>${style}<a:t>${text}</a:t></a:r>`
const paragraph = (...content: string[]) => `<a:p>${content.join('')}</a:p>`
const fill = (color: string) => `<a:solidFill>${color}</a:solidFill>`
const srgb = (val: string) => fill(`<a:srgbClr val="${val}"/>`)
const linked = (id: string) => `<a:hlinkClick r:id="${id}"/>`
/**
 * Sizes are in hundredths of a point, so 1400 is 14 points.
 */
const [LEVEL, SMALL] = ['<a:pPr lvl="1"/>', '<a:rPr sz="1400"/>']
/**
 * Adds the relationship that `linked('rId9')` refers to, just before the closing tag. Its address
 * has an escaped ampersand, to show that it is still escaped exactly once after the paste.
 */
const LINKS: Variation = {
  'slides/_rels/slide1.xml.rels': xml =>
    xml.replace(
      '</Rel',
      '<Relationship Id="rId9" Type="/hyperlink" Target="https://a.example/?b&amp;c" TargetMode="External"/></Rel',
    ),
}

/**
 * Pastes at the start of a new shape that holds only `place`. Returns the XML of the shape's
 * paragraphs and the relationships of its slide, and checks on the way that the edit is accepted
 * and can be undone.
 */
async function pasteInto(place: string, text: string, carried: string) {
  const deck = await openDeck(adding(shapeXml(9, '', place)))
  const target = { slide: 0, el: '9' }
  const op = { op: 'replaceText' as const, target, from: 0, to: 0, text, copied: 'other', carried }
  expect(deck.edit(op).refused).toBeUndefined()
  const { part } = await deck.save()
  // The greedy start runs to the last `<a:bodyPr/>` it can reach, so that the body is the added
  // shape's and not that of one before it.
  const [, body] = part('slides/slide1.xml').match(/.*<a:bodyPr\/>(.*)<\/p:txBody>/)!
  // After the undo no part may count as changed, so a relationship that was added for a link has
  // to go as well.
  deck.call({ type: 'undo' })
  expect((await deck.save()).changed).toEqual([])
  return { body: body!, links: part('slides/_rels/slide1.xml.rels') }
}

test('what is copied in one deck keeps its levels, looks, links and line breaks in another, in its new size', async () => {
  const theme = fill('<a:schemeClr val="tx1"/>')
  const source = [
    paragraph(run('m'), run('2', '<a:rPr sz="4000" b="1" baseline="30000"/>'), run('甲')),
    paragraph(
      LEVEL,
      run('红', `<a:rPr i="1" u="sng">${srgb('CC0000')}</a:rPr>`),
      '<a:br/>',
      run('白', `<a:rPr>${srgb('FFFFFF')}</a:rPr>`),
      run('黑', `<a:rPr>${theme}</a:rPr>`),
    ),
    paragraph(run('链接', `<a:rPr>${linked('rId9')}</a:rPr>`)),
    paragraph(run('尾')),
  ]
  const deck = await openDeck({ ...adding(shapeXml(8, '', source.join(''))), ...LINKS })
  const { paragraphs } = deck.shape(0, '8').text!
  // Cuts off the 尾 of the last paragraph but keeps the line feed before it. The copied text is
  // thus 12 characters long and ends with a line feed, which is why an empty paragraph is expected
  // at the end.
  const text = textOfBody({ paragraphs }).slice(0, -1)
  const carried = JSON.stringify(carry(paragraphs, { from: 0, to: text.length }))
  const place = paragraph(SMALL.replace('a:rPr', 'a:endParaRPr'))
  // The clipboard's plain text has a line feed for the line break. `fromElsewhere` makes the same
  // change before it compares, then goes on with the carried text, so the break comes out as an
  // `a:br` and not as a new paragraph.
  const { body, links } = await pasteInto(place, text.replaceAll('\v', '\n'), carried)
  const [, id, address] = /Id="(link-[^"]*)"[^>]* Target="([^"]*)" TargetMode="External"/.exec(
    links,
  )!
  expect(address).toBe('https://a.example/?b&amp;c')
  const end = '<a:endParaRPr sz="1400"/>'
  // The end properties are cut out first, so that it doesn't matter which paragraphs have them. Of
  // the looks, bold, italics, underline, raised digits and red are expected to stay, while 40
  // points, white and the theme's colour give way to the 14 points of the place.
  expect(body.replaceAll(end, '')).toBe(
    paragraph(
      run('m', SMALL),
      run('2', '<a:rPr sz="1400" b="1" baseline="30000"/>'),
      run('甲', SMALL),
    ) +
      paragraph(
        LEVEL,
        run('红', `<a:rPr sz="1400" i="1" u="sng">${srgb('CC0000')}</a:rPr>`),
        `<a:br>${SMALL}</a:br>`,
        run('白', SMALL),
        run('黑', SMALL),
      ) +
      paragraph(run('链接', `<a:rPr sz="1400">${linked(id!)}</a:rPr>`)) +
      paragraph(),
  )
})

// Both words have the size and the blue in common, so `withoutCommonLook` drops these. Only 乙 is
// bold, so its `b` differs within the line and is kept.
test('in another box of its deck, a copied line keeps its bold words, but neither its size nor its colour', async () => {
  const blue = srgb('1F4EC8')
  const line = paragraph(
    run('甲', `<a:rPr sz="4000">${blue}</a:rPr>`),
    run('乙', `<a:rPr sz="4000" b="1">${blue}</a:rPr>`),
  )
  const deck = await openDeck(adding(shapeXml(8, '', line) + shapeXml(9, '', paragraph())))
  const [source, target] = [
    { slide: 0, el: '8' },
    { slide: 0, el: '9' },
  ] as const
  const carried = JSON.stringify(carry(deck.shape(0, '8').text!.paragraphs, { from: 0, to: 2 }))
  deck.call({ type: 'copy', name: 'line', target: source, from: 0, text: '甲乙' })
  const op = 'replaceText'
  deck.edit({ op, target, from: 0, to: 0, text: '甲乙', copied: 'line', carried })
  const pasted = paragraph(run('甲'), run('乙', '<a:rPr b="1"/>'))
  expect((await deck.save()).part('slides/slide1.xml')).toContain(pasted)
})

// With the same colour, the three parts look like the three they replace, and each takes the style
// of its counterpart. With another colour they don't match, but the sizes 1400 and 2800 both occur
// in the replaced text, so the copied ones are kept.
test.each([
  ['the same colour', fill('<a:schemeClr val="accent2"/>'), fill('<a:schemeClr val="accent2"/>')],
  ['another colour', srgb('00AA00'), srgb('CC0000')],
])("a card's price that is pasted over one in %s stays large", async (_, old, after) => {
  const price = (amount: string, color: string) =>
    paragraph(
      run('ab ', SMALL),
      run(amount, `<a:rPr sz="2800" b="1">${color}</a:rPr>`),
      run(' €', SMALL),
    )
  const copied = price('89', after)
  const deck = await openDeck(adding(shapeXml(8, '', copied) + shapeXml(9, '', price('99', old))))
  const [op, text] = ['replaceText' as const, 'ab 89 €']
  const carried = JSON.stringify(
    carry(deck.shape(0, '8').text!.paragraphs, { from: 0, to: text.length }),
  )
  deck.call({ type: 'copy', name: 'price', target: { slide: 0, el: '8' }, from: 0, text })
  const target = { slide: 0, el: '9' }
  deck.edit({ op, target, from: 0, to: text.length, text, copied: 'price', carried })
  // Three pieces mean that the XML occurs twice, once in the source and once in the box that was
  // pasted into.
  expect((await deck.save()).part('slides/slide1.xml').split(copied)).toHaveLength(3)
})

test.each<[string, string, { slide: number; el: string }]>([
  ['a whole line, on another slide', '甲乙\n', { slide: 1, el: '2' }],
  ['a whole line, in its own box', '甲乙\n', { slide: 0, el: '8' }],
  ['the linked word alone', '乙', { slide: 0, el: '9' }],
])('a copied link leads to the same address: %s', async (_, text, target) => {
  // The word also has a link for the mouse resting on it. The pattern below allows nothing but the
  // click link in the pasted properties, so the other one must not come along.
  const links = linked('rId9') + linked('rId9').replace('Click', 'MouseOver')
  const line = paragraph(run('甲'), run('乙', `<a:rPr>${links}</a:rPr>`)) + paragraph()
  const source = shapeXml(8, '', line) + shapeXml(9, '', paragraph())
  const deck = await openDeck({ ...adding(source), ...LINKS })
  // The copied range starts at 0 for the whole line, and at 1 for 乙 alone.
  const from = '甲乙'.indexOf(text[0]!)
  const { paragraphs } = deck.shape(0, '8').text!
  const carried = JSON.stringify(carry(paragraphs, { from, to: from + text.length }))
  deck.call({ type: 'copy', name: 'line', target: { slide: 0, el: '8' }, from, text })
  deck.edit({ op: 'replaceText', target, from: 0, to: 0, text, copied: 'line', carried })
  const { part } = await deck.save()
  // Slides count from 0 in a target but from 1 in file names: slide 1 is slides/slide2.xml, with
  // its links in slides/_rels/slide2.xml.rels.
  const name = `slides/slide${target.slide + 1}.xml`
  const [, id] = /<a:rPr><a:hlinkClick r:id="(link-[^"]+)"\/><\/a:rPr>/.exec(part(name))!
  expect(part(`${name.replace('/', '/_rels/')}.rels`)).toContain(`Id="${id}"`)
})

test('a copied numbered list keeps its numbers in another deck, whatever sign the lines there have', async () => {
  const number = '<a:buAutoNum type="arabicPeriod"/>'
  const [first, second] = ['甲', '乙'].map(text => paragraph(`<a:pPr>${number}</a:pPr>`, run(text)))
  const deck = await openDeck(adding(shapeXml(8, '', first! + second!)))
  const carried = JSON.stringify(
    carry(deck.shape(0, '8').text!.paragraphs, { from: 0, to: '甲\n乙'.length }),
  )
  const sign = '<a:buFont typeface="Wingdings"/><a:buChar char="l"/><a:tabLst/>'
  const { body } = await pasteInto(paragraph(`<a:pPr>${sign}</a:pPr>`), '甲\n乙', carried)
  // The sign is replaced by the number, and Wingdings by the theme's font, since it would show
  // signs in place of digits. The tab list of the place stays, and has to come after the
  // numbering.
  const own = `<a:pPr><a:buFont typeface="+mj-lt"/>${number}<a:tabLst/></a:pPr>`
  expect(body).toBe(paragraph(own, run('甲')) + paragraph(own, run('乙')))
})

test('in a new line, what comes from another deck is plain also where the line above ends in red', async () => {
  const red = `<a:rPr b="1">${srgb('CC0000')}</a:rPr>`
  const end = red.replaceAll('a:rPr', 'a:endParaRPr')
  const lines = paragraph(run('甲乙'), run('丙', red)) + paragraph(end)
  const deck = await openDeck(adding(shapeXml(9, '', lines)))
  const carried = JSON.stringify([{ runs: [{ text: '丁' }] }])
  const [op, target] = ['replaceText' as const, { slide: 0, el: '9' }]
  // Position 4 is the empty second line, after three letters and a line feed. Its end properties
  // equal the style of 丙, so it counts as a new line, and 丁 takes the style of the longest run
  // above, the plain 甲乙.
  deck.edit({ op, target, from: 4, to: 4, text: '丁', copied: 'other', carried })
  expect((await deck.save()).part('slides/slide1.xml')).toContain(paragraph(run('丁'), end))
})

test('an empty line with a size of its own keeps it for what comes from another deck', async () => {
  const figure = paragraph(run('99', '<a:rPr sz="4400"/>'))
  const place = `${figure}${paragraph('<a:endParaRPr sz="1200"/>')}`
  const deck = await openDeck(adding(shapeXml(9, '', place)))
  const carried = JSON.stringify([{ runs: [{ text: '丁' }] }])
  const [op, target] = ['replaceText' as const, { slide: 0, el: '9' }]
  // Position 3 is the empty line after 99. Its 12 points differ from the 44 above, so it doesn't
  // count as a new line and its own style is used.
  deck.edit({ op, target, from: 3, to: 3, text: '丁', copied: 'other', carried })
  expect((await deck.save()).part('slides/slide1.xml')).toContain(run('丁', '<a:rPr sz="1200"/>'))
})

test('a pasted link that comes to show another address leads there', async () => {
  const deck = await openDeck(adding(shapeXml(9, '')))
  const target = { slide: 0, el: '9' }
  const carried = JSON.stringify([
    { runs: [{ text: 'an@a.example', own: { address: 'mailto:an@a.example' } }] },
  ])
  const op = 'replaceText'
  deck.edit({ op, target, from: 0, to: 0, text: 'an@a.example', copied: 'other', carried })
  deck.edit({ op, target, from: 3, to: 4, text: 'new' })
  const links = (await deck.save()).part('slides/_rels/slide1.xml.rels')
  expect(links).toContain('Target="mailto:an@new.example"')
})

test('a list that is pasted into a title looks like the title', async () => {
  const deck = await openDeck()
  // Levels 1 and 2 are both brought back to 0 in a title, as its layout has a look for the first
  // level only. The set below therefore has a single pair of size and colour.
  const carried = JSON.stringify([1, 2].map(level => ({ level, runs: [{ text: '甲' }] })))
  const op = {
    op: 'replaceText' as const,
    from: 0,
    to: 0,
    text: '甲\n甲',
    copied: 'other',
    carried,
  }
  deck.edit({ ...op, target: { slide: 0, el: '2' } })
  const { paragraphs } = deck.shape(0, '2').text!
  expect(new Set(paragraphs.map(({ runs }) => `${runs[0]!.size} ${runs[0]!.color}`)).size).toBe(1)
})

/**
 * Two lines that fit the pasted text 甲\n乙 unless `text` says otherwise, so that a case depends on
 * `own` alone.
 */
const look = (own: unknown, text = '甲') => [
  { level: 0, runs: [{ text, own }] },
  { runs: [{ text: '乙' }] },
]
// Each case must end like a paste of plain text. A level of 1e9 lies outside 0 to 8 and is
// ignored, an object with a length is no array and gives no lines, and 丙 doesn't match the pasted
// 甲, so the carried looks are dropped as a whole.
test.each([
  ['an attribute that breaks out', look({ b: '1"/><x' })],
  ['a colour with XML in it', look({ color: '"/><a:x/>' })],
  ['an unknown attribute', look({ 'r:id': 'rId1', sz: '99999' })],
  ['an address that opens a program', look({ address: 'file:///c:/a.exe' })],
  [
    'values of other types',
    [{ level: 1e9, numbering: 'a"', runs: [{ text: '甲', own: [7] }] }, { runs: [{ text: '乙' }] }],
  ],
  ['other words than the plain text', look({ b: '1' }, '丙')],
  ['no list', { length: 3 }],
])('%s on the clipboard changes nothing in the pasted words', async (_, carried) => {
  const { body, links } = await pasteInto(paragraph(), '甲\n乙', JSON.stringify(carried))
  expect(body).toBe(paragraph(run('甲')) + paragraph(run('乙')))
  expect(links).not.toContain('link-')
})
