/** A style as the file's own properties, so that two styles can be compared, and the difference written. */
import type { IBorderData } from '@univerjs/core'
import { child, outerXml, type XmlNode } from '../../package/xml'
import { element, rewrite } from '../../package/xml-edit'
import type { Style } from '../model'
import { BORDER_STYLES, GRID, HORIZONTAL, SIDES, STACKED_TEXT, VERTICAL } from '../read/styles'

const FONT_ORDER =
  'b i strike condense extend outline shadow u vertAlign sz color name family charset scheme'.split(
    ' ',
  )
const BORDER_ORDER = 'start left end right top bottom diagonal vertical horizontal'.split(' ')
const FONT_SIZES = { min: 1, max: 409 }
const MAX_FONT_NAME_LENGTH = 31
const MAX_PATTERN_LENGTH = 255

/** A style's properties by name; null for one that is off or absent. */
type Properties = Record<string, string | null>

/** The font's children, each as its XML. What the style leaves open is that of `usual`. */
export function fontOf(style: Style, usual: Style): Properties {
  const valued = (name: string, val?: string | number | null) =>
    val ? element(name, { val }) : null
  const size = Number(style.fs) || usual.fs
  const offset = { [GRID.subscript]: 'subscript', [GRID.superscript]: 'superscript' }
  // A pasted font may be a CSS list.
  const name = (style.ff || usual.ff)?.replace(/["']|,.*/g, '').trim()
  const underline = style.ul?.t === GRID.doubleLine ? valued('u', 'double') : '<u/>'
  return {
    b: style.bl ? '<b/>' : null,
    i: style.it ? '<i/>' : null,
    strike: style.st?.s ? '<strike/>' : null,
    u: style.ul?.s ? underline : null,
    vertAlign: valued('vertAlign', offset[style.va as keyof typeof offset]),
    sz: valued('sz', size && Math.min(Math.max(size, FONT_SIZES.min), FONT_SIZES.max)),
    color: colorXml('color', style.cl?.rgb ?? usual.cl?.rgb),
    name: valued('name', name?.slice(0, MAX_FONT_NAME_LENGTH)),
  }
}

/** The usual font's colour is taken over as it is written there, often as the theme's. */
export function changeFont(
  font: XmlNode,
  changes: Properties,
  usual: Properties,
  usualFont: XmlNode,
) {
  const children = { ...changes }
  if ('name' in changes) children.scheme = null // the theme's font would win over the name
  const usualColor = child(usualFont, 'color')
  if (usualColor && changes.color === usual.color) children.color = outerXml(usualColor)
  return rewrite(font, { children, order: FONT_ORDER })
}

export function fillOf({ bg }: Style): string {
  const color = colorXml('fgColor', bg?.rgb)
  const pattern = color
    ? element('patternFill', { patternType: 'solid' }, `${color}<bgColor indexed="64"/>`)
    : element('patternFill', { patternType: 'none' })
  return element('fill', {}, pattern)
}

/** The sides as their XML, and the two attributes that say which diagonals there are. */
export function borderOf({ bd }: Style): Properties {
  const line = (name: string, side: IBorderData['t']) => {
    const style = side?.s ? BORDER_STYLES[side.s] : undefined
    const color = style && (colorXml('color', side?.cl?.rgb) ?? '<color auto="1"/>')
    return element(name, { style }, color)
  }
  const sides = Object.entries(SIDES).map(([key, name]) => [
    name,
    line(name, bd?.[key as keyof typeof SIDES]),
  ])
  return {
    ...Object.fromEntries(sides),
    diagonal: line('diagonal', bd?.tl_br?.s ? bd.tl_br : bd?.bl_tr),
    diagonalDown: bd?.tl_br?.s ? '1' : null,
    diagonalUp: bd?.bl_tr?.s ? '1' : null,
  }
}

export function changeBorder(border: XmlNode, changes: Properties): string {
  const { diagonalDown, diagonalUp, ...children } = changes
  for (const [name, other] of Object.entries({ left: 'start', right: 'end' })) {
    if (!children[name] || !child(border, other)) continue
    children[other] = children[name].replaceAll(name, other)
    delete children[name]
  }
  return rewrite(border, {
    attributes: { diagonalDown, diagonalUp },
    children,
    order: BORDER_ORDER,
  })
}

export function alignmentOf({ ht, vt, tb, stf, tr }: Style): Properties {
  const angle = Math.min(Math.max(Math.round(Number(tr?.a) || 0), -90), 90)
  const rotation = tr?.v ? STACKED_TEXT : angle > 0 ? 90 + angle : -angle
  return {
    horizontal: HORIZONTAL[Number(ht)] ?? null,
    vertical: VERTICAL[Number(vt)] ?? 'bottom',
    wrapText: tb === GRID.wrap ? '1' : null,
    shrinkToFit: stf ? '1' : null,
    textRotation: rotation ? String(rotation) : null,
  }
}

export function patternOf({ n }: Style): string {
  const pattern = n?.pattern || 'General'
  if (pattern.length > MAX_PATTERN_LENGTH) throw new RangeError('a number format is too long')
  return pattern
}

/** Nothing where they are the same. */
export function difference(before: Properties, after: Properties): Properties | undefined {
  const changed = Object.entries(after).filter(([name, value]) => before[name] !== value)
  return changed.length ? Object.fromEntries(changed) : undefined
}

/** The grid keeps a colour as it was picked or pasted: "#abc", "#aabbcc" or "rgb(1, 2, 3)". */
function colorXml(name: string, color: unknown): string | null {
  const text = String(color).trim()
  const [red, green, blue, alpha] = /^rgba?\(/i.test(text) ? (text.match(/[\d.]+/g) ?? []) : []
  const byte = (part?: string) =>
    Math.min(Math.round(Number(part)), 255)
      .toString(16)
      .padStart(2, '0')
  const digits = blue
    ? [red, green, blue].map(byte).join('')
    : (/^#([\da-f]{6}|[\da-f]{3}$)/i.exec(text)?.[1] ?? '')
  const full = digits.length === 3 ? digits.replace(/./g, '$&$&') : digits
  if (!/^[\da-f]{6}$/i.test(full) || Number(alpha) === 0) return null
  return element(name, { rgb: `FF${full.toUpperCase()}` })
}
