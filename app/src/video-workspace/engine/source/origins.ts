/** Finds the code that an instance's texts come from: the items of the lists that it is drawn for, and what it shows of them. */
import type { JSXElement, Node } from '@babel/types'
import type { VideoSourceInstance } from '../../shared/videoEdit'
import { findPlace } from './assess'
import { isItemOf } from './lists'
import { literalText } from './places'
import { findBinding, isFunction, keyOf, type Located } from './sources'
import { type Code, createTracer, type Tracer } from './trace'

/** Limits the search for where a value comes from, which might never end. */
export const MOST_EXPRESSIONS = 100_000

interface Items {
  /** What the source has for the items of a list. */
  items: Located[]
  /** Whether the keys are only their numbers. */
  isByPlace?: boolean
  /** Those of which the key can be told. */
  byKey: Map<string, Located>
}

export interface List extends Pick<Items, 'items' | 'isByPlace'> {
  /** The item with the step's key, if this can be told. */
  own?: Located
}

export type Origins = ReturnType<typeof originsOf>

/** By the elements of a path and the one that the list draws. Seeking them takes long in a list of thousands. */
const itemsIn = new WeakMap<Code, Map<string, Items>>()

/** Where an instance's texts can come from. */
export function originsOf(code: Code, { path }: VideoSourceInstance) {
  const ids = path.map(({ sourceId }) => sourceId)
  const drawnBy = new Set(ids.flatMap(id => findPlace(code, id)?.place.node ?? []))
  /** The data of items that are drawn elsewhere. */
  const others = new Set<Node>()
  /** Whether no other item has it. */
  const isOwn = ({ node, parents }: Located) =>
    !others.has(node) && !parents.some(part => others.has(part))

  /** Calls back for each expression that a value comes from. Returns false when they are too many. */
  function follow(look: (tracer: Tracer) => void, onVisit: (at: Located, path: string[]) => void) {
    let visited = 0
    const tracer = createTracer(
      code,
      (at, path) => {
        if (++visited > MOST_EXPRESSIONS) throw new Error('This value comes from too many places')
        onVisit(at, path)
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

  function itemsOf(place: Located<JSXElement>, sourceId: string): Items {
    const known = itemsIn.get(code) ?? new Map<string, Items>()
    itemsIn.set(code, known)
    const name = [sourceId, ...ids].join()
    const all = known.get(name) ?? withKeys(place, findItems(place))
    known.set(name, all)
    return others.size ? withKeys(place, all.items.filter(isOwn)) : all
  }

  function findItems(place: Located<JSXElement>): Located[] {
    const around = listAround(place)
    const arrays = new Set<Node>()
    const items: Located[] = []
    const isKnown =
      around &&
      follow(
        ({ trace }) => trace(around.list, ['*']),
        (at, path) => {
          const { node, parents } = at
          if (node.type === 'ArrayExpression' && path.length === 1) arrays.add(node)
          else if (arrays.has(parents.at(-1)!) && node.type !== 'SpreadElement') items.push(at)
        },
      )
    return isKnown ? items : []
  }

  const lists = path.map(({ sourceId, key }): List => {
    const found = key === undefined ? undefined : findPlace(code, sourceId)
    if (!found) return { items: [] }
    const { byKey, ...list } = itemsOf({ ...found.place, source: found.source }, sourceId)
    const own = byKey.get(key!)
    for (const { node } of list.items) if (own && node !== own.node) others.add(node)
    return { ...list, own }
  })
  return { lists, follow, isOwn }
}

/** All expressions that the element's text comes from, each with the path of what is taken from it. */
export function codeBehind(code: Code, sourceId: string, { follow, isOwn }: Origins) {
  const found: (Located & { path: string[] })[] = []
  const { place, source } = findPlace(code, sourceId) ?? {}
  if (!place || !source) return found
  const parents = [...place.parents, place.node]
  const isKnown = follow(
    ({ trace }) => {
      for (const node of place.node.children) trace({ node, parents, source })
    },
    (at, path) => {
      if (at.parents.at(-1) === place.node || isOwn(at)) found.push({ ...at, path })
    },
  )
  return isKnown ? found : []
}

/** The innermost list around the element, and the function that draws its items. */
function listAround({ parents, source }: Located<JSXElement>) {
  const at = parents.findLastIndex((around, index) => {
    const draw = parents[index + 1]
    return around.type === 'CallExpression' && isFunction(draw) && isItemOf(around, draw)
  })
  const call = parents[at]
  const isOwn = at > parents.findLastIndex(({ type }) => type === 'JSXElement')
  if (!isOwn || call?.type !== 'CallExpression' || call.callee.type !== 'MemberExpression') return
  const list: Located = { node: call.callee.object, parents: parents.slice(0, at + 1), source }
  return { list, draw: parents[at + 1]! }
}

function withKeys(place: Located<JSXElement>, items: Located[]): Items {
  const draw = listAround(place)?.draw
  const byKey = new Map<string, Located>()
  for (const [index, item] of items.entries()) {
    const key = keyOfItem(place, draw, item.node, index)
    if (key !== undefined && !byKey.has(key)) byKey.set(key, item)
  }
  const [first] = items
  const keyAt = (index: number) => first && keyOfItem(place, draw, first.node, index)
  return { items, isByPlace: keyAt(0) !== keyAt(1), byKey }
}

/** The key that the element has for this item. Undefined when it is calculated otherwise than from the item and its place. */
function keyOfItem(place: Located<JSXElement>, draw: Node | undefined, item: Node, index: number) {
  const attribute = place.node.openingElement.attributes.findLast(
    part => part.type === 'JSXAttribute' && part.name.name === 'key',
  )
  const key = attribute && 'value' in attribute && attribute.value
  const value = key && wordsOf(key)
  return value === undefined ? undefined : String(value)

  function wordsOf(node: Node, path: string[] = []): string | number | undefined {
    if (node.type === 'NumericLiteral') return node.value
    if (node.type === 'JSXExpressionContainer') return wordsOf(node.expression)
    if (node.type === 'TemplateLiteral') {
      const parts = node.expressions.map(part => wordsOf(part))
      if (parts.includes(undefined)) return
      return node.quasis.map(({ value }, at) => value.cooked + String(parts[at] ?? '')).join('')
    }
    if (node.type === 'BinaryExpression' && node.operator === '+') {
      const [left, right] = [wordsOf(node.left), wordsOf(node.right)]
      if (left === undefined || right === undefined) return
      const areNumbers = typeof left === 'number' && typeof right === 'number'
      return areNumbers ? left + right : `${left}${right}`
    }
    if (node.type === 'MemberExpression' && node.property.type === 'Identifier' && !node.computed)
      return wordsOf(node.object, [node.property.name, ...path])
    if (node.type !== 'Identifier') return literalText(node)
    const binding = findBinding(node.name, place)
    if (binding?.kind !== 'parameter' || binding.of.node !== draw) return
    if (binding.index) return binding.index === 1 ? index : undefined
    const part = [...binding.path, ...path].reduce(memberOf, item)
    // A name in the item's data can mean something else than the same name here.
    return part?.type === 'NumericLiteral' ? part.value : part && literalText(part)
  }
}

function memberOf(node: Node | undefined, name: string): Node | undefined {
  if (node?.type === 'ArrayExpression') return node.elements[Number(name)] ?? undefined
  if (node?.type !== 'ObjectExpression') return
  const member = node.properties.findLast(part => keyOf(part) === name)
  return member?.type === 'ObjectProperty' ? member.value : undefined
}
