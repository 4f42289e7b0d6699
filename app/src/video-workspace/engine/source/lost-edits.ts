/**
 * Finds changes of single elements that no longer apply to anything in the source. An element's name contains its
 * number among its neighbours: if one is inserted above it, its change names nothing, or another element. The same
 * happens if the key of a list's item changes.
 */
import { lazy } from '../../../lib/lazy'
import type { VideoScene, VideoSourceInstance } from '../../shared/videoEdit'
import { keysOf } from './lists'
import type { SourcePlace } from './places'
import type { Code } from './trace'

interface Nesting {
  isNative: boolean
  /** The elements around it in the source, the innermost last. */
  around: string[]
}

/** Where each element stands in the source, by source id. */
export type Nestings = Map<string, Nesting>

export function addNestings(nestings: Nestings, places: SourcePlace[]) {
  const ids = new Map(places.map(({ node, id }) => [node as object, id]))
  for (const { id, isNative, parents } of places)
    nestings.set(id, { isNative, around: parents.flatMap(parent => ids.get(parent) ?? []) })
}

/** Returns the text of each lost change, as far as it is known. */
export function lostEdits(
  scenes: VideoScene[],
  nestings: Nestings,
  /** Called only for the items of lists: it takes its time. */
  readCode: () => Code,
): string[] {
  const code = lazy(readCode)
  const isKeyGone = ({ path }: VideoSourceInstance) =>
    path.some(
      ({ sourceId, key }) => key !== undefined && keysOf(code(), sourceId)?.has(key) === false,
    )
  return scenes
    .flatMap(({ instanceEdits = [] }) => instanceEdits)
    .filter(({ instance }) => !canBeDrawn(instance, nestings) || isKeyGone(instance))
    .map(({ patch, original }) => original?.text ?? patch.text ?? '画面内容')
}

/** Whether the source's elements can lie in each other as the instance's path says. */
function canBeDrawn({ path }: VideoSourceInstance, nestings: Nestings): boolean {
  const ids = path.map(({ sourceId }) => sourceId)
  return ids.every((id, at) => {
    const own = nestings.get(id)
    if (!own) return false
    const outer = ids.slice(0, at)
    // A component may draw its children without the elements that surround them in the source.
    const holder = own.around.findLast(id => nestings.get(id)!.isNative || outer.includes(id))
    if (!holder) return true
    // Between an element and its child, only what a component puts around its children can be drawn.
    const parent = outer.at(-1)
    return (
      outer.includes(holder) &&
      (parent === holder || !nestings.get(parent!)!.around.includes(holder))
    )
  })
}
