/** Makes the file for a state of the deck: the original, with the changed pieces spliced into their parts. */
import { setImmediate as pause } from 'node:timers/promises'
import type { OfficePackage } from '../../package/package'
import { outerXml, type XmlNode } from '../../package/xml'
import { replacing, rewrite, type Splice, splice } from '../../package/xml-edit'
import type { Bytes } from '../../package/zip'
import { type Presentation, sectionListsOf } from '../read/presentation'
import type { SlideState } from '../read/slide'

const DIAGRAM_DRAWING = /:dataModelExt\s[^>]*relId="([^"]+)"/
/** An embedded object or a control whose picture lies in the slide's VML drawing, as in older files. */
const IN_VML = /<[\w:]*(oleObj|control)\s[^>]*spid=/

/** Nothing when the file would be the original. */
export async function writeFile(
  file: OfficePackage,
  presentation: Presentation,
  slides: SlideState[],
): Promise<Bytes | undefined> {
  const { main } = presentation
  const order = orderChanges(presentation, slides)
  const edited = slides.filter(slide => pieceChanges(slide).length)
  if (!order.length && !edited.length) return undefined
  const copy = file.edit()
  if (order.length) copy.replace(main.name, splice(main.root, order))
  for (const [at, slide] of edited.entries()) {
    if (at) await pause()
    const { name, root } = slide.context.part
    const xml = splice(root, pieceChanges(slide))
    copy.replace(name, xml)
    const unused = await unusedLinks(file, slide, xml)
    if (unused.length) await copy.unlink(name, unused)
  }
  return copy.toBytes()
}

/** The relationships of deleted pictures, charts and links. What the user has deleted must not travel on in the file. */
async function unusedLinks(file: OfficePackage, { pieces, context }: SlideState, xml: string) {
  const ids = pieces
    .flatMap(({ original, node }) => (node === original ? [] : linksIn(original)))
    .filter(id => !xml.includes(`"${id}"`) && !xml.includes(`'${id}'`))
  if (!ids.length) return ids
  // The slide links to a diagram's drawing too, but only the diagram's data names that link.
  const links = await file.relationships(context.part.name)
  for (const { id, type, target } of links) {
    if (type !== 'diagramData' || !ids.includes(id) || !file.has(target)) continue
    const named = DIAGRAM_DRAWING.exec(await file.text(target))?.[1]
    const drawing = links.find(one => one.id === named && one.type === 'diagramDrawing')
    if (drawing) ids.push(drawing.id)
  }
  const isVmlUsed = IN_VML.test(xml) || !IN_VML.test(context.part.root.source)
  const vml = links.filter(one => one.type === 'vmlDrawing' && !isVmlUsed)
  return [...ids, ...vml.map(one => one.id)]
}

function linksIn({ attributes, children }: XmlNode): string[] {
  const own = Object.entries(attributes).flatMap(
    ([name, id]) => (name.startsWith('r:') && id) || [],
  )
  return [...own, ...children.flatMap(linksIn)]
}

function pieceChanges({ pieces }: SlideState): Splice[] {
  return pieces.flatMap(({ original, node }) =>
    node === original ? [] : changeOf(original, node ? outerXml(node) : ''),
  )
}

function orderChanges({ main, slides: originals }: Presentation, slides: SlideState[]): Splice[] {
  const entries = slides.flatMap((slide, at) =>
    changeOf(originals[at]!.entry, outerXml(slide.entry)),
  )
  const lists = sectionListsOf(main.root)
  const members = new Map(lists.flatMap(list => list.children.map(one => [one.attributes.id, one])))
  const contentOf = (some: SlideState[], section: number) =>
    some
      .filter(slide => slide.section === section)
      .flatMap(slide => members.get(slide.entry.attributes.id) ?? [])
      .map(outerXml)
      .join('')
  const sections = lists.flatMap((list, section) => {
    const content = contentOf(slides, section)
    return content === contentOf(originals, section)
      ? []
      : changeOf(list, rewrite(list, { content }))
  })
  return [...entries, ...sections]
}

const changeOf = (node: XmlNode, xml: string) =>
  xml === outerXml(node) ? [] : [replacing(node, xml)]
