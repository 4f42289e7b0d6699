/** Text that is cut or dragged takes its bookmarks, comments and struck words along to where it is put. */
import type { Node } from '@tiptap/pm/model'
import type { Transaction } from '@tiptap/pm/state'
import { ReplaceStep } from '@tiptap/pm/transform'
import { textByPosition } from '../../page/inline-content'

/** Where a marker stood in the text that was deleted around it. */
export interface Home {
  text: string
  offset: number
}

/** By their indexes, the homes of the markers whose text a change takes up. Each group moves as a whole. */
export function homesLeftBy(
  change: Transaction,
  positions: number[],
  groups: number[][],
  deleted: Set<number>,
): Map<number, Home> {
  const homes = new Map<number, Home>()
  const { before, steps } = change
  const [step] = steps
  const isTakenUp = /^(cut|drop)$/.test(change.getMeta('uiEvent'))
  if (!isTakenUp || !(step instanceof ReplaceStep) || step.from === step.to) return homes
  const { text, places } = textIn(before, step.from, step.to)
  if (!/[\p{L}\p{N}]/u.test(text)) return homes // it is told apart by its words
  const offsets = new Map(places.map((place, offset) => [place, offset]))
  for (const group of groups) {
    const [first, last] = [positions[group[0]!]!, positions[group.at(-1)!]!]
    const isInside = first < last || deleted.has(group[0]!) || (step.from < first && last < step.to)
    if (!isInside || !group.every(index => offsets.has(positions[index]!))) continue
    for (const index of group) homes.set(index, { text, offset: offsets.get(positions[index]!)! })
  }
  return homes
}

/** Finds the new place of a marker whose text this change puts in again. */
export function findHomes(change: Transaction): (home: Home | undefined) => number | undefined {
  const { doc, mapping } = change
  if (!/^(paste|drop)$/.test(change.getMeta('uiEvent'))) return () => undefined
  let [from, to] = [doc.content.size, 0]
  mapping.maps.forEach((map, index) => {
    const later = mapping.slice(index + 1)
    map.forEach((_from, _to, start, end) => {
      if (start === end) return
      from = Math.min(from, later.map(start, -1))
      to = Math.max(to, later.map(end))
    })
  })
  const { text, places } = textIn(doc, from, to)
  return home => (home?.text === text ? places[home.offset] : undefined)
}

/** The text between two positions without empty lines around it, and the place before each letter and behind the last. */
function textIn(doc: Node, from: number, to: number) {
  const lines: { text: string; start: number }[] = []
  doc.nodesBetween(from, to, (node, position) => {
    if (!node.isTextblock) return true
    const start = Math.max(from, position + 1)
    const text = textByPosition(node, '*').slice(start - position - 1, to - position - 1)
    lines.push({ text, start })
    return false
  })
  const hasText = ({ text }: { text: string }) => !!text
  const own = lines.slice(lines.findIndex(hasText), lines.findLastIndex(hasText) + 1)
  return {
    text: own.map(({ text }) => text).join('\n'),
    places: own.flatMap(({ text, start }) =>
      Array.from({ length: text.length + 1 }, (_, offset) => start + offset),
    ),
  }
}
