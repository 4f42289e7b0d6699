/** The shapes of flow charts, and speech bubbles. */
import { BASIC } from './basic'
import {
  arc,
  box,
  edged,
  inset,
  line,
  type Measures,
  marked,
  onOval,
  oval,
  type Preset,
  solid,
  stretched,
  withinOval,
} from './pen'

/** A polygon and the box of its text, both in fractions of the shape. */
const fixed =
  (points: number[], [l = 0, t = 0, r = 1, b = 1]: number[]): Preset =>
  ({ w, h }) =>
    solid(stretched(w, h, ...points), [w * l, h * t, w * r, h * b])

/**
 * The tip is the centre moved by handles 1 and 2, as fractions of the width and the height. With
 * the defaults on a shape of 240 by 80 it is at 70, 90: it may lie outside the box.
 */
const tipOf = ({ w, h, adj }: Measures) =>
  [w * (0.5 + adj(1, -0.20833)), h * (0.5 + adj(2, 0.625))] as const

/** A speech bubble, whose tail starts at the side that faces the tip. */
function bubble(measures: Measures, r: number) {
  const { w, h } = measures
  const [x, y] = tipOf(measures)
  // Both distances are fractions of their side, so a wide bubble doesn't favour left and right.
  // The default tip is 0.625 off in height but 0.208 in width, so its tail leaves the bottom.
  const isUpright = Math.abs(y / h - 0.5) > Math.abs(x / w - 0.5)
  const side = isUpright ? (y > h / 2 ? 'bottom' : 'top') : x > w / 2 ? 'right' : 'left'
  // The foot of the tail spans 2/12 to 5/12 of the side, or 7/12 to 10/12 if the tip is past the
  // middle. For the default tip and a width of 240 that is 40 to 100.
  const [x1, x2] = (x > w / 2 ? [7, 10] : [2, 5]).map(part => (w * part) / 12)
  const [y1, y2] = (y > h / 2 ? [7, 10] : [2, 5]).map(part => (h * part) / 12)
  const tail = (on: string, from: string, to: string) =>
    side === on ? `L${from} ${x} ${y} ${to}` : ''
  const bend = `A${r} ${r} 0 0 1 `
  // The outline runs clockwise, so the bottom and left tails take their foot points in reverse. If
  // `r` is 0, each arc ends where it starts and SVG leaves it out, which gives sharp corners.
  const d = [
    `M0 ${r}${bend}${r} 0${tail('top', `${x1} 0`, `${x2} 0`)}H${w - r}`,
    `${bend}${w} ${r}${tail('right', `${w} ${y1}`, `${w} ${y2}`)}V${h - r}`,
    `${bend}${w - r} ${h}${tail('bottom', `${x2} ${h}`, `${x1} ${h}`)}H${r}`,
    `${bend}0 ${h - r}${tail('left', `0 ${y2}`, `0 ${y1}`)}Z`,
  ]
  // 0.29289 is 1 - cos 45°, so the corners of the text box touch the rounded ones.
  return solid(d.join(''), inset(w, h, r * 0.29289))
}

/** The heights and distances of the line's points. */
const CALLOUT_LINES = [
  [0.1875, -0.08333, 1.125, -0.38333],
  [0.1875, -0.08333, 0.1875, -0.16667, 1.125, -0.46667],
  [0.1875, -0.08333, 0.1875, -0.16667, 1, -0.16667, 1.12963, -0.08333],
]

/** A box with a line to what it explains. */
const callout =
  (usual: number[], look: typeof edged, hasBar: boolean): Preset =>
  ({ w, h, adj }) => {
    // The sizes are pairs of height and distance, so even places scale by `h` and odd ones by `w`;
    // `index ^ 1` then swaps each pair into x and y. On 240 by 80 the first usual line becomes 15,
    // -20, 90, -92 and is drawn from -20, 15 to -92, 90.
    const sizes = usual.map((size, index) => adj(index + 1, size) * (index % 2 ? w : h))
    const points = sizes.map((_, index) => sizes[index ^ 1]!)
    const bar = hasBar ? line(points[0]!, 0, points[0]!, h) : ''
    return look(box(0, 0, w, h), line(...points) + bar)
  }

function puffs(w: number, h: number) {
  const count = 11
  const at = (step: number, reach: number) =>
    `${(w / 2) * (1 + reach * Math.cos((2 * Math.PI * step) / count))} ${(h / 2) * (1 + reach * Math.sin((2 * Math.PI * step) / count))}`
  // Each curve ends in a dent at 0.84 of the radius. It doesn't reach its control points at 1.08:
  // the crest comes to about 0.99, just within the box.
  const bends = Array.from(
    { length: count },
    (_, step) => `C${at(step + 0.1, 1.08)} ${at(step + 0.9, 1.08)} ${at(step + 1, 0.84)}`,
  )
  return `M${at(0, 0.84)}${bends.join('')}Z`
}

const circle = (w: number, h: number) => oval(w / 2, h / 2, w / 2, h / 2)

export const DIAGRAMS: Record<string, Preset> = {
  flowChartProcess: BASIC.rect!,
  flowChartAlternateProcess: BASIC.roundRect!,
  flowChartDecision: BASIC.diamond!,
  flowChartConnector: BASIC.ellipse!,
  flowChartExtract: BASIC.triangle!,
  flowChartMerge: fixed([0, 0, 1, 0, 0.5, 1], [0.25, 0, 0.75, 0.5]),
  flowChartInputOutput: fixed([0, 1, 0.2, 0, 1, 0, 0.8, 1], [0.2, 0, 0.8]),
  flowChartPreparation: fixed([0, 0.5, 0.2, 0, 0.8, 0, 1, 0.5, 0.8, 1, 0.2, 1], [0.2, 0, 0.8]),
  flowChartManualInput: fixed([0, 0.2, 1, 0, 1, 1, 0, 1], [0, 0.2]),
  flowChartManualOperation: fixed([0, 0, 1, 0, 0.8, 1, 0.2, 1], [0.2, 0, 0.8]),
  flowChartOffpageConnector: fixed([0, 0, 1, 0, 1, 0.8, 0.5, 1, 0, 0.8], [0, 0, 1, 0.8]),
  flowChartPunchedCard: fixed([0, 0.2, 0.2, 0, 1, 0, 1, 1, 0, 1], [0, 0.2]),
  flowChartCollate: fixed([0, 0, 1, 0, 0, 1, 1, 1], [0.25, 0.25, 0.75, 0.75]),
  flowChartPredefinedProcess: ({ w, h }) =>
    marked(box(0, 0, w, h), `M${w / 8} 0V${h}M${(w * 7) / 8} 0V${h}`, inset(w, h, w / 8, 0)),
  flowChartInternalStorage: ({ w, h }) =>
    marked(box(0, 0, w, h), `M${w / 8} 0V${h}M0 ${h / 8}H${w}`, [w / 8, h / 8, w, h]),
  flowChartOr: ({ w, h }) =>
    marked(circle(w, h), `M${w / 2} 0V${h}M0 ${h / 2}H${w}`, withinOval(w, h)),
  flowChartSummingJunction({ w, h }) {
    // The corners of this box lie on the ellipse, so the cross ends at the outline.
    const [l, t, r, b] = withinOval(w, h)!
    return marked(circle(w, h), line(l, t, r, b) + line(l, b, r, t), [l, t, r, b])
  },
  flowChartTerminator({ w, h }) {
    const [x, y] = [w * 0.161, h / 2]
    const d = `M${arc(w - x, y, x, y, 270, 180)}L${arc(x, y, x, y, 90, 180)}Z`
    return solid(d, inset(w, h, w * 0.047, h * 0.146))
  },
  flowChartDelay: ({ w, h }) =>
    solid(`M0 0L${arc(w / 2, h / 2, w / 2, h / 2, 270, 180)}H0Z`, [
      0,
      h * 0.146,
      w * 0.854,
      h * 0.854,
    ]),
  flowChartDocument: ({ w, h }) =>
    solid(`M0 0H${w}V${h * 0.802}C${w / 2} ${h * 0.802} ${w / 2} ${h * 1.107} 0 ${h * 0.934}Z`, [
      0,
      0,
      w,
      h * 0.802,
    ]),
  flowChartMagneticDisk({ w, h }) {
    const [x, r] = [w / 2, h / 6]
    const d = `M${arc(x, r, x, r, 180, 180)}L${arc(x, h - r, x, r, 0, 180)}Z`
    return marked(d, `M${arc(x, r, x, r, 0, 180)}`, [0, r * 2, w, h - r])
  },
  flowChartOnlineStorage({ w, h }) {
    const [r, y] = [w / 6, h / 2]
    // The negative sweep takes the right arc anticlockwise from the top through `w - r` to the
    // bottom, so that side curves inwards.
    return solid(`M${arc(w, y, r, y, 270, -180)}L${arc(r, y, r, y, 90, 180)}Z`, inset(w, h, r, 0))
  },

  ...Object.fromEntries(
    CALLOUT_LINES.flatMap((usual, index) => [
      [`callout${index + 1}`, callout(usual, edged, false)],
      [`borderCallout${index + 1}`, callout(usual, marked, false)],
      [`accentCallout${index + 1}`, callout(usual, edged, true)],
      [`accentBorderCallout${index + 1}`, callout(usual, marked, true)],
    ]),
  ),
  wedgeRectCallout: measures => bubble(measures, 0),
  wedgeRoundRectCallout: measures => bubble(measures, measures.s * measures.adj(3, 0.16667, 0.5)),
  wedgeEllipseCallout(measures) {
    const [x, y] = [measures.w / 2, measures.h / 2]
    const [tipX, tipY] = tipOf(measures)
    const towards = (Math.atan2(tipY - y, tipX - x) * 180) / Math.PI
    // The arc leaves 11° open on either side of the tip's direction and goes the long way round.
    // On 240 by 80 the default tip is at 135°, so the arc runs clockwise from 146° to 124°.
    const [from, to] = [11, -11].map(apart => onOval(x, y, x, y, towards + apart).join(' '))
    return solid(`M${tipX} ${tipY}L${from}A${x} ${y} 0 1 1 ${to}Z`, withinOval(x * 2, y * 2))
  },
  cloud: ({ w, h }) => solid(puffs(w, h), withinOval(w, h)),
  cloudCallout(measures) {
    const { w, h, s } = measures
    const [x, y] = tipOf(measures)
    // `part` is how far the puff has come from the tip to the centre: 0 sits on the tip, and 0.22
    // is nearest to the cloud.
    const puff = (part: number, r: number) => ({
      d: oval(x + (w / 2 - x) * part, y + (h / 2 - y) * part, s * r, s * r),
    })
    const paths = [{ d: puffs(w, h) }, puff(0.22, 0.07), puff(0.1, 0.05), puff(0, 0.028)]
    return { paths, text: withinOval(w, h) }
  },
}
