/**
 * Finds changes of single elements that no longer apply to anything in the source. An element's name contains its
 * number among its neighbours: if one is inserted above it, its change names nothing, or another element. The same
 * happens if the key of a list's item changes, or the words that the change was made for.
 */
import type { JSXElement } from '@babel/types'
import { lazy } from '../../../lib/lazy'
import {
  type VideoInstanceEdit,
  type VideoScene,
  type VideoSourceInstance,
  videoSourceInstanceKey,
} from '../../shared/videoEdit'
import { findPlace } from './assess'
import { keysOf, valuesOf } from './lists'
import type { SourcePlace } from './places'
import { type Code, isPlainBreak } from './trace'

/** A change in the project that the picture doesn't show. */
export interface LeftOutEdit {
  sceneId: string
  /** Its key. */
  instance: string
  /** The text that the change was made for, as far as it is known. */
  text: string
}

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

export const leftOutEdit = (
  { id }: VideoScene,
  { instance, original, patch }: VideoInstanceEdit,
): LeftOutEdit => ({
  sceneId: id,
  instance: videoSourceInstanceKey(instance),
  text: original?.text ?? patch.text ?? '画面内容',
})

/** Returns the lost changes. */
export function lostEdits(
  scenes: VideoScene[],
  nestings: Nestings,
  /** Called only for the items of lists, and for changes that know their text: it takes its time. */
  readCode: () => Code,
): LeftOutEdit[] {
  const code = lazy(readCode)
  const isKeyGone = ({ path }: VideoSourceInstance) =>
    path.some(
      ({ sourceId, key }) => key !== undefined && keysOf(code(), sourceId)?.has(key) === false,
    )
  const isLost = (edit: VideoInstanceEdit) =>
    !canBeDrawn(edit.instance, nestings) || isKeyGone(edit.instance) || isReworded(edit, code)
  return scenes.flatMap(scene =>
    (scene.instanceEdits ?? []).filter(isLost).map(edit => leftOutEdit(scene, edit)),
  )
}

/** Returns the changes of texts whose words the source puts together, so that nobody knows them before they are drawn. */
export const unclearEdits = (scenes: VideoScene[], code: Code): LeftOutEdit[] =>
  scenes.flatMap(scene =>
    (scene.instanceEdits ?? [])
      .filter(edit => isReworded(edit, () => code) === undefined)
      .map(edit => leftOutEdit(scene, edit)),
  )

/**
 * Whether the element surely has other words now than those that the change was made for. Undefined when they can't be
 * worked out.
 */
function isReworded(
  { instance, original, patch }: VideoInstanceEdit,
  readCode: () => Code,
): boolean | undefined {
  if (original?.text === undefined) return false
  const code = readCode()
  const found = findPlace(code, instance.path.at(-1)!.sourceId)
  if (!found) return false
  const { place, source } = found
  const { node, parents } = place
  if (holdsElements(node)) return true
  const parts = node.children.filter(part => !isPlainBreak(part) && !isBlank(part))
  const known = [original.text, patch.text ?? original.text].map(squash)
  const isWhole = parts.length === 1 && parts[0]!.type === 'JSXText'
  const fits = (words: string, value: string) => (isWhole ? words === value : words.includes(value))
  const answers = parts.map(part => {
    const values = valuesOf(code, ({ trace }) =>
      trace({ node: part, parents: [...parents, node], source }),
    )
    return values && ![...values].some(value => known.some(words => fits(words, squash(value))))
  })
  return answers.includes(true) || (answers.includes(undefined) ? undefined : false)
}

const squash = (text: string) => text.replace(/\s+/g, '').toUpperCase()

const isBlank = (part: JSXElement['children'][number]) =>
  part.type === 'JSXText' && !part.value.trim()

/** Whether it always holds more than text, so that no change of a text can be meant for it. */
export const holdsElements = ({ children }: JSXElement) =>
  children.some(
    part => part.type === 'JSXFragment' || (part.type === 'JSXElement' && !isPlainBreak(part)),
  )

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
