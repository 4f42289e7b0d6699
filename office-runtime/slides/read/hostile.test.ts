/** Small files that are made to cost much. Opened by the square of their size, each would take minutes. */
import { setImmediate as turn } from 'node:timers/promises'
import { expect, test } from 'vitest'
import { openDeck, shapeXml, type Variation } from '../decks.fixture.ts'

const DRAWING = 'http://schemas.openxmlformats.org/drawingml/2006/main'

const inserting =
  (before: string, xml: string): Variation[string] =>
  part =>
    part.replace(before, () => xml + before)
const count = (length: number, make: (index: number) => string) =>
  Array.from({ length }, (_, index) => make(index)).join('')
const placeholder = (index: string) => shapeXml(9, '', '', `<p:ph idx="${index}"/>`)
const runs = `<a:p>${'<a:r><a:t>a</a:t></a:r>'.repeat(2000)}</a:p>`

/** In ms of the main thread's own time, so that other programs don't count. */
async function longestHold(work: Promise<unknown>) {
  const now = () => process.threadCpuUsage().user / 1000
  let [isDone, longest, last] = [false, 0, now()]
  const done = () => (isDone = true)
  work.then(done, done)
  while (!isDone) {
    await turn()
    longest = Math.max(longest, now() - last)
    last = now()
  }
  return longest
}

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
    'more shapes than a slide can show',
    { 'slides/slide1.xml': inserting('</p:spTree>', shapeXml(9, '').repeat(20_000)) },
    'too_large',
  ],
])('%s never hold up the client', async (_, variation, code) => {
  const opening = openDeck(variation)
  expect(await longestHold(opening)).toBeLessThan(500)
  if (code) await expect(opening).rejects.toMatchObject({ code })
  else await opening
})
