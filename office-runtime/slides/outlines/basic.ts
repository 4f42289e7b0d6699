/** Boxes, polygons, round shapes, stars, brackets and signs. */
import {
  arc,
  box,
  cornered,
  edged,
  inset,
  type Measures,
  marked,
  onOval,
  oval,
  type Preset,
  polygon,
  radial,
  solid,
  stretched,
  withinOval,
} from './pen'

/**
 * Clockwise from the top left. A positive size rounds the corner, a negative one cuts it off
 * straight, and 0 leaves it square.
 */
type Corners = [number, number, number, number]

/** `corners` converts the sizes of the two handles into the sizes of the four corners. */
const withCorners =
  (corners: (a: number, b: number) => Corners, second = 0): Preset =>
  ({ w, h, s, adj }) => {
    const sizes = corners(s * adj(1, 0.16667, 0.5), s * adj(2, second, 0.5))
    // The largest corner sets the margin for all four sides. A quarter circle is 1 - √½ = 0.29289
    // of its radius away from the corner's sides at its middle, a straight cut half its size. A
    // size of 20 gives 5.9 when round and 10 when cut.
    const margin = Math.max(...sizes.map(size => (size > 0 ? size * 0.29289 : -size / 2)))
    return solid(cornered(w, h, ...sizes), inset(w, h, margin))
  }

const regular =
  (count: number): Preset =>
  ({ w, h }) =>
    solid(
      radial(w, h, count, () => 1, count % 2 ? 0 : 0.5),
      [w * 0.19, h * 0.22, w * 0.81, h * 0.9],
    )

const star =
  (tips: number, usual: number): Preset =>
  ({ w, h, adj }) => {
    // The handle is a share of the whole size, while `radial` takes a share of the radius, hence
    // the doubling. For star8, 0.375 becomes 0.75, and the margin is (1 - 0.5625) / 2 = 0.21875 of
    // each side.
    const inner = adj(1, usual, 0.5) * 2
    const margin = (1 - inner * 0.75) / 2
    const d = radial(w, h, tips * 2, index => (index % 2 ? inner : 1))
    return solid(d, inset(w, h, w * margin, h * margin))
  }

/** The angle at which the sector starts, and its clockwise extent, from the first two handles. */
function sector({ angle }: Measures, from: number, to: number) {
  const start = angle(1, from)
  // Brings the extent above 0 and up to 360. From 270 to 0 it is 90, and equal angles give a full
  // turn instead of nothing.
  return [start, (((angle(2, to) - start) % 360) + 360) % 360 || 360] as const
}

/** A bracket from the top to the bottom. It is open at the x position `open`, and its back is at `back`. */
function bracket(open: number, back: number, h: number, r: number) {
  // The same sweep flag serves both bends, since the pen keeps turning the same way from the top
  // to the bottom.
  const bend = `A${Math.abs(open - back)} ${r} 0 0 ${Number(back > open)} `
  return `M${open} 0${bend}${back} ${r}V${h - r}${bend}${open} ${h}`
}

/**
 * Its spine runs halfway between `open` and `tip`. The two bends at the tip turn against the two
 * at the ends, so the sweep flag depends both on the side the brace faces and on `isOuter`.
 */
function brace(open: number, tip: number, h: number, r: number, y: number) {
  const x = (open + tip) / 2
  const bend = (isOuter: boolean) =>
    `A${Math.abs(open - x)} ${r} 0 0 ${Number(tip > open === isOuter)} `
  const upper = `M${open} 0${bend(true)}${x} ${r}V${y - r}${bend(false)}${tip} ${y}`
  return `${upper}${bend(false)}${x} ${y + r}V${h - r}${bend(true)}${open} ${h}`
}

/**
 * The closed path is for the fill only. The line takes the open one, or it would also run down the
 * open side.
 */
const oneSided = (d: string) => edged(`${d}Z`, d)

/**
 * `x` and `y` are the size of the piece missing at each corner of the box l, t, r, b, not the
 * thickness of the arms.
 */
function cross(l: number, t: number, r: number, b: number, x: number, y: number) {
  const upper = [l, t + y, l + x, t + y, l + x, t, r - x, t, r - x, t + y, r, t + y]
  return polygon(...upper, r, b - y, r - x, b - y, r - x, b, l + x, b, l + x, b - y, l, b - y)
}

/**
 * Pairs of x and y as shares of the width and the height, for `stretched`.
 */
const LIGHTNING = [
  0.392, 0, 0.595, 0.281, 0.512, 0.315, 0.767, 0.556, 0.684, 0.596, 1, 1, 0.464, 0.691, 0.566,
  0.648, 0.233, 0.449, 0.352, 0.388, 0, 0.18,
]

const bar = (w: number, y: number, half: number) => box(w * 0.1326, y - half, w * 0.8674, y + half)

export const BASIC: Record<string, Preset> = {
  rect: ({ w, h }) => solid(box(0, 0, w, h)),
  roundRect: withCorners(a => [a, a, a, a]),
  round1Rect: withCorners(a => [0, a, 0, 0]),
  round2SameRect: withCorners((a, b) => [a, a, b, b]),
  round2DiagRect: withCorners((a, b) => [a, b, a, b]),
  snip1Rect: withCorners(a => [0, -a, 0, 0]),
  snip2SameRect: withCorners((a, b) => [-a, -a, -b, -b]),
  snipRoundRect: withCorners((a, b) => [a, -b, 0, 0], 0.16667),
  // Not made by `withCorners`, as there the first handle can't default to 0. Both sizes are
  // negative, so the minimum is the deeper cut.
  snip2DiagRect({ w, h, s, adj }) {
    const [a, b] = [-s * adj(1, 0, 0.5), -s * adj(2, 0.16667, 0.5)]
    return solid(cornered(w, h, a, b, a, b), inset(w, h, -Math.min(a, b) / 2))
  },
  octagon({ w, h, s, adj }) {
    // The default makes a square into a regular octagon: the side left over is 1 - 2 × 0.29289 =
    // 0.41421, as long as the cut, 0.29289 × √2.
    const a = -s * adj(1, 0.29289, 0.5)
    return solid(cornered(w, h, a, a, a, a), inset(w, h, -a / 2))
  },
  plaque({ w, h, s, adj }) {
    const a = s * adj(1, 0.16667, 0.5)
    // Flipping the sweep flag turns the round corners inwards. This relies on the exact spacing
    // with which `cornered` writes its arcs. Each arc is now centred on the box's corner, so its
    // middle is a × √½ from both sides.
    const d = cornered(w, h, a, a, a, a).replaceAll(' 0 0 1 ', ' 0 0 0 ')
    return solid(d, inset(w, h, a * Math.SQRT1_2))
  },

  ellipse: ({ w, h }) => solid(oval(w / 2, h / 2, w / 2, h / 2), withinOval(w, h)),
  triangle({ w, h, adj }) {
    const x = w * adj(1, 0.5, 1)
    // At half the height the slanted sides are at x / 2 and (x + w) / 2, so the text box touches
    // both wherever the top is.
    return solid(polygon(0, h, x, 0, w, h), [x / 2, h / 2, (x + w) / 2, h])
  },
  rtTriangle: ({ w, h }) =>
    solid(polygon(0, h, 0, 0, w, h), [w / 12, (h * 7) / 12, (w * 7) / 12, (h * 11) / 12]),
  diamond: ({ w, h }) =>
    solid(stretched(w, h, 0, 0.5, 0.5, 0, 1, 0.5, 0.5, 1), inset(w, h, w / 4, h / 4)),
  parallelogram({ w, h, s, adj }) {
    const x = s * adj(1, 0.25, w / s)
    // The limit w / s lets x reach at most w. The margin grows with the slant, from 1/12 of each
    // side at x = 0 to 1/2 at x = w.
    const margin = (1 + (5 * x) / w) / 12
    return solid(polygon(0, h, x, 0, w, 0, w - x, h), inset(w, h, w * margin, h * margin))
  },
  trapezoid({ w, h, s, adj }) {
    const x = s * adj(1, 0.25, w / s / 2)
    const left = (x * 2) / 3
    return solid(polygon(0, h, x, 0, w - x, 0, w, h), [left, (h * left) / w, w - left, h])
  },
  hexagon({ w, h, s, adj }) {
    const x = s * adj(1, 0.25, w / s / 2)
    const d = polygon(0, h / 2, x, 0, w - x, 0, w, h / 2, w - x, h, x, h)
    return solid(d, inset(w, h, w / 12 + x / 3, h / 12 + (h * x) / w / 3))
  },
  pentagon: regular(5),
  heptagon: regular(7),
  decagon: regular(10),
  dodecagon: regular(12),
  plus({ w, h, s, adj }) {
    const a = s * adj(1, 0.25, 0.5)
    return solid(cross(0, 0, w, h, a, a), w > h ? inset(w, h, 0, a) : inset(w, h, a, 0))
  },
  frame({ w, h, s, adj }) {
    const a = s * adj(1, 0.125, 0.5)
    // Both boxes are drawn in the same direction, so the inner one is a hole only under the
    // even-odd fill rule.
    return solid(box(0, 0, w, h) + box(a, a, w - a, h - a), inset(w, h, a))
  },
  halfFrame({ w, h, s, adj }) {
    const [y, x] = [s * adj(1, 0.33333), s * adj(2, 0.33333)]
    // Both ends are cut along the diagonal from the top right to the bottom left, whatever the
    // thickness of the two bars.
    return solid(polygon(0, 0, w, 0, w - (y * w) / h, y, x, y, x, h - (x * h) / w, 0, h))
  },
  corner({ w, h, s, adj }) {
    const [y, x] = [h - s * adj(1, 0.5, h / s), s * adj(2, 0.5, w / s)]
    // Text goes into the longer leg: the lower one if the box is wider than high, otherwise the
    // upright one.
    return solid(polygon(0, 0, x, 0, x, y, w, y, w, h, 0, h), w > h ? [0, y, w, h] : [0, 0, x, h])
  },
  diagStripe({ w, h, adj }) {
    const a = adj(1, 0.5, 1)
    return solid(stretched(w, h, 0, a, a, 0, 1, 0, 0, 1))
  },
  foldedCorner({ w, h, s, adj }) {
    const a = s * adj(1, 0.16667, 0.5)
    const fold = polygon(w - a, h, w - a * 0.8, h - a * 0.8, w, h - a)
    const paths = [{ d: cornered(w, h, 0, 0, -a, 0) }, { d: fold, fill: 'darken' as const }]
    return { paths, text: [0, 0, w, h - a] }
  },
  cube({ w, h, s, adj }) {
    const a = s * adj(1, 0.25, 1)
    return {
      paths: [
        { d: box(0, a, w - a, h) },
        { d: polygon(w - a, a, w, 0, w, h - a, w - a, h), fill: 'darken' },
        { d: polygon(0, a, a, 0, w, 0, w - a, a), fill: 'lighten' },
      ],
      text: [0, a, w - a, h],
    }
  },
  bevel({ w, h, s, adj }) {
    const a = s * adj(1, 0.125, 0.5)
    return {
      paths: [
        { d: box(a, a, w - a, h - a) },
        { d: polygon(0, h, 0, 0, w, 0, w - a, a, a, a, a, h - a), fill: 'lighten' },
        { d: polygon(0, h, w, h, w, 0, w - a, a, w - a, h - a, a, h - a), fill: 'darken' },
      ],
      text: inset(w, h, a),
    }
  },
  can({ w, h, s, adj }) {
    // r is the lid's vertical radius, at most a quarter of h. The body's upper edge follows the
    // front half of the lid, from 180 back over 90, so the separately filled lid adjoins it
    // without overlap.
    const [x, r] = [w / 2, (s * adj(1, 0.25, h / s / 2)) / 2]
    return {
      paths: [
        { d: `M${arc(x, r, x, r, 180, -180)}L${arc(x, h - r, x, r, 0, 180)}Z` },
        { d: oval(x, r, x, r), fill: 'lighten' },
      ],
      text: [0, r * 2, w, h - r],
    }
  },

  donut({ w, h, s, adj }) {
    const [x, y, a] = [w / 2, h / 2, s * adj(1, 0.25, 0.5)]
    return solid(oval(x, y, x, y) + oval(x, y, x - a, y - a), withinOval(w, h))
  },
  noSmoking({ w, h, s, adj }) {
    const [x, y, a] = [w / 2, h / 2, s * adj(1, 0.1875, 0.5)]
    // Half the angle of each gap, whose straight edge runs a / 2 from the centre. With s 100 and a
    // 18.75 it is acos(0.3), about 72.5 degrees. From a third of s on, the minimum makes it 0 and
    // the gaps vanish.
    const half = (Math.acos(Math.min(a / (s - a * 2), 1)) * 180) / Math.PI
    const gap = (towards: number) => `M${arc(x, y, x - a, y - a, towards - half, half * 2)}Z`
    return solid(oval(x, y, x, y) + gap(315) + gap(135), withinOval(w, h))
  },
  pie(measures) {
    const [x, y] = [measures.w / 2, measures.h / 2]
    const d = `M${arc(x, y, x, y, ...sector(measures, 0, 270))}L${x} ${y}Z`
    return solid(d, withinOval(x * 2, y * 2))
  },
  chord(measures) {
    const [x, y] = [measures.w / 2, measures.h / 2]
    return solid(`M${arc(x, y, x, y, ...sector(measures, 45, 270))}Z`, withinOval(x * 2, y * 2))
  },
  arc(measures) {
    const [x, y] = [measures.w / 2, measures.h / 2]
    const d = `M${arc(x, y, x, y, ...sector(measures, 270, 0))}`
    return edged(`${d}L${x} ${y}Z`, d)
  },
  blockArc(measures) {
    const [x, y, a] = [measures.w / 2, measures.h / 2, measures.s * measures.adj(3, 0.25, 0.5)]
    const [from, sweep] = sector(measures, 180, 0)
    // The inner arc runs backwards from where the outer one ends, so the path goes around the band
    // once.
    return solid(
      `M${arc(x, y, x, y, from, sweep)}L${arc(x, y, x - a, y - a, from + sweep, -sweep)}Z`,
    )
  },
  teardrop({ w, h, adj }) {
    const [x, y, a] = [w / 2, h / 2, adj(1, 1, 2)]
    // At 1 the tip is the box's top right corner, and at 2 it lies outside. The text box ignores
    // the tip.
    const [tipX, tipY] = [x + x * a, y - y * a]
    const tip = `Q${(x + tipX) / 2} 0 ${tipX} ${tipY}Q${w} ${(y + tipY) / 2} ${w} ${y}`
    return solid(`M${arc(x, y, x, y, 0, 270)}${tip}Z`, withinOval(w, h))
  },
  sun({ w, h, adj }) {
    const r = 0.5 - adj(1, 0.25, 0.46875)
    const ray = (towards: number) => {
      const at = (reach: number, apart: number) =>
        onOval(w / 2, h / 2, w * reach, h * reach, towards + apart)
      // Rays start a quarter of the way from the disc to the edge, so they never touch it: with r
      // 0.25 they start at 0.3125.
      const near = r + (0.5 - r) * 0.25
      return polygon(...at(0.5, 0), ...at(near, 14), ...at(near, -14))
    }
    const rays = [0, 45, 90, 135, 180, 225, 270, 315].map(ray).join('')
    return solid(oval(w / 2, h / 2, w * r, h * r) + rays, inset(w, h, w * 0.3, h * 0.3))
  },
  lightningBolt: ({ w, h }) => solid(stretched(w, h, ...LIGHTNING), inset(w, h, w * 0.4, h * 0.35)),
  moon({ w, h, adj }) {
    const a = w * adj(1, 0.5, 0.875)
    // A quadratic curve passes halfway between its control point and the middle of its ends. The
    // control point at 2a - w therefore puts the inner edge at x = a at half the height.
    return solid(`M${arc(w, h / 2, w, h / 2, 90, 180)}Q${2 * a - w} ${h / 2} ${w} ${h}Z`)
  },
  heart({ w, h }) {
    const [x, near, far] = [w / 2, (w * 10) / 48, (w * 49) / 48]
    const right = `C${x + near} ${-h / 3} ${x + far} ${h / 4} ${x} ${h}`
    const left = `C${x - far} ${h / 4} ${x - near} ${-h / 3} ${x} ${h / 4}`
    return solid(`M${x} ${h / 4}${right}${left}Z`, [w / 6, h / 4, (w * 5) / 6, (h * 2) / 3])
  },
  smileyFace({ w, h, adj }) {
    const eye = (x: number) => oval(w * x, h * 0.35, w * 0.052, h * 0.052)
    const a = adj(1, 0.04653)
    // By the same halving the mouth's middle lies at 0.765 + a, as far below 0.765 as its ends are
    // above it. A negative handle would turn the smile over.
    const mouth = `M${w * 0.23} ${h * (0.765 - a)}Q${w / 2} ${h * (0.765 + a * 3)} ${w * 0.77} ${h * (0.765 - a)}`
    const face = oval(w / 2, h / 2, w / 2, h / 2)
    return marked(face, eye(0.34) + eye(0.66) + mouth, withinOval(w, h))
  },
  wave({ w, h, adj }) {
    const y = h * adj(1, 0.125, 0.2)
    // A curve with these control points strays by about 0.29 of `swing`, or 0.96 of y, so the wave
    // stays just inside the box. The lower edge is drawn from right to left, hence the opposite
    // signs.
    const [low, swing] = [h - y, (y * 10) / 3]
    const top = `M0 ${y}C${w / 3} ${y - swing} ${(w * 2) / 3} ${y + swing} ${w} ${y}`
    const bottom = `V${low}C${(w * 2) / 3} ${low + swing} ${w / 3} ${low - swing} 0 ${low}`
    return solid(`${top}${bottom}Z`, inset(w, h, 0, y * 2))
  },

  star4: star(4, 0.125),
  star5: star(5, 0.19098),
  star6: star(6, 0.28868),
  star7: star(7, 0.34601),
  star8: star(8, 0.375),
  star10: star(10, 0.42533),
  star12: star(12, 0.375),
  star16: star(16, 0.375),
  star24: star(24, 0.375),
  star32: star(32, 0.375),

  leftBracket: ({ w, h, s, adj }) => oneSided(bracket(w, 0, h, s * adj(1, 0.08333, h / s / 2))),
  rightBracket: ({ w, h, s, adj }) => oneSided(bracket(0, w, h, s * adj(1, 0.08333, h / s / 2))),
  // The limit h / s / 4 keeps r within a quarter of h, so the four bends fit when the tip is in
  // the middle.
  leftBrace: ({ w, h, s, adj }) =>
    oneSided(brace(w, 0, h, s * adj(1, 0.08333, h / s / 4), h * adj(2, 0.5, 1))),
  rightBrace: ({ w, h, s, adj }) =>
    oneSided(brace(0, w, h, s * adj(1, 0.08333, h / s / 4), h * adj(2, 0.5, 1))),
  bracketPair({ w, h, s, adj }) {
    const a = s * adj(1, 0.16667, 0.5)
    const edge = bracket(a, 0, h, a) + bracket(w - a, w, h, a)
    return edged(cornered(w, h, a, a, a, a), edge, inset(w, h, a * 0.29289))
  },
  bracePair({ w, h, s, adj }) {
    const a = s * adj(1, 0.08333, 0.25)
    // The spines run at a and w - a, which are the sides of the filled box. Only the tips reach
    // the edges of the shape.
    const edge = brace(a * 2, 0, h, a, h / 2) + brace(w - a * 2, w, h, a, h / 2)
    return edged(box(a, 0, w - a, h), edge, inset(w, h, a * 1.3, a * 0.3))
  },

  mathPlus({ w, h, s, adj }) {
    const [x, y, half] = [w * 0.1326, h * 0.1326, (s * adj(1, 0.2352, 0.7349)) / 2]
    return solid(cross(x, y, w - x, h - y, w / 2 - x - half, h / 2 - y - half))
  },
  mathMinus: ({ w, h, adj }) => solid(bar(w, h / 2, (h * adj(1, 0.2352, 1)) / 2)),
  mathEqual({ w, h, adj }) {
    const half = (h * adj(1, 0.2352, 0.36745)) / 2
    // From the middle of the shape to the middle of a bar: half the gap plus half a bar. With h
    // 100 that is 5.88 + 11.76 = 17.64.
    const apart = (h * adj(2, 0.1176, 1)) / 2 + half
    return solid(bar(w, h / 2 - apart, half) + bar(w, h / 2 + apart, half))
  },
  mathMultiply({ w, h, adj }) {
    // 0.354 is about √2 / 4, so the slanted end from (near - a, near + a) to (near + a, near - a)
    // is as long as the handle's value.
    const a = adj(1, 0.2352, 0.51965) * 0.354
    const [near, far] = [0.24, 0.76]
    const upper = [
      near - a,
      near + a,
      near + a,
      near - a,
      0.5,
      0.5 - a * 2,
      far - a,
      near - a,
      far + a,
      near + a,
      0.5 + a * 2,
      0.5,
    ]
    // The other six corners are the first six turned by 180 degrees about the centre, which is
    // what 1 - value does to x and y.
    return solid(stretched(w, h, ...upper, ...upper.map(value => 1 - value)))
  },
}
