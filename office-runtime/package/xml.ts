/**
 * XML whose elements know their place in the text. Names carry the usual prefix of their namespace ("w:p"), whatever
 * prefix the file gave it.
 */
import { parseXml as parse, XmlElement, XmlText } from '@rgrove/parse-xml'
import { errorMessage } from '../../app/src/lib/coded-error'
import { unreadable } from './failure'
import { usualPrefix } from './namespaces'

export interface XmlNode {
  name: string
  attributes: Record<string, string | undefined>
  children: XmlNode[]
  /** Its own text, without that of its children. */
  text: string
  /** The whole text that was parsed, and the element's place in it. */
  source: string
  start: number
  end: number
  scope: Scope
}

/** The declared namespaces: the file's prefix to the usual one, where they differ. */
type Scope = ReadonlyMap<string, string>

/** Returns the root. A piece that was cut out of a part is given the `scope` of the element around it. */
export function parseXml(source: string, scope: Scope = new Map()): XmlNode {
  try {
    return toNode(parse(source, { includeOffsets: true }).root!, source, scope)
  } catch (error) {
    // The lines after the first quote the document.
    throw unreadable('corrupted', errorMessage(error).split('\n')[0]!)
  }
}

/** The first element along a path of names. */
export function child(node: XmlNode | undefined, ...path: string[]): XmlNode | undefined {
  return path.reduce((parent, name) => parent?.children.find(one => one.name === name), node)
}

export function childrenNamed(node: XmlNode | undefined, name: string): XmlNode[] {
  return node?.children.filter(one => one.name === name) ?? []
}

/** In document order. */
export function descendants(node: XmlNode | undefined, name: string): XmlNode[] {
  return (node?.children ?? []).flatMap(one =>
    one.name === name ? [one, ...descendants(one, name)] : descendants(one, name),
  )
}

export const outerXml = (node: XmlNode) => node.source.slice(node.start, node.end)

export function usualName(name: string, scope: Scope, isAttribute = false): string {
  const colon = name.indexOf(':')
  if (scope.size === 0 || (isAttribute && colon < 0)) return name
  const prefix = scope.get(name.slice(0, Math.max(colon, 0)))
  if (prefix === undefined) return name
  return prefix ? `${prefix}:${name.slice(colon + 1)}` : name.slice(colon + 1)
}

function toNode(element: XmlElement, source: string, outer: Scope): XmlNode {
  const scope = scopeOf(element, outer)
  const children: XmlNode[] = []
  let text = ''
  for (const part of element.children) {
    if (part instanceof XmlElement) children.push(toNode(part, source, scope))
    else if (part instanceof XmlText) text += part.text
  }
  return {
    name: usualName(element.name, scope),
    attributes: scope.size ? renameAttributes(element, scope) : element.attributes,
    children,
    text,
    source,
    start: element.start,
    end: Math.min(element.end, source.length), // the parser says Infinity at the end of a text with emoji
    scope,
  }
}

function scopeOf({ attributes }: XmlElement, outer: Scope): Scope {
  let scope = outer
  for (const name in attributes) {
    if (name !== 'xmlns' && !name.startsWith('xmlns:')) continue
    const prefix = name.slice('xmlns:'.length)
    const usual = usualPrefix(attributes[name]!, prefix)
    if (usual !== (scope.get(prefix) ?? prefix)) scope = new Map(scope).set(prefix, usual)
  }
  return scope
}

function renameAttributes({ attributes }: XmlElement, scope: Scope) {
  const renamed: XmlNode['attributes'] = Object.create(null)
  for (const name in attributes) renamed[usualName(name, scope, true)] = attributes[name]
  return renamed
}
