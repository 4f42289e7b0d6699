/** An XFA form keeps its values a second time, as XML. A field's full name leads to its element there. */
/// <reference path="../generated.d.ts" />
import { Dict, stringToPDFString, type XmlNode } from 'pdf:worker-internals'

type Finder = (field: string) => XmlNode | undefined

const finders = new WeakMap<XmlNode, Finder>()

/** `root` is that of the values, and `field` a full name such as "form[0].#subform[0].date[0]". */
export function findValue(root: XmlNode, field: string, form: Dict): XmlNode | undefined {
  const find = finders.get(root) ?? createFinder(root, namesIn(form))
  finders.set(root, find)
  return find(field)
}

function createFinder(root: XmlNode, names: Set<string>): Finder {
  const data = /(^|:)datasets$/.test(root.nodeName)
    ? root.children.find(child => /(^|:)data$/.test(child.nodeName))
    : root
  if (!data) return () => undefined
  // If one group holds all fields, the outermost element is its own, whatever their names.
  const hasOneGroup = new Set([...names].map(name => name.split('.')[0])).size === 1
  const [outermost, ...others] = data.children
  const top = hasOneGroup && !others.length && isGroup(outermost) ? outermost : undefined
  /** For an element that no whole name reaches: the only name that does so with a part left out. */
  const owners = new Map<XmlNode, string | undefined>()
  for (const name of names) {
    const { element, isWhole } = follow(name)
    if (element) owners.set(element, isWhole || owners.has(element) ? undefined : name)
  }
  return name => {
    const { element, isWhole } = follow(name)
    return element && (isWhole || owners.get(element) === name) ? element : undefined
  }

  /** Each part of the name leads to a child. Some groups have no element, and are left out. */
  function follow(name: string) {
    const parts = name.split('.')
    const last = parts.pop()!
    let group = (parts.length && top) || data!
    let isWhole = true
    for (const part of parts.slice(group === top ? 1 : 0)) {
      if (part.startsWith('#')) continue
      const { child } = childOf(group, part)
      if (isGroup(child)) group = child
      else isWhole = false
    }
    const { child, count } = childOf(group, last)
    // Of several with one name, each may belong to another group that has no element.
    return { element: isWhole || count === 1 ? child : undefined, isWhole }
  }
}

const isGroup = (node?: XmlNode): node is XmlNode =>
  !!node && node.children.every(child => child.nodeName !== '#text')

/** The third "date" is "date[2]". */
function childOf({ children }: XmlNode, part: string) {
  const [, name = part, place = 0] = /^(.+)\[(\d+)\]$/.exec(part) ?? []
  const same = children.filter(child => child.nodeName === name)
  return { child: same[Number(place)], count: same.length }
}

/** The full names of all fields and of their groups. */
function namesIn(form: Dict): Set<string> {
  const names = new Set<string>()
  const seen = new Set<unknown>()
  collect(form.getArray('Fields'), [])
  return names

  function collect(fields: unknown, outer: string[]) {
    if (!Array.isArray(fields)) return
    for (const field of fields) {
      if (!(field instanceof Dict) || seen.has(field)) continue
      seen.add(field)
      const title = field.get('T')
      const own = typeof title === 'string' ? [...outer, stringToPDFString(title)] : outer
      if (own.length) names.add(own.join('.'))
      collect(field.getArray('Kids'), own)
    }
  }
}
