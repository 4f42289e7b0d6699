/**
 * Tells whether a saved change still belongs to its text. Instances are named by counting elements, so a new element takes
 * over the name of the next one: each change remembers how its elements were written, and waits if its name leads to others.
 *
 *     <p>{name}</p><p>{price}</p>        The price was changed. If an agent adds a <p> at the start, the second <p> is
 *                                        the name, and the change waits.
 *
 *     <li>{north}<p>{price}</p></li>     These <p> are written alike. Each is known by the largest piece of code that
 *     <li>{south}<p>{price}</p></li>     holds only one of them, its <li>. If these were alike too, a change would stay
 *                                        only while the whole component is unchanged.
 */
import type { JSXElement, Node } from '@babel/types'
import { lazy } from '../../../lib/lazy'
import type { VideoInstanceEdit, VideoSourceInstance } from '../../shared/videoEdit'
import { hashOf } from '../project/files'
import { findPlace } from './assess'
import { plainTree } from './made-of'
import { codeBehind, type List, MOST_EXPRESSIONS, type Origins, originsOf } from './origins'
import { literalText, type SourcePlace } from './places'
import type { Located, Sources } from './sources'
import { type Code, codeOfFilm, createTracer, holdsElements } from './trace'

/**
 * Marks the hashes, so that those of earlier versions tell nothing: they had "=", or no mark. Whatever changes the hashes
 * needs a sign that was never used before.
 */
const MARK = '~'

export const squash = (text: string) => text.replace(/\s+/g, '').toUpperCase()
const shortHash = (value: unknown) => MARK + hashOf(JSON.stringify(value)).slice(0, 8)

/**
 * One hash for each step of the path, of the element's own code and of the list item that it is drawn for. At the end comes
 * one of what stands around them, which stays the same when others give the elements new words.
 */
export function surroundingsOf(all: Code, instance: VideoSourceInstance): string[] {
  const view = viewOf(all)
  // A scene may load a file in a way that can't be followed: its own file is too long, or only Windows finds the import.
  const isFollowed = instance.path.every(({ sourceId }) => findPlace(view.code, sourceId))
  const code = isFollowed ? view.code : codeBehindPath(all, instance, view)
  const origins = originsOf(code, instance)
  // Items whose keys can't be told share one description, which then covers the whole list.
  const name = JSON.stringify(
    instance.path.map(({ sourceId, key }, at) => {
      const { items, own } = origins.lists[at]!
      return key === undefined ? [sourceId] : [sourceId, own ? items.indexOf(own) : -1]
    }),
  )
  const surroundings = view.surroundings.get(name) ?? describe(view, code, instance, origins)
  view.surroundings.set(name, surroundings)
  return surroundings
}

function describe(view: View, code: Code, instance: VideoSourceInstance, origins: Origins) {
  const { lists } = origins
  const found = instance.path.map(({ sourceId }) => findPlace(code, sourceId)?.place)
  const steps = found.map((place, at) => {
    if (!place) return ''
    const { items, own } = lists[at]!
    // An item that is gone may have left a single other one: that isn't it.
    const data = own ? textsIn(own.node, view) : items.map(({ node }) => textsIn(node, view))
    // An element that surrounds the next one in the source is found by that.
    const isAround = found[at + 1]?.parents.includes(place.node)
    if (isAround) return items.length ? shortHash([drawingOf(place, view.isShown), data]) : ''
    const twins = besideOf(code, place).filter(
      other => other.tag === place.tag && formOf(other, view) === formOf(place, view),
    )
    const among = twins.length > 1 && placeAmong(twins, place, view)
    return shortHash([formOf(place, view), data, among])
  })
  const isCounted = instance.path.some(({ key }, at) => {
    const { items, own } = lists[at]!
    return key !== undefined && (!items.length || own?.node.type === 'NumericLiteral')
  })
  // The items are only numbers, by which the texts are taken from another list.
  const taken = isCounted ? arraysBehind(code, instance.path.at(-1)!.sourceId, origins) : []
  if (taken.length)
    steps.push(shortHash([steps.pop(), taken.map(list => plainTree(list, view.isShown))]))
  const around = found.map(
    place => place && besideOf(code, place).map(({ tag, parents }) => [tag, parents.length]),
  )
  return [
    ...steps.map((step, at) => step + placeMarkOf(lists[at]!, view)),
    shortHash([around, lists.map(({ items, own }) => own && items.length)]),
  ]
}

/** Of an item that only its place names: all of its data, with one more mark if others have the same texts. */
function placeMarkOf({ items, own, isByPlace }: List, view: View): string {
  if (!own || !isByPlace) return ''
  const texts = textsIn(own.node, view)
  const hasTwin = items.some(({ node }) => node !== own.node && textsIn(node, view) === texts)
  return shortHash(plainTree(own.node)) + (hasTwin ? MARK : '')
}

function textsIn(item: Node, { isShown, items }: View): string {
  const texts = items.get(item) ?? JSON.stringify(plainTree(item, isShown))
  items.set(item, texts)
  return texts
}

/** The compiler knows no other files, so the editor mustn't look at them either. */
function codeBehindPath(all: Code, { path }: VideoSourceInstance, { codes }: View): Code {
  const files = path.flatMap(({ sourceId }) => findPlace(all, sourceId)?.place.file ?? [])
  const name = files.join('\0')
  const code = codes.get(name) ?? codeOfFilm(all, files)
  codes.set(name, code)
  return code
}

interface View {
  code: Code
  /** Whether a text or a picture comes from this code. Colours, times and the like tell no element from another. */
  isShown(node: Node): boolean
  /** All texts that the source has for elements that hold nothing else. */
  texts: Set<string>
  forms: Map<Node, string>
  /** The texts of lists' items. */
  items: Map<Node, string>
  /** Of elements that are written alike, what tells each from the others. */
  places: Map<Node, string>
  /** By the files of a path that can't be followed. */
  codes: Map<string, Code>
  /** By the elements of an instance's path and the places of its items in their lists. */
  surroundings: Map<string, string[]>
}

const views = new WeakMap<Sources, View>()
function viewOf(all: Code): View {
  const before = views.get(all.sources)
  if (before) return before
  const code = codeOfFilm(all)
  const shown = new Set<Node>()
  const texts = new Set<string>()
  let isText = true
  let visited = 0
  const { trace, property } = createTracer(code, ({ node }) => {
    if (++visited > MOST_EXPRESSIONS) throw new Error('These values come from too many places')
    shown.add(node)
    if (isText) for (const text of literalsOf(node)) texts.add(squash(text))
  })
  const places = [...code.sources.values()].flatMap(source =>
    source.places.map(({ node, parents }) => ({ node, parents, source })),
  )
  function traceContent({ node, parents, source }: Located<JSXElement>) {
    for (const part of node.children) trace({ node: part, parents: [...parents, node], source })
  }
  try {
    for (const place of places) if (!holdsElements(place.node)) traceContent(place)
    isText = false
    for (const place of places) property(place, ['src'])
    for (const place of places) traceContent(place)
  } catch {
    shown.clear() // all code counts
  }
  const isShown = (node: Node) => shown.has(node)
  const known = { forms: new Map(), items: new Map(), places: new Map() }
  const others = { codes: new Map(), surroundings: new Map() }
  const view: View = { code, isShown, texts, ...known, ...others }
  views.set(all.sources, view)
  return view
}

/** The elements of its declaration. */
const besideOf = (code: Code, { file, declaration }: SourcePlace) =>
  code.sources.get(file)!.places.filter(other => other.declaration === declaration)

/** The element's own code, and that which draws it. */
function formOf(place: SourcePlace, { isShown, forms }: View): string {
  const { node } = place
  const form = forms.get(node) ?? shortHash([plainTree(node, isShown), drawingOf(place, isShown)])
  forms.set(node, form)
  return form
}

/** The code in braces that draws the element, as for the items of a list. */
function drawingOf({ parents }: SourcePlace, isShown: View['isShown']): unknown {
  const drawnBy = parents.slice(parents.findLastIndex(({ type }) => type === 'JSXElement') + 1)
  const around = drawnBy.find(({ type }) => type === 'JSXExpressionContainer')
  return around && plainTree(around, isShown)
}

/** What tells the element from others that are written alike. One that holds others has no piece of its own. */
function placeAmong(twins: SourcePlace[], { node }: SourcePlace, { places, isShown }: View) {
  if (places.has(node)) return places.get(node)
  const paths = twins.map(({ node, parents }) => [...parents, node])
  const held = countsOf(paths.flat())
  const pieces = paths.map(path => {
    const own = path.slice(
      path.findIndex(part => held.get(part) === 1),
      -1,
    )
    return own.some(part => holdsMore(part, isShown)) ? treeOf(own[0]) : undefined
  })
  const alike = countsOf(pieces)
  // Statements without names count as one component.
  const component = lazy(() => shortHash(plainTree([...new Set(paths.map(path => path[1]!))])))
  for (const [at, piece] of pieces.entries())
    places.set(twins[at]!.node, piece && alike.get(piece) === 1 ? piece : component())
  return places.get(node)
}

/** An element around a text alone is no more known than that text, unless the film shows a title that it has, say. */
function holdsMore(part: Node, isShown: View['isShown']): boolean {
  const hasText = (one: object) =>
    'value' in one &&
    !!one.value &&
    (one.value as Node).type === 'StringLiteral' &&
    isShown(one.value as Node)
  if (part.type === 'ObjectExpression') return part.properties.some(hasText)
  if (part.type !== 'JSXElement' && part.type !== 'JSXFragment') return false
  const attributes = part.type === 'JSXElement' ? part.openingElement.attributes : []
  return (
    part.children.filter(child => child.type !== 'JSXText' || child.value.trim()).length > 1 ||
    attributes.some(hasText)
  )
}

const treeOf = (node: Node | undefined) => JSON.stringify(plainTree(node))

function countsOf<Value>(values: Value[]): Map<Value, number> {
  const counts = new Map<Value, number>()
  for (const value of values) counts.set(value, (counts.get(value) ?? 0) + 1)
  return counts
}

const literalsOf = (node: Node) => [literalText(node)].flatMap(text => text ?? [])

/** Whether another element may have got the name of the one that was changed. */
export function mayBeAnother(edit: VideoInstanceEdit, readCode: () => Code): boolean {
  const { instance, original, surroundings } = edit
  if (original?.text === undefined || !Array.isArray(surroundings)) return false
  const now = surroundingsOf(readCode(), instance)
  return instance.path.some((_, at) => {
    const before = String(surroundings[at])
    return before.startsWith(MARK) && isOther(before, now[at]!)
  })
}

/** An item's colour, say, tells it only from others with the same texts. */
function isOther(before: string, after: string): boolean {
  const [old, now] = [before.split(MARK), after.split(MARK)]
  const hasTwin = old.length > 3 || now.length > 3
  return old[1] !== now[1] || (hasTwin && old[2] !== now[2])
}

/** Whether the element is where it was, though others may have given it new words. */
export const isInPlace = ({ instance, surroundings }: VideoInstanceEdit, code: Code): boolean =>
  Array.isArray(surroundings) && surroundings.at(-1) === surroundingsOf(code, instance).at(-1)

/** The texts that the source has for this instance. */
export const textsOf = (code: Code, instance: VideoSourceInstance): string[] =>
  codeBehind(code, instance.path.at(-1)!.sourceId, originsOf(code, instance)).flatMap(({ node }) =>
    literalsOf(node).map(squash),
  )

/** All texts that the source has for any element whose words can be changed. */
export const textsDrawnIn = (code: Code): Set<string> => viewOf(code).texts

const arraysBehind = (code: Code, sourceId: string, origins: Origins): Node[] =>
  codeBehind(code, sourceId, origins).flatMap(({ node }) =>
    node.type === 'ArrayExpression' ? node : [],
  )
