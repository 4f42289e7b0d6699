/** Puts hyperlinks, tracked insertions and content controls back around the content that belongs to them. */
import type { Node } from '@tiptap/pm/model'
import { type Level, type Story, wrapperChain } from '../model'

export interface Item {
  xml: string
  wrapper: number | null
  /** The document's node from which the XML was written. */
  node?: Node
  isMarker?: boolean
}

type Chained = Item & { chain: number[] }

export function joinItems(story: Story, items: Item[], level: Level): string {
  if (items.every(item => item.wrapper === null)) return xmlOf(items)
  const chained = items.map(item => {
    // A marker may have left the level of its wrapper.
    const fits = story.wrappers[item.wrapper ?? -1]?.level === level
    return { ...item, chain: fits ? wrapperChain(story, item.wrapper) : [] }
  })
  keepWrappersWhole(chained)
  return wrap(story, chained, 0)
}

/** A marker that has come to stand inside a wrapper does not cut it in two. */
function keepWrappersWhole(items: Chained[]) {
  let before: number[] = []
  let waiting: Chained[] = []
  for (const item of items) {
    if (item.isMarker) {
      waiting.push(item)
      continue
    }
    const shared = item.chain.filter((id, depth) => before[depth] === id)
    for (const marker of waiting) {
      if (!shared.every((id, depth) => marker.chain[depth] === id)) marker.chain = shared
    }
    before = item.chain
    waiting = []
  }
}

function wrap(story: Story, items: Chained[], depth: number): string {
  let xml = ''
  for (let start = 0, end = 0; start < items.length; start = end) {
    const id = items[start]!.chain[depth]
    while (end < items.length && items[end]!.chain[depth] === id) end++
    const group = items.slice(start, end)
    if (id === undefined) {
      xml += xmlOf(group)
      continue
    }
    const { open, close, known } = story.wrappers[id]!
    const nodes = group.flatMap(item => item.node ?? [])
    const isNew =
      known &&
      (known.text !== nodes.map(node => node.textContent).join('') ||
        known.size !== nodes.reduce((size, node) => size + node.nodeSize, 0))
    xml += (isNew ? known.open : open) + wrap(story, group, depth + 1) + close
  }
  return xml
}

/** Unlike `join`, adding does not copy a table's text once for each level around it. */
const xmlOf = (items: Item[]) => items.reduce((xml, item) => xml + item.xml, '')
