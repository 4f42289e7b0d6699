/** Tells elements that are written alike by what stands around them. */
import type { JSXElement, JSXFragment, Node } from '@babel/types'
import { hashOf } from '../project/files'
import { plainTree } from './made-of'
import type { SourcePlace } from './places'

interface Twin extends Pick<SourcePlace, 'node' | 'parents'> {
  /** How many of its parents are still to be looked at. */
  level: number
}

/** A part of an element, and what stands beside it there. */
interface Part {
  before: Side
  behind: Side
  own: Side
}

interface Side {
  /** The nearest neighbour, the nearest two and so on. */
  near: string[]
  all: string
}

const NOTHING: Side = { near: [], all: '' }
const ALONE: Part = { before: NOTHING, behind: NOTHING, own: NOTHING }

const sideOf = (all: string): Side => ({ near: [all], all })
const hashOfTree = (node: Node) => hashOf(JSON.stringify(plainTree(node))).slice(0, 8)

/**
 * For each on either side as many neighbours as only it has. If it has none of its own, the element around it and the
 * neighbours of that count too. Elements that nothing tells apart get the same.
 */
export function tellApart(twins: SourcePlace[]): Map<Node, string[]> {
  const places = new Map(twins.map(({ node }) => [node, [] as string[]]))
  let left: Twin[] = twins.map(({ node, parents }) => ({ node, parents, level: parents.length }))
  while (left.length) {
    const groups = [...Map.groupBy(left.flatMap(goUp), ({ part }) => part)]
    if (groups.length < 2) break // nothing around them differs
    const sides = [0, 1, 2].map(side => firstOwn(groups.map(([, [twin]]) => twin!.sides[side]!)))
    left = groups.flatMap(([, some], at) => {
      for (const { node } of some) places.get(node)!.push(...sides.map(side => side[at]!.hash))
      return sides.some(side => side[at]!.isOwn) ? [] : some
    })
  }
  return places
}

/** To the next element around it that holds anything else. */
function goUp({ node, parents, level }: Twin): (Twin & { part: Node; sides: Side[] })[] {
  for (let at = level - 1; at >= 0; at--) {
    const around = parents[at]!
    if (around.type !== 'JSXElement' && around.type !== 'JSXFragment') continue
    const inner = parents[at + 1] ?? node
    const part = inner.type === 'JSXOpeningElement' ? parents[at + 2]! : inner
    if (!partsIn.has(part)) readParts(around, inner)
    const known = partsIn.get(part)!
    if (known === ALONE) continue
    const { before, behind, own } = known
    const sides = [before, behind, part === node ? NOTHING : own]
    return [{ node, parents, level: at, part, sides }]
  }
  return []
}

/** Of each side the shortest row that no other has, or else all of it. */
function firstOwn(sides: Side[]) {
  const counts = new Map<string, number>()
  for (const row of sides.flatMap(({ near }) => near)) counts.set(row, (counts.get(row) ?? 0) + 1)
  return sides.map(({ near, all }) => {
    const own = near.find(row => counts.get(row) === 1)
    return { hash: own ?? all, isOwn: own !== undefined }
  })
}

const partsIn = new WeakMap<Node, Part>()

/** Attributes have no order, so that each counts with the whole element. */
function readParts(around: JSXElement | JSXFragment, inner: Node) {
  if (inner.type === 'JSXOpeningElement') {
    const whole = hashOfTree(around)
    for (const part of inner.attributes) {
      const name = 'name' in part ? String(part.name.name) : ''
      partsIn.set(part, { ...ALONE, own: sideOf(name + whole) })
    }
    return
  }
  const parts = around.children.filter(part => part.type !== 'JSXText' || part.value.trim())
  if (parts.length === 1) return partsIn.set(parts[0]!, ALONE)
  const trees = parts.map(hashOfTree)
  const [before, behind] = [sidesBefore(trees), sidesBefore(trees.toReversed()).reverse()]
  for (const [at, part] of parts.entries())
    partsIn.set(part, { before: before[at]!, behind: behind[at]!, own: sideOf(trees[at]!) })
}

function sidesBefore(trees: string[]): Side[] {
  let all = ''
  return trees.map((tree, at) => {
    const counts = [1, 2, 4, 8].filter(count => count <= at)
    const side = { near: counts.map(count => trees.slice(at - count, at).join('')), all }
    all = hashOf(all + tree) // there may be thousands
    return side
  })
}
