/** Decides whether the writer can write the result of a change, whether a key, a paste or an agent made it. */
import { isHistoryTransaction } from '@tiptap/pm/history'
import type { Node } from '@tiptap/pm/model'
import type { Transaction } from '@tiptap/pm/state'
import { TableMap } from '@tiptap/pm/tables'
import { overwritesOf } from '../../page/inline-content'
import { isGap, layoutOf, slotsOf } from '../../page/table-grid'
import { PARAGRAPH, RUN } from '../format/properties'
import type { Level, Story, WordFile } from '../model'
import { fieldText } from '../read/inlines'
import { isWrapper, runOf, wrapperOf } from '../schema'
import type { Markers } from './markers'

const LEVELS: Record<string, Level> = { tableRow: 'row', tableCell: 'cell' }

/** What a node holds that concerns the whole document. */
interface Facts {
  uniqueObjects: number[]
  lockedTexts: [wrapper: number, text: string][]
}

export function createRules(file: WordFile, markers: Markers) {
  const story = file.body
  const known = new WeakMap<Node, Facts | undefined>()
  const hasPinned = story.objects.some(object => object.isPinned)
  let original: Map<number, string> | undefined

  return function canHold(change: Transaction): boolean {
    if (file.lock) return false
    if (isHistoryTransaction(change)) return true
    // The first change begins with the document as it was opened.
    original ??= lockedTextsOf(factsOf(change.before)!)
    const facts = factsOf(change.doc)
    return (
      !!facts &&
      change.getMeta('addToHistory') !== false &&
      new Set(facts.uniqueObjects).size === facts.uniqueObjects.length &&
      [...lockedTextsOf(facts)].every(([id, text]) => original!.get(id) === text) &&
      !overwritesOf(change, isWrapper).some(
        ({ mark }) => story.wrappers[mark.attrs.id]!.isLocked,
      ) &&
      !(hasPinned && removesPinned(story, change)) &&
      keepsSections(story, change.doc, markers.positionsAfter(change))
    )
  }

  /** Nothing when the node can't be written. Unchanged nodes are the same objects, so they are looked at once. */
  function factsOf(node: Node): Facts | undefined {
    if (!known.has(node)) known.set(node, gather(node))
    return known.get(node)
  }

  function gather(node: Node): Facts | undefined {
    const facts: Facts = { uniqueObjects: [], lockedTexts: [] }
    let previous: number | null = null
    for (const inner of node.children) {
      const found = factsOf(inner)
      if (!found) return
      facts.uniqueObjects.push(...found.uniqueObjects)
      facts.lockedTexts.push(...found.lockedTexts)
      const wrapper = wrapperOf(inner)
      if (story.wrappers[wrapper ?? -1]?.isLocked) {
        const text = inner.isText
          ? inner.text!
          : inner.textBetween(0, inner.content.size, '\n', '\n')
        if (inner.isInline && wrapper === previous) facts.lockedTexts.at(-1)![1] += text || '\n'
        else facts.lockedTexts.push([wrapper!, text])
      }
      previous = wrapper
    }
    if (story.objects[node.attrs.id]?.isUnique) facts.uniqueObjects.push(node.attrs.id)
    return isWritable(file, node) ? facts : undefined
  }
}

function isWritable({ body: story, styles, numbering }: WordFile, node: Node): boolean {
  const { attrs, type } = node
  if (!type.validContent(node.content) || !hasValidWrapper(story, node)) return false
  if (node.isInline && !hasValidRun(story, node)) return false
  switch (type.name) {
    case 'paragraph': {
      const source = story.paragraphProperties[attrs.properties]
      const changed = PARAGRAPH.changed(source, attrs).filter(name => attrs[name] !== null)
      return (
        isOptionalIndex(story.paragraphs, attrs.source) &&
        isOptionalIndex(story.paragraphProperties, attrs.properties) &&
        PARAGRAPH.accepts(source, attrs) &&
        (!changed.includes('style') || styles.all.get(attrs.style)?.type === 'paragraph') &&
        (!changed.includes('list') || numbering.has(attrs.list))
      )
    }
    case 'object':
    case 'field':
    case 'blockObject':
      return (
        isIndex(story.objects, attrs.id) &&
        node.isBlock === (story.objects[attrs.id]!.level === 'block') &&
        node.textContent === fieldText(story.objects[attrs.id]!)
      )
    case 'table':
      return keepsColumns(story, node)
    default:
      return true
  }
}

/** Rows come and go; each has the cells of the row that it is modelled on. */
export function keepsColumns(story: Story, table: Node): boolean {
  const isOwn = (list: { table: number }[], id: unknown) =>
    isIndex(list, id) && list[id]!.table === table.attrs.properties
  const isValidCell = (cell: Node) => {
    const { properties, colspan, rowspan } = cell.attrs
    if (![colspan, rowspan].every(span => Number.isInteger(span) && span > 0)) return false
    if (!isGap(cell))
      return isOwn(story.cells, properties) && story.cells[properties]!.colspan === colspan
    return (
      rowspan === 1 && cell.content.size === 2 && cell.firstChild!.hasMarkup(cell.firstChild!.type)
    )
  }
  const widthOf = (row: Node) => row.children.reduce((sum, cell) => sum + cell.attrs.colspan, 0)
  const isValidRow = (row: Node) =>
    isOwn(story.rows, row.attrs.properties) &&
    isOptionalIndex(story.rows, row.attrs.source) &&
    row.children.every(isValidCell) &&
    widthOf(row) <=
      story.rows[row.attrs.properties]!.layout.reduce((sum, one) => sum + Math.abs(one), 0)
  if (!table.children.every(isValidRow) || TableMap.get(table).problems) return false
  return slotsOf(table).every(
    (slots, index) =>
      String(layoutOf(slots)) === String(story.rows[table.child(index).attrs.properties]!.layout),
  )
}

function hasValidWrapper(story: Story, node: Node): boolean {
  const wrapper = wrapperOf(node)
  const others = node.marks.filter(mark => mark !== runOf(node))
  if (wrapper === null) return others.length === 0
  const level = node.isInline ? 'inline' : (LEVELS[node.type.name] ?? 'block')
  return (
    others.length <= 1 &&
    isIndex(story.wrappers, wrapper) &&
    story.wrappers[wrapper]!.level === level
  )
}

function hasValidRun(story: Story, node: Node): boolean {
  const attrs = runOf(node)?.attrs
  if (!attrs) return true
  const list = story.runProperties
  return RUN.accepts(list[attrs.properties], attrs) && isOptionalIndex(list, attrs.properties)
}

function removesPinned(story: Story, { mapping, docs }: Transaction): boolean {
  let isRemoved = false
  mapping.maps.forEach((map, index) => {
    map.forEach((from, to) => {
      docs[index]!.nodesBetween(from, to, (node, position) => {
        isRemoved ||= position >= from && position < to && !!story.objects[node.attrs.id]?.isPinned
      })
    })
  })
  return isRemoved
}

/** Each section break still ends a paragraph of its own, outside any table. */
function keepsSections({ markers }: Story, doc: Node, positions: (number | null)[]): boolean {
  const ends = positions.filter((_, index) => markers[index]!.place === 'section') as number[]
  return ends.every((position, index) => {
    const { parent, parentOffset, depth } = doc.resolve(position)
    return (
      depth === 1 &&
      parent.isTextblock &&
      parentOffset === parent.content.size &&
      position !== ends[index - 1]
    )
  })
}

function lockedTextsOf({ lockedTexts }: Facts): Map<number, string> {
  const texts = new Map<number, string>()
  for (const [id, text] of lockedTexts) texts.set(id, `${texts.get(id) ?? ''}\0${text}`)
  return texts
}

const isIndex = (list: unknown[], id: unknown): id is number =>
  Number.isInteger(id) && list[id as number] !== undefined
const isOptionalIndex = (list: unknown[], id: unknown) => id === null || isIndex(list, id)
