/**
 * XML whose elements know their place in the text. Names carry the usual prefix of their namespace ("w:p"), whatever
 * prefix the file gave it.
 */

import type { XmlNode } from './xml-parser'

export { parseXml, type XmlNode } from './xml-parser'

/** More children than these are sorted by name once, since thousands of shapes may look for a style among them. */
const FEW = 20
const sorted = new WeakMap<XmlNode[], Map<string, XmlNode[]>>()

/** Follows a path of names, always to the first child with the name. */
export function child(node: XmlNode | undefined, ...path: string[]): XmlNode | undefined {
  return path.reduce((parent, name) => firstNamed(parent, [name]), node)
}

/** The first child with one of the names. */
export function firstNamed(node: XmlNode | undefined, names: string[]): XmlNode | undefined {
  if (!node) return undefined
  if (node.children.length <= FEW) return node.children.find(one => names.includes(one.name))
  const found = names.flatMap(name => childrenNamed(node, name)[0] ?? [])
  return found.reduce<XmlNode | undefined>(
    (first, one) => (first && first.start < one.start ? first : one),
    undefined,
  )
}

export function childrenNamed(node: XmlNode | undefined, name: string): XmlNode[] {
  if (!node) return []
  const { children } = node
  if (children.length <= FEW) return children.filter(one => one.name === name)
  const byName = sorted.get(children) ?? Map.groupBy(children, one => one.name)
  sorted.set(children, byName)
  return byName.get(name) ?? []
}

/** All elements of this name below the node, in document order. */
export function descendants(node: XmlNode | undefined, name: string): XmlNode[] {
  const found: XmlNode[] = []
  for (const one of node?.children ?? [])
    visit(one, inner => void (inner.name === name && found.push(inner)))
  return found
}

/** Calls `see` for the element itself and then for everything in it, in document order. */
export function visit(node: XmlNode, see: (node: XmlNode) => void) {
  see(node)
  for (const one of node.children) visit(one, see)
}

export const outerXml = (node: XmlNode) => node.source.slice(node.start, node.end)
