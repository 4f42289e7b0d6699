/** Whether the items of lists can be told apart, and by which keys: only those do that. */
import type { CallExpression, Node } from '@babel/types'
import type { VideoSourceInstance } from '../../shared/videoEdit'
import { findPlace } from './assess'
import { literalText, walk } from './places'
import { findBinding, isFunction, isWrapped, type Located, type SourceFile } from './sources'
import { type Code, createTracer, type Origin, type Tracer } from './trace'

const LOOP = /^(For(In|Of)?|While|DoWhile)Statement$/
const LIST_METHOD = /^(map|flatMap|forEach|reduce|from)$/
const CALCULATED = /^((Template|Boolean|Null)Literal|(Unary|Binary)Expression)$/
const GROWING_METHODS = ['push', 'unshift', 'splice']
/** Limits the search for where a value comes from, which might never end. */
const MOST_EXPRESSIONS = 5000

/**
 * Whether the source tells this instance of an element from all others. A list whose items have no keys draws several that
 * it can't tell apart, so a change meant for one of them could go to another.
 */
export function isNamedAlone(code: Code, { path }: VideoSourceInstance): boolean {
  return path.every(({ sourceId, key }) => {
    const found = key === undefined && findPlace(code, sourceId)
    return !found || !isInList(found.place.parents, found.source)
  })
}

function isInList(parents: Node[], source: SourceFile, followed = new Set<string>()): boolean {
  for (let at = parents.length - 1; at >= 0; at--) {
    const node = parents[at]!
    if (node.type === 'JSXElement') return false // this element is a step of the path itself
    if (LOOP.test(node.type)) return true
    if (!isFunction(node)) continue
    const around = parents[at - 1]!
    if (around.type === 'CallExpression') {
      if (isItemOf(around, node)) return true
      if (isWrapped({ node, parents: parents.slice(0, at), source })) return false
      continue
    }
    const id = 'id' in node && node.id ? node.id : 'id' in around ? around.id : undefined
    const name = id && typeof id === 'object' && 'name' in id ? String(id.name) : ''
    if (!/^[a-z]/.test(name)) return false // a component
    if (followed.has(name)) return false
    followed.add(name)
    return isCalledInList(name, source, followed)
  }
  return false
}

/** A function that draws a part of a component may be called for each item. */
function isCalledInList(name: string, source: SourceFile, followed: Set<string>): boolean {
  let isFound = false
  walk(source.tree.program, [], (node, parents) => {
    const call = parents.at(-1)
    if (isFound || node.type !== 'Identifier' || node.name !== name) return
    if (call?.type !== 'CallExpression') return
    isFound = call.callee === node ? isInList([...parents], source, followed) : isItemOf(call, node)
  })
  return isFound
}

/** Whether the function draws the items of a list. */
export function isItemOf({ callee, arguments: given }: CallExpression, node: Node): boolean {
  const isList =
    callee.type === 'MemberExpression' &&
    callee.property.type === 'Identifier' &&
    LIST_METHOD.test(callee.property.name)
  return isList && given.some(argument => argument === node)
}

/** The keys that the element is drawn with, if the source spells out all of them. */
export function keysOf(code: Code, sourceId: string): Set<string> | undefined {
  const found = findPlace(code, sourceId)
  if (!found) return
  const { node, parents } = found.place
  const names = node.openingElement.attributes.map(part => 'name' in part && part.name.name)
  if (names.includes(false)) return // an object's properties, which may have a key among them
  if (!names.includes('key')) return new Set()
  return valuesOf(code, node.openingElement, ({ property }) =>
    property({ node, parents, source: found.source }, ['key']),
  )
}

/** By node. Many changes may be of the items of one long list. */
const valuesIn = new WeakMap<Code, Map<Node, Set<string> | undefined>>()

/** The values that the node may have, if the source spells out all of them. */
export function valuesOf(
  code: Code,
  node: Node,
  look: (tracer: Tracer) => Origin,
): Set<string> | undefined {
  const known = valuesIn.get(code) ?? new Map<Node, Set<string> | undefined>()
  valuesIn.set(code, known)
  if (!known.has(node)) known.set(node, findValues(code, look))
  return known.get(node)
}

/** With `drawnBy`, components get only what these elements give them. */
export function findValues(
  code: Code,
  look: (tracer: Tracer) => Origin,
  drawnBy?: ReadonlySet<Node>,
): Set<string> | undefined {
  const values = new Set<string>()
  let isSpeltOut = true
  let visited = 0
  const visit = (at: Located, path: string[]) => {
    if (++visited > MOST_EXPRESSIONS) throw new Error('This value comes from too many places')
    const text = literalText(at.node)
    if (text !== undefined && !path.length) values.add(text)
    else if (text !== undefined || CALCULATED.test(at.node.type) || isCountedOrGrown(at))
      isSpeltOut = false
  }
  const tracer = createTracer(code, visit, drawnBy)
  try {
    return look(tracer) === 'fixed' && isSpeltOut && values.size ? values : undefined
  } catch {
    return
  }
}

function isIndex(at: Located): boolean {
  const binding = at.node.type === 'Identifier' ? findBinding(at.node.name, at) : undefined
  return binding?.kind === 'parameter' && binding.index > 0
}

/** Whether this is an item's index, or a list that gets more items while the film runs. */
function isCountedOrGrown(at: Located): boolean {
  if (at.node.type !== 'Identifier') return false
  const { name } = at.node
  if (isIndex(at)) return true
  return GROWING_METHODS.some(method => at.source.text.includes(`${name}.${method}(`))
}
