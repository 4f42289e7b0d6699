/** Writes a paragraph that is new or has changed. */
import type { Node } from '@tiptap/pm/model'
import { parseXml, type XmlNode } from '../../package/xml'
import { element, escapeXml, rewrite } from '../../package/xml-edit'
import { textByPosition } from '../../page/inline-content'
import { PARAGRAPH, PARAGRAPH_ORDER, RUN, untracked } from '../format/properties'
import type { Marker, Story, WordFile } from '../model'
import { CHARACTERS } from '../read/inlines'
import { runOf, wrapperOf } from '../schema'
import { type Item, joinItems } from './wrappers'

/**
 * Builds the XML of one paragraph: its properties first, then its content. `itemsOf` cuts the
 * content at the markers into items, `writeInline` turns each node into a run or an object, and
 * `joinItems` puts the wrappers back around them. The map here reverses the reader's table, so
 * that a special character becomes its element again.
 */
const ELEMENTS = new Map([...CHARACTERS].map(([name, character]) => [character, name])).set(
  '\n',
  'w:br',
)
/**
 * The group makes `split` keep the separators, so a tab between two words comes out as a part of
 * its own.
 */
const SPECIAL = RegExp(`([${[...ELEMENTS.keys()].join('')}])`)

export interface PlacedMarker {
  marker: Marker
  /** From the start of the paragraph's content. */
  offset: number
}

/** `source` is the element that this paragraph was read from, and `list` the number that its new list has got. */
export function writeParagraph(
  { body, isStrict }: WordFile,
  paragraph: Node,
  markers: PlacedMarker[],
  source?: XmlNode,
  list: string | null = paragraph.attrs.list,
): string {
  const base = body.paragraphProperties[paragraph.attrs.properties]
  // A section break belongs inside the paragraph's properties, so its marker is taken out of the
  // inline items below.
  const section = markers.find(({ marker }) => marker.place === 'section')
  let properties = PARAGRAPH.write(base, { ...paragraph.attrs, list }, isStrict)
  // This is a function because `properties` may change between its two uses: the section must be
  // added to the result of `untracked`. The empty element gives the section a place when there are
  // no properties.
  const parsed = () => parseXml(properties || '<w:pPr/>', base?.scope)
  if (base && !source) properties = untracked(parsed())
  if (section) {
    const children = { 'w:sectPr': section.marker.xml }
    properties = rewrite(parsed(), { children, order: PARAGRAPH_ORDER })
  }
  const items = itemsOf(
    body,
    paragraph,
    markers.filter(one => one !== section),
  )
  const content = properties + joinItems(body, items, 'inline')
  // Rewriting keeps the source element's own attributes, while a new paragraph starts without any.
  return source ? rewrite(source, { content }) : element('w:p', {}, content)
}

/** Text is cut where a marker stands in it. */
function itemsOf(story: Story, paragraph: Node, markers: PlacedMarker[]): Item[] {
  const items: Item[] = []
  let from = 0
  const addContent = (to: number) => {
    // Two markers at the same offset leave nothing between them, and no empty item is made.
    if (from >= to) return
    for (const node of paragraph.content.cut(from, to).content) {
      items.push({ xml: writeInline(story, node), wrapper: wrapperOf(node), node })
    }
    from = to
  }
  const text = markers.length ? textByPosition(paragraph, ' ') : ''
  // Markers are expected in ascending order. If an emoji fills positions 0 and 1, a marker at
  // offset 1 is moved behind it to 2; one at offset 2 sees just the second half, which is below
  // the limit, and stays.
  for (const { marker, offset } of markers) {
    // Half a surrogate pair is no character, and would be left out.
    addContent((text.codePointAt(offset - 1) ?? 0) > 0xffff ? offset + 1 : offset)
    items.push({ xml: marker.xml, wrapper: marker.wrapper, isMarker: true })
  }
  addContent(paragraph.content.size)
  return items
}

function writeInline(story: Story, node: Node): string {
  const object = story.objects[node.attrs.id]
  // An inline object stands beside the runs. Any other object is put into a run with its
  // formatting.
  if (object?.level === 'inline') return object.xml
  const formats = runOf(node)?.attrs
  const properties = formats ? RUN.write(story.runProperties[formats.properties], formats) : ''
  return `<w:r>${properties}${object?.xml ?? writeText(node.text ?? '\n')}</w:r>`
}

function writeText(text: string): string {
  // A text that starts with a tab splits into an empty part, the tab and the rest; the empty part
  // writes nothing. Without `xml:space`, Word would drop blanks at the ends.
  const write = (part: string) => {
    const name = ELEMENTS.get(part)
    return name ? element(name) : part && `<w:t xml:space="preserve">${escapeXml(part)}</w:t>`
  }
  return text.replaceAll('\r', '').split(SPECIAL).map(write).join('')
}
