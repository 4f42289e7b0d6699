/*
 * Applies the operations of the model to a fixture deck and checks mostly the XML that a save
 * writes, since a wrong reference there would only show in the file. Variations rewrite parts of
 * the fixture before it is opened, to add a shape, a relationship or a timing that a test needs.
 * `changed` lists the parts that differ from the opened file, which shows that an edit touches
 * nothing else. The later tests cover moves, refused transactions and links.
 */
import { expect, test } from 'vitest'
import { partsOf } from '../package/archives.fixture.ts'
import { adding, openDeck, settingText, shapeXml, type Variation } from './decks.fixture.ts'
import { type Group, type Operation, textOfBody } from './model.ts'

const deleting = (slide: number, el: string): Operation => ({
  op: 'deleteShape',
  target: { slide, el },
})
/**
 * Adds the relationship "rId9" to a slide. `target` goes into the attribute unescaped, so a caller
 * can close the quote and append another attribute, as the hyperlink test does with `TargetMode`.
 */
const linking = (slide: string, type: string, target: string): Variation => ({
  [`slides/_rels/${slide}.xml.rels`]: xml =>
    xml.replace('</Rel', `<Relationship Id="rId9" Type="/${type}" Target="${target}"/></Rel`),
})
/**
 * Puts the same XML into the choice and the fallback. An edit has to treat both alike, or
 * applications that read different branches would show different slides.
 */
const inVersions = (xml: string) =>
  '<mc:AlternateContent xmlns:mc="http://schemas.openxmlformats.org/markup-compatibility/2006">' +
  `<mc:Choice Requires="p14">${xml}</mc:Choice><mc:Fallback>${xml}</mc:Fallback></mc:AlternateContent>`
/**
 * Returns the first group of each match. The pattern needs the flag "g", without which `matchAll`
 * throws.
 */
const valuesOf = (xml: string, pattern: RegExp) => [...xml.matchAll(pattern)].map(match => match[1])

test('a placeholder that is moved gets a transform of its own', async () => {
  const deck = await openDeck()
  const before = (await deck.save()).part('slides/slide1.xml')
  deck.edit({ op: 'setFrame', target: { slide: 0, el: '2' }, x: 100 })
  const { changed, part } = await deck.save()
  // In EMUs, 12,700 to a point: the new x of 100 becomes 1270000. The other three values, 150, 640
  // and 110 points, weren't given, so they come from the inherited frame.
  const transform =
    '<a:xfrm><a:off x="1270000" y="1905000"/><a:ext cx="8128000" cy="1397000"/></a:xfrm>'
  expect(changed).toEqual(['ppt/slides/slide1.xml'])
  expect(part('slides/slide1.xml')).toBe(
    before.replace('<p:spPr/>', `<p:spPr>${transform}</p:spPr>`),
  )
})

test('a new transform is declared in a file that declares its prefixes on inner elements', async () => {
  const deck = await openDeck({
    'slides/slide1.xml'(xml) {
      // The first match is the declaration on the root. It moves from there to each opening tag
      // with the prefix "a", so the document stays valid but the root no longer knows the prefix.
      const [declaration] = / xmlns:a="[^"]*"/.exec(xml)!
      return xml.replace(declaration, '').replace(/<a:\w+/g, `$&${declaration}`)
    },
  })
  deck.edit({ op: 'setFrame', target: { slide: 0, el: '2' }, x: 100 })
  // The new transform goes into `p:spPr`, which has no declaration of "a" around it now, so the
  // root must get one again.
  expect((await deck.save()).part('slides/slide1.xml')).toMatch(/<p:sld [^>]*xmlns:a=/)
})

test('sizing keeps a rotation, scales what a group holds, and works for charts', async () => {
  const deck = await openDeck()
  deck.edit({ op: 'setFrame', target: { slide: 2, el: '8' }, width: 88 })
  deck.edit({ op: 'setFrame', target: { slide: 2, el: '10' }, width: 432 })
  deck.edit({ op: 'setFrame', target: { slide: 4, el: '3' }, y: 10, height: 200 })
  expect(deck.shape(2, '8').frame).toMatchObject({ x: 48, width: 88, rotation: -15 })
  // Only the group was given a width. Its members come back scaled with it, in points from the
  // group's corner.
  expect(deck.shape<Group>(2, '10').shapes[1]!.frame).toMatchObject({ x: 106, width: 114 })
  expect(deck.shape(4, '3').frame).toMatchObject({ x: 48, y: 10, height: 200 })
})

test('a shape with thousands of parts is edited like any other', async () => {
  // All 2000 copies have the id 1 in the file. The test therefore asks the model for the id of the
  // last one instead of assuming it.
  const member = shapeXml(1, '')
  const group = `<p:grpSp><p:nvGrpSpPr><p:cNvPr id="90" name=""/></p:nvGrpSpPr><p:grpSpPr><a:xfrm><a:off x="0" y="0"/>
    <a:ext cx="9" cy="9"/><a:chExt cx="9" cy="9"/></a:xfrm></p:grpSpPr>${member.repeat(2000)}</p:grpSp>`
  const deck = await openDeck(adding(group))
  const { id } = deck.shape<Group>(0, '90').shapes[1999]!
  deck.edit(settingText(0, id, '字'))
  deck.edit({ op: 'setFrame', target: { slide: 0, el: '90' }, x: 10 })
  expect(textOfBody(deck.shape(0, id).text!)).toBe('字')
  const slide = (await deck.save()).part('slides/slide1.xml')
  // 10 points are 127000 EMUs. Both edits must survive in one part, the one of the group and the
  // one of its last member.
  expect(slide).toContain('<a:off x="127000" y="0"/>')
  expect(slide).toContain('<a:t>字</a:t>')
})

test('a deleted shape leaves no animation and no connection behind', async () => {
  const deck = await openDeck()
  deck.edit(deleting(2, '4'))
  const slide = (await deck.save()).part('slides/slide3.xml')
  // What is left belongs to shape 5. The time nodes 3 to 6 went with shape 4, and the others keep
  // their numbers, as conditions may refer to them.
  expect(valuesOf(slide, /spid="(\d+)"/g)).toEqual(['5', '5'])
  expect(valuesOf(slide, /<p:cTn id="(\d+)"/g)).toEqual(['1', '2', '7', '8', '9', '10'])
  // The connectors themselves stay. They lose only the end that was attached to the deleted shape.
  expect(valuesOf(slide, /Cxn id="(\d+)"/g)).toEqual(['3', '5'])

  // Shape 5 is the last one with an animation, so the whole timing element has to go and not
  // remain as an empty shell.
  deck.edit(deleting(2, '5'))
  expect((await deck.save()).part('slides/slide3.xml')).not.toContain('p:timing')
})

// Ranges are paragraph indexes, both ends included, and start as 0-0, 1-2 and 3-3. In the first
// case an empty paragraph comes in after the first one: the first range grows to 0-1 and the
// others move down by one. Without "二" the second range shrinks to 1-1. Where only "四" stays, the
// ranges of the lost paragraphs vanish and its own becomes 0-0.
test.each([
  ['一新\n\n二\n三\n四', '0-1 2-3 4-4'],
  ['一\n三\n四', '0-0 1-1 2-2'],
  ['四', '0-0'],
  ['新', '0-0'],
])('the animations of single paragraphs follow them into %j', async (text, ranges) => {
  const target = (st: number, end: number) =>
    `<p:set><p:spTgt spid="9"><p:txEl><p:pRg st="${st}" end="${end}"/></p:txEl></p:spTgt></p:set>`
  const timing =
    `<p:timing><p:tnLst><p:par><p:cTn id="1"><p:childTnLst>${target(0, 0)}${target(1, 2)}${target(3, 3)}` +
    '</p:childTnLst></p:cTn></p:par></p:tnLst></p:timing>'
  const paragraphs = [...'一二三四'].map(one => `<a:p><a:r><a:t>${one}</a:t></a:r></a:p>`).join('')
  const deck = await openDeck({
    'slides/slide1.xml': xml =>
      xml
        .replace('</p:spTree>', `${shapeXml(9, '', paragraphs)}$&`)
        .replace('</p:sld>', `${inVersions(timing)}$&`),
  })
  deck.edit(settingText(0, '9', text))
  const slide = (await deck.save()).part('slides/slide1.xml')
  const found = slide.matchAll(/st="(\d+)" end="(\d+)"/g)
  // The timing stands in the file twice, as choice and as fallback, so the same ranges are
  // expected twice.
  expect(Array.from(found, ([, st, end]) => `${st}-${end}`).join(' ')).toBe(`${ranges} ${ranges}`)
})

test('a deleted picture leaves the file, unless something else shows it', async () => {
  const deck = await openDeck()
  deck.edit(deleting(1, '4'))
  const { bytes, part } = await deck.save()
  expect(await partsOf(bytes)).not.toHaveProperty(['ppt/media/image1.png'])
  // The slide's relationship to the picture must go too, or it would lead to a part that no longer
  // exists.
  expect(valuesOf(part('slides/_rels/slide2.xml.rels'), / Id="(\w+)"/g)).toEqual(['rId1', 'rId3'])
  deck.call({ type: 'undo' })
  // An undo after a save brings the picture back: the next file has no changed part compared with
  // the opened one.
  expect((await deck.save()).changed).toEqual([])

  // `$&$&` writes the picture twice on its slide, so the second copy still needs the file after
  // the first is deleted.
  const twice: Variation = {
    'slides/slide2.xml': xml => xml.replace(/<p:pic>.*<\/p:pic>/, '$&$&'),
  }
  // The second variation links the picture from another slide. The relationship alone must be
  // enough to keep the part.
  for (const variation of [twice, linking('slide1', 'image', '../media/image1.png')]) {
    const shared = await openDeck(variation)
    shared.edit(deleting(1, '4'))
    expect((await shared.save()).changed).not.toContain('ppt/media/image1.png')
  }
})

test('a deleted chart and a deleted diagram take all their parts with them', async () => {
  // Each part hangs on another: the chart leads to its workbook through its own relationships,
  // while the diagram's drawing is named only inside its data, by an id that belongs to the
  // slide's relationships.
  const deck = await openDeck({
    ...linking('slide5', 'diagramDrawing', '../diagrams/drawing1.xml'),
    'diagrams/drawing1.xml': () => '<drawing/>',
    'diagrams/data1.xml': () => '<dataModel><dsp:dataModelExt relId="rId9"/></dataModel>',
    'charts/_rels/chart1.xml.rels': () =>
      '<Relationships><Relationship Id="rId1" Target="../embeddings/data.xlsx"/></Relationships>',
    'embeddings/data.xlsx': () => 'the figures',
  })
  for (const id of ['3', '4']) deck.edit(deleting(4, id))
  const parts = await partsOf((await deck.save()).bytes)
  const traces = /chart|diagram|embedding/
  // Searches names and contents together, so a part that still mentions a deleted one, in a
  // relationship for instance, fails as well.
  expect(Object.keys(parts).filter(name => traces.test(name + parts[name]))).toEqual([])
})

test('the pictures of embedded objects in older files go with the last of them', async () => {
  // The object refers to its shape in the drawing by `spid`, "_x0000_s1027" for the id 7, not by a
  // relationship. Nothing on the slide mentions the drawing's "rId9".
  const object = (id: number) =>
    `<p:graphicFrame><p:nvGraphicFramePr><p:cNvPr id="${id}"/></p:nvGraphicFramePr><a:graphic><a:graphicData>
    <p:oleObj spid="_x0000_s102${id}" r:id="rId${id}"/></a:graphicData></a:graphic></p:graphicFrame>`
  const deck = await openDeck({
    ...adding(object(7) + object(8)),
    ...linking('slide1', 'vmlDrawing', '../drawings/vmlDrawing1.vml'),
    'drawings/vmlDrawing1.vml': () => '<xml/>',
  })
  const isKept = async () =>
    'ppt/drawings/vmlDrawing1.vml' in (await partsOf((await deck.save()).bytes))
  // Both objects share one drawing, so it has to stay until the second is deleted too.
  deck.edit(deleting(0, '7'))
  expect(await isKept()).toBe(true)
  deck.edit(deleting(0, '8'))
  expect(await isKept()).toBe(false)
})

// Both conditions are put before those of time node 7, which animates another shape. The first
// waits for a click on shape 4 itself, the second for the end of node 5, which is part of shape
// 4's own animation. Without shape 4 neither could ever come true.
test.each([
  ['starts', '<p:cond evt="onClick"><p:tgtEl><p:spTgt spid="4"/></p:tgtEl></p:cond>'],
  ['has an animation that starts', '<p:cond evt="onEnd"><p:tn val="5"/></p:cond>'],
])('a shape that %s the animation of another stays', async (_, condition) => {
  const deck = await openDeck({
    'slides/slide3.xml': xml => xml.replace(/(<p:cTn id="7".*?<p:stCondLst>)/, `$1${condition}`),
  })
  expect(deck.edit(deleting(2, '4')).refused).toBe('animated')
  // A refusal must leave the timing untouched too, not half adapted.
  expect((await deck.save()).changed).toEqual([])
})

test('a paragraph can go although another animation waits for its own', async () => {
  // `start` has to complete the `p:cond` tag that is opened here, either closing it at once or
  // with a node inside. `at` is the index of the one paragraph that is animated.
  const effect = (id: number, start: string, at: number) =>
    `<p:par><p:cTn id="${id}"><p:stCondLst><p:cond ${start}</p:stCondLst><p:childTnLst><p:set><p:spTgt spid="9">
    <p:txEl><p:pRg st="${at}" end="${at}"/></p:txEl></p:spTgt></p:set></p:childTnLst></p:cTn></p:par>`
  const timing = `<p:timing><p:tnLst><p:par><p:cTn id="1"><p:childTnLst>${effect(2, 'delay="0"/>', 1)}
    ${effect(3, 'evt="onEnd"><p:tn val="2"/></p:cond>', 2)}</p:childTnLst></p:cTn></p:par></p:tnLst></p:timing>`
  const paragraphs = [...'一二三'].map(one => `<a:p><a:r><a:t>${one}</a:t></a:r></a:p>`).join('')
  const deck = await openDeck({
    'slides/slide1.xml': xml =>
      xml
        .replace('</p:spTree>', `${shapeXml(9, '', paragraphs)}$&`)
        .replace('</p:sld>', `${timing}$&`),
  })
  expect(deck.edit(settingText(0, '9', '一\n三')).refused).toBeUndefined()
  const slide = (await deck.save()).part('slides/slide1.xml')
  // "二" is gone and "三" has moved from 2 to 1. The first effect isn't removed with its paragraph,
  // because the second waits for its end; it now points at 1 as well.
  expect(valuesOf(slide, /<p:pRg (.*?)\/>/g)).toEqual(['st="1" end="1"', 'st="1" end="1"'])
})

test('a shape in several versions can only be deleted, and goes whole', async () => {
  const deck = await openDeck(adding(inVersions(shapeXml(9, ''))))
  const { id, can } = deck.slides()[0]!.shapes.at(-1)!
  expect(can).toEqual({ editText: false, move: false, resize: false, delete: true })
  deck.edit(deleting(0, id))
  // Compared with a deck that never had the shape: the wrapper has to go along with both versions,
  // and no blank or empty element may remain.
  const plain = await (await openDeck()).save()
  expect((await deck.save()).part('slides/slide1.xml')).toBe(plain.part('slides/slide1.xml'))
})

test('shapes with the same id in the file, and those in a group, are edited each by itself', async () => {
  const deck = await openDeck(adding(shapeXml(2, '')))
  // The file gives this shape the id 2 as well, which the title has already. Ids are unique in the
  // model, so it must be looked up under the one that it got.
  const twin = deck.slides()[0]!.shapes.at(-1)!.id
  deck.edit(settingText(0, twin, '第二个'))
  deck.edit(settingText(2, '12', '组内'))
  const textsOn = (slide: number) => deck.agent.read()![slide]!.elements.map(one => one.text)
  // The title keeps its text, which shows that the edit reached the second shape and not the first
  // with that id.
  expect(textsOn(0)).toEqual(['2026 年度业务回顾', '远山科技 · 产品与市场部', '第二个'])
  expect(textsOn(2).slice(4, 7)).toEqual(['一季度 立项', '组内', '三季度 发布'])
})

// At first the sections hold 256 to 258 and 259 to 260. A slide joins the section into which it
// moves: 256, moved to position 3, lands between 259 and 260 and leaves the first section with two
// slides.
test.each([
  [0, 3, '257 258 259 256 260', ['257 258', '259 256 260']],
  [4, 1, '256 260 257 258 259', ['256 260 257 258', '259']],
  [1, 2, '256 258 257 259 260', ['256 258 257', '259 260']],
])(
  'moving slide %i to %i keeps the sections in the order of the slides',
  async (slide, to, order, sections) => {
    const deck = await openDeck()
    const change = deck.edit({ op: 'moveSlide', target: { slide }, to })
    const { changed, part } = await deck.save()
    const idsIn = (xml = '') => valuesOf(xml, /sldId id="(\d+)"/g).join(' ')
    // Any prefix before `sldId` matches, so the first list found is that of the presentation and
    // the following ones are those of the sections.
    const lists = valuesOf(part('presentation.xml'), /sldIdLst>(<\w+:sldId .*?)<\//g)
    expect(lists.map(idsIn)).toEqual([order, ...sections])
    expect(changed).toEqual(['ppt/presentation.xml'])
    expect(change.order![to]).toBe(`slide-${slide}`)
    // Whichever slide is third now, its number field shows 3: numbers follow the position, not the
    // slide.
    expect(textOfBody(deck.shape(2, '30').text!)).toBe('3')
  },
)

const title = { slide: 0, el: '2' }
// Typed as unknown, since the model must also withstand messages that no `Operation` allows.
// "constructor" and "length" exist on ordinary objects and arrays, so a plain property lookup
// would find something under them.
test.each<[string, unknown]>([
  ['no operation', null],
  ['an inherited name', { op: 'constructor', target: title }],
  ['a slide that is not there', { op: 'deleteShape', target: { slide: 5, el: '2' } }],
  ['a position as text', { op: 'deleteShape', target: { slide: 'length', el: '2' } }],
  ['a shape that is not there', deleting(0, '99')],
  ['a member of a group', deleting(2, '11')],
  ['text for a picture', settingText(1, '4', '字')],
  ['a size for a table', { op: 'setFrame', target: { slide: 3, el: '3' }, width: 10 }],
  ['a place that is no number', { op: 'setFrame', target: title, x: Number.NaN }],
  ['a negative size', { op: 'setFrame', target: title, width: -1 }],
  ['a range beyond the text', { op: 'replaceText', target: title, from: 0, to: 99, text: '' }],
  ['a range that runs backwards', { op: 'replaceText', target: title, from: 2, to: 1, text: '' }],
  [
    'half a character',
    { op: 'replaceText', target: { slide: 0, el: '3' }, from: 1, to: 1, text: 'a' },
  ],
  ['too long a text', settingText(0, '2', '字'.repeat(100_001))],
  ['paragraphs without runs', { op: 'setText', target: title, paragraphs: ['字'] }],
  ['a move past the end', { op: 'moveSlide', target: { slide: 0 }, to: 5 }],
])('%s is refused with all of its transaction', async (_, op) => {
  const deck = await openDeck()
  // The valid first operation shows whether a failure undoes what came before it. It also prepares
  // the case of half a character: the emoji takes two units of a string, so offset 1 falls between
  // them.
  const change = deck.call({ type: 'edit', revision: 0, ops: [settingText(0, '3', '😀'), op] })
  expect(change).toMatchObject({ refused: 'invalid', slides: [], state: { version: 0 } })
})

test.each([
  ['leads to the one that it shows after an edit', '', 'mailto:sales@new.example'],
  [
    'stays as it is where a shape shares it',
    '<a:hlinkClick r:id="rId9"/>',
    'mailto:info@old.example',
  ],
])('a link that shows its address %s', async (_, ofShape, now) => {
  const link = '<a:rPr><a:hlinkClick r:id="rId9"/></a:rPr>'
  const text = `<a:p><a:r><a:t>See </a:t></a:r><a:r>${link}<a:t>info@old.example</a:t></a:r></a:p>`
  // The quote in the middle ends the `Target` attribute early, so that `TargetMode` becomes an
  // attribute of its own.
  const target = 'mailto:info@old.example" TargetMode="External'
  const deck = await openDeck({
    ...adding(
      shapeXml(9, '', text) +
        shapeXml(10, '').replace(/(<p:cNvPr [^>]*)\/>/, `$1>${ofShape}</p:cNvPr>`),
    ),
    ...linking('slide1', 'hyperlink', target),
  })
  deck.edit(settingText(0, '9', 'See sales@new.example'))
  // With a shape on the same relationship the old address must stay, as changing the target would
  // redirect that shape too.
  expect((await deck.save()).part('slides/_rels/slide1.xml.rels')).toContain(`Target="${now}"`)
})
