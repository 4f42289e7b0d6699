/**
 * Finds the changes of single instances that no longer lead to anything in the source. Elements are counted: one more
 * above a changed text leaves the change with a name under which nothing, or something else, is drawn. So does another
 * key of a list's item.
 */
import { lazy } from '../../../lib/lazy'
import type { VideoScene, VideoSourceInstance } from '../../shared/videoEdit'
import { keysOf } from './lists'
import type { SourcePlace } from './places'
import type { Code } from './trace'

interface Nesting {
  isNative: boolean
  /** The elements that the source has it in, the innermost last. */
  around: string[]
}

/** By source id. */
export type Nestings = Map<string, Nesting>

export function addNestings(nestings: Nestings, places: SourcePlace[]) {
  const ids = new Map(places.map(({ node, id }) => [node as object, id]))
  for (const { id, isNative, parents } of places)
    nestings.set(id, { isNative, around: parents.flatMap(parent => ids.get(parent) ?? []) })
}

/** Returns for each lost change the text that it was made for, as far as that is known. */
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
    // A component may take its children out of elements that it never draws.
    const holder = own.around.findLast(id => nestings.get(id)!.isNative || outer.includes(id))
    if (!holder) return true
    // Between an element and what it holds lies at most what a component draws around its children.
    const parent = outer.at(-1)
    return (
      outer.includes(holder) &&
      (parent === holder || !nestings.get(parent!)!.around.includes(holder))
    )
  })
}
