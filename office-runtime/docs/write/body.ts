/** Writes the blocks of the body. A paragraph that is as it was read, markers included, is copied from the source. */
import type { Node } from '@tiptap/pm/model'
import { child, outerXml, type XmlNode } from '../../package/xml'
import { element, rewrite } from '../../package/xml-edit'
import { isGap, type Slot, slotsOf } from '../../page/table-grid'
import { cellProperties, untracked } from '../format/properties'
import type { Level, SourceRow, Story, WordFile } from '../model'
import { fieldStep } from '../read/reader'
import { HEADS } from '../read/tables'
import { settleIds, verbatim } from './ids'
import { type PlacedMarker, writeParagraph } from './paragraph'
import { type Item, joinItems } from './wrappers'

/**
 * `positions` runs parallel to the story's `markers`: the same index means the same marker.
 */
export interface Revision {
  /** The editor's document as it was opened, and as it is now. */
  original: Node
  doc: Node
  /** Where the markers stand now. Nothing for those that went with deleted text. */
  positions: readonly (number | null)[]
}

/** Returns the XML in the pieces that `settleIds` makes. */
export function writeBody(
  file: WordFile,
  { original, doc, positions }: Revision,
  listNumbers: Map<string, string>,
): string[] {
  const story = file.body
  /** A source is used once; a second node that names it is a copy. */
  const unusedParagraphs = paragraphsBySource(original)
  const usedRows = new Set<number>()
  const emptied = emptiedFields(story, { original, doc, positions })
  // Deleted markers and those of emptied fields drop out. The sort is stable, so markers at one
  // position keep the order of the source, and a range's start stays before its end.
  const markers = story.markers
    .flatMap((marker, index) => {
      const position = positions[index]
      return typeof position !== 'number' || emptied.has(index) ? [] : { marker, position }
    })
    .sort((one, other) => one.position - other.position)
  // A cursor shared by all the functions below. It only moves forward, so everything must be
  // written in document order.
  let nextMarker = 0

  const blocks = writeBlocks(doc, 0)
  // Must come after `writeBlocks`, which moves the cursor. Markers that found no place go into an
  // extra paragraph at the end, all at offset 0.
  const left = takeMarkers(Infinity, Infinity)
  const empty = doc.type.schema.node('paragraph')
  return settleIds(blocks + (left.length ? writeParagraph(file, empty, left) : ''))

  function writeBlocks(parent: Node, start: number): string {
    const items: Item[] = []
    parent.forEach((node, offset) => {
      items.push(...markersBefore(start + offset))
      items.push({ xml: writeBlock(node, start + offset + 1), wrapper: node.attrs.wrapper, node })
    })
    return join(items, 'block', start + parent.content.size)
  }

  function writeBlock(node: Node, start: number): string {
    if (node.type.name === 'table') return writeTable(node, start)
    if (!node.isTextblock) return story.objects[node.attrs.id]!.xml

    // Taken even if the paragraph turns out to be unchanged, or its markers would be written again
    // in the next one.
    const placed = takeMarkers(start + node.content.size, start)
    // The entry is deleted at its first use. A copy then finds nothing, has no `source`, and is
    // written as a new paragraph.
    const before = unusedParagraphs.get(node.attrs.source)
    const source = before && story.paragraphs[node.attrs.source]!
    unusedParagraphs.delete(node.attrs.source)
    // Without a source, the first comparison fails and `before` is never touched. Offsets are
    // compared from the paragraph's start, so edits further up don't make it count as changed.
    const isUnchanged =
      source?.markerCount === placed.length &&
      placed.every(({ marker, offset }, at) => {
        const index = source.firstMarker + at
        return marker === story.markers[index] && offset === story.positions[index]! - source.start
      }) &&
      node.eq(before!)
    if (isUnchanged) return verbatim(outerXml(source.node))
    return writeParagraph(file, node, placed, source?.node, listNumbers.get(node.attrs.list))
  }

  function writeTable(table: Node, start: number): string {
    const slots = slotsOf(table)
    const items: Item[] = []
    table.forEach((row, offset, index) => {
      items.push(...markersBefore(start + offset))
      const source = story.rows[row.attrs.properties]!
      // A row is the original only if it names itself as source and properties, and only once.
      // Others borrow the properties alone.
      const isOriginal =
        row.attrs.source === row.attrs.properties && !usedRows.has(row.attrs.source)
      usedRows.add(row.attrs.source)
      const cells = slots[index]!.flatMap(slot =>
        writeSlot(slot, start, isOriginal ? source : undefined),
      )
      // The end of the row's content: `nodeSize` counts both edges of the row, and `offset` lies
      // before the first.
      const content = join(cells, 'cell', start + offset + row.nodeSize - 1)
      // A copied row gets a new `w:tr` without the attributes of the source, and its head goes
      // through `untracked`.
      const xml = isOriginal
        ? withContent(source.node, content)
        : element('w:tr', {}, headOf(source.node, untracked) + content)
      items.push({ xml, wrapper: row.attrs.wrapper, node: row })
    })
    const content = join(items, 'row', start + table.content.size)
    return withContent(story.tables[table.attrs.properties]!, content)
  }

  function writeSlot(slot: Slot, start: number, row: SourceRow | undefined): Item[] {
    const { cell, offset, column, isContinued } = slot
    // Nothing needs to be written for a gap: the row's head, which is copied, still has its
    // `gridBefore`.
    if (isGap(cell)) return []
    const source = story.cells[cell.attrs.properties]!
    // The editor has no node for the lower rows of a merged cell, but Word wants a cell in each.
    // An original row gives back the one it had at this column; otherwise one is made with an
    // empty paragraph.
    if (isContinued) {
      const kept = row?.continued.get(column)
      if (kept) return [{ xml: verbatim(outerXml(kept.node)), wrapper: kept.wrapper }]
      const xml = element('w:tc', {}, `${withMerge(source.node, '<w:vMerge/>')}<w:p/>`)
      return [{ xml, wrapper: null }]
    }
    // Before the content is written, since that takes later markers from the same cursor.
    const markers = markersBefore(start + offset)
    const head = cellHead(source.node, source.rowspan > 1, cell.attrs.rowspan > 1)
    const xml = rewrite(source.node, { content: head + writeBlocks(cell, start + offset + 1) })
    return [...markers, { xml, wrapper: cell.attrs.wrapper, node: cell }]
  }

  function join(items: Item[], level: Level, end: number): string {
    return joinItems(story, [...items, ...markersBefore(end)], level)
  }

  /** The markers to write here. One that must stand in a paragraph waits for the next, and so do those after it. */
  function markersBefore(position: number): Item[] {
    const items: Item[] = []
    for (; markers[nextMarker]; nextMarker++) {
      const { marker, position: place } = markers[nextMarker]!
      // It stops rather than skips, because passing over a marker would change the order.
      if (place > position || marker.place !== 'anywhere') break
      items.push({ xml: marker.xml, wrapper: marker.wrapper, isMarker: true })
    }
    return items
  }

  // Takes markers of every kind up to and including `end`. Those still waiting from before the
  // paragraph move to its start: with `start` 14, a marker at 10 gets offset 0 and one at 17 gets
  // 3.
  function takeMarkers(end: number, start: number): PlacedMarker[] {
    const taken: PlacedMarker[] = []
    for (; markers[nextMarker] && markers[nextMarker]!.position <= end; nextMarker++) {
      const { marker, position } = markers[nextMarker]!
      taken.push({ marker, offset: Math.max(position - start, 0) })
    }
    return taken
  }
}

/** The codes of long fields, such as a table of contents, whose text is all deleted. Word would bring it back. */
function emptiedFields(story: Story, { original, doc, positions }: Revision): Set<number> {
  const emptied = new Set<number>()
  // A stack, so that an end is paired with the innermost field still open.
  const starts: number[] = []
  // The '*' stands for a leaf such as an object, so a field that still shows a picture isn't
  // empty.
  const isEmpty = (within: Node, [start, end]: [number, number], places: Revision['positions']) =>
    !within.textBetween(places[start]!, places[end]!, '', '*')
  story.markers.forEach(({ node }, index) => {
    const step = fieldStep(node)
    if (step === 1) starts.push(index)
    const start = step === -1 ? starts.pop() : undefined
    if (start === undefined || !isEmpty(doc, [start, index], positions)) return
    // A field that had no text when it was opened was not emptied by the edit, and stays.
    if (isEmpty(original, [start, index], story.positions)) return
    if (child(story.markers[start]!.node, 'w:ffData')) return // a form's field, which may be left blank
    // Includes the codes of fields nested inside. Other markers between them, such as bookmarks,
    // are kept.
    for (let at = start; at <= index; at++)
      if (/^w:(fldChar|instrText)$/.test(story.markers[at]!.node.name)) emptied.add(at)
  })
  return emptied
}

/**
 * Called with the document as it was opened, so its nodes are what `writeBlock` compares with.
 */
function paragraphsBySource(doc: Node): Map<number, Node> {
  const paragraphs = new Map<number, Node>()
  doc.descendants(node => {
    if (node.isTextblock && node.attrs.source !== null) paragraphs.set(node.attrs.source, node)
    return !node.isTextblock
  })
  return paragraphs
}

/**
 * The properties must be put back by hand wherever the content of a table, row or cell is
 * replaced.
 */
function headOf(node: XmlNode, write = outerXml): string {
  const head = node.children.filter(one => HEADS.has(one.name))
  return head.map(one => write(one)).join('')
}

const withContent = (node: XmlNode, content: string) =>
  rewrite(node, { content: headOf(node) + content })

function cellHead(cell: XmlNode, wasMerged: boolean, isMerged: boolean): string {
  // Only a change between merged and not merged matters: a span that goes from 3 rows to 2 keeps
  // its head, while one from 2 to 1 loses its merge.
  if (wasMerged === isMerged) return headOf(cell)
  return withMerge(cell, isMerged ? '<w:vMerge w:val="restart"/>' : null)
}

const withMerge = (cell: XmlNode, merge: string | null) =>
  cellProperties(cell, { 'w:vMerge': merge })
