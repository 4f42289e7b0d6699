/**
 * Finds the changes in the project that are missing in the picture. Instances are named by counting elements: after an
 * insertion above it, a change names nothing, or another element. The same happens if the key of a list's item changes,
 * or the words that the change was made for.
 */
import type { JSXElement } from '@babel/types'
import { lazy } from '../../../lib/lazy'
import {
  type VideoInstanceEdit,
  type VideoScene,
  type VideoSourceInstance,
  videoSourceInstanceKey,
} from '../../shared/videoEdit'
import { elementsOf, findPlace } from './assess'
import { findValues, keysOf, valuesOf } from './lists'
import type { SourcePlace } from './places'
import type { Sources } from './sources'
import { isInPlace, mayBeAnother, squash, textsDrawnIn, textsOf } from './surroundings'
import { type Code, holdsElements, isPlainBreak, type Tracer } from './trace'

export interface MissingEdit {
  sceneId: string
  /** Its key. */
  instance: string
  /** The text that the change was made for, as far as it is known. */
  text: string
  /** Its element is where it was: somebody has only given it other words. */
  isReworded?: boolean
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

export function nestingsOf(sources: Sources): Nestings {
  const nestings: Nestings = new Map()
  for (const { places } of sources.values()) addNestings(nestings, places)
  return nestings
}

export function missingEdits(
  scenes: VideoScene[],
  nestings: Nestings,
  /** Called only for the items of lists, and for changes that know their text: it takes its time. */
  readCode: () => Code,
): MissingEdit[] {
  const code = lazy(readCode)
  const isKeyGone = ({ path }: VideoSourceInstance) =>
    path.some(
      ({ sourceId, key }) => key !== undefined && keysOf(code(), sourceId)?.has(key) === false,
    )

  return scenes.flatMap(scene =>
    (scene.instanceEdits ?? []).flatMap(edit => {
      const { instance } = edit
      const isThere = canBeDrawn(instance, nestings) && !isKeyGone(instance)
      if (isThere && !hasOtherWords(edit, code) && !mayBeAnother(edit, code)) return []
      const isReworded = isThere && isRewordedIn(edit, code())
      if (isReworded && hasUsersWords(edit, code())) return []
      return { ...named(scene, edit), isReworded }
    }),
  )
}

/** Whether others have given the element new words, and the old ones haven't gone to another element. */
function isRewordedIn(edit: VideoInstanceEdit, code: Code): boolean {
  if (edit.original?.text === undefined || !isInPlace(edit, code)) return false
  const words = squash(edit.original.text)
  const now = textsOf(code, edit.instance)
  if (now.includes(words)) return false
  const isOld = (text: string) => text !== '' && words.includes(text)
  const isElsewhere = (text: string) => isOld(text) && !now.includes(text)
  return !now.every(isOld) && ![...textsDrawnIn(code)].some(isElsewhere)
}

/** Whether an agent has written the user's words into the source: as one text, or in parts that are together as long. */
function hasUsersWords({ instance, patch }: VideoInstanceEdit, code: Code): boolean {
  if (patch.text === undefined) return false
  const words = squash(patch.text)
  const now = textsOf(code, instance)
  const areParts = now.every(text => words.includes(text)) && now.join('').length === words.length
  return areParts || now.includes(words) // a component may have a default beside them
}

/** The texts of changes that the source still has for any element, whether or not that shows the change. */
export function textsLeft(scenes: VideoScene[], readCode: () => Code): string[] {
  const edits = scenes.flatMap(({ instanceEdits = [] }) => instanceEdits)
  const texts = edits.flatMap(({ original }) => original?.text ?? [])
  return texts.filter(text => textsDrawnIn(readCode()).has(squash(text)))
}

/** Those of which only the picture can tell: the film's code puts their words together. */
export const maybeMissingEdits = (scenes: VideoScene[], code: Code): MissingEdit[] =>
  scenes.flatMap(scene =>
    (scene.instanceEdits ?? [])
      .filter(edit => hasOtherWords(edit, () => code) === undefined)
      .map(edit => named(scene, edit)),
  )

const named = ({ id }: VideoScene, { instance, original, patch }: VideoInstanceEdit) => ({
  sceneId: id,
  instance: videoSourceInstanceKey(instance),
  text: original?.text ?? patch.text ?? '画面内容',
})

/**
 * Whether the element surely has other words now than those that the change was made for. Undefined when they can't be
 * worked out.
 */
export function hasOtherWords(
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
    const look = ({ trace }: Tracer) => trace({ node: part, parents: [...parents, node], source })
    const areOthers = (values: Set<string> | undefined) =>
      values && ![...values].some(value => known.some(words => fits(words, squash(value))))
    // Other uses of the component may have a part, such as a unit, that this one lacks.
    return (
      areOthers(valuesOf(code, part, look)) &&
      areOthers(findValues(code, look, elementsOf(code, instance)))
    )
  })
  return answers.includes(true) || (answers.includes(undefined) ? undefined : false)
}

const isBlank = (part: JSXElement['children'][number]) =>
  part.type === 'JSXText' && !part.value.trim()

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
