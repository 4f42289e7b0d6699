/** Parses XML. Document types are refused, as Office does: their entities can grow without end. */
import { unreadable } from './failure'
import { usualPrefix } from './namespaces'

/**
 * The parser fills a node while its element is open: `text` and `children` grow, and `end` stays 0
 * until the end tag is read.
 */
export interface XmlNode {
  name: string
  attributes: Record<string, string | undefined>
  children: XmlNode[]
  /** Its own text, without that of its children. */
  text: string
  /** The whole text that was parsed, and the element's place in it. */
  source: string
  /**
   * Offset of the "<", while `end` is just past the ">". In `<a><b/></a>`, b has 3 and 7, so
   * slicing the source gives the whole element.
   */
  start: number
  end: number
  scope: Scope | undefined
}

/** A prefix of the file whose namespace usually has another prefix. `outer` holds those declared further out. */
export interface Scope {
  /**
   * Empty for the default namespace.
   */
  prefix: string
  usual: string
  outer: Scope | undefined
  /**
   * The length of the chain up to here, kept so that the limit can be checked without walking it.
   */
  depth: number
}

/** Of one element. Line breaks count as references. */
const MAX_ATTRIBUTES = 1000
const MAX_REFERENCES = 100_000
const MAX_NAME_LENGTH = 1000
/**
 * The parser keeps its own stack, but `visit` calls itself once for each level, so this bounds
 * that recursion too.
 */
const MAX_DEPTH = 500
/** Every name is looked up in all of them. */
const MAX_PREFIXES = 100

// biome-ignore lint/suspicious/noControlCharactersInRegex: these are the characters that XML forbids
const FORBIDDEN = /[\0-\x08\v\f\x0e-\x1f\ufffe\uffff]/
const NAME_START =
  ':A-Z_a-z\\xc0-\\xd6\\xd8-\\xf6\\xf8-\\u02ff\\u0370-\\u037d\\u037f-\\u1fff\\u200c\\u200d\\u2070-\\u218f\\u2c00-\\u2fef\\u3001-\\ufdcf\\ufdf0-\\ufffd'
const NAME = RegExp(`^[${NAME_START}][${NAME_START}\\-.\\d\\xb7\\u0300-\\u036f\\u203f\\u2040]*$`)
/**
 * Without a prototype, a reference such as `&constructor;` finds nothing instead of an inherited
 * member.
 */
const ENTITIES: Record<string, string | undefined> = {
  __proto__: null as never,
  amp: '&',
  lt: '<',
  gt: '>',
  quot: '"',
  apos: "'",
}
/**
 * Shared by elements without attributes and recognised by identity in `openElement`. It is frozen,
 * so `readAttributes` must swap in a new object before its first write.
 */
const NO_ATTRIBUTES: XmlNode['attributes'] = Object.freeze(Object.create(null))
const [SLASH, EQUALS, GREATER] = [0x2f, 0x3d, 0x3e]

/** Returns the root. A piece that was cut out of a part is given the `scope` of the element around it. */
export function parseXml(source: string, outer?: Scope): XmlNode {
  /** Lets elements with the same name share one string. */
  const names = new Map<string, string>()
  // A nameless parent for the root. Its scope is the one given from outside, which the elements
  // inherit.
  const document = createNode('', outer)
  // The parents of the current node, with their names as the file writes them, since an end tag
  // must match that spelling and not the usual name.
  const open: { node: XmlNode; fileName: string }[] = []
  let node = document
  let fileName = ''
  let at = source.startsWith('\ufeff') ? 1 : 0
  if (FORBIDDEN.test(source)) throw damaged('a character')
  if (!source.isWellFormed()) throw damaged('half a character')

  for (;;) {
    const tag = source.indexOf('<', at)
    const textEnd = tag < 0 ? source.length : tag
    // Appends, because children split the text: `<a>x<b/>y</a>` gives a the text "xy".
    if (textEnd > at) node.text += resolveText(source.slice(at, textEnd))
    if (tag < 0) break
    at = tag + 1
    // Whatever matches none of these cases is read as an element. That is how a document type is
    // refused: "!DOCTYPE" is no valid name.
    if (source.startsWith('/', at)) closeElement()
    else if (source.startsWith('!--', at)) skipTo('-->')
    else if (source.startsWith('?', at)) skipTo('?>')
    else if (source.startsWith('![CDATA[', at)) {
      const start = at + '![CDATA['.length
      skipTo(']]>')
      // References stay as written in CDATA; only the line breaks are normalised.
      node.text += withLineFeeds(source.slice(start, at - ']]>'.length))
    } else openElement(tag)
  }
  const [root] = document.children
  // The current node is the document again only if every element was closed. Text beside the root
  // may be nothing but XML's four space characters.
  if (node !== document || !root || document.children.length > 1 || /[^ \t\r\n]/.test(node.text))
    throw damaged('the end')
  return root

  function createNode(name: string, scope: Scope | undefined, start = 0): XmlNode {
    return { name, attributes: NO_ATTRIBUTES, children: [], text: '', source, start, end: 0, scope }
  }

  function openElement(start: number) {
    const ownName = readName()
    const attributes = readAttributes()
    // Worked out before the element is named, because a declaration applies to the very tag that
    // holds it.
    const scope = attributes === NO_ATTRIBUTES ? node.scope : scopeOf(attributes, node.scope)
    const opened = createNode(usualName(ownName, scope), scope, start)
    opened.attributes = scope ? renameAttributes(attributes, scope) : attributes
    node.children.push(opened)
    const isEmpty = source.charCodeAt(at) === SLASH
    if (isEmpty) at++
    expect(GREATER)
    if (isEmpty) opened.end = at
    else {
      if (open.push({ node, fileName }) > MAX_DEPTH)
        throw unreadable('too_large', 'the elements lie too deep')
      node = opened
      fileName = ownName
    }
  }

  function closeElement() {
    const outside = open.pop()
    // `++at` steps over the slash. A longer name that merely starts the same, such as `</ab>` for
    // a, fails at the check for ">".
    if (!outside || !source.startsWith(fileName, ++at)) throw damaged(`the end of ${fileName}`)
    at += fileName.length
    skipSpace()
    expect(GREATER)
    node.end = at
    node = outside.node
    fileName = outside.fileName
  }

  function readAttributes(): XmlNode['attributes'] {
    let attributes = NO_ATTRIBUTES
    let references = 0
    const countReference = () => {
      if (++references > MAX_REFERENCES)
        throw unreadable('too_large', 'the attributes hold too many references')
    }
    for (let count = 0; ; count++) {
      const hasSpace = skipSpace()
      const next = source.charCodeAt(at)
      // Leaves the ">" or "/" unread for `openElement`.
      if (next === GREATER || next === SLASH) return attributes
      if (count === MAX_ATTRIBUTES) throw unreadable('too_large', 'there are too many attributes')
      const name = hasSpace ? readName() : ''
      skipSpace()
      expect(EQUALS)
      skipSpace()
      const quote = source.charAt(at)
      const start = at + 1
      if (quote !== '"' && quote !== "'") throw damaged('an attribute')
      at = start
      skipTo(quote)
      if (!count) attributes = Object.create(null)
      // The name is empty when no space precedes it, as in `<a="1">`. The `in` test finds only
      // real duplicates, as the object has no prototype.
      if (!name || name in attributes) throw damaged('an attribute')
      attributes[name] = resolveValue(source.slice(start, at - 1), countReference)
    }
  }

  // Checks each distinct name against the pattern once; later uses get the stored string. An empty
  // name fails the pattern.
  function readName(): string {
    const start = at
    while (isInName(source.charCodeAt(at))) at++
    const name = source.slice(start, at)
    const known = names.get(name)
    if (known) return known
    if (name.length > MAX_NAME_LENGTH || !NAME.test(name)) throw damaged('a name')
    names.set(name, name)
    return name
  }

  function skipSpace(): boolean {
    const start = at
    while (isSpace(source.charCodeAt(at))) at++
    return at > start
  }

  function skipTo(end: string) {
    const found = source.indexOf(end, at)
    if (found < 0) throw damaged(`"${end}" is missing`)
    at = found + end.length
  }

  function expect(code: number) {
    if (source.charCodeAt(at++) !== code) throw damaged(`"${String.fromCharCode(code)}" is missing`)
  }

  function damaged(what: string) {
    return unreadable('corrupted', `the XML is damaged at ${at}: ${what}`)
  }
}

/**
 * An attribute without a prefix belongs to no namespace, so the default one must not rename it.
 * For an element "p" whose default namespace is usually "w", the empty prefix is looked up and the
 * result is "w:p".
 */
export function usualName(name: string, scope: Scope | undefined, isAttribute = false): string {
  const colon = name.indexOf(':')
  if (!scope || (isAttribute && colon < 0)) return name
  const prefix = prefixIn(scope, name.slice(0, Math.max(colon, 0)))
  if (prefix === undefined) return name
  return prefix ? `${prefix}:${name.slice(colon + 1)}` : name.slice(colon + 1)
}

/** The usual prefix for one of the file's prefixes. Undefined if the file gives it its usual meaning throughout. */
export function prefixIn(scope: Scope | undefined, prefix: string): string | undefined {
  // Walks from the innermost declaration outwards, so the nearest one wins.
  let one = scope
  while (one && one.prefix !== prefix) one = one.outer
  return one?.usual
}

const isSpace = (code: number) => code === 0x20 || code === 0x0a || code === 0x0d || code === 0x09

/** NaN, at the end of the text, is not. */
const isInName = (code: number) =>
  code > 0x20 && code !== GREATER && code !== SLASH && code !== EQUALS

function scopeOf(attributes: XmlNode['attributes'], outer: Scope | undefined) {
  let scope = outer
  for (const name in attributes) {
    if (name !== 'xmlns' && !name.startsWith('xmlns:')) continue
    const prefix = name.slice('xmlns:'.length)
    const usual = usualPrefix(attributes[name]!, prefix)
    // Adds an entry only where the meaning changes, so repeating a declaration on nested elements
    // doesn't lengthen the chain. Going back to the usual meaning inside a renamed scope does
    // count as a change.
    if (usual === (prefixIn(scope, prefix) ?? prefix)) continue
    const depth = (scope?.depth ?? 0) + 1
    if (depth > MAX_PREFIXES) throw unreadable('too_large', 'there are too many namespaces')
    scope = { prefix, usual, outer: scope, depth }
  }
  return scope
}

/**
 * A second pass is needed because a declaration may stand after the attribute that uses its
 * prefix.
 */
function renameAttributes(attributes: XmlNode['attributes'], scope: Scope) {
  const renamed: XmlNode['attributes'] = Object.create(null)
  for (const name in attributes) renamed[usualName(name, scope, true)] = attributes[name]
  return renamed
}

const withLineFeeds = (text: string) => text.replace(/\r\n?/g, '\n')

/**
 * The semicolon is optional in the pattern so that a bare "&" is caught too, and then refused by
 * `letterFor`.
 */
const resolveText = (text: string) =>
  /[&\r]/.test(text) ? resolve(text, /\r\n?|&[^&;]*;?/g, '\n') : text

/**
 * Written line breaks and tabs become spaces, but `&#10;` yields a real line feed, which is why
 * `writeAttributes` writes it that way.
 */
function resolveValue(value: string, count: () => void): string {
  if (value.includes('<')) throw unreadable('corrupted', 'an attribute holds a tag')
  return /[&\r\n\t]/.test(value) ? resolve(value, /\r\n|[\r\n\t]|&[^&;]*;?/g, ' ', count) : value
}

/** Replaces references, and line breaks by `lineBreak`. */
function resolve(text: string, written: RegExp, lineBreak: string, count?: () => void): string {
  const known = new Map<string, string>()
  // The result isn't scanned again, so `&amp;lt;` becomes the text "&lt;" and not "<".
  return text.replace(written, one => {
    count?.()
    const letter = known.get(one) ?? (one.startsWith('&') ? letterFor(one) : lineBreak)
    known.set(one, letter)
    return letter
  })
}

function letterFor(reference: string): string {
  const [, hex, decimal, name = ''] = /^&(?:#x([\da-f]+)|#(\d+)|(\w+));$/i.exec(reference) ?? []
  // `&#x41;` gives 65, the letter A. A named reference gives NaN, which fails the comparison and
  // leads to the table; so does a number too large for `fromCodePoint`, which would throw.
  const code = hex ? parseInt(hex, 16) : Number(decimal)
  const letter = code <= 0x10ffff ? String.fromCodePoint(code) : ENTITIES[name]
  // References can spell what the check of the source can't see, such as `&#0;` or half a
  // surrogate pair.
  if (!letter || FORBIDDEN.test(letter) || !letter.isWellFormed())
    throw unreadable('corrupted', `${reference.slice(0, 20)} stands for nothing`)
  return letter
}
