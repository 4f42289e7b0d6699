/** The basic strokes that make up the preset shapes, as SVG path text. */

export interface OutlinePath {
  d: string
  /** Unless given, the path is filled like its shape. */
  fill?: 'none' | 'darken' | 'lighten'
  stroke?: false
}

export interface Outline {
  paths: OutlinePath[]
  /** The box for the text: left, top, right, bottom. If absent, the whole shape. */
  text?: [number, number, number, number]
}

export interface Measures {
  w: number
  h: number
  /** The shorter side, to which most handles refer. */
  s: number
  /** The value of the nth handle (from 1) as a fraction, or its default. */
  adj(index: number, usual: number, most?: number): number
  /** The same for a handle that holds an angle, in degrees. */
  angle(index: number, usual: number): number
}

export type Preset = (measures: Measures) => Outline

export const radians = (degrees: number) => (degrees * Math.PI) / 180

export const line = (...xy: number[]) => `M${xy.join(' ')}`
export const polygon = (...xy: number[]) => `${line(...xy)}Z`
export const box = (l: number, t: number, r: number, b: number) => polygon(l, t, r, t, r, b, l, b)

export const solid = (d: string, text?: Outline['text']): Outline => ({ paths: [{ d }], text })
export const open = (d: string): Outline => ({ paths: [{ d, fill: 'none' }] })

/** A filled outline with further lines on it. */
export const marked = (d: string, marks: string, text?: Outline['text']): Outline => ({
  paths: [{ d }, { d: marks, fill: 'none' }],
  text,
})

/** Fills `area`, and draws a line only along `edge`. */
export const edged = (area: string, edge: string, text?: Outline['text']): Outline => ({
  paths: [
    { d: area, stroke: false },
    { d: edge, fill: 'none' },
  ],
  text,
})

export const inset = (w: number, h: number, x: number, y = x): Outline['text'] => [
  x,
  y,
  w - x,
  h - y,
]

/** The largest box within the ellipse. */
export const withinOval = (w: number, h: number) => inset(w, h, w * 0.1464, h * 0.1464)

/** Where a ray from the centre meets the ellipse. Angles run clockwise from three o'clock. */
export function onOval(cx: number, cy: number, rx: number, ry: number, degrees: number) {
  const turn = Math.atan2(rx * Math.sin(radians(degrees)), ry * Math.cos(radians(degrees)))
  return [cx + rx * Math.cos(turn), cy + ry * Math.sin(turn)] as const
}

/** The arc's first point and the arc, to follow "M" or "L". It comes in halves, as SVG has no whole circle. */
export function arc(cx: number, cy: number, rx: number, ry: number, from: number, sweep: number) {
  const at = (part: number) => onOval(cx, cy, rx, ry, from + sweep * part).join(' ')
  const bend = `A${rx} ${ry} 0 0 ${Number(sweep > 0)} `
  return `${at(0)}${bend}${at(0.5)}${bend}${at(1)}`
}

export const oval = (cx: number, cy: number, rx: number, ry: number) =>
  `M${arc(cx, cy, rx, ry, 0, 360)}Z`

/** A box whose corners, clockwise from the top left, are rounded by a positive size and cut off by a negative one. */
export function cornered(w: number, h: number, ...sizes: [number, number, number, number]) {
  const [a = 0, b = 0, c = 0, d = 0] = sizes.map(Math.abs)
  const [ta, tb, tc, td] = sizes.map(size => (size > 0 ? `A${size} ${size} 0 0 1 ` : 'L'))
  return `M0 ${a}${ta}${a} 0H${w - b}${tb}${w} ${b}V${h - c}${tc}${w - c} ${h}H${d}${td}0 ${h - d}Z`
}

/** A polygon whose points are fractions of the box. */
export const stretched = (w: number, h: number, ...xy: number[]) =>
  polygon(...xy.map((value, index) => value * (index % 2 ? h : w)))

/** Points on rays at even angles from twelve o'clock plus `offset` steps, stretched until they touch all sides of the box. */
export function radial(
  w: number,
  h: number,
  count: number,
  reach: (index: number) => number,
  offset = 0,
) {
  const points = Array.from({ length: count }, (_, index) => {
    const turn = (2 * Math.PI * (index + offset)) / count
    return [Math.sin(turn) * reach(index), -Math.cos(turn) * reach(index)] as const
  })
  const right = Math.max(...points.map(([x]) => x))
  const top = Math.min(...points.map(([, y]) => y))
  const bottom = Math.max(...points.map(([, y]) => y))
  return stretched(
    w,
    h,
    ...points.flatMap(([x, y]) => [(x / right + 1) / 2, (y - top) / (bottom - top)]),
  )
}
