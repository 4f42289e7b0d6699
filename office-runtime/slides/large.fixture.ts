/** The deck of the speed budget: the sample's slides, repeated. */
import fs from 'node:fs'
import { partsOf, zipOf } from '../package/archives.fixture.ts'

/**
 * Must equal the number of slides in the sample: copies are numbered from the next one on.
 */
const SAMPLE_SLIDES = 5
const SLIDE_TYPE = 'application/vnd.openxmlformats-officedocument.presentationml.slide+xml'
const SLIDE_LINK = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships/slide'

export async function largePptx(count = 50) {
  const sample = fs.readFileSync('office-runtime/slides/samples/sample.pptx')
  const parts: Record<string, string | Buffer> = await partsOf(sample)
  // Puts the XML before the first occurrence of `before`. If that text is missing, the part stays
  // as it is.
  const insert = (name: string, before: string, xml: string) => {
    parts[name] = String(parts[name]).replace(before, xml + before)
  }
  for (let number = SAMPLE_SLIDES + 1; number <= count; number++) {
    // Repeats slides 2 to 5 in turn, never the first: 6 copies slide 4, 7 copies 5, 8 copies 2.
    const source = `slide${2 + (number % (SAMPLE_SLIDES - 1))}.xml`
    const name = `slide${number}.xml`
    // Slide 6 gets 261, and the link rId261. Both lists of slides below must use the same id.
    const id = 255 + number
    parts[`ppt/slides/${name}`] = parts[`ppt/slides/${source}`]!
    parts[`ppt/slides/_rels/${name}.rels`] = parts[`ppt/slides/_rels/${source}.rels`]!
    const type = `<Override PartName="/ppt/slides/${name}" ContentType="${SLIDE_TYPE}"/>`
    const link = `<Relationship Id="rId${id}" Type="${SLIDE_LINK}" Target="slides/${name}"/>`
    insert('[Content_Types].xml', '</Types>', type)
    insert('ppt/_rels/presentation.xml.rels', '</Relationships>', link)
    insert('ppt/presentation.xml', '</p:sldIdLst>', `<p:sldId id="${id}" r:id="rId${id}"/>`)
    // Matches the end of the last section, which the new slides join.
    const lastSection = '</p14:sldIdLst></p14:section></p14:sectionLst>'
    insert('ppt/presentation.xml', lastSection, `<p14:sldId id="${id}"/>`)
  }
  return zipOf(parts)
}
