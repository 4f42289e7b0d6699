/** Small decks that keep a program busy, or fill its memory, when it reads or edits them. */
import { partsOf, zipOf } from '../package/archives.fixture.ts'
import { shapeXml } from './decks.fixture.ts'
import { largePptx } from './large.fixture.ts'

type Parts = Record<string, string | Buffer>

/**
 * `spoil` changes the given parts in place, before they are zipped.
 */
interface HostileDeck {
  spoil(parts: Parts): void
  /** The boxes on its first slide whose text an agent has a hard time to replace. */
  boxes: string[]
}

const SLOW_BOXES = ['91', '92', '93', '94', '95', '96']
/**
 * 2000 + 2 + 2000 = 4002 characters, nearly all the same short word, so a comparison finds equal
 * pieces almost everywhere. With 24 runs a box holds 96,048.
 */
const SLOW_RUN = `${'a '.repeat(1000)}x ${'a '.repeat(1000)}`

const WIDE = '<a:xfrm><a:off x="0" y="0"/><a:ext cx="12000000" cy="900000"/></a:xfrm>'

export const HOSTILE_DECKS: Record<string, HostileDeck> = {
  /** An edit of one box reads the outline again for each of them. */
  'boxes in a group that inherit a long outline': {
    boxes: ['100'],
    spoil(parts) {
      const place = '<p:ph type="body" idx="99"/>'
      // The 300,000 elements are stored once, in the layout. The boxes have no outline of their
      // own and share the type and idx of this placeholder, so each of the 200 inherits it: 60
      // million elements if it is read again for every box.
      const path = `<a:path>${'<a:close/>'.repeat(300_000)}</a:path>`
      const outline = `<a:custGeom><a:pathLst>${path}</a:pathLst></a:custGeom>`
      addShape(parts, 'slideLayouts/slideLayout1', shapeXml(99, outline, '<a:p/>', place))
      const boxes = Array.from({ length: 200 }, (_, at) =>
        shapeXml(100 + at, '', textXml('x'), place),
      )
      const identity =
        '<p:nvGrpSpPr><p:cNvPr id="90" name=""/><p:cNvGrpSpPr/><p:nvPr/></p:nvGrpSpPr>'
      const group = `<p:grpSp>${identity}<p:grpSpPr/>${boxes.join('')}</p:grpSp>`
      addShape(parts, 'slides/slide1', group)
    },
  },

  'themes of millions of elements': {
    boxes: ['2'],
    spoil(parts) {
      const theme = String(parts['ppt/theme/theme1.xml'])
      // Gives slides 3 to 10 a layout, master and theme each. Renaming inside the parts as well as
      // in their names keeps the chain apart: slide 3 leads to layout 3, master 3 and theme 3. The
      // eight themes add 3,920,000 elements.
      for (let number = 3; number <= 10; number++) {
        const renumber = (text: string) =>
          text.replace(/(slideLayout|slideMaster|theme)1\.xml/g, `$1${number}.xml`)
        for (const kind of ['slideLayout', 'slideMaster'])
          for (const name of [`${kind}s/${kind}1.xml`, `${kind}s/_rels/${kind}1.xml.rels`])
            parts[renumber(`ppt/${name}`)] = renumber(String(parts[`ppt/${name}`]))
        const links = `ppt/slides/_rels/slide${number}.xml.rels`
        parts[links] = String(parts[links]).replace(/slideLayout\d+/, `slideLayout${number}`)
        // `$&` puts the matched end tag back after the added elements.
        parts[`ppt/theme/theme${number}.xml`] = theme.replace(
          '</a:theme>',
          `${'<a/>'.repeat(490_000)}$&`,
        )
      }
    },
  },

  'texts that are hard to compare': {
    boxes: SLOW_BOXES,
    spoil(parts) {
      for (const id of SLOW_BOXES)
        addShape(parts, 'slides/slide1', shapeXml(Number(id), WIDE, textXml(SLOW_RUN, 24)))
    },
  },
}

/**
 * Ten slides, because the themes above are linked from slides up to number 10.
 */
export async function makeHostile({ spoil }: HostileDeck) {
  const parts: Parts = await partsOf(await largePptx(10))
  spoil(parts)
  return zipOf(parts)
}

const textXml = (text: string, runs = 1) =>
  `<a:p>${`<a:r><a:t>${text}</a:t></a:r>`.repeat(runs)}</a:p>`

function addShape(parts: Parts, name: string, xml: string) {
  const part = `ppt/${name}.xml`
  // A function as the replacement, so that a `$` in the XML is taken literally.
  parts[part] = String(parts[part]).replace('</p:spTree>', () => `${xml}</p:spTree>`)
}
