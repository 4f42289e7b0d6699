/** A shape's outline and the place of its text, from a preset or from the file's own paths and formulas. */
import { child, childrenNamed, type XmlNode } from '../../package/xml'
import type { Frame, OutlinePath, TextBody } from '../model'
import { box, type Outline, onOval, radians } from '../outlines/pen'
import { presetOutline } from '../outlines/presets'
import { EMU_PER_POINT, isOff, lookUp, numberOf, UNITS_PER_DEGREE } from './values'

const FULL_CIRCLE = 360 * UNITS_PER_DEGREE
/** Of an outline. A larger one is drawn as its box. */
const MAX_POINTS = 50_000
/** A formula takes as long as this many points, and all are calculated at once. */
const POINTS_IN_FORMULA = 5
/** A cubic curve has the most. */
const POINTS_IN_COMMAND = 3
const MAX_HANDLES = 20
const MAX_FORMULA_LENGTH = 200
/**
 * Arcs are drawn by `arcTo`. Any other command that is missing here closes the path.
 */
const COMMANDS: Record<string, string> = {
  'a:moveTo': 'M',
  'a:lnTo': 'L',
  'a:quadBezTo': 'Q',
  'a:cubicBezTo': 'C',
}
const PATH_FILLS: Record<string, Outline['paths'][number]['fill']> = {
  none: 'none',
  darken: 'darken',
  darkenLess: 'darken',
  lighten: 'lighten',
  lightenLess: 'lighten',
}

/**
 * From the file's angle units to radians. Dividing by `turn(1)` goes the other way.
 */
const turn = (angle: number) => radians(angle / UNITS_PER_DEGREE)
/**
 * Each gets three operands, even if it uses fewer. A division by zero is left to `readGuides`,
 * which makes it 0.
 */
const FORMULAS: Record<string, (x: number, y: number, z: number) => number> = {
  val: x => x,
  '*/': (x, y, z) => (x * y) / z,
  '+-': (x, y, z) => x + y - z,
  '+/': (x, y, z) => (x + y) / z,
  '?:': (x, y, z) => (x > 0 ? y : z),
  abs: x => Math.abs(x),
  sqrt: x => Math.sqrt(x),
  min: (x, y) => Math.min(x, y),
  max: (x, y) => Math.max(x, y),
  // The length of a vector, not a remainder: 3, 4 and 0 give 5.
  mod: (x, y, z) => Math.hypot(x, y, z),
  // The value is the middle operand, between its limits: 0, 150 and 100 give 100.
  pin: (x, y, z) => Math.min(Math.max(y, x), z),
  sin: (x, y) => x * Math.sin(turn(y)),
  cos: (x, y) => x * Math.cos(turn(y)),
  tan: (x, y) => x * Math.tan(turn(y)),
  at2: (x, y) => Math.atan2(y, x) / turn(1),
  // The part of x along the direction of (y, z): 10, 3 and 4 give 6 here and 8 from `sat2`.
  cat2: (x, y, z) => x * Math.cos(Math.atan2(z, y)),
  sat2: (x, y, z) => x * Math.sin(Math.atan2(z, y)),
}

export type TextBox = Omit<TextBody['box'], 'rotation'>
type Geometry = { outline: OutlinePath[]; text?: Outline['text'] }
type Evaluate = (operand: string | undefined) => number

/** Of an `a:prstGeom` or `a:custGeom`. A preset that has no outline here is drawn as its box. */
export function readGeometry(
  node: XmlNode | undefined,
  { width, height }: Frame,
): { outline: OutlinePath[]; textBox: TextBox } {
  // Both give undefined for what they can't draw, which then becomes a box with its text across
  // the whole frame.
  const found =
    node?.name === 'a:custGeom' ? readCustom(node, width, height) : readPreset(node, width, height)
  const [left, top, right, bottom] = found?.text ?? [0, 0, width, height]
  return {
    outline: found?.outline ?? [shown({ d: box(0, 0, width, height) })],
    textBox: { x: left, y: top, width: right - left, height: bottom - top },
  }
}

/**
 * A path is filled and stroked unless it says otherwise, so an undefined `stroke` still counts as
 * a line.
 */
const shown = ({ d, fill, stroke }: Outline['paths'][number]): OutlinePath => ({
  d,
  isFilled: fill !== 'none',
  isStroked: stroke !== false,
  shade: fill === 'none' ? undefined : fill,
})

function readPreset(
  node: XmlNode | undefined,
  width: number,
  height: number,
): Geometry | undefined {
  // A preset's handles are plain values such as "val 50000", so they are read without
  // `readGuides`. Of two with the same name the last one counts.
  const handles = childrenNamed(child(node, 'a:avLst'), 'a:gd')
    .slice(0, MAX_HANDLES)
    .map(({ attributes: { name, fmla } }) => [
      name,
      numberOf(fmla?.slice(0, MAX_FORMULA_LENGTH).replace('val', '')),
    ])
  const preset = node?.attributes.prst ?? 'rect'
  const found = presetOutline(preset, width, height, Object.fromEntries(handles))
  return found && { outline: found.paths.map(shown), text: found.text }
}

function readCustom(node: XmlNode, width: number, height: number): Geometry | undefined {
  const paths = childrenNamed(child(node, 'a:pathLst'), 'a:path')
  const commands = paths.flatMap(path => path.children)
  const lists = [child(node, 'a:avLst'), child(node, 'a:gdLst')]
  const formulas = lists.reduce((sum, list) => sum + (list?.children.length ?? 0), 0)
  const points = commands.reduce((sum, { children }) => sum + children.length, 0)
  // Must be known before anything is calculated, as it limits that work. With 2 paths, 10
  // commands, 30 points and 4 formulas it is 2 + 10 + 30 + 20 = 62.
  const size = paths.length + commands.length + points + formulas * POINTS_IN_FORMULA
  if (size > MAX_POINTS) return undefined
  // Guides are calculated in EMU, since formulas may hold fixed lengths in it. What is drawn is
  // scaled to points afterwards.
  const evaluate = readGuides(node, width * EMU_PER_POINT, height * EMU_PER_POINT)
  // A path may have a grid of its own: if it is 21600 wide on a shape of 72 points, x = 10800 lies
  // at 36. Without one its coordinates are EMU.
  const scale = (size: number, own: string | undefined) =>
    numberOf(own) > 0 ? size / numberOf(own) : 1 / EMU_PER_POINT
  const sides = child(node, 'a:rect')?.attributes ?? {}
  // A side that isn't given is looked up by its own name, so a missing `r` is the full width.
  const side = (name: string) => evaluate(sides[name] ?? name) / EMU_PER_POINT
  return {
    outline: paths.map(path => {
      const { w, h, fill, stroke } = path.attributes
      // SVG path data must begin with a move, and `M0 0` is also where the pen starts.
      const start = path.children[0]?.name === 'a:moveTo' ? '' : 'M0 0'
      // Each path needs a new pen, for its own scale and its own starting point.
      const draw = createPen(evaluate, scale(width, w), scale(height, h))
      return shown({
        d: start + path.children.map(draw).join(''),
        fill: lookUp(PATH_FILLS, fill),
        stroke: isOff(stroke) ? false : undefined,
      })
    }),
    // Drawn shapes often have a text rectangle of zeros.
    text: side('r') > side('l') ? [side('l'), side('t'), side('r'), side('b')] : undefined,
  }
}

/** Returns what draws a path's commands, in their order. */
function createPen(evaluate: Evaluate, scaleX: number, scaleY: number) {
  // Scales only what is written, to two decimals at most. The plus sign drops zeros at the end.
  const pair = (x: number, y: number) => `${+(x * scaleX).toFixed(2)} ${+(y * scaleY).toFixed(2)}`
  // Where the last command ended, in the path's own units, not in points. `arcTo` depends on it,
  // so the commands must be drawn in order.
  let pen = { x: 0, y: 0 }
  const moveTo = (x: number, y: number) => {
    pen = { x, y }
    return pair(x, y)
  }
  return ({ name, attributes, children }: XmlNode): string => {
    if (name === 'a:arcTo') return arcTo(attributes)
    // Each point moves the pen, so after a curve it rests on the last one, the curve's end.
    const stops = children
      .slice(0, POINTS_IN_COMMAND)
      .map(({ attributes: { x, y } }) => moveTo(evaluate(x), evaluate(y)))
    return (lookUp(COMMANDS, name) ?? 'Z') + stops.join(' ')
  }

  /** In halves, as SVG has no whole circle. */
  function arcTo({ wR, hR, stAng, swAng }: XmlNode['attributes']): string {
    const [rx, ry] = [evaluate(wR), evaluate(hR)]
    const [start, sweep] = [evaluate(stAng) / UNITS_PER_DEGREE, evaluate(swAng) / UNITS_PER_DEGREE]
    const [dx, dy] = onOval(0, 0, rx, ry, start)
    // The file gives no centre. The arc starts at the pen, so the centre is the pen less the way
    // from a centre to the start angle.
    const [cx, cy] = [pen.x - dx, pen.y - dy]
    // Neither half of a turn is over 180 degrees, so the large-arc flag stays 0. The last flag is
    // 1 for a positive sweep.
    const bend = `A${pair(rx, ry)} 0 0 ${Number(sweep > 0)} `
    // A sweep of 360 from 0 stops at 180 and 360. In one piece it would end where it began, and
    // SVG would draw nothing.
    return [0.5, 1]
      .map(part => bend + moveTo(...onOval(cx, cy, rx, ry, start + sweep * part)))
      .join('')
  }
}

/** An operand is a number, a guide, or a built-in name such as "w", "hd2" (half the height) or "3cd4". */
function readGuides(node: XmlNode, w: number, h: number): Evaluate {
  const [ss, ls] = [Math.min(w, h), Math.max(w, h)]
  const known = new Map(Object.entries({ w, h, r: w, b: h, hc: w / 2, vc: h / 2, ss, ls }))
  const evaluate: Evaluate = (operand = '') => {
    // Known names come first, so a guide of the file replaces a built-in one of the same name.
    if (known.has(operand)) return known.get(operand)!
    // "3cd4" is 3 × a full circle / 4, or 270 degrees, and "wd2" is half the width. The divisor
    // can't start with 0, so it is never zero.
    const [, times, whole, parts] = /^(\d*)(w|h|ss|c)d([1-9]\d*)$/.exec(operand) ?? []
    if (!whole) return numberOf(operand)
    return (Number(times || 1) * (whole === 'c' ? FULL_CIRCLE : evaluate(whole))) / Number(parts)
  }
  // Handles come before guides, which may use them. A formula can use only names set before it, as
  // each is calculated once, in order.
  for (const list of ['a:avLst', 'a:gdLst']) {
    for (const { attributes } of childrenNamed(child(node, list), 'a:gd')) {
      const [formula, x, y, z] = (attributes.fmla ?? '')
        .slice(0, MAX_FORMULA_LENGTH)
        .trim()
        .split(/\s+/)
      const value = lookUp(FORMULAS, formula)?.(evaluate(x), evaluate(y), evaluate(z)) ?? 0
      // Keeps NaN and Infinity out of later formulas and the path data.
      known.set(attributes.name ?? '', Number.isFinite(value) ? value : 0)
    }
  }
  return evaluate
}
