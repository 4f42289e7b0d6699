/** Makes content of the file out of text from elsewhere. Its look and its lists come from its place. */
import { Fragment, type Node, type Slice } from '@tiptap/pm/model'
import { NAMESPACES } from '../../package/namespaces'
import { parseXml } from '../../package/xml'
import { isGap } from '../../page/table-grid'
import { changeProperties, newList } from '../edit/formatting'
import { type Formats, LAYOUT } from '../format/properties'
import type { WordFile } from '../model'
import { openSlice } from './allowed'
import { addPicture, type ForeignPicture } from './new-picture'
import { newTable, type TableForm } from './new-table'

const LINK_LOOK = { color: '#0563C1', underline: true }

/** Nothing is kept but words, pictures, links, tables and these formats. */
export interface ForeignParagraph {
  /** The name of its style, its list, and all that it has beside them in another Word file. */
  formats: Formats
  /** All that it has by its style, for a file without that. */
  look?: Formats
  /** Stands here in place of the paragraph, with the content of its cells in their order. */
  table?: TableForm & { cells: ForeignParagraph[][] }
  runs: ForeignRun[]
}

export interface ForeignRun {
  /** A line feed is a line break. */
  text: string
  picture?: ForeignPicture
  address?: string
  formats: Formats
}

export function fromForeign(file: WordFile, doc: Node, paragraphs: ForeignParagraph[]): Slice {
  const { body, styles } = file
  const { schema } = doc.type
  const lists = Number(newList(doc, 'ordered').split('-')[1])
  const links = new Map<string, number>()
  return openSlice(paragraphs.flatMap(one => write(one, null)))

  function write({ table, formats, look, runs }: ForeignParagraph, inCell: number | null): Node[] {
    if (table) {
      const empty = newTable(file, schema, table)
      const cells = table.cells.values()
      return empty ? [fillTable(empty, cells)] : table.cells.flat().flatMap(one => write(one, null))
    }
    const style = (formats.style && styles.named(formats.style)?.id) ?? null
    const ofStyle = style ? {} : look
    // This file may have lists with the same names.
    const list = formats.list?.replace(/\d+$/, (number: string) => Number(number) + lists) ?? null
    const own = { ...ofStyle, ...formats, style, list }
    const attrs = { ...own, properties: layOut(inCell, own) }
    const content = runs.flatMap(one => writeRun(one, ofStyle))
    return [schema.node('paragraph', attrs, content)]
  }

  function fillTable(table: Node, cells: Iterator<ForeignParagraph[]>): Node {
    const fill = (cell: Node) => {
      const lines = isGap(cell) ? [] : (cells.next().value ?? [])
      const { properties } = cell.firstChild!.attrs
      const content = lines.flatMap((one: ForeignParagraph) => write(one, properties))
      return content.length ? cell.copy(Fragment.from(content)) : cell
    }
    return table.copy(
      Fragment.from(table.children.map(row => row.copy(Fragment.from(row.children.map(fill))))),
    )
  }

  function writeRun({ text, picture, address, formats }: ForeignRun, look?: Formats): Node[] {
    const run = schema.mark('run', { ...look, ...(address && LINK_LOOK), ...formats })
    const marks = address ? [schema.mark('wrapper', { id: linkTo(address) }), run] : [run]
    if (picture) return [schema.node('object', { id: addPicture(file, picture) }, [], marks)]
    const parts = text.split(/(\n)/).filter(Boolean)
    return parts.map(part =>
      part === '\n' ? schema.node('hardBreak', null, [], marks) : schema.text(part, marks),
    )
  }

  /** Returns the index of the paragraph's properties with this indent and spacing. */
  function layOut(properties: number | null, layout: Formats): number | null {
    const source = body.paragraphProperties[properties ?? -1]
    const formats = { ...LAYOUT.read(source), ...layout }
    if (file.isStrict || !LAYOUT.changed(source, formats).length) return properties
    return changeProperties(body, properties, LAYOUT.write(source, formats))
  }

  /** One for all words of a link. Returns the index of its wrapper. */
  function linkTo(address: string): number {
    const known = links.get(address)
    if (known !== undefined) return known
    // The next save writes it under this id, which must be none that the file has.
    const id = `link-${crypto.randomUUID()}`
    file.pastedLinks.set(id, address)
    const namespace = NAMESPACES.r![Number(file.isStrict)]
    const [open, close] = [`<w:hyperlink xmlns:r="${namespace}" r:id="${id}">`, '</w:hyperlink>']
    const wrapper = { level: 'inline', parent: null, open, close, isLocked: false } as const
    const index = body.wrappers.push({ node: parseXml(open + close), ...wrapper }) - 1
    links.set(address, index)
    return index
  }
}
