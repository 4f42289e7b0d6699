/** Tells for each top-level block of the document which block of the opened file it is, or grew out of. */
import type { Node as ModelNode } from '@tiptap/pm/model'

interface Origin {
  index: number
  isUnchanged: boolean
}

export function findOrigins(opened: readonly ModelNode[], blocks: readonly ModelNode[]) {
  // A block that no edit has touched is still the same object.
  const indexes = new Map(opened.map((node, index) => [node, index]))
  const origins = blocks.map((node): Origin | undefined => {
    const index = indexes.get(node)
    return index === undefined ? undefined : { index, isUnchanged: true }
  })
  const unclaimed = new Set(opened.keys())
  for (const origin of origins) unclaimed.delete(origin?.index ?? -1)

  // One that was moved, or changed and changed back, is equal.
  const byWords = Map.groupBy(unclaimed, index => opened[index]!.textContent)
  claim(true, (node, next) => {
    const found = byWords
      .get(node.textContent)
      ?.filter(index => unclaimed.has(index) && opened[index]!.eq(node))
    return found?.find(index => index >= next) ?? found?.[0]
  })
  claim(false, (node, next) => {
    let index = next
    while (unclaimed.has(index) && opened[index]!.type !== node.type) index++
    return index
  })
  claim(false, (_, next) => next)
  shareWithParts()
  return origins

  /** The second half of a split list has grown out of the same block as the first. */
  function shareWithParts() {
    let last = -1
    for (const [position, { type, isTextblock }] of blocks.entries()) {
      if (origins[position]) last = position
      else if (!isTextblock && blocks[last]?.type === type)
        origins[position] = { ...origins[last]!, isUnchanged: false }
    }
  }

  /** `next` is the index that would follow the origin of the blocks before. */
  function claim(
    isUnchanged: boolean,
    choose: (node: ModelNode, next: number) => number | undefined,
  ) {
    let next = 0
    for (const [position, node] of blocks.entries()) {
      const index = origins[position] ? undefined : choose(node, next)
      if (index !== undefined && unclaimed.delete(index)) origins[position] = { index, isUnchanged }
      next = (origins[position]?.index ?? next - 1) + 1
    }
  }
}
