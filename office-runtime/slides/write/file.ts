/** Makes the file for a state of the deck: the original, with the changed pieces spliced into their parts. */
import type { OfficePackage } from '../../package/package'
import { child, outerXml, visit, type XmlNode } from '../../package/xml'
import { replacing, rewrite, type Splice, splice } from '../../package/xml-edit'
import type { Bytes } from '../../package/zip'
import { type LinkedText, linksIn, targetOf } from '../../page/link-address'
import { type Presentation, sectionListsOf } from '../read/presentation'
import type { SlideState } from '../read/slide'
import { INLINES } from '../read/text'

// Both patterns stop at the next "<", or their time would grow with the square of a long text.
const DIAGRAM_DRAWING = /<[^\s<>:]*:dataModelExt\s[^<>]*relId="([^"<]+)"/
/** An embedded object or a control whose picture lies in the slide's VML drawing, as in older files. */
const IN_VML = /<[\w:]*(oleObj|control)\s[^<>]*spid=/

/** Returns nothing if the file would equal the original. */
export async function writeFile(
  file: OfficePackage,
  presentation: Presentation,
  slides: SlideState[],
): Promise<Bytes | undefined> {
  const { main, linkTargets } = presentation
  const followLinks = linkTargets.startSave()
  const order = orderChanges(presentation, slides)
  const edited = slides.filter(slide => pieceChanges(slide).length)
  if (!order.length && !edited.length) return undefined
  const copy = file.edit()
  if (order.length) await copy.change(main.name, splice(main.root, order))
  for (const slide of edited) {
    const { name, root } = slide.context.part
    const written = await copy.change(name, splice(root, pieceChanges(slide)))
    const unused = await unusedLinks(file, slide, written)
    if (unused.size) await copy.unlink(name, unused)
    const links = await file.relationships(name)
    const known = new Set(links.map(one => one.id))
    const texts = linkedText(written)
    const shown = Map.groupBy(linksIn(texts), ({ link }) => link)
    for (const [id, address] of slide.context.part.addresses) {
      if (known.has(id) || !written.source.includes(`"${id}"`)) continue
      // A pasted link may show another address by now. One that several places share follows none of them.
      const [link, ...copies] = shown.get(id) ?? []
      const target = link && !copies.length ? targetOf(link, address) : address
      await copy.link(name, id, 'hyperlink', target, 'External')
    }
    const targets = followLinks(linkedText(root), texts, links)
    if (targets.size) await copy.retarget(name, targets)
  }
  return copy.toBytes()
}

function linkedText(root: XmlNode): LinkedText<string>[] {
  const texts: LinkedText<string>[] = []
  visit(root, node => {
    const isShape = node.name === 'p:cNvPr'
    if (isShape || node.name === 'a:p') texts.push({ link: undefined, text: ' ' })
    if (!isShape && !INLINES.includes(node.name)) return
    const link = child(isShape ? node : child(node, 'a:rPr'), 'a:hlinkClick')?.attributes['r:id']
    texts.push({ link, text: child(node, 'a:t')?.text ?? ' ' })
  })
  return texts
}

/** The relationships of deleted pictures, charts and links. The file must not keep what the user has deleted. */
async function unusedLinks(file: OfficePackage, { pieces, context }: SlideState, root: XmlNode) {
  const ids = new Set<string | undefined>()
  for (const { original, node } of pieces) {
    if (node === original) continue
    visit(original, ({ attributes }) => {
      for (const name in attributes) if (name.startsWith('r:')) ids.add(attributes[name])
    })
  }
  visit(root, ({ attributes }) => {
    for (const name in attributes) ids.delete(attributes[name])
  })
  if (!ids.size) return ids
  // The slide links to a diagram's drawing too, but only the diagram's data names that link.
  const links = await file.relationships(context.part.name)
  const drawings = new Set(
    links.filter(({ type }) => type === 'diagramDrawing').map(({ id }) => id),
  )
  for (const { id, type, target } of links) {
    if (type !== 'diagramData' || !ids.has(id) || !file.has(target)) continue
    const named = DIAGRAM_DRAWING.exec(await file.text(target))?.[1]
    if (named && drawings.has(named)) ids.add(named)
  }
  const isVmlUsed = IN_VML.test(root.source) || !IN_VML.test(context.part.root.source)
  for (const { id, type } of links) if (type === 'vmlDrawing' && !isVmlUsed) ids.add(id)
  return ids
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
  const contentsOf = (some: SlideState[]) => {
    const bySection = Map.groupBy(some, slide => slide.section)
    return (section: number) =>
      (bySection.get(section) ?? [])
        .flatMap(slide => members.get(slide.entry.attributes.id) ?? [])
        .map(outerXml)
        .join('')
  }
  const [contentOf, originalOf] = [contentsOf(slides), contentsOf(originals)]
  const sections = lists.flatMap((list, section) => {
    const content = contentOf(section)
    return content === originalOf(section) ? [] : changeOf(list, rewrite(list, { content }))
  })
  return [...entries, ...sections]
}

const changeOf = (node: XmlNode, xml: string) =>
  xml === outerXml(node) ? [] : [replacing(node, xml)]
