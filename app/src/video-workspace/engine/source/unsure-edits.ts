/**
 * Finds the changes of single instances that may now apply to another element. Instances are named by counting
 * elements, so a new element takes over the name of the next one. The text that a change was made for tells them apart,
 * unless another element has the same text.
 */
import { createHash } from 'node:crypto'
import { isDeepStrictEqual } from 'node:util'
import type { Node } from '@babel/types'
import { lazy } from '../../../lib/lazy'
import {
  isSameVideoText as isSame,
  type VideoInstanceEdit,
  type VideoScene,
  type VideoSourceInstance,
  videoSourceInstanceKey,
} from '../../shared/videoEdit'
import { findPlace } from './assess'
import { hasCountedKeys, keysOf } from './lists'
import {
  holdsElements,
  type LeftOutEdit,
  leftOutEdit,
  lostEdits,
  type Nestings,
} from './lost-edits'
import { literalText, type SourcePlace, walk } from './places'
import type { Located, SourceFile } from './sources'
import { type Code, createTracer, isPlainBreak } from './trace'

type Found = NonNullable<ReturnType<typeof findPlace>>

/** Limits the search for where a value comes from, which might never end. */
const MOST_EXPRESSIONS = 5000
/**
 * Between the parts of an element's stored surroundings: their shape, then each text. Changes stored by older versions
 * have one hash without it, which differs after any change nearby and so can't tell whether the element has moved.
 */
const SEPARATOR = ':'

const squash = (text: string) => text.replace(/\s+/g, '').toUpperCase()
const hashOf = (value: unknown, length: number) =>
  createHash('sha256').update(JSON.stringify(value)).digest('hex').slice(0, length)

/**
 * Describes for each step of the path the elements that it is counted among: a hash of how they are built, without
 * texts and styles, and one for each text that a component among them is given. At the end come the texts that the
 * source has for this instance.
 */
export const surroundingsOf = (code: Code, instance: VideoSourceInstance): string[] => [
  ...stepsOf(code, instance),
  describe('', textsOf(code, instance)),
]

const stepsOf = (code: Code, { path }: VideoSourceInstance) =>
  path.map(({ sourceId }) => {
    const found = findPlace(code, sourceId)
    const parts = found ? countedWith(found).map(partsOf) : []
    const shapes = parts.map(parts => parts.map(part => shapeOf(part, found!.source)))
    return describe(
      shapes,
      parts.flat().flatMap(part => givenText(part) ?? []),
    )
  })

const describe = (shape: unknown, texts: string[]) =>
  hashOf(shape, 8) + SEPARATOR + texts.map(text => hashOf(text, 4)).join(SEPARATOR)

/**
 * The texts that the source has for this instance: what the components around it are given there, and of a list only the
 * item with its key. Where keys are places, all texts tell whether the items have moved.
 */
function textsOf(code: Code, instance: VideoSourceInstance): string[] {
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

/** Elements with the same tag in the same declaration. */
const countedWith = ({ place, source }: Found) =>
  source.places.filter(
    ({ declaration, tag }) => declaration === place.declaration && tag === place.tag,
  )

/** What tells the element from its like: not its own words and style, which the user and agents change in place. */
function partsOf({ node, isNative }: SourcePlace): Node[] {
  const children = node.children.filter(part => textOf(part) === undefined && !isPlainBreak(part))
  if (isNative) return children
  const isStyle = (part: Node) => part.type === 'JSXAttribute' && part.name.name === 'style'
  return [...node.openingElement.attributes.filter(part => !isStyle(part)), ...children]
}

/** The part's code, in which elements are only tags. */
function shapeOf(part: Node, { text }: SourceFile): string {
  if (part.type === 'JSXAttribute' && givenText(part) !== undefined) return String(part.name.name)
  let shape = ''
  let at = part.start!
  walk(part, [], node => {
    if (node.type !== 'JSXElement' || node.start! < at) return
    const { name } = node.openingElement
    shape += `${text.slice(at, node.start!)}<${text.slice(name.start!, name.end!)}>`
    at = node.end!
  })
  return shape + text.slice(at, part.end!)
}

/** The text that a component's attribute holds. */
const givenText = (part: Node) =>
  part.type === 'JSXAttribute' && part.value ? textOf(part.value) : undefined

/** The text that is written there, also in braces. */
const textOf = (node: Node) =>
  literalText(node.type === 'JSXExpressionContainer' ? node.expression : node)

/**
 * Whether this step of an element's path may lead to another element since the sources changed: the tags around it are
 * others, or one of the old texts now stands at another place. A text that stood nowhere before was only reworded.
 */
function isMoved(before: unknown, now: string): boolean {
  if (typeof before !== 'string' || !before.includes(SEPARATOR)) return false
  const [shape, ...texts] = before.split(SEPARATOR)
  const [shapeNow, ...textsNow] = now.split(SEPARATOR)
  if (shape !== shapeNow) return true
  const hasLeft = (text: string) => texts.some((old, at) => old === text && textsNow[at] !== text)
  return textsNow.some((text, at) => text !== texts[at] && hasLeft(text))
}

/** Where any of the words stand among the described texts. */
function placesIn(description: unknown, words: string[]): number[] {
  if (typeof description !== 'string') return []
  const own = words.map(text => hashOf(squash(text), 4))
  const [, ...texts] = description.split(SEPARATOR)
  return texts.flatMap((text, at) => (own.includes(text) ? at : []))
}

/** Returns the unsure changes. */
export function unsureEdits(scenes: VideoScene[], readCode: () => Code): LeftOutEdit[] {
  return scenes.flatMap(scene =>
    (scene.instanceEdits ?? [])
      .filter(edit => isUnsure(edit, readCode))
      .map(edit => leftOutEdit(scene, edit)),
  )
}

/**
 * The changes that are lost, and those that are unsure, but none that an agent has written into the source: that draws the
 * new words now, and the old ones nowhere.
 */
export function leftOutEdits(scenes: VideoScene[], nestings: Nestings, readCode: () => Code) {
  const drawn = lazy(() => textsDrawnIn(readCode()))
  const isDrawn = (text?: string) => text !== undefined && drawn().has(squash(text))
  const editOf = ({ sceneId, instance: name }: LeftOutEdit) =>
    scenes
      .find(({ id }) => id === sceneId)!
      .instanceEdits!.findLast(({ instance }) => videoSourceInstanceKey(instance) === name)!
  function isMissing(entry: LeftOutEdit) {
    const edit = editOf(entry)
    const { text, ...styles } = edit.patch
    const words = edit.original?.text
    if (Object.keys(styles).length || !text || words === undefined || isDrawn(words)) return true
    // Where the element is still in its place, another one may have had the new words all along.
    const code = readCode()
    return isInPlace(edit, code)
      ? !textsOf(code, edit.instance).includes(squash(text))
      : !isDrawn(text)
  }
  /** Whether its element is where it was, and others have only given it new words. */
  function isReworded(entry: LeftOutEdit) {
    const edit = editOf(entry)
    if (isDrawn(edit.original?.text) || !isInPlace(edit, readCode())) return false
    const scene = { ...scenes[0]!, instanceEdits: [{ ...edit, original: undefined }] }
    return !lostEdits([scene], nestings, readCode).length
  }
  return {
    lost: lostEdits(scenes, nestings, readCode)
      .filter(isMissing)
      .map(entry => ({ ...entry, isReworded: isReworded(entry) })),
    unsure: unsureEdits(scenes, readCode).filter(isMissing),
  }
}

/** All texts that the source has for any element. */
const textsDrawnIn = (code: Code) =>
  new Set(
    [...code.sources.values()]
      .flatMap(({ places }) => places.filter(({ node }) => !holdsElements(node)))
      .flatMap(({ id }) => textsDrawnBy(code, id).map(squash)),
  )

/**
 * Whether this instance surely is the text that it was when the change was made: the source still has its words for it, in
 * the same place. If another text had the same words, no element that it is counted among may have moved either.
 */
export function isSameInstance(edit: VideoInstanceEdit, code: Code): boolean {
  const { instance, original, patch, surroundings = [], isOnlyText } = edit
  const { length } = instance.path
  const words = [original, patch].flatMap(values => (values?.text ? squash(values.text) : []))
  const now = textsOf(code, instance)
  // The source may put the words together.
  const partsOf = (words: string) => now.filter(text => words.includes(text))
  if (!words.some(words => partsOf(words).join('').length >= words.length)) return false
  const written = wordsWrittenIn(code, instance.path.at(-1)!.sourceId)
  const parts = words.flatMap(partsOf).filter(text => !words.includes(text) && !written.has(text))
  const [before, after] = [surroundings[length], describe('', now)].map(texts =>
    [words, ...parts.map(part => [part])].map(words => placesIn(texts, words)),
  )
  if (!isDeepStrictEqual(before, after)) return false
  if (isOnlyText !== false) return true
  const places = instance.path.map(({ sourceId }) => findPlace(code, sourceId)?.place)
  // An element that surrounds the next one in the source is found by that.
  const isAround = (at: number) => places[at + 1]?.parents.includes(places[at]!.node)
  return stepsOf(code, instance).every((now, at) => isAround(at) || !isMoved(surroundings[at], now))
}

function isInPlace({ instance, surroundings }: VideoInstanceEdit, code: Code): boolean {
  if (!Array.isArray(surroundings)) return false
  const now = surroundingsOf(code, instance)
  const countTexts = (description: unknown) => String(description).split(SEPARATOR).length
  // Older versions have stored fewer descriptions.
  return surroundings.every(
    (before, at) => countTexts(now[at]) === countTexts(before) && !isMoved(before, now[at]!),
  )
}

function isUnsure(edit: VideoInstanceEdit, readCode: () => Code) {
  const { instance, patch, original, surroundings } = edit
  const words = original?.text
  if (words === undefined || !Array.isArray(surroundings)) return false
  const code = readCode()
  const { path } = instance
  if (isCounted(code, instance)) {
    const texts = [surroundings[path.length], describe('', textsOf(code, instance))]
    const [before, after] = texts.map(texts => placesIn(texts, [words]))
    if (before?.length && after?.length && `${before}` !== `${after}`) return true
  }
  const steps = stepsOf(code, instance).map((now, at) => isMoved(surroundings[at], now))
  const found = findPlace(code, path.at(-1)!.sourceId)
  if (!found || !steps.includes(true)) return false
  // The new words stand there: they may be another element's own.
  const isReworded = !timesWritten(code, found, words)
  if (isReworded && patch.text && timesWritten(code, found, patch.text)) return true
  const { source } = found
  const fitting = countedWith(found).map(place => timesWritten(code, { place, source }, words))
  if (steps.at(-1) && fitting.filter(Boolean).length > 1) return true
  return steps.slice(0, -1).includes(true) && timesWritten(code, found, words) > 1
}

/** In how many places of the source the words of the element may stand; those of a computed text count as one. */
function timesWritten(code: Code, { place, source }: Found, words: string): number {
  const { node, parents } = place
  if (holdsElements(node)) return 0
  const parts = node.children.filter(part => textOf(part)?.trim() !== '' && !isPlainBreak(part))
  const times = parts.map(part => {
    const written = new Set<object>()
    let visited = 0
    const { trace } = createTracer(code, ({ node }) => {
      if (++visited > MOST_EXPRESSIONS) throw new Error('This text comes from too many places')
      const text = literalText(node)
      if (text === undefined) return
      const isMeant = parts.length > 1 ? squash(words).includes(squash(text)) : isSame(text, words)
      if (isMeant) written.add(node)
    })
    try {
      const origin = trace({ node: part, parents: [...parents, node], source })
      const isKnown = origin === 'fixed' || (origin === 'elements' && parts.length === 1)
      return isKnown ? written.size : 1
    } catch {
      return 1
    }
  })
  return times.includes(0) ? 0 : Math.max(0, ...times)
}
