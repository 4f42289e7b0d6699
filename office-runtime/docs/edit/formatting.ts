/** Changes the format of the selected text and paragraphs, and tells which format they have. */
import type { Attrs, Node, ResolvedPos } from '@tiptap/pm/model'
import { type EditorState, TextSelection, type Transaction } from '@tiptap/pm/state'
import { findTable } from '@tiptap/pm/tables'
import { child, childrenNamed, outerXml, parseXml, type XmlNode } from '../../package/xml'
import { rewrite } from '../../package/xml-edit'
import { isGap } from '../../page/table-grid'
import { isNewList, type ListKind, type Numbering } from '../format/numbering'
import { type Formats, LIST_LEVELS, RUN } from '../format/properties'
import { flag, points, val } from '../format/values'
import type { Story, WordFile } from '../model'
import { runOf } from '../schema'
import { runOfParagraph, takesFormat } from './new-text'

type Selected = Pick<EditorState, 'doc' | 'selection' | 'storedMarks'>
type Placed = { node: Node; position: number }

export function selectedParagraphs({ doc, selection }: Selected): Placed[] {
  const found: Placed[] = []
  for (const { $from, $to } of selection.ranges) {
    doc.nodesBetween($from.pos, $to.pos, (node, position) => {
      // A selection dragged to the very start of a paragraph does not mean that paragraph.
      const isOnlyReached = $to.pos === position + 1 && $from.pos < position
      if (node.isTextblock && !isOnlyReached) found.push({ node, position })
      return !node.isTextblock && !isGap(node)
    })
  }
  return found
}

/** The run's attributes at the caret, or at the start of the selection. */
export function selectedRun({ body }: WordFile, { selection, storedMarks }: Selected): Formats {
  const { $from, empty } = selection
  const marks = empty ? (storedMarks ?? $from.marks()) : ($from.nodeAfter?.marks ?? [])
  const inner = $from.nodeAfter?.firstChild
  const run = marks.find(mark => mark.type.name === 'run') ?? (inner && runOf(inner))
  return (run ?? runOfParagraph(body, $from.parent)).attrs
}

/** Without a selection, it is the format of what is typed next. */
export function formatText(
  file: WordFile,
  tr: Transaction,
  change: (run: Formats, $place: ResolvedPos) => Formats,
) {
  const type = tr.doc.type.schema.marks.run!
  const { empty, $from: $caret } = tr.selection
  if (empty) tr.addStoredMark(type.create(change(selectedRun(file, tr), $caret)))
  for (const { $from, $to } of empty ? [] : tr.selection.ranges) {
    tr.doc.nodesBetween($from.pos, $to.pos, (node, position) => {
      if (!takesFormat(file.body, node)) return !node.isInline
      const [from, to] = [
        Math.max(position, $from.pos),
        Math.min(position + node.nodeSize, $to.pos),
      ]
      tr.addMark(from, to, type.create(change(runOf(node)?.attrs ?? {}, tr.doc.resolve(position))))
    })
  }
  return true
}

/** "Not bold" is only for text that is bold by a style. Any other would stay plain when it is made a heading. */
export function neededFormats(
  file: WordFile,
  $place: ResolvedPos,
  run: Formats,
  formats: Formats,
): Formats {
  const isNeedless = (name: string, value: unknown) =>
    (value === false || value === 'baseline') && !isInStyle(file, $place, run, name)
  return Object.fromEntries(
    Object.entries(formats).map(([name, value]) => [name, isNeedless(name, value) ? null : value]),
  )
}

/** Whether a style has the format. A table's style counts even if only its head is bold, as rows come and go. */
function isInStyle(
  { styles, body }: WordFile,
  $place: ResolvedPos,
  run: Formats,
  name: string,
): boolean {
  const table = body.tables[findTable($place)?.node.attrs.properties]
  const holders = [
    ...styles
      .chain('table', val(table, 'w:tblPr', 'w:tblStyle'))
      .flatMap(style => [style, ...childrenNamed(style, 'w:tblStylePr')]),
    ...styles.chain('paragraph', $place.parent.attrs.style),
    ...styles.chain('character', val(body.runProperties[run.properties], 'w:rStyle')),
  ]
  const layers = [styles.defaultRun, ...holders.map(holder => child(holder, 'w:rPr'))]
  return layers.some(layer => RUN.read(layer)[name])
}

export function formatParagraphs(tr: Transaction, change: (paragraph: Formats) => Formats) {
  const paragraphs = selectedParagraphs(tr)
  const { storedMarks } = tr
  for (const { node, position } of paragraphs) {
    for (const [name, value] of Object.entries(change(node.attrs))) {
      if (node.attrs[name] !== value) tr.setNodeAttribute(position, name, value)
    }
  }
  if (storedMarks) tr.setStoredMarks(storedMarks)
  return paragraphs.length > 0
}

/** To a file, "left" is the side where a line begins, which is the right one in Arabic or Hebrew. */
export function alignmentInFile({ styles, body }: WordFile, paragraph: Formats, align: unknown) {
  const inherited = styles.chain('paragraph', paragraph.style).map(style => child(style, 'w:pPr'))
  const layers = [...inherited, body.paragraphProperties[paragraph.properties]]
  const isRightToLeft = layers.map(layer => flag(layer, 'w:bidi')).findLast(is => is !== undefined)
  const mirrored = isRightToLeft && { left: 'right', right: 'left' }[align as string]
  return mirrored || align
}

export function isInList({ numbering }: WordFile, state: Selected, kind: ListKind): boolean {
  const paragraphs = selectedParagraphs(state)
  return (
    paragraphs.length > 0 &&
    paragraphs.every(({ node }) => numbering.itemOf(node.attrs)?.kind === kind)
  )
}

/** Continues the list of the paragraph above where there is one of this kind. */
export function toggleList(file: WordFile, tr: Transaction, kind: ListKind): boolean {
  if (isInList(file, tr, kind)) return leaveList(file, tr)
  const [first] = selectedParagraphs(tr)
  const above = first && tr.doc.resolve(first.position).nodeBefore
  const item = above?.isTextblock && above.attrs.list && file.numbering.itemOf(above.attrs)
  const joined = item && item.kind === kind ? item : undefined
  const list = joined?.list ?? newList(tr.doc, kind)
  return formatParagraphs(tr, attrs => ({
    list,
    level: file.numbering.itemOf(attrs)?.level ?? joined?.level ?? 0,
  }))
}

/** A paragraph whose style is numbered has to say that it is not. */
export function leaveList({ numbering }: WordFile, tr: Transaction): boolean {
  return formatParagraphs(tr, attrs => outsideLists(numbering, attrs))
}

export function outsideLists(numbering: Numbering, attrs: Attrs) {
  const byStyle = numbering.itemOf({ ...attrs, list: null, level: null })
  return byStyle ? { list: '0', level: 0 } : { list: null, level: null }
}

/** False outside a list. */
export function changeListLevel(
  { numbering, body }: WordFile,
  tr: Transaction,
  step: number,
): boolean {
  if (!selectedParagraphs(tr).some(({ node }) => numbering.itemOf(node.attrs))) return false
  return formatParagraphs(tr, attrs => {
    const item = numbering.itemOf(attrs)
    const level = Math.min(Math.max((item?.level ?? 0) + step, 0), LIST_LEVELS - 1)
    const moved = item && { list: item.list, level }
    const next = moved && level !== item.level && numbering.itemOf({ ...attrs, ...moved })
    if (!next) return {}
    return { ...moved, properties: moveIndent(body, attrs.properties, item.node, next.node) }
  })
}

/**
 * Some programs give each item an indent of its own beside its level's, which then changes as much as that does. Returns the
 * index of the paragraph's properties with it.
 */
function moveIndent(
  story: Story,
  properties: number | null,
  ...levels: [from: XmlNode, to: XmlNode]
): number | null {
  const source = story.paragraphProperties[properties ?? -1]
  const own = child(source, 'w:ind')
  const indents = levels.map(level => child(level, 'w:pPr', 'w:ind'))
  const move = (...names: string[]) => {
    const [length, from = 0, to = 0] = [own, ...indents].map(one => points(one, ...names))
    return length === undefined ? length : Math.round((length + to - from) * 20)
  }
  const [start, hanging] = [move('w:left', 'w:start'), move('w:hanging')]
  // An item that stands further out than its level has no room.
  if (!source || !own || start === undefined || start < Math.max(hanging ?? 0, 0)) return properties
  const side = own.attributes['w:left'] ? 'w:left' : 'w:start'
  // Word prefers a width in characters.
  const inCharacters = own.attributes[`${side}Chars`] && 0
  const attributes = { [side]: start, [`${side}Chars`]: inCharacters, 'w:hanging': hanging }
  const xml = rewrite(source, { children: { 'w:ind': rewrite(own, { attributes }) } })
  return changeProperties(story, properties, xml)
}

/** Returns the index of a paragraph's properties after a change that keeps the format of its mark. */
export function changeProperties(
  { paragraphProperties: all, markProperties }: Story,
  properties: number | null,
  xml: string,
): number {
  const known = all.findIndex(one => outerXml(one) === xml)
  if (known >= 0) return known
  markProperties.push(markProperties[properties ?? -1] ?? null)
  return all.push(parseXml(xml, all[properties ?? -1]?.scope)) - 1
}

/** Puts a tab in front of whole lines, which stay selected for another one. False for words within a line. */
export function indentLines(tr: Transaction): boolean {
  const { empty, $from, $to, anchor, head } = tr.selection
  const isWhole = $from.parentOffset === 0 && $to.parentOffset === $to.parent.content.size
  if (empty || ($from.sameParent($to) && !isWhole)) return false
  for (const { node, position } of selectedParagraphs(tr).reverse())
    if (node.childCount) tr.insertText('\t', position + 1)
  const [$anchor, $head] = [anchor, head].map(one => tr.doc.resolve(tr.mapping.map(one, -1)))
  tr.setSelection(TextSelection.between($anchor!, $head!))
  return true
}

/** The name of a list that no paragraph is in yet. */
export function newList(doc: Node, kind: ListKind): string {
  let highest = 0
  doc.descendants(({ attrs, isTextblock }) => {
    if (isNewList(attrs.list)) highest = Math.max(highest, Number(attrs.list.split('-').at(-1)))
    return !isTextblock
  })
  return `${kind}-${highest + 1}`
}
