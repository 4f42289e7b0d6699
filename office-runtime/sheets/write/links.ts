/** Where the links of changed cells lead: never to an address that the cell showed before. */
import type { Relationship } from '../../package/package'
import { child, childrenNamed, outerXml, parseXml, type XmlNode } from '../../package/xml'
import { element, rewrite } from '../../package/xml-edit'
import { targetOf } from '../../page/link-address'
import type { CellChange, Content } from '../model'
import { cellName, contains, parseRange } from '../read/address'

export interface LinkChanges {
  /** The sheet's new list of links; null without any left, and undefined where nothing changes. */
  list?: string | null
  /** The new addresses, by the ids of their relationships. */
  targets: Map<string, string>
  /** The relationships that no link needs any more. */
  unused: Set<string>
  /** The addresses of copied links, by the ids of their new relationships. */
  added: Map<string, string>
}

/**
 * As in Excel, a cell that comes to show another address leads there, and a link that is copied into a cell replaces the cell's
 * own. With other words a cell keeps its link, and so does a cleared one, whose copy in another workbook has no address, until
 * it gets new words.
 */
export function changeLinks(
  root: XmlNode,
  cells: CellChange[] = [],
  relationships: Relationship[] = [],
): LinkChanges {
  const links = childrenNamed(child(root, 'hyperlinks'), 'hyperlink')
  const copies = cells.filter(one => one.link && (one.content?.formula || textOf(one.content)))
  const [targets, added] = [new Map<string, string>(), new Map<string, string>()]
  if (!links.length && !copies.length) return { targets, unused: new Set(), added }
  const contents = new Map(cells.map(one => [cellName(one.row, one.column), one.content]))
  const merges = childrenNamed(child(root, 'mergeCells'), 'mergeCell')
  const merged = new Set(merges.map(({ attributes }) => attributes.ref))
  const owned = new Map(relationships.filter(one => one.isExternal).map(one => [one.id, one]))
  const byId = Map.groupBy(links, idOf)

  const replaced = new Set(copies.map(one => cellName(one.row, one.column)))
  const emptied = cells.filter(one => one.link === '' && textOf(one.content))
  const lost = new Set(emptied.map(one => cellName(one.row, one.column)))
  const kept = links.filter(link => {
    const cell = cellOf(link) ?? ''
    return !replaced.has(cell) && (!lost.has(cell) || newTarget(link))
  })
  const content = kept.map(link => {
    const target = newTarget(link)
    if (!target) return outerXml(link)
    targets.set(idOf(link), target)
    // Both would tell the old address.
    return rewrite(link, { attributes: { location: null, display: null } })
  })
  const used = new Set(kept.map(idOf))
  const unused = new Set([...byId.keys()].filter(id => !used.has(id)))
  if (kept.length === links.length && !targets.size && !copies.length)
    return { targets, unused, added }
  content.push(...copiesXml())
  const old = child(root, 'hyperlinks') ?? parseXml('<hyperlinks/>')
  const list = content.length ? rewrite(old, { content: content.join('') }) : null
  return { list, targets, unused, added }

  /** Each gets a relationship of its own, so that it can follow its cell later. */
  function copiesXml(): string[] {
    const ranges = kept.flatMap(link =>
      cellOf(link) ? [] : (parseRange(link.attributes.ref) ?? []),
    )
    const taken = new Set(relationships.map(one => one.id))
    let number = 0
    return copies.flatMap(({ row, column, content, link = '' }) => {
      if (ranges.some(range => contains(range, row, column))) return []
      const ref = cellName(row, column)
      if (link.startsWith('#')) return element('hyperlink', { ref, location: link.slice(1) })
      do number++
      while (taken.has(`rId${number}`))
      const words = content?.formula ? '' : textOf(content)
      added.set(`rId${number}`, targetOf({ words, before: '', after: '' }, link))
      return element('hyperlink', { ref, 'r:id': `rId${number}` })
    })
  }

  /** Nothing for a range. Of those that a link may have, only a merged one is a cell. */
  function cellOf({ attributes: { ref = '' } }: XmlNode): string | undefined {
    return !ref.includes(':') || merged.has(ref) ? ref.split(':')[0] : undefined
  }

  /** Nothing where they stay. */
  function newWords(link: XmlNode): string | undefined {
    const content = contents.get(cellOf(link) ?? '')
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

const textOf = ({ runs, value = '' }: Content = {}) =>
  runs ? runs.map(run => run.text).join('') : String(value)
