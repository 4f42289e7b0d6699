/**
 * Where an element stood when a change was made to it, and whether its name may mean another element since. Instances are
 * named by counting elements, so a new element takes over the name of the next one.
 */
import type { Node } from '@babel/types'
import type { VideoInstanceEdit, VideoSourceInstance } from '../../shared/videoEdit'
import { hashOf } from '../project/files'
import { findPlace } from './assess'
import { hasCountedKeys, keysOf } from './lists'
import { plainTree } from './made-of'
import { literalText, type SourcePlace } from './places'
import type { Located } from './sources'
import { type Code, createTracer, holdsElements } from './trace'

/** Limits the search for where a value comes from, which might never end. */
const MOST_EXPRESSIONS = 5000
const SEPARATOR = ':'
/** What a step of the path says. Earlier versions have stored something else there, which tells nothing now. */
const STEP = /^\d{1,4}:/
/** The hash of the declaration's tags. */
const PLACE = /^(\d{1,4}:)[^:]*/

export const squash = (text: string) => text.replace(/\s+/g, '').toUpperCase()
const shortHash = (value: unknown, length = 8) => hashOf(JSON.stringify(value)).slice(0, length)
const hashOfText = (text: string) => shortHash(text, 4)

/**
 * Describes for each step of the path the elements that it is counted among, those with its tag in its declaration: which of
 * them it is, a hash of the declaration's tags, and one of each element's code. At the end come what stands beside it in a
 * list, and the texts that the source has for this instance.
 */
export function surroundingsOf(code: Code, instance: VideoSourceInstance): string[] {
  const path = instance.path.map(({ sourceId }) => findPlace(code, sourceId))
  const steps = path.map((found, at) => {
    // An element that surrounds the next one in the source is found by that.
    const isAround = found && path[at + 1]?.place.parents.includes(found.place.node)
    if (!found || isAround) return ''
    const beside = found.source.places.filter(
      ({ declaration }) => declaration === found.place.declaration,
    )
    const alike = beside.filter(({ tag }) => tag === found.place.tag)
    const tags = shortHash(beside.map(({ tag, parents }) => [tag, parents.length]))
    return [alike.indexOf(found.place), tags, ...alike.map(codeAt)].join(SEPARATOR)
  })
  const texts = textsOf(code, instance)
  const isTwice = new Set(texts).size < texts.length
  const beside = isTwice ? besideInList(code, instance) : '' // long lists would make the project file too large
  return [...steps, beside, ['', ...texts.map(hashOfText)].join(SEPARATOR)]
}

/**
 * A hash of the other texts that a list's items have. Where keys are places and several items have the same words, only
 * these tell whether the items have moved.
 */
function besideInList(code: Code, { path }: VideoSourceInstance): string {
  const item = path.findLast(
    ({ sourceId, key }) => key !== undefined && hasCountedKeys(code, sourceId),
  )
  const own = item && findPlace(code, path.at(-1)!.sourceId)
  if (!own) return ''
  const { place, source } = own
  const { node } = findPlace(code, item.sourceId)!.place
  const isWithin = place.parents.includes(node)
  const beside = source.places.filter(
    other =>
      other !== place &&
      (isWithin ? other.parents.includes(node) : other.declaration === place.declaration),
  )
  const texts = beside.map(({ id }) => textsDrawnBy(code, id).map(hashOfText).join())
  return texts.filter(Boolean).join(SEPARATOR)
}

/** Whether a text that is still there stands at another place in its list now. */
function hasMoved(before: string, now: string): boolean {
  const [old, lists] = [before, now].map(all => all.split(SEPARATOR).map(texts => texts.split(',')))
  return old!.some((texts, list) =>
    texts.some((text, at) => text !== lists![list]?.[at] && lists![list]?.includes(text)),
  )
}

/** The element's own code, and that which draws it, as for the items of a list. */
function codeAt({ node, parents }: SourcePlace): string {
  const drawnBy = parents.slice(parents.findLastIndex(({ type }) => type === 'JSXElement') + 1)
  const around = drawnBy.find(({ type }) => type === 'JSXExpressionContainer')
  return shortHash([plainTree(node, true), around && plainTree(around, true)])
}

/** Whether another element may have got the name of the one that was changed. */
export function mayBeAnother(edit: VideoInstanceEdit, readCode: () => Code): boolean {
  const { instance, original, surroundings } = edit
  if (original?.text === undefined || !Array.isArray(surroundings)) return false
  const code = readCode()
  const now = surroundingsOf(code, instance)
  return (
    instance.path.some((_, at) => isAnother(String(surroundings[at]), now[at]!)) ||
    (isCounted(code, instance) && isAnotherItem(edit, code, now))
  )
}

/** From now on the element is known only by its own code: what is put in its place may look alike. */
export function withoutPlace(edit: VideoInstanceEdit): VideoInstanceEdit {
  const { instance, surroundings } = edit
  if (!Array.isArray(surroundings)) return edit
  const left = surroundings.map((step, at) =>
    at < instance.path.length ? String(step).replace(PLACE, '$1') : step,
  )
  return { ...edit, surroundings: left }
}

/** Whether a step of the path leads to another element, or to one that can't be told from another any more. */
function isAnother(before: string, now: string): boolean {
  if (!STEP.test(before)) return false
  const [at, tags, ...old] = before.split(SEPARATOR)
  const [, tagsNow, ...all] = now.split(SEPARATOR)
  const [own, here] = [old[Number(at)]!, all[Number(at)]!]
  // One that has been reworded is known only by its place.
  if (here !== own) return tagsNow !== tags || old.includes(here) || all.includes(own)
  const isTwice = (list: string[]) => list.indexOf(own) !== list.lastIndexOf(own)
  return old.length !== all.length && (isTwice(old) || isTwice(all))
}

/** Whether the words of a list's item stand at another place in the list. */
function isAnotherItem(
  { instance, original, surroundings }: VideoInstanceEdit,
  code: Code,
  surroundingsNow: string[],
) {
  const words = squash(original!.text!)
  const written = wordsWrittenIn(code, instance.path.at(-1)!.sourceId)
  const now = textsOf(code, instance)
  const own = now.filter(text => text && !written.has(text) && words.includes(text)).map(hashOfText)
  const [before, after] = [textsIn(surroundings!), now.map(hashOfText)].map(texts =>
    texts.flatMap((text, at) => (own.includes(text) ? at : [])).join(),
  )
  if (!before || !after) return false
  const isTwice = after.includes(',')
  const isKnown = surroundings!.length > instance.path.length + 1
  return (
    before !== after ||
    (isTwice && isKnown && hasMoved(surroundings!.at(-2)!, surroundingsNow.at(-2)!))
  )
}

const textsIn = (surroundings: string[]) => String(surroundings.at(-1)).split(SEPARATOR).slice(1)

/** Whether the element surely is where it was, also in its list. */
export function isInPlace(edit: VideoInstanceEdit, code: Code): boolean {
  const { instance, surroundings } = edit
  if (!Array.isArray(surroundings) || mayBeAnother(edit, () => code)) return false
  const before = textsIn(surroundings)
  const now = textsOf(code, instance).map(hashOfText)
  const isGone = (text: string, at: number) => text !== now[at] && now.includes(text)
  return before.length === now.length && !before.some(isGone)
}

/**
 * The texts that the source has for this instance: what the components around it are given there, and of a list only the
 * item with its key. Where keys are places, all texts tell whether the items have moved.
 */
export function textsOf(code: Code, instance: VideoSourceInstance): string[] {
  const { path } = instance
  const { sourceId } = path.at(-1)!
  if (isCounted(code, instance)) return textsDrawnBy(code, sourceId).map(squash)
  const drawnBy = new Set(path.flatMap(step => findPlace(code, step.sourceId)?.place.node ?? []))
  const texts = textsDrawnBy(code, sourceId, drawnBy).map(squash)
  const written = wordsWrittenIn(code, sourceId)
  const items = texts.filter(text => !written.has(text))
  const item = path.findLast(({ key }) => key !== undefined)
  const keys = item && keysOf(code, item.sourceId)
  const at = keys?.size === items.length ? [...keys].indexOf(item!.key!) : -1
  return at < 0 ? texts : texts.filter(text => written.has(text)).concat(items[at]!)
}

/** Whether the instance is an item of a list whose keys are places. */
const isCounted = (code: Code, { path }: VideoSourceInstance) =>
  path.some(({ sourceId, key }) => key !== undefined && hasCountedKeys(code, sourceId))

/** The words that stand in the element itself. */
const wordsWrittenIn = (code: Code, sourceId: string) =>
  new Set(findPlace(code, sourceId)?.place.node.children.map(part => squash(textOf(part) ?? '')))

/** The texts that the source has for the element, in their order. */
function textsDrawnBy(code: Code, sourceId: string, drawnBy?: ReadonlySet<Node>): string[] {
  const found = findPlace(code, sourceId)
  const texts: string[] = []
  let visited = 0
  const visit = ({ node }: Located) => {
    if (++visited > MOST_EXPRESSIONS) throw new Error('This text comes from too many places')
    texts.push(...[literalText(node)].flatMap(text => text ?? []))
  }
  const { trace } = createTracer(code, visit, drawnBy)
  try {
    const { node, parents } = found!.place
    for (const part of node.children)
      trace({ node: part, parents: [...parents, node], source: found!.source })
    return texts
  } catch {
    return []
  }
}

/** All texts that the source has for any element. */
export const textsDrawnIn = (code: Code) =>
  new Set(
    [...code.sources.values()]
      .flatMap(({ places }) => places.filter(({ node }) => !holdsElements(node)))
      .flatMap(({ id }) => textsDrawnBy(code, id).map(squash)),
  )

/** The text that is written there, also in braces. */
const textOf = (node: Node) =>
  literalText(node.type === 'JSXExpressionContainer' ? node.expression : node)
