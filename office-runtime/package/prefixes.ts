/** The XML parser knows nothing of namespaces, but Office calls a file with an undeclared prefix damaged. */

const MARKUP =
  /<!--.*?-->|<!\[CDATA\[.*?\]\]>|<\?.*?\?>|(<\/)|<([^\s/>]+)((?:\s+[^\s=/>]+\s*=\s*(?:"[^"]*"|'[^']*'))*)\s*(\/?)>/gs
const ATTRIBUTE = /\s(?:([^\s=:]+):)?([^\s=]+)\s*=\s*(?:"[^"]*"|'[^']*')/g
const BUILT_IN = ['xml', 'xmlns']

/** Throws for a prefix that no element around it declares. The text is well-formed. */
export function checkPrefixes(text: string) {
  const scopes = [BUILT_IN]
  for (const [, isEnd, name, attributes = '', isEmpty] of text.matchAll(MARKUP)) {
    if (isEnd) scopes.pop()
    if (!name) continue
    let scope = scopes.at(-1)!
    const used = name.includes(':') ? [name.slice(0, name.indexOf(':'))] : []
    if (attributes.includes(':')) {
      for (const [, prefix, local] of attributes.matchAll(ATTRIBUTE)) {
        if (prefix === 'xmlns') scope = [...scope, local!]
        else if (prefix) used.push(prefix)
      }
    }
    const unbound = used.find(prefix => !scope.includes(prefix))
    if (unbound) throw new Error(`the prefix "${unbound}" is not declared`)
    // Most parts declare everything at their root, and need no walk.
    if (scopes.length === 1 && !mayUseOther(text, scope)) return
    if (!isEmpty) scopes.push(scope)
  }
}

function mayUseOther(text: string, prefixes: string[]): boolean {
  const known = prefixes.map(prefix => prefix.replaceAll('.', '\\.')).join('|')
  return RegExp(`[<\\s](?!(?:${known}):)[^\\s<>="':/]+:[^\\s<>]`).test(text)
}
