/**
 * Tells whether a saved change still belongs to its text. Instances are named by counting elements, so a new element takes
 * over the name of the next one: each change remembers how its elements were written.
 */
import type { JSXElement, Node } from '@babel/types'
import type { VideoInstanceEdit, VideoSourceInstance } from '../../shared/videoEdit'
import { hashOf } from '../project/files'
import { findPlace } from './assess'
import { isItemOf } from './lists'
import { plainTree } from './made-of'
import { literalText, type SourcePlace } from './places'
import { isFunction, type Located } from './sources'
import { type Code, createTracer, holdsElements, type Tracer } from './trace'

/** Limits the search for where a value comes from, which might never end. */
const MOST_EXPRESSIONS = 50_000
/** Marks the hashes. What earlier versions have stored tells nothing now. */
const MARK = '='

export const squash = (text: string) => text.replace(/\s+/g, '').toUpperCase()
const shortHash = (value: unknown) => MARK + hashOf(JSON.stringify(value)).slice(0, 8)

/**
 * One hash for each step of the path, of the element's own code and of the list item that it is drawn for. At the end comes
 * one of what stands around them, which stays the same when others give the elements new words.
 */
export function surroundingsOf(code: Code, instance: VideoSourceInstance): string[] {
  const { lists } = originsOf(code, instance)
  const found = instance.path.map(({ sourceId }) => findPlace(code, sourceId)?.place)
  const steps = found.map((place, at) => {
    if (!place) return ''
    const { items, own } = lists[at]!
    const data = (own ? [own] : items).map(item => plainTree(item, true))
    // An element that surrounds the next one in the source is found by that.
    const isAround = found[at + 1]?.parents.includes(place.node)
    if (isAround) return data.length ? shortHash([drawingOf(place), data]) : ''
    const twins = besideOf(code, place).filter(
      other => other.tag === place.tag && formOf(other) === formOf(place),
    )
    return shortHash([formOf(place), data, twins.length > 1 && neighboursOf(place)])
  })
  const around = found.map(
    place => place && besideOf(code, place).map(({ tag, parents }) => [tag, parents.length]),
  )
  return [...steps, shortHash([around, lists.map(({ items, own }) => own && items.length)])]
}

/** The elements of its declaration. */
const besideOf = (code: Code, { file, declaration }: SourcePlace) =>
  code.sources.get(file)!.places.filter(other => other.declaration === declaration)

const forms = new WeakMap<Node, string>()
/** The element's own code, and that which draws it. */
function formOf(place: SourcePlace): string {
  const { node } = place
  const form = forms.get(node) ?? shortHash([plainTree(node, true), drawingOf(place)])
  forms.set(node, form)
  return form
}

/** The code in braces that draws the element, as for the items of a list. */
function drawingOf({ parents }: SourcePlace): unknown {
  const drawnBy = parents.slice(parents.findLastIndex(({ type }) => type === 'JSXElement') + 1)
  const around = drawnBy.find(({ type }) => type === 'JSXExpressionContainer')
  return around && plainTree(around, true)
}

/** What stands before and behind the element. */
function neighboursOf({ node, parents }: SourcePlace): unknown[] {
  const at = parents.findLastIndex(({ type }) => /^JSX(Element|Fragment)$/.test(type))
  const around = parents[at]
  if (!around || !('children' in around)) return []
  const all = (around.children as Node[]).filter(
    part => part.type !== 'JSXText' || part.value.trim(),
  )
  const own = all.indexOf(parents[at + 1] ?? node)
  return [all[own - 1], all[own + 1]].map(part => part && plainTree(part))
}

interface List {
  /** What the source has for its items. */
  items: Node[]
  /** That of the item with the step's key, if this can be told. */
  own?: Node
}

/** Where an instance's texts can come from. Without a path, those of any instance. */
function originsOf(code: Code, { path }: VideoSourceInstance) {
  const steps = path.flatMap(({ sourceId }) => findPlace(code, sourceId)?.place.node ?? [])
  const drawnBy = path.length ? new Set(steps) : undefined
  /** The data of items that are drawn elsewhere. */
  const others = new Set<Node>()

  /** Calls back for each expression that a value comes from. Returns false when they are too many. */
  function follow(look: (tracer: Tracer) => void, onVisit: (at: Located, path: string[]) => void) {
    let visited = 0
    const tracer = createTracer(
      code,
      (at, path) => {
        if (++visited > MOST_EXPRESSIONS) throw new Error('This value comes from too many places')
        if (!others.has(at.node) && !at.parents.some(part => others.has(part))) onVisit(at, path)
      },
      drawnBy,
    )
    try {
      look(tracer)
      return true
    } catch {
      return false
    }
  }

  function listOf(place: Located<JSXElement>, key: string): List {
    const list = listAround(place)
    const arrays = new Set<Node>()
    const items: Node[] = []
    const keys: string[] = []
    const isKnown =
      list &&
      follow(
        ({ trace }) => trace(list, ['*']),
        ({ node, parents }, path) => {
          if (node.type === 'ArrayExpression' && path.length === 1) arrays.add(node)
          else if (arrays.has(parents.at(-1)!) && node.type !== 'SpreadElement') items.push(node)
        },
      ) &&
      follow(
        ({ property }) => property(place, ['key']),
        ({ node }) => keys.push(...literalsOf(node)),
      )
    if (!isKnown) return { items: [] }
    const index = keys.length === items.length ? keys.indexOf(key) : -1
    // Of keys that are made of places, the number tells, unless something is added to it.
    const number = keys.some(text => /\d/.test(text)) ? undefined : /^\D*(\d+)\D*$/.exec(key)?.[1]
    const own = items[index < 0 && number ? Number(number) : index]
    for (const item of items) if (own && item !== own) others.add(item)
    return { items, own }
  }

  const lists = path.map(({ sourceId, key }) => {
    const found = key === undefined ? undefined : findPlace(code, sourceId)
    return found ? listOf({ ...found.place, source: found.source }, key!) : { items: [] }
  })
  return { lists, follow }
}

/** What the innermost list around the element is made of. */
function listAround({ parents, source }: Located<JSXElement>): Located | undefined {
  const at = parents.findLastIndex((around, index) => {
    const draw = parents[index + 1]
    return around.type === 'CallExpression' && isFunction(draw) && isItemOf(around, draw)
  })
  const call = parents[at]
  const isOwn = at > parents.findLastIndex(({ type }) => type === 'JSXElement')
  if (!isOwn || call?.type !== 'CallExpression' || call.callee.type !== 'MemberExpression') return
  return { node: call.callee.object, parents: parents.slice(0, at + 1), source }
}

const literalsOf = (node: Node) => [literalText(node)].flatMap(text => text ?? [])

/** Whether another element may have got the name of the one that was changed. */
export function mayBeAnother(edit: VideoInstanceEdit, readCode: () => Code): boolean {
  const { instance, original, surroundings } = edit
  if (original?.text === undefined || !Array.isArray(surroundings)) return false
  const now = surroundingsOf(readCode(), instance)
  return instance.path.some(
    (_, at) => String(surroundings[at]).startsWith(MARK) && surroundings[at] !== now[at],
  )
}

/** Whether the element is where it was, though others may have given it new words. */
export const isInPlace = ({ instance, surroundings }: VideoInstanceEdit, code: Code): boolean =>
  Array.isArray(surroundings) && surroundings.at(-1) === surroundingsOf(code, instance).at(-1)

/** The texts that the source has for this instance. */
export const textsOf = (code: Code, instance: VideoSourceInstance): string[] =>
  textsAt(code, instance.path.at(-1)!.sourceId, originsOf(code, instance))

/** All texts that the source has for any element. */
export function textsDrawnIn(code: Code): Set<string> {
  const origins = originsOf(code, { path: [] })
  const places = [...code.sources.values()].flatMap(({ places }) => places)
  const texts = places.filter(({ node }) => !holdsElements(node))
  return new Set(texts.flatMap(({ id }) => textsAt(code, id, origins)))
}

function textsAt(code: Code, sourceId: string, { follow }: ReturnType<typeof originsOf>): string[] {
  const found = findPlace(code, sourceId)
  if (!found) return []
  const { place, source } = found
  const parents = [...place.parents, place.node]
  const texts: string[] = []
  const isKnown = follow(
    ({ trace }) => {
      for (const node of place.node.children) trace({ node, parents, source })
    },
    ({ node }) => texts.push(...literalsOf(node).map(squash)),
  )
  return isKnown ? texts : []
}
