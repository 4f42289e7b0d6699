/** Chooses the list of pasted points by their place. */
import type { Node } from '@tiptap/pm/model'
import { isNewList, type ListItem } from '../format/numbering'
import type { Formats } from '../format/properties'
import type { WordFile } from '../model'
import { isHeading, type Place } from './fitting'

/**
 * Points go on with the list that they are pasted into, unless they bring other signs. Clauses go on with the numbers of this
 * file's headlines if their own headlines do.
 */
export function joinList(file: WordFile, { selection }: Place, blocks: readonly Node[]): Node[] {
  const { numbering } = file
  const { attrs: here } = selection.$from.parent
  const first = blocks.find(node => node.childCount)
  const item = first && numbering.itemOf(first.attrs)
  const point = item && pointFor(item)
  const chapters = new Map<string, string>()
  for (const node of blocks) {
    const { list } = node.attrs
    const numbers = isHeading(file, node) && numbering.itemOf(withoutList(node))
    if (numbers && isNewList(list)) chapters.set(list, numbers.list)
  }
  return blocks.map(node => {
    const own = node.isTextblock && numbering.itemOf(node.attrs)
    return own ? node.type.create(join(node, own), node.content) : node
  })

  function join(node: Node, { list, level }: ListItem): Formats {
    const chapter = chapters.get(list)
    if (chapter && isHeading(file, node)) return withoutList(node)
    const goesOn = point && list === item.list
    const joined = goesOn
      ? { list: point.list, level: Math.max(point.level + level - item.level, 0) }
      : { list: chapter ?? list, level }
    const attrs = { ...node.attrs, ...joined }
    // Scripts write lists with a single level.
    return numbering.itemOf(attrs) ? attrs : node.attrs
  }

  /** The point here that a pasted one goes on from. A whole clause goes in behind the last point of another one. */
  function pointFor(item: ListItem): ListItem | undefined {
    const isCommon = /^(bullet|ordered)-/.test(item.list)
    const point = numbering.itemOf(isCommon ? here : { ...here, level: item.level })
    if (!point || point.list === item.list || point.kind !== item.kind) return
    return isCommon || numbering.isAlike(item, point) ? point : undefined
  }
}

const withoutList = ({ attrs }: Node) => ({ ...attrs, list: null, level: null })
