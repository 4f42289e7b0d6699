/** Changes XML as text, so that whatever is not named stays byte for byte. New XML uses the usual prefixes. */
import { isStrict, NAMESPACES, usualPrefix } from './namespaces'
import { isLeftOpen } from './prefixes'
import { usualName, type XmlNode } from './xml-parser'

const START_TAG = /<([^\s/>]+)((?:\s+[^\s=/>]+\s*=\s*(?:"[^"]*"|'[^']*'))*)\s*(\/?)>/y
const ATTRIBUTE = /\s+([^\s=]+)\s*=\s*(?:"[^"]*"|'[^']*')/g
/** Of a tag or an attribute. Looks back from the colon, of which a large sheet has few. */
const PREFIX = /(?<=<(\w+)):|(?<=\s(\w+)):\w+="/g
/** With the u flag, surrogates match only if they stand alone. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: these are the characters that XML forbids
const FORBIDDEN = /[\0-\x08\v\f\x0e-\x1f\ud800-\udfff\ufffe\uffff]/gu

export interface Splice {
  start: number
  end: number
  text: string
}

/** Null removes an attribute or a child; undefined leaves it alone. */
type Attributes = Record<string, string | number | null | undefined>

interface ElementChange {
  attributes?: Attributes
  /** The new XML for all children of each name. */
  children?: Record<string, string | null | undefined>
  /** The order of the children in the schema, by which new ones are placed. Without it they go last. */
  order?: readonly string[]
  /** Replaces the whole content, instead of `children`. */
  content?: string
}

/** Applies changes that don't overlap to the part of this root. Insertions at one place keep their order. */
export function splice(root: XmlNode, changes: Splice[]): string {
  const spliced = applySplices(root.source, 0, root.source.length, changes)
  const declarations = missingDeclarations(root, changes)
  if (!declarations) return spliced
  const afterName = root.start + 1 + startTagOf(root).name.length
  return spliced.slice(0, afterName) + declarations + spliced.slice(afterName)
}

export const replacing = ({ start, end }: XmlNode, text: string): Splice => ({ start, end, text })

/** The element's XML with some attributes and children changed. */
export function rewrite(node: XmlNode, change: ElementChange): string {
  const tag = startTagOf(node)
  const attributes = rewriteAttributes(node, tag.attributes, change.attributes ?? {})
  const content = change.content ?? rewriteChildren(node, change)
  const start = `<${tag.name}${attributes}`
  return content ? `${start}>${content}</${tag.name}>` : `${start}/>`
}

/** The range of the element's content. For `<a/>` it is empty, at the element's end, where nothing may be inserted. */
export function contentRange(node: XmlNode): { start: number; end: number } {
  const { end, isEmpty } = startTagOf(node)
  return { start: end, end: isEmpty ? end : node.source.lastIndexOf('<', node.end - 1) }
}

/** Writes an element. The content must already be XML. */
export function element(name: string, attributes: Attributes = {}, content = ''): string {
  const start = `<${name}${writeAttributes(attributes)}`
  return content ? `${start}>${content}</${name}>` : `${start}/>`
}

export function escapeXml(text: string): string {
  return text
    .replace(FORBIDDEN, '')
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
    .replaceAll('\r', '&#13;')
}

function writeAttributes(attributes: Attributes): string {
  const quoted = (value: string) =>
    escapeXml(value).replaceAll('"', '&quot;').replaceAll('\n', '&#10;').replaceAll('\t', '&#9;')
  return Object.entries(attributes)
    .map(([name, value]) => (value == null ? '' : ` ${name}="${quoted(String(value))}"`))
    .join('')
}

function rewriteAttributes(node: XmlNode, written: string, changes: Attributes): string {
  const added = { ...changes }
  const kept = written.replace(ATTRIBUTE, (whole, fileName: string) => {
    const name = usualName(fileName, node.scope, true)
    if (!Object.hasOwn(changes, name) || changes[name] === undefined) return whole
    delete added[name]
    return writeAttributes({ [fileName]: changes[name] })
  })
  return kept + writeAttributes(added)
}

function rewriteChildren(node: XmlNode, { children = {}, order = [] }: ElementChange): string {
  const { start, end } = contentRange(node)
  const rank = (name: string) => (order.includes(name) ? order.indexOf(name) : order.length)
  const names = Object.keys(children).filter(name => children[name] !== undefined)
  const changes = names
    .sort((one, other) => rank(one) - rank(other))
    .flatMap(name => {
      const text = children[name] ?? ''
      const present = node.children.filter(one => one.name === name)
      if (present.length) return present.map((one, at) => replacing(one, at ? '' : text))
      if (!order.includes(name)) return [{ start: end, end, text }]
      // Children that the order doesn't list are extensions, which stand last.
      const place = node.children.findLast(one => rank(one.name) < rank(name))?.end ?? start
      return [{ start: place, end: place, text }]
    })
  return applySplices(node.source, start, end, changes)
}

function applySplices(source: string, from: number, to: number, changes: Splice[]): string {
  let spliced = ''
  let at = from
  const inOrder = changes.toSorted((one, other) => one.start - other.start || one.end - other.end)
  for (const { start, end, text } of inOrder) {
    if (start < at || end > to) throw new Error('changes of the XML overlap')
    spliced += source.slice(at, start) + text
    at = end
  }
  return spliced + source.slice(at, to)
}

function startTagOf({ source, start }: XmlNode) {
  START_TAG.lastIndex = start
  const [whole, name, attributes, slash] = START_TAG.exec(source)!
  return { name: name!, attributes: attributes!, end: start + whole.length, isEmpty: !!slash }
}

/** The declarations that the root must get: a file with its own prefixes lacks the usual ones that the new XML uses. */
function missingDeclarations(root: XmlNode, changes: Splice[]): string {
  const declared = Object.entries(root.attributes).flatMap(([name, namespace = '']) =>
    /^xmlns(:|$)/.test(name) ? [{ prefix: name.slice('xmlns:'.length), namespace }] : [],
  )
  const isStrictPart = declared.some(({ namespace }) => isStrict(namespace))
  const used = new Set(
    changes.flatMap(({ text }) => Array.from(text.matchAll(PREFIX), ([, tag, own]) => tag ?? own)),
  )
  const missing: Attributes = {}
  for (const [prefix, [transitional, strict]] of Object.entries(NAMESPACES)) {
    const same = declared.filter(one => usualPrefix(one.namespace, one.prefix) === prefix)
    if (same.some(one => one.prefix === prefix)) continue
    const isNeeded = prefix
      ? used.has(prefix) && changes.some(({ text }) => isLeftOpen(text, prefix))
      : same.length > 0 && !root.name.includes(':')
    if (!isNeeded) continue
    if (declared.some(one => one.prefix === prefix))
      throw new Error(`the prefix "${prefix}" has another meaning in this file`)
    const fallback = (isStrictPart && strict) || transitional
    missing[prefix ? `xmlns:${prefix}` : 'xmlns'] = same[0]?.namespace ?? fallback
  }
  return writeAttributes(missing)
}
