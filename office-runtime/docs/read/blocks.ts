/** Reads the paragraphs and tables of a story into the editor's nodes. */
import type { JSONContent } from '@tiptap/core'
import { child, outerXml, type XmlNode } from '../../package/xml'
import { rewrite } from '../../package/xml-edit'
import { PARAGRAPH, untracked } from '../format/properties'
import type { Piece, Story } from '../model'
import { piecesOf, readInlines } from './inlines'
import { createReader, type Reader } from './reader'
import { readTable } from './tables'

export function readStory(container: XmlNode): Story {
  const reader = createReader()
  reader.story.content = readBlocks(reader, container)
  return reader.story
}

/** Adds a table to a story that is already shown. */
export const readNewTable = (story: Story, table: XmlNode) =>
  readTable(createReader(story), table, null, readBlocks)

/** What a field shows, as a story of one paragraph. */
export function readFieldResult(result: Piece[]): Story {
  const reader = createReader()
  reader.story.content = [reader.enclose('paragraph', {}, () => readInlines(reader, result))]
  return reader.story
}

/** The last block is always a paragraph. */
function readBlocks(reader: Reader, container: XmlNode): JSONContent[] {
  const blocks: JSONContent[] = []
  const isOwn = (node: XmlNode) =>
    node.name === 'w:tcPr' || (node.name === 'w:sectPr' && node === container.children.at(-1))
  reader.noteNamespaces(container)
  read(
    container.children.filter(node => !isOwn(node)),
    null,
  )
  if (blocks.at(-1)?.type !== 'paragraph') blocks.push(reader.enclose('paragraph', {}, () => []))
  return blocks

  function read(nodes: XmlNode[], wrapper: number | null) {
    for (const node of nodes) {
      if (node.name === 'w:p') blocks.push(readParagraph(reader, node, wrapper, container))
      // Some programs write the page's set-up before the text.
      else if (node.name === 'w:sectPr') reader.addMarker(node, 'anywhere', wrapper, -1)
      else if (!reader.readCommon(node, 'block', wrapper, read))
        blocks.push(readOther(node, wrapper))
    }
  }

  function readOther(node: XmlNode, wrapper: number | null): JSONContent {
    const table = node.name === 'w:tbl' && readTable(reader, node, wrapper, readBlocks)
    if (table) return table
    const id = reader.addObject({ node, xml: outerXml(node), level: 'block' })
    return { type: 'blockObject', attrs: { id, wrapper } }
  }
}

function readParagraph(
  reader: Reader,
  node: XmlNode,
  wrapper: number | null,
  container: XmlNode,
): JSONContent {
  const { story } = reader
  const own = child(node, 'w:pPr')
  const section = container.name === 'w:body' ? child(own, 'w:sectPr') : undefined
  const withoutSection = section && rewrite(own!, { children: { 'w:sectPr': null } })
  const properties = reader.intern(story.paragraphProperties, own, withoutSection)
  if (properties === story.markProperties.length) {
    const mark = child(own, 'w:rPr')
    story.markProperties.push(reader.intern(story.runProperties, mark, mark && untracked(mark)))
  }
  reader.noteNamespaces(node)

  const formats = PARAGRAPH.read(story.paragraphProperties[properties ?? -1])
  const attrs = { source: story.paragraphs.length, properties, wrapper, ...formats }
  return reader.enclose('paragraph', attrs, () => {
    const [start, firstMarker] = [reader.position, story.markers.length]
    const content = readInlines(reader, piecesOf(node.children.filter(one => one !== own)))
    if (section) reader.addMarker(section, 'section', null, 1)
    story.paragraphs.push({
      node,
      start,
      firstMarker,
      markerCount: story.markers.length - firstMarker,
    })
    return content
  })
}
