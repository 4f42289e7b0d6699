/** The XML parser lets undeclared prefixes pass, but Office calls a file with one damaged. */

const MARKUP =
  /<!--.*?-->|<!\[CDATA\[.*?\]\]>|<\?.*?\?>|(<\/)|<([^\s/>]+)((?:\s+[^\s=/>]+\s*=\s*(?:"[^"]*"|'[^']*'))*)\s*(\/?)>/gs
const ATTRIBUTE = /\s(?:([^\s=:]+):)?([^\s=]+)\s*=\s*(?:"[^"]*"|'[^']*')/g
const MANY_PREFIXES = 50

/** Finds a prefix that no element around it declares. The text is well-formed. */
export function findUndeclaredPrefix(text: string): string | undefined {
  /** How many of the open elements declare each prefix. */
  const declared = new Map([
    ['xml', 1],
    ['xmlns', 1],
  ])
  const open: string[][] = []
  const close = (prefixes: string[] = []) => {
    for (const prefix of prefixes) declared.set(prefix, declared.get(prefix)! - 1)
  }
  for (const [, isEnd, name, attributes = '', isEmpty] of text.matchAll(MARKUP)) {
    if (isEnd) close(open.pop())
    if (!name) continue
    const own: string[] = []
    const used = name.includes(':') ? [name.slice(0, name.indexOf(':'))] : []
    if (attributes.includes(':')) {
      for (const [, prefix, local] of attributes.matchAll(ATTRIBUTE)) {
        if (prefix === 'xmlns') own.push(local!)
        else if (prefix) used.push(prefix)
      }
    }
    for (const prefix of own) declared.set(prefix, (declared.get(prefix) ?? 0) + 1)
    const unbound = used.find(prefix => !declared.get(prefix))
    if (unbound) return unbound
    // Most parts declare all prefixes at their root, so the other elements need not be checked.
    if (!open.length && !mayUseOther(text, [...declared.keys()])) return undefined
    if (isEmpty) close(own)
    else open.push(own)
  }
  return undefined
}

/** Whether well-formed XML uses the prefix outside of the elements that declare it. */
export function isLeftOpen(text: string, prefix: string): boolean {
  /** The depth within the outermost element that declares the prefix. */
  let depth = 0
  for (const [, isEnd, name, attributes = '', isEmpty] of text.matchAll(MARKUP)) {
    if (isEnd) depth = Math.max(depth - 1, 0)
    if (!name) continue
    if (!depth) {
      const found = attributes.includes(prefix) ? [...attributes.matchAll(ATTRIBUTE)] : []
      const isDeclared = found.some(([, outer, local]) => outer === 'xmlns' && local === prefix)
      const isUsed = name.startsWith(`${prefix}:`) || found.some(([, own]) => own === prefix)
      if (isUsed && !isDeclared) return true
      if (!isDeclared) continue
    }
    if (!isEmpty) depth++
  }
  return false
}

function mayUseOther(text: string, prefixes: string[]): boolean {
  if (prefixes.length > MANY_PREFIXES) return true
  const known = prefixes.map(prefix => prefix.replaceAll('.', '\\.')).join('|')
  return RegExp(`[<\\s](?!(?:${known}):)[^\\s<>="':/]+:[^\\s<>]`).test(text)
}
