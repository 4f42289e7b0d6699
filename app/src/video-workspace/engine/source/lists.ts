/** Tells whether the items of lists can be told apart: only their keys do that. */
import type { CallExpression, Node } from '@babel/types'
import type { VideoSourceInstance } from '../../shared/videoEdit'
import { findPlace } from './assess'
import { walk } from './places'
import { isFunction, isWrapped, type SourceFile } from './sources'
import type { Code } from './trace'

const LOOP = /^(For(In|Of)?|While|DoWhile)Statement$/
const LIST_METHOD = /^(map|flatMap|forEach|reduce|from)$/

/** False when a list on the way to the instance draws items without keys: all of them have this name. */
export function isNamedAlone(code: Code, { path }: VideoSourceInstance): boolean {
  return path.every(({ sourceId, key }) => {
    const found = key === undefined && findPlace(code, sourceId)
    return !found || !isInList(found.place.parents, found.source)
  })
}

function isInList(parents: Node[], source: SourceFile, followed = new Set<string>()): boolean {
  for (let at = parents.length - 1; at >= 0; at--) {
    const node = parents[at]!
    if (node.type === 'JSXElement') return false // it has a name of its own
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

function isItemOf({ callee, arguments: given }: CallExpression, node: Node): boolean {
  const isList =
    callee.type === 'MemberExpression' &&
    callee.property.type === 'Identifier' &&
    LIST_METHOD.test(callee.property.name)
  return isList && given.some(argument => argument === node)
}
