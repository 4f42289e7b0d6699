/** Changes inside one piece of a slide. */
import type { XmlNode } from '../../package/xml'

/** Returns the XML of `outer` with some elements in it replaced. These must be in document order. */
export function replacedIn(outer: XmlNode, changes: [XmlNode, string][]): string {
  let [xml, at] = ['', outer.start]
  for (const [node, text] of changes) {
    xml += outer.source.slice(at, node.start) + text
    at = node.end
  }
  return xml + outer.source.slice(at, outer.end)
}

export const removedFrom = (outer: XmlNode, nodes: XmlNode[]) =>
  replacedIn(
    outer,
    nodes.map(node => [node, '']),
  )

/** The outermost elements in it that pass the test, in document order. */
export function search(
  outer: XmlNode | undefined,
  test: (node: XmlNode) => boolean,
  found: XmlNode[] = [],
): XmlNode[] {
  for (const node of outer?.children ?? []) {
    if (test(node)) found.push(node)
    else search(node, test, found)
  }
  return found
}
