/** Marks the cells that have a link with its address, which their copies in the grid then have too. */
import type { Relationship } from '../../package/package'
import { child, childrenNamed, type XmlNode } from '../../package/xml'
import type { Sheet } from '../model'
import { parseRange } from './address'

/** Excel's own limit. */
const MAX_LENGTH = 2079

export function markLinks({ cellData }: Sheet, root: XmlNode, relationships: Relationship[]) {
  const targets = new Map(relationships.map(one => [one.id, one.isExternal ? one.target : '']))
  for (const { attributes } of childrenNamed(child(root, 'hyperlinks'), 'hyperlink')) {
    const { ref, location } = attributes
    const place = parseRange(ref)
    const cell = place && cellData[place.startRow]?.[place.startColumn]
    const link = (targets.get(attributes['r:id'] ?? '') ?? '') + (location ? `#${location}` : '')
    if (cell?.v !== undefined && link && link.length <= MAX_LENGTH) cell.custom = { link }
  }
}
