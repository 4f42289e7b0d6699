/** Tells elements that are written alike by the code that belongs to each of them alone. */
import type { Node } from '@babel/types'
import { hashOf } from '../project/files'
import { plainTree } from './made-of'
import type { SourcePlace } from './places'

/** In thousands of equal rows, each round would find only that the last one has none behind it. */
const MOST_ROUNDS = 8

/**
 * For each the largest piece of code that holds no other, and what stands beside it until the next one. Those of which this
 * is the same too, as in equal cards of two lists, are then told apart among themselves.
 */
export function tellApart(twins: SourcePlace[]): Map<Node, string[]> {
  const places = new Map(twins.map(({ node }) => [node, [] as string[]]))
  let alike = [twins]
  for (let round = 0; round < MOST_ROUNDS; round++)
    alike = alike.flatMap(some => {
      const codeOf = ownCodes(some)
      const groups = [...Map.groupBy(some, codeOf)]
      for (const [code, same] of groups) for (const { node } of same) places.get(node)!.push(code)
      return groups.length > 1 ? groups.flatMap(([, same]) => (same.length > 1 ? [same] : [])) : []
    })
  return places
}

function ownCodes(twins: SourcePlace[]) {
  /** How many of them each piece of code holds. */
  const held = new Map<Node, number>()
  const pathOf = ({ node, parents }: SourcePlace) => [...parents, node]
  for (const part of twins.flatMap(pathOf)) held.set(part, (held.get(part) ?? 0) + 1)
  /** By the parts of elements that hold any. */
  const beside = new Map<Node, string>()

  return (place: SourcePlace): string => {
    const path = pathOf(place)
    const at = path.findIndex(part => held.get(part) === 1)
    const around = path.findLastIndex((part, index) => index < at && isElement(part))
    const part = path[around + 1]!
    if (around >= 0 && !beside.has(part)) readRow(path[around]!)
    const own = path[at] === place.node ? '' : treeOf(path[at]!)
    return `${own} ${beside.get(part) ?? ''}`
  }

  function readRow(around: Node) {
    const gaps = ['']
    const holders: Node[] = []
    for (const part of 'children' in around ? around.children : []) {
      if (part.type === 'JSXText' && !part.value.trim()) continue
      if (held.has(part)) gaps.push('')
      else gaps.push(gaps.pop() + treeOf(part))
      if (held.has(part)) holders.push(part)
    }
    for (const [at, part] of holders.entries())
      beside.set(part, hashOf(`${gaps[at]} ${gaps[at + 1]}`))
  }
}

const isElement = ({ type }: Node) => type === 'JSXElement' || type === 'JSXFragment'

const trees = new WeakMap<Node, string>()
function treeOf(node: Node): string {
  const tree = trees.get(node) ?? hashOf(JSON.stringify(plainTree(node))).slice(0, 8)
  trees.set(node, tree)
  return tree
}
