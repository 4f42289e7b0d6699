/** Draws the outline of a shape, a connector or a picture: its fill, its line with the arrowheads, and its shadow. */
import { html } from '../../../page/dom.page'
import type { Figure, Fill, Frame, Line, LineEnd } from '../../model'
import { LABELS } from '../labels.page'
import { turned } from '../shapes'
import { paint } from './fills.page'

/** The line ends as paths on a grid of 6. They point right, and the line ends at the origin. */
const LINE_ENDS: Record<LineEnd, string> = {
  triangle: 'M-4-3L2 0-4 3Z',
  stealth: 'M-4-3L2 0-4 3-2 0Z',
  arrow: 'M-4-3.5L2 0-4 3.5-4.8 2-1.5 0-4.8-2Z',
  diamond: 'M-3 0L0-3 3 0 0 3Z',
  oval: 'M-3 0a3 3 0 0 0 6 0a3 3 0 0 0-6 0',
}
const SHADES = { darken: '#0003', lighten: '#fff4' }
/** Thinner lines get the arrowheads of this width, and the mouse finds them by a wider band. */
const THIN_LINE = 2
const GRIP_WIDTH = 10

/**
 * Ids count for the whole document, so all drawings share this counter. With a repeated id, a
 * figure could get the paint or arrowheads of another.
 */
let lastId = 0

export function drawFigure({ outline, fill, line, shadow, frame }: Figure): HTMLElement {
  const figure = html('div', { className: 'figure' })
  const drawing = svg('svg')
  const define = (element: SVGElement) => {
    drawing.append(Object.assign(element, { id: `paint-${++lastId}` }))
    return `url(#${element.id})`
  }
  const filled = outline.filter(path => path.isFilled)
  // The picture goes in before the drawing, so that lines and arrowheads lie on top of it. All
  // filled paths together make its one clip.
  if (fill?.kind === 'picture' && filled.length)
    figure.append(drawPicture(fill, filled.map(path => path.d).join('')))
  const color =
    fill?.kind === 'gradient' ? define(gradient(fill, frame)) : fill?.kind === 'solid' && fill.color
  const stroke = line && strokeOf(line, define)

  for (const { d, isFilled, isStroked, shade } of outline) {
    if (color && isFilled) drawing.append(svg('path', { d, fill: color }))
    if (color && isFilled && shade) drawing.append(svg('path', { d, fill: SHADES[shade] }))
    if (!stroke || !isStroked) continue
    // The stroke is transparent rather than `none`, because by default the mouse doesn't find a
    // stroke that isn't painted.
    const grip = svg('path', { d, stroke: 'transparent', 'stroke-width': GRIP_WIDTH })
    drawing.append(svg('path', { d, ...stroke }), grip)
  }
  if (shadow) {
    const { x, y, blur, color } = shadow
    figure.style.filter = `drop-shadow(${x}px ${y}px ${blur / 2}px ${color})`
  }
  figure.append(drawing)
  return figure
}

function drawPicture(fill: Fill, outline: string) {
  const picture = html('div', { className: 'picture' })
  // By the even-odd rule, a part that two of the joined paths cover is left out of the picture.
  picture.style.clipPath = `path(evenodd, "${outline}")`
  return paint(picture, fill, () => {
    Object.assign(picture, { className: 'kept-frame', textContent: LABELS.kept.picture })
  })
}

function gradient({ angle, centre, stops }: Fill & { kind: 'gradient' }, { width, height }: Frame) {
  const colors = stops.map(({ at, color }) => svg('stop', { offset: at, 'stop-color': color }))
  if (centre) {
    const reach = (at: number) => Math.max(Math.abs(at), Math.abs(1 - at))
    // The radius reaches the farthest corner, in fractions of the box: a centre at 0.25, 0.5 gives
    // the hypotenuse of 0.75 and 0.5, about 0.9.
    const r = Math.hypot(reach(centre.x), reach(centre.y))
    return svg('radialGradient', { cx: centre.x, cy: centre.y, r }, ...colors)
  }
  // It reaches from corner to corner.
  const { x, y } = turned({ x: 1, y: 0 }, angle)
  // Half the box's extent along the gradient's direction, so the first and last colours fall on
  // opposite corners. For 200 by 100 and a direction of 0.8, 0.6 it is 110, and the line runs from
  // 12, -16 to 188, 116. These are lengths, not fractions, hence `userSpaceOnUse`.
  const reach = (Math.abs(x) * width + Math.abs(y) * height) / 2
  const [x1, x2] = [width / 2 - x * reach, width / 2 + x * reach]
  const [y1, y2] = [height / 2 - y * reach, height / 2 + y * reach]
  return svg('linearGradient', { gradientUnits: 'userSpaceOnUse', x1, y1, x2, y2 }, ...colors)
}

function strokeOf(
  { color, width, dash, cap, head, tail }: Line,
  define: (one: SVGElement) => string,
) {
  const marker = (end?: LineEnd) => {
    if (!end) return 'none'
    // The paths fit a line of width 2, so a width of 4 doubles them, while a width of 1 still gets
    // the full size of 2.
    const transform = `scale(${Math.max(width, THIN_LINE) / 2})`
    // `userSpaceOnUse` keeps SVG from scaling by the line's width a second time. The paths reach
    // into negative coordinates, which a marker would clip without `overflow`, and
    // `auto-start-reverse` turns the head's marker outwards.
    const look = {
      markerUnits: 'userSpaceOnUse',
      orient: 'auto-start-reverse',
      overflow: 'visible',
    }
    return define(svg('marker', look, svg('path', { d: LINE_ENDS[end], fill: color, transform })))
  }
  return {
    stroke: color,
    'stroke-width': width,
    'stroke-linecap': cap,
    'stroke-dasharray': dash.map(part => part * width).join(' ') || 'none',
    'marker-start': marker(head),
    'marker-end': marker(tail),
  }
}

function svg(
  tag: string,
  attributes: Record<string, string | number> = {},
  ...children: Element[]
) {
  const element = document.createElementNS('http://www.w3.org/2000/svg', tag)
  for (const [name, value] of Object.entries(attributes)) element.setAttribute(name, String(value))
  element.append(...children)
  return element
}
