/** A workbook's colours: given outright, by the theme, or by their number in the palette. */
import { applyTint, type Theme, workbookColor } from '../../package/theme'
import { child, childrenNamed, type XmlNode } from '../../package/xml'
import { numberOf } from './values'

const BASIC = '000000 FFFFFF FF0000 00FF00 0000FF FFFF00 FF00FF 00FFFF'
/** The numbered colours. The next two numbers mean the system's colours for text and background, and aren't listed. */
const PALETTE = `${BASIC} ${BASIC}
  800000 008000 000080 808000 800080 008080 C0C0C0 808080 9999FF 993366 FFFFCC CCFFFF
  660066 FF8080 0066CC CCCCFF 000080 FF00FF FFFF00 00FFFF 800080 800000 008080 0000FF
  00CCFF CCFFFF CCFFCC FFFF99 99CCFF FF99CC CC99FF FFCC99 3366FF 33CCCC 99CC00 FFCC00
  FF9900 FF6600 666699 969696 003366 339966 003300 333300 993300 993366 333399 333333`.split(/\s+/)

/** Returns "#RRGGBB", or nothing for the automatic colour. */
export type ColorReader = (node: XmlNode | undefined) => string | undefined

export function createColorReader(styles: XmlNode, theme: Theme): ColorReader {
  const own = childrenNamed(child(styles, 'colors', 'indexedColors'), 'rgbColor')
  const palette = PALETTE.map((usual, at) => own[at]?.attributes.rgb ?? usual)

  return node => {
    const { rgb, theme: slot, indexed, tint } = node?.attributes ?? {}
    const base = slot ? workbookColor(theme, Number(slot)) : hex(rgb ?? palette[Number(indexed)])
    const shade = numberOf(tint)
    return (base && shade ? applyTint(base, shade) : base)?.slice(0, 7)
  }
}

/** Excel ignores the alpha in front, which many programs write as 00. */
function hex(argb = ''): string | undefined {
  return /^[\da-f]{6,8}$/i.test(argb) ? `#${argb.slice(-6).toUpperCase()}` : undefined
}
