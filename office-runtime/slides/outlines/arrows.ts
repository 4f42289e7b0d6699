/** Lines, connectors and block arrows. */
import {
  arc,
  box,
  line,
  type Measures,
  type Outline,
  onOval,
  open,
  type Preset,
  polygon,
  solid,
  withinOval,
} from './pen'

/** An arrow that points right: its points, and the box of its text. */
type Arrow = (measures: Measures) => [points: number[], text: number[]]

/**
 * Makes a preset for one direction from an arrow that points right. For an upright direction the
 * arrow is laid out with w and h swapped, then its points are turned back. `s` and `adj` pass
 * through unchanged.
 */
function pointing(direction: 'right' | 'left' | 'down' | 'up', arrow: Arrow): Preset {
  const isUpright = direction === 'down' || direction === 'up'
  const isBackwards = direction === 'left' || direction === 'up'
  return measures => {
    const [w, h] = isUpright ? [measures.h, measures.w] : [measures.w, measures.h]
    const turn = (xy: number[]) =>
      xy.map((_, index) => {
        // The list holds x and y in turn, so `index ^ 1` fetches the other one of a pair. Only the
        // arrow's own x is mirrored: for 'up' in a box 100 wide and 200 high, the tip (200, 50)
        // becomes (50, 0).
        const from = isUpright ? index ^ 1 : index
        return isBackwards && from % 2 === 0 ? w - xy[from]! : xy[from]!
      })
    const [points, text] = arrow({ ...measures, w, h })
    const [a = 0, b = 0, c = 0, d = 0] = turn(text)
    // Mirroring swaps two sides of the text box, so they are put back in the order left, top,
    // right, bottom.
    const within: Outline['text'] = [Math.min(a, c), Math.min(b, d), Math.max(a, c), Math.max(b, d)]
    return solid(polygon(...turn(points)), within)
  }
}

/** The shaft's top and bottom, the head's length, and how far the shaft reaches into the head. */
function proportions({ w, h, s, adj }: Measures, heads = 1) {
  const top = (h * (1 - adj(1, 0.5, 1))) / 2
  // Dividing the limit by `heads` leaves each head of a double arrow at most half of w, so the two
  // can't overlap.
  const head = s * adj(2, 0.5, w / s / heads)
  // The head's slanted edge is `head` long over half of h, and is met at the level of the shaft's
  // top. With h 100, top 25 and head 50, text may go 25 past the head's base.
  return { top, bottom: h - top, head, reach: (head * top * 2) / h }
}

/**
 * The order of the points matters elsewhere: `notched` appends one after the last, and
 * stripedRightArrow reads the second number as the shaft's top and drops the last pair.
 */
const single: Arrow = measures => {
  const { w, h } = measures
  const { top, bottom, head, reach } = proportions(measures)
  const x = w - head
  return [
    [0, top, x, top, x, 0, w, h / 2, x, h, x, bottom, 0, bottom],
    [0, top, x + reach, bottom],
  ]
}

const double: Arrow = measures => {
  const { w, h } = measures
  const { top, bottom, head, reach } = proportions(measures, 2)
  const x = w - head
  const right = [x, top, x, 0, w, h / 2, x, h, x, bottom]
  return [
    [...right, head, bottom, head, h, 0, h / 2, head, 0, head, top],
    [head - reach, top, x + reach, bottom],
  ]
}

/**
 * The notch is `head - reach` deep, which makes its edges parallel to those of the head. With h
 * 100, top 25 and head 50 it is 25 deep for half a shaft of 25. Text starts at its bottom.
 */
const notched: Arrow = measures => {
  const [points, [, ...text]] = single(measures)
  const { head, reach } = proportions(measures)
  return [
    [...points, head - reach, measures.h / 2],
    [head - reach, ...text],
  ]
}

const withBox: Arrow = ({ w, h, s, adj }) => {
  // `shaft` and `half` are measured from the middle line y to either side, so the limit for `half`
  // is half of h.
  const [y, shaft, half] = [h / 2, (s * adj(1, 0.25)) / 2, s * adj(2, 0.25, h / s / 2)]
  const [x, edge] = [w - s * adj(3, 0.25, w / s), w * adj(4, 0.64977, 1)]
  const tip = [x, y - shaft, x, y - half, w, y, x, y + half, x, y + shaft]
  return [
    [0, 0, edge, 0, edge, y - shaft, ...tip, edge, y + shaft, edge, h, 0, h],
    [0, 0, edge, h],
  ]
}

/** A band that swings out to the left and comes back. Its edges are two equal ellipses, one below the other. */
const curved: Arrow = ({ w, h, s, adj }) => {
  const [shaft, half] = [s * adj(1, 0.25, 1), (s * adj(2, 0.5, h / s)) / 2]
  // With this radius the lower ends of both ellipses, at 2r and 2r + shaft, lie half a shaft above
  // and below the tip, so the band would meet the head in its middle.
  const [r, head, tip] = [(h - half - shaft / 2) / 2, s * adj(3, 0.25, w / s), h - half]
  // Samples an ellipse around x = w in 12 steps. A turn of -π/2 is its top, 0 its leftmost point
  // at x = 0, and `below` shifts it down.
  const edge = (below: number, from: number, to: number) =>
    Array.from({ length: 13 }, (_, step) => {
      const turn = from + ((to - from) * step) / 12
      return [w - w * Math.cos(turn), r + below + r * Math.sin(turn)]
    }).flat()
  // `end` is the turn at which x is w - head, the head's base. `crossing` is where the ellipses
  // meet: the upper one at +crossing and the lower one at -crossing are both at r + shaft / 2. The
  // minimum keeps the arcsine defined when r is small.
  const [end, crossing] = [Math.acos(head / w), Math.asin(Math.min(shaft / 2 / r, 1))]
  const points = [
    ...edge(0, -Math.PI / 2, 0),
    ...edge(shaft, 0, end),
    ...[w - head, tip + half, w, tip, w - head, tip - half],
    ...edge(0, end, crossing),
    ...edge(shaft, -crossing, -Math.PI / 2),
  ]
  return [points, [0, 0, w, h]]
}

/** A ring from the fourth handle to the third. The head ends further on by the second. */
const circular =
  (direction: 1 | -1): Preset =>
  ({ w, h, s, adj, angle }) => {
    const [half, head] = [(s * adj(1, 0.125, 0.25)) / 2, s * adj(5, 0.125, 0.25)]
    const [start, end] = [angle(4, 180), angle(3, direction * -19.04)]
    // The remainder in JavaScript keeps its sign, hence the added 360. The result has the sign of
    // `direction`: from 180 to -19.04 it is 160.96 clockwise, and from 180 to 19.04 it is -160.96
    // the other way.
    const sweep = (direction * ((((end - start) * direction) % 360) + 360)) % 360
    // The ring's middle line lies `head` inside the box, so the outer corner of the head just
    // touches the oval that fills the box.
    const [rx, ry] = [w / 2 - head, h / 2 - head]
    const at = (wider: number, degrees: number) =>
      onOval(w / 2, h / 2, rx + wider, ry + wider, degrees).join(' ')
    const edge = (wider: number, from: number, by: number) =>
      arc(w / 2, h / 2, rx + wider, ry + wider, from, by)
    const tip = `L${at(head, end)}L${at(0, end + angle(2, direction * 19.04))}L${at(-head, end)}`
    return solid(
      `M${edge(half, start, sweep)}${tip}L${edge(-half, end, -sweep)}Z`,
      withinOval(w, h),
    )
  }

const straight: Preset = ({ w, h }) => open(line(0, 0, w, h))

export const ARROWS: Record<string, Preset> = {
  line: straight,
  straightConnector1: straight,
  lineInv: ({ w, h }) => open(line(0, h, w, 0)),
  bentConnector2: ({ w, h }) => open(`M0 0H${w}V${h}`),
  bentConnector3: ({ w, h, adj }) => open(`M0 0H${w * adj(1, 0.5)}V${h}H${w}`),
  bentConnector4: ({ w, h, adj }) => open(`M0 0H${w * adj(1, 0.5)}V${h * adj(2, 0.5)}H${w}V${h}`),
  bentConnector5: ({ w, h, adj }) =>
    open(`M0 0H${w * adj(1, 0.5)}V${h * adj(2, 0.5)}H${w * adj(3, 0.5)}V${h}H${w}`),
  curvedConnector2: ({ w, h }) => open(`M0 0C${w / 2} 0 ${w} ${h / 2} ${w} ${h}`),
  curvedConnector3({ w, h, adj }) {
    const x = w * adj(1, 0.5)
    // The S command mirrors the control point before it, so the line passes (x, h / 2) without a
    // kink, going straight down.
    return open(`M0 0C${x / 2} 0 ${x} ${h / 4} ${x} ${h / 2}S${(w + x) / 2} ${h} ${w} ${h}`)
  },
  curvedConnector4({ w, h, adj }) {
    const [x, y] = [w * adj(1, 0.5), h * adj(2, 0.5)]
    return open(`M0 0Q${x} 0 ${x} ${y / 2}Q${x} ${y} ${(x + w) / 2} ${y}Q${w} ${y} ${w} ${h}`)
  },

  rightArrow: pointing('right', single),
  leftArrow: pointing('left', single),
  downArrow: pointing('down', single),
  upArrow: pointing('up', single),
  leftRightArrow: pointing('right', double),
  upDownArrow: pointing('down', double),
  notchedRightArrow: pointing('right', notched),
  rightArrowCallout: pointing('right', withBox),
  leftArrowCallout: pointing('left', withBox),
  downArrowCallout: pointing('down', withBox),
  upArrowCallout: pointing('up', withBox),
  stripedRightArrow(measures) {
    const [[, top = 0, ...middle]] = single(measures)
    const [unit, bottom] = [measures.s / 32, measures.h - top]
    const stripes = box(0, top, unit, bottom) + box(unit * 2, top, unit * 4, bottom)
    const arrow = polygon(unit * 5, top, ...middle.slice(0, -2), unit * 5, bottom)
    return solid(stripes + arrow, [unit * 5, top, measures.w, bottom])
  },
  curvedRightArrow: pointing('right', curved),
  curvedLeftArrow: pointing('left', curved),
  curvedDownArrow: pointing('down', curved),
  curvedUpArrow: pointing('up', curved),
  circularArrow: circular(1),
  leftCircularArrow: circular(-1),
  uturnArrow({ w, h, s, adj }) {
    const [shaft, half] = [s * adj(1, 0.25, 1), s * adj(2, 0.25, 0.5)]
    // The limit for `outer` comes to (w - half) / 2, so both outer bends fit side by side above
    // the shafts.
    const [tip, outer] = [h * adj(5, 0.75, 1), s * adj(4, 0.4375, (w / s - adj(2, 0.25, 0.5)) / 2)]
    const [x, y, inner] = [w - half, tip - s * adj(3, 0.25, 1), Math.max(outer - shaft, 0)]
    const [left, right] = [x - shaft / 2, x + shaft / 2]
    const bend = (r: number, ...[isClockwise, x, y]: [0 | 1, number, number]) =>
      `a${r} ${r} 0 0 ${isClockwise} ${x * r} ${y * r}`
    const out = `M0 ${h}V${outer}${bend(outer, 1, 1, -1)}H${right - outer}${bend(outer, 1, 1, 1)}V${y}`
    const head = `H${w}L${x} ${tip}L${w - half * 2} ${y}H${left}V${shaft + inner}`
    const back = `${bend(inner, 0, -1, -1)}H${shaft + inner}${bend(inner, 0, -1, 1)}V${h}Z`
    return solid(out + head + back)
  },
  homePlate({ w, h, s, adj }) {
    const x = w - s * adj(1, 0.5, w / s)
    return solid(polygon(0, 0, x, 0, w, h / 2, x, h, 0, h), [0, 0, (x + w) / 2, h])
  },
  chevron({ w, h, s, adj }) {
    const a = s * adj(1, 0.5, w / s)
    const d = polygon(0, 0, w - a, 0, w, h / 2, w - a, h, 0, h, a, h / 2)
    // Once the notch and the point take up all of the width, no rectangle is left between them and
    // no text box is given.
    return solid(d, w > a * 2 ? [a, 0, w - a, h] : undefined)
  },
  bentArrow({ w, h, s, adj }) {
    const [shaft, y, x] = [s * adj(1, 0.25), s * adj(2, 0.25, 0.5), w - s * adj(3, 0.25, 0.5)]
    const [top, outer] = [y - shaft / 2, s * adj(4, 0.4375)]
    const inner = Math.max(0, outer - shaft)
    const out = `M0 ${h}V${top + outer}A${outer} ${outer} 0 0 1 ${outer} ${top}H${x}V0L${w} ${y}`
    const back = `L${x} ${y * 2}V${top + shaft}H${shaft + inner}a${inner} ${inner} 0 0 0 ${-inner} ${inner}`
    return solid(`${out}${back}V${h}Z`)
  },
  bentUpArrow({ w, h, s, adj }) {
    const [shaft, half, y] = [s * adj(1, 0.25, 0.5), s * adj(2, 0.25, 0.5), s * adj(3, 0.25, 0.5)]
    const x = w - half
    const d = `M0 ${h - shaft}H${x - shaft / 2}V${y}H${x - half}L${x} 0L${w} ${y}H${x + shaft / 2}V${h}H0Z`
    return solid(d, [0, h - shaft, x + shaft / 2, h])
  },
}
