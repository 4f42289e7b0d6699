/** Small files that are made to cost much. Worked on by the square of their size, each would take minutes. */
import { expect, test } from 'vitest'
import { partsOf, zipOf } from '../../package/archives.fixture.ts'
import { openDeck, SAMPLE, settingText, shapeXml, type Variation } from '../decks.fixture.ts'
import type { Operation } from '../model.ts'
import { openModel } from '../open-model.ts'

/**
 * The value that all 16,000 prefixes of the namespaces case are bound to.
 */
const DRAWING = 'http://schemas.openxmlformats.org/drawingml/2006/main'

/**
 * Makes a change to one part: `xml` goes in front of the first `before`. The replacement is a
 * function, so that a `$` in `xml` stays as it is. A part without `before` comes back unchanged,
 * so the marker must occur in the sample.
 */
const inserting =
  (before: string, xml: string): Variation[string] =>
  part =>
    part.replace(before, () => xml + before)
/**
 * Joins with nothing between the pieces, so `make` must bring its own spaces, as it does for
 * attributes.
 */
const count = (length: number, make: (index: number) => string) =>
  Array.from({ length }, (_, index) => make(index)).join('')
/**
 * Only `idx` differs between these. The slide asks for `x` and the layout offers 0 to 19,999, so
 * comparing one by one would take 3000 × 20,000 = 60 million steps.
 */
const placeholder = (index: string) => shapeXml(9, '', '', `<p:ph idx="${index}"/>`)
/**
 * The X keeps these ids apart from plain ones such as `rId1`.
 */
const link = (index: number, type: string, target: string) =>
  `<Relationship Id="rIdX${index}" Type="/${type}" Target="${target}"/>`
/**
 * 2000 runs in one paragraph. With a font name of 5 million letters, a copy of the name for each
 * run would come to 10 billion letters.
 */
const runs = `<a:p>${'<a:r><a:t>a</a:t></a:r>'.repeat(2000)}</a:p>`

// Each row has a name, the changed parts and, where the file must be refused, the code of the
// failure. No line measures time: a case that is too slow fails by the test runner's own timeout.
test.each<[string, Variation, string?]>([
  [
    "a font's long name in thousands of runs",
    {
      'slides/slide1.xml': inserting('</p:spTree>', shapeXml(9, '', runs)),
      'presentation.xml': xml => xml.replace('"+mn-lt"', `"${'F'.repeat(5e6)}"`),
    },
  ],
  [
    'styles behind a hundred thousand other elements',
    {
      'slides/slide1.xml': inserting('</p:spTree>', shapeXml(9, '', runs)),
      'presentation.xml': inserting('<a:lvl1pPr', '<a:x/>'.repeat(100_000)),
    },
  ],
  [
    'placeholders that look for their like among thousands',
    {
      'slides/slide1.xml': inserting('</p:spTree>', placeholder('x').repeat(3000)),
      'slideLayouts/slideLayout1.xml': inserting(
        '</p:spTree>',
        count(20_000, i => placeholder(`${i}`)),
      ),
    },
  ],
  [
    'a chart with a hundred thousand text styles',
    {
      'charts/chart1.xml': inserting(
        '<c:legend>',
        `<c:dLbls><c:txPr>${'<a:defRPr/>'.repeat(100_000)}</c:txPr></c:dLbls>`,
      ),
    },
  ],
  [
    'a chart that only says how many values it has',
    {
      'charts/chart1.xml': inserting(
        '<c:axId',
        '<c:ser><c:val><c:ptCount val="32000"/></c:val></c:ser>'.repeat(5000),
      ),
    },
  ],
  [
    'charts of half a million coloured points',
    {
      'charts/chart1.xml': inserting(
        '</c:plotArea>',
        '<c:pieChart><c:varyColors/><c:ser><c:val><c:ptCount val="32000"/></c:val></c:ser></c:pieChart>'.repeat(
          15,
        ),
      ),
    },
  ],
  [
    'thousands of namespaces',
    {
      'slides/slide1.xml': inserting(
        '</p:spTree>',
        `<x ${count(16_000, i => ` xmlns:n${i}="${DRAWING}"`)}/>`,
      ),
    },
    'too_large',
  ],
  [
    'links to names of millions of letters',
    {
      'slides/_rels/slide1.xml.rels': inserting(
        '</Relationships>',
        count(4, i => link(i, 'image', 'a/'.repeat(1_200_000))),
      ),
    },
    'too_large',
  ],
  [
    'texts with millions of references',
    {
      'slides/slide1.xml': inserting('</p:spTree>', `<x>${'&lt;'.repeat(60_000)}</x>`.repeat(40)),
    },
  ],
  [
    'one text of millions of references',
    { 'slides/slide1.xml': inserting('</p:spTree>', `<x>${'&lt;'.repeat(2e6)}</x>`) },
  ],
  [
    'an element with millions of references in its attributes',
    {
      'slides/slide1.xml': inserting(
        '</p:spTree>',
        `<x ${count(20, i => ` y${i}="${'&lt;'.repeat(100_000)}"`)}/>`,
      ),
    },
    'too_large',
  ],
  [
    'more shapes than a slide can show',
    { 'slides/slide1.xml': inserting('</p:spTree>', shapeXml(9, '').repeat(20_000)) },
  ],
])('%s take no minutes', async (_, variation, code) => {
  // Without a code the open has to succeed, so a file that is merely refused doesn't pass as a
  // quick one.
  const opening = openDeck(variation)
  if (code) await expect(opening).rejects.toMatchObject({ code })
  else await opening
})

/**
 * The link uses `rIdX1`, which the test below adds to the slide's relationships, so that deleting
 * the shape also removes a use of a relationship.
 */
const linked = shapeXml(9, '', '<a:p><a:r><a:rPr><a:hlinkClick r:id="rIdX1"/></a:rPr></a:r></a:p>')
const chart = 'http://schemas.openxmlformats.org/drawingml/2006/chart'
// The comments hold beginnings of tags without an end. A search that ran from each of the 30,000
// `<control ` to the end of the comment would pass over some 4 billion letters.
test.each<[string, string, Operation]>([
  [
    'a comment that seems to begin thousands of controls',
    `<!--${'<control '.repeat(30_000)}-->${linked}`,
    { op: 'deleteShape', target: { slide: 0, el: '9' } },
  ],
  [
    'a comment that seems to begin thousands of elements',
    shapeXml(9, `<c:x xmlns:c="${chart}"/><!--${'<a '.repeat(40_000)}-->`),
    settingText(0, '9', 'a'),
  ],
])('%s costs a save no minutes', async (_, xml, operation) => {
  const deck = await openDeck({
    'slides/slide1.xml': inserting('</p:spTree>', xml),
    'slides/_rels/slide1.xml.rels': inserting('</Relationships>', link(1, 'image', 'a')),
  })
  // The edit must be accepted and the slide written anew, or the save would be quick for lack of
  // work.
  expect(deck.edit(operation).refused).toBeUndefined()
  expect((await deck.save()).changed).toContain('ppt/slides/slide1.xml')
})

/**
 * Targets the paragraphs `st` to `end` of shape 9, so `effect(0)` covers paragraphs 0 and 1, and
 * `effect(1)` only paragraph 1.
 */
const effect = (paragraph: number) =>
  `<p:par><p:cTn id="9"><p:childTnLst><p:set><p:cBhvr><p:cTn/><p:tgtEl><p:spTgt spid="9"><p:txEl><p:pRg st="${paragraph}" end="1"/></p:txEl></p:spTgt></p:tgtEl></p:cBhvr></p:set></p:childTnLst></p:cTn></p:par>`
const animated = (effects: number) =>
  `<p:timing><p:tnLst><p:par><p:cTn><p:childTnLst>${count(effects, at => effect(at % 2))}</p:childTnLst></p:cTn></p:par></p:tnLst></p:timing>`
/**
 * Numbers from 0 to 8999, with an x after those that `changed` divides: `words(7)` begins with `0x
 * 1 2 3 4 5 6 7x` and marks 1286 of them. A remainder by Infinity is the number itself, so there
 * only 0 is marked.
 */
const words = (changed: number) => count(9000, at => `${at}${at % changed ? '' : 'x'} `)
test.each([
  ['a text with more animations than anybody makes', animated(20_000), 'a\na\na'],
  ['thousands of runs of which some are reworded', '', words(7)],
])('%s costs an edit no minutes', async (_, timing, text) => {
  // `$&` is the matched number with its space, so that each match becomes a run of its own.
  const runs = words(Infinity).replace(/\d+ /g, '<a:r><a:t>$&</a:t></a:r>')
  // The animated text has two paragraphs and is set to three, so the edit changes the number of
  // paragraphs that the effects count by.
  const paragraphs = timing ? '<a:p><a:r><a:t>a</a:t></a:r></a:p>'.repeat(2) : `<a:p>${runs}</a:p>`
  // The slide's own timing goes first, so that the new one is the only one. The `s` flag lets the
  // pattern run across lines.
  const deck = await openDeck({
    'slides/slide1.xml': xml =>
      inserting(
        '</p:spTree>',
        shapeXml(9, '', paragraphs),
      )(xml)
        .replace(/<p:timing>.*<\/p:timing>/s, '')
        .replace('</p:sld>', () => `${timing}</p:sld>`),
  })
  expect(deck.edit(settingText(0, '9', text)).refused).toBeUndefined()
})

test('pictures that grow too much when unpacked show as frames', async () => {
  const parts: Record<string, string | Buffer> = await partsOf(SAMPLE)
  const names = Array.from({ length: 18 }, (_, at) => `ppt/media/zeros${at}.png`)
  // Zeros pack to very little, so the file stays small while its pictures unpack to 18 × 15 = 270
  // million bytes.
  for (const name of names) parts[name] = Buffer.alloc(15_000_000)
  const relationships = 'ppt/slides/_rels/slide1.xml.rels'
  const links = names.map((name, at) => link(at, 'image', `/${name}`)).join('')
  // The pictures must be linked from the slide, since the page may only ask for images that a
  // loaded part refers to.
  parts[relationships] = inserting('</Relationships>', links)(String(parts[relationships]))
  const bytes = await zipOf(parts)
  const deck = await openModel({ bytes, editable: true, tellPage() {} })
  // All are requested before one is awaited, so the limit has to hold across requests that are
  // under way together.
  const shown = names.map(picture => deck.answer({ type: 'picture', picture }))
  const isShown = (await Promise.all(shown)).map(one => one !== null)
  // The first frame is at 17 and the last picture at 16, so exactly the first 17 are shown. That
  // is 255 million bytes of them.
  expect([isShown.indexOf(false), isShown.lastIndexOf(true)]).toEqual([17, 16])
})

test('the steps that undo would go back to stay within the memory', async () => {
  // A comment of 900,000 letters inside the shape makes it heavy.
  const xml = shapeXml(9, `<!--${'a'.repeat(900_000)}-->`)
  const deck = await openDeck({ 'slides/slide1.xml': inserting('</p:spTree>', xml) })
  // `x` differs each time, so that each of the 15 edits is a real change.
  for (let x = 1; x <= 15; x++) deck.edit({ op: 'setFrame', target: { slide: 0, el: '9' }, x })
  let steps = 0
  for (; deck.state().canUndo; steps++) deck.call({ type: 'undo' })
  // Of the 15 edits 10 can be undone, so the number of steps is bounded by their size.
  expect(steps).toBe(10)
})
