/** Where the links of changed cells lead: never to an address that the cell showed before. */
import type { Relationship } from '../../package/package'
import { child, childrenNamed, outerXml, type XmlNode } from '../../package/xml'
import { rewrite } from '../../package/xml-edit'
import { targetOf } from '../../page/link-address'
import type { CellChange, Content } from '../model'
import { cellName } from '../read/address'

export interface LinkChanges {
  /** The sheet's new list of links; absent where nothing changes. */
  list?: string
  /** The new addresses, by the ids of their relationships. */
  targets: Map<string, string>
}

/**
 * As in Excel, a cell that comes to show another address leads there. With other words it keeps its own, and so does a
 * cleared one: its copy elsewhere has no address, which would be lost with it.
 */
export function changeLinks(
  root: XmlNode,
  cells: CellChange[] = [],
  relationships: Relationship[] = [],
): LinkChanges {
  const links = childrenNamed(child(root, 'hyperlinks'), 'hyperlink')
  const targets = new Map<string, string>()
  if (!links.length) return { targets }
  const contents = new Map(cells.map(one => [cellName(one.row, one.column), one.content]))
  const merges = childrenNamed(child(root, 'mergeCells'), 'mergeCell')
  const merged = new Set(merges.map(({ attributes }) => attributes.ref))
  const owned = new Map(relationships.filter(one => one.isExternal).map(one => [one.id, one]))
  const byId = Map.groupBy(links, idOf)

  const content = links.map(link => {
    const target = newTarget(link)
    if (!target) return outerXml(link)
    targets.set(idOf(link), target)
    // Both would tell the old address.
    return rewrite(link, { attributes: { location: null, display: null } })
  })
  if (!targets.size) return { targets }
  return { list: rewrite(child(root, 'hyperlinks')!, { content: content.join('') }), targets }

  /** Nothing where they stay. Of the ranges that a link may have, only a merged one is a cell. */
  function newWords({ attributes: { ref = '' } }: XmlNode): string | undefined {
    const isCell = !ref.includes(':') || merged.has(ref)
    const content = isCell ? contents.get(ref.split(':')[0]!) : undefined
    return content && !content.formula ? textOf(content) : undefined
  }

  /** An address that several links share stays. */
  function newTarget(link: XmlNode): string | undefined {
    const [words, opened] = [newWords(link), owned.get(idOf(link))]
    if (!words || !opened || byId.get(idOf(link))!.length > 1) return
    const { location } = link.attributes
    const own = location ? `${opened.target}#${location}` : opened.target
    const target = targetOf({ words, before: '', after: '' }, own)
    return target === own ? undefined : target
  }
}

/** Empty for a link within the workbook. */
const idOf = ({ attributes }: XmlNode) => attributes['r:id'] ?? ''

const textOf = ({ runs, value = '' }: Content) =>
  runs ? runs.map(run => run.text).join('') : String(value)
