/** A sheet's columns. The file describes them in groups, out of which a changed column is cut. */
import { outerXml, parseXml, type XmlNode } from '../../package/xml'
import { element, rewrite } from '../../package/xml-edit'
import type { LineChange } from '../model'
import { columnGroupsOf, defaultWidthOf } from '../read/sheet'
import type { Styles } from '../read/styles'

const MAX_WIDTH = 255

export function changeColumns(root: XmlNode, changes: LineChange[], styles: Styles) {
  const groups = columnGroupsOf(root)
  const groupOf = (index: number) =>
    groups.find(({ first, last }) => first <= index && index <= last)
  const changed = new Map(changes.map(change => [change.index, change]))

  return {
    styleOf: (index: number) => styles.indexOf(groupOf(index)?.node.attributes.style),

    /** Nothing when no column has changed. */
    toXml(): string | undefined {
      if (!changed.size) return undefined
      const indexes = [...changed.keys()].sort((one, other) => one - other)
      const rests = groups.flatMap(({ node, first, last }) => {
        const cuts = indexes.filter(index => first <= index && index <= last)
        if (!cuts.length) return { first, xml: outerXml(node) }
        return [first - 1, ...cuts].flatMap((cut, at) => {
          const [min, max] = [cut + 2, cuts[at] ?? last + 1]
          return min > max
            ? []
            : { first: cut + 1, xml: rewrite(node, { attributes: { min, max } }) }
        })
      })
      const own = indexes.map(first => ({ first, xml: columnXml(changed.get(first)!) }))
      const all = [...rests, ...own].sort((one, other) => one.first - other.first)
      return element('cols', {}, all.map(({ xml }) => xml).join(''))
    },
  }

  function columnXml({ index, size }: LineChange): string {
    // Excel shows a column without a width as hidden.
    const digits = size === null ? defaultWidthOf(root, styles) : size / styles.digitWidth
    const attributes = {
      min: index + 1,
      max: index + 1,
      width: Math.min(Math.round(digits * 256) / 256, MAX_WIDTH),
      customWidth: size === null ? null : 1,
      bestFit: null,
    }
    return rewrite(groupOf(index)?.node ?? parseXml('<col/>'), { attributes })
  }
}
