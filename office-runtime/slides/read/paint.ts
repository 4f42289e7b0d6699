/** Fills, lines, shadows and backgrounds. */
import { colorOf, formatStyle } from '../../package/theme'
import { child, childrenNamed, type XmlNode } from '../../package/xml'
import type { Figure, Fill, Line, LineEnd, PictureFill, Sides } from '../model'
import { radians } from '../outlines/pen'
import type { ReadContext } from './context'
import {
  degrees,
  inheritedAttribute,
  inheritedChild,
  type Lineage,
  lookUp,
  points,
  share,
} from './values'

/**
 * `a:noFill` is among them, so that an element which turns its fill off counts as having one. The
 * names carry the prefix, as `XmlNode.name` does.
 */
export const FILLS = ['noFill', 'solidFill', 'gradFill', 'blipFill', 'pattFill', 'grpFill'].map(
  name => `a:${name}`,
)
/**
 * In points.
 */
const USUAL_LINE_WIDTH = 0.75
/** Limited, since all shapes of a slide may inherit one gradient or line. */
const MAX_STOPS = 100
/**
 * Counts `a:ds` elements. Each gives a dash and a gap, so a custom list has at most 40 numbers.
 */
const MAX_DASHES = 20
/**
 * Other values, such as `flat`, have no entry and end as `butt` in `readLine`.
 */
const CAPS: Record<string, Line['cap']> = { rnd: 'round', sq: 'square' }
const LINE_ENDS: LineEnd[] = ['triangle', 'arrow', 'stealth', 'diamond', 'oval']
/**
 * Dashes and gaps in turn, as multiples of the line's width. A name that is missing here, such as
 * `solid`, gives an unbroken line.
 */
const DASHES: Record<string, number[]> = {
  dot: [1, 3],
  dash: [4, 3],
  lgDash: [8, 3],
  dashDot: [4, 3, 1, 3],
  lgDashDot: [8, 3, 1, 3],
  lgDashDotDot: [8, 3, 1, 3, 1, 3],
  sysDot: [1, 1],
  sysDash: [3, 1],
  sysDashDot: [3, 1, 1, 1],
  sysDashDotDot: [3, 1, 1, 1, 1, 1],
}

/** Of a fill element such as `a:solidFill`. A pattern is drawn as the mixture of its colours. */
export function readFill(node: XmlNode | undefined, context: ReadContext): Fill | undefined {
  if (node?.name === 'a:gradFill') return readGradient(node, context)
  if (node?.name === 'a:blipFill') return readPicture(node, context)
  // Whatever is neither gradient nor picture, a missing node too, ends as one colour or as no
  // fill.
  const color = plainColorOf(node, context)
  return color ? { kind: 'solid', color } : undefined
}

/** The theme's fill to which the index of an `a:fillRef` or `p:bgRef` points. */
export function readStyleFill(reference: XmlNode | undefined, context: ReadContext) {
  const style = formatStyle(context.theme, reference)
  // A picture there belongs to the theme's part, whose pictures are not loaded.
  const fill = style?.name === 'a:blipFill' ? reference : style
  // The reference's colour fills the places that the theme's style leaves open. For a picture
  // `fill` is the reference itself, so its colour becomes a plain fill.
  return readFill(fill, withColorOf(reference, context))
}

/**
 * Looks only at `context.part`. Undefined means that this part sets no background, and the caller
 * goes on to the next one. The part's own `p:bgPr` comes before a reference to the theme.
 */
export function readBackground(context: ReadContext): Fill | undefined {
  const background = child(context.part.root, 'p:cSld', 'p:bg')
  const own = inheritedChild([child(background, 'p:bgPr')], ...FILLS)
  return own ? readFill(own, context) : readStyleFill(child(background, 'p:bgRef'), context)
}

/** One colour for any fill, for text and lines, which can have only one. */
export function plainColorOf(fill: XmlNode | undefined, context: ReadContext): string | undefined {
  if (fill?.name === 'a:gradFill') {
    const stops = readGradient(fill, context)?.stops ?? []
    // The middle by order, not by position: the second of three stops, and also the second of two.
    // Without stops there is no colour.
    return stops[Math.floor(stops.length / 2)]?.color
  }
  if (fill?.name !== 'a:pattFill') return colorOf(fill, context)
  // A pattern that names no colours comes out as 30% black in white.
  const front = colorOf(child(fill, 'a:fgClr'), context) ?? 'black'
  const back = colorOf(child(fill, 'a:bgClr'), context) ?? 'white'
  return `color-mix(in srgb, ${front} 30%, ${back})`
}

/**
 * A relationship id only has meaning within its own part, so `part` must be the one that holds
 * `node`. Without a known picture there is no fill. `tileScale` stays undefined unless the picture
 * is tiled.
 */
export function readPicture(node: XmlNode | undefined, { part }: ReadContext) {
  const blip = child(node, 'a:blip')
  const picture = part.pictures.get(blip?.attributes['r:embed'] ?? '')
  if (!picture) return undefined
  const tile = child(node, 'a:tile')
  return {
    kind: 'picture',
    picture,
    crop: readCrop(child(node, 'a:srcRect'), child(node, 'a:stretch', 'a:fillRect')),
    opacity: share(child(blip, 'a:alphaModFix')?.attributes.amt, 1),
    isGrey: !!child(blip, 'a:grayscl'),
    tileScale: tile && share(tile.attributes.sx, 1),
  } satisfies PictureFill
}

/** `own` are `a:ln` elements. What they don't set comes from the theme's line to which `reference` points. */
export function readLine(own: Lineage, reference: XmlNode | undefined, context: ReadContext) {
  // The theme's line comes last, so it only gives what the elements before it leave out.
  const lineage = [...own, formatStyle(context.theme, reference)]
  const color = plainColorOf(inheritedChild(lineage, ...FILLS), withColorOf(reference, context))
  // Without a colour there is no line, whatever its width or dashes.
  if (!color) return undefined
  const end = (name: string) => {
    const type = inheritedChild(lineage, name)?.attributes.type
    return LINE_ENDS.find(one => one === type)
  }
  // A width that is missing, zero or negative becomes 0.75, since `||` passes over 0.
  return {
    color,
    width: Math.max(points(inheritedAttribute(lineage, 'w')), 0) || USUAL_LINE_WIDTH,
    dash: readDash(inheritedChild(lineage, 'a:prstDash', 'a:custDash')),
    cap: lookUp(CAPS, inheritedAttribute(lineage, 'cap')) ?? 'butt',
    head: end('a:headEnd'),
    tail: end('a:tailEnd'),
  } satisfies Line
}

/**
 * A custom list goes before a named pattern. A `d` of 600000 and an `sp` of 300000 give [6, 3].
 */
function readDash(node: XmlNode | undefined): number[] {
  const own = childrenNamed(node, 'a:ds')
    .slice(0, MAX_DASHES)
    .flatMap(({ attributes: { d, sp } }) => [share(d), share(sp)])
  return own.length ? own : (lookUp(DASHES, node?.attributes.val) ?? [])
}

export function readShadow(
  properties: Lineage,
  reference: XmlNode | undefined,
  context: ReadContext,
): Figure['shadow'] {
  // The shape's own effects are looked up before those of the theme. Of the effects only an outer
  // shadow is read.
  const lineage = [...properties, formatStyle(context.theme, reference)]
  const shadow = child(inheritedChild(lineage, 'a:effectLst'), 'a:outerShdw')
  const color = colorOf(shadow, withColorOf(reference, context))
  if (!shadow || !color) return undefined
  const { blurRad, dist, dir } = shadow.attributes
  const turn = radians(degrees(dir))
  // Distance and angle become offsets to the right and downwards: a `dist` of 38100 is 3 points,
  // and with a `dir` of 5400000, or 90 degrees, `x` is about 0 and `y` is 3.
  const distance = points(dist)
  return {
    color,
    blur: points(blurRad),
    x: distance * Math.cos(turn),
    y: distance * Math.sin(turn),
  }
}

/**
 * Makes a copy, so the caller's context keeps its own placeholder colour. Without a reference the
 * context is passed on as it is.
 */
function withColorOf(reference: XmlNode | undefined, context: ReadContext): ReadContext {
  return reference ? { ...context, placeholder: colorOf(reference, context) } : context
}

function readGradient(node: XmlNode, context: ReadContext) {
  // The limit takes the first 100 stops in the order of the file, and only then are they sorted.
  // Sorting is needed because the file may list them in any order, while `plainColorOf` picks by
  // index.
  const stops = childrenNamed(child(node, 'a:gsLst'), 'a:gs')
    .slice(0, MAX_STOPS)
    .map(stop => ({
      at: Math.min(Math.max(share(stop.attributes.pos), 0), 1),
      color: colorOf(stop, context) ?? 'transparent',
    }))
    .sort((one, other) => one.at - other.at)
  const path = child(node, 'a:path')
  const { l, t, r, b } = child(path, 'a:fillToRect')?.attributes ?? {}
  // Halfway between the two edges of the rectangle. With `l` and `r` at 50% it is (0.5 + 1 - 0.5)
  // / 2 = 0.5, and with `t` at 100% and no `b` it is (1 + 1 - 0) / 2 = 1. A gradient without
  // `a:path` has no centre and runs along its angle.
  const middle = (near?: string, far?: string) => (share(near) + 1 - share(far)) / 2
  const centre = path && { x: middle(l, r), y: middle(t, b) }
  const angle = degrees(child(node, 'a:lin')?.attributes.ang)
  return stops.length ? ({ kind: 'gradient', angle, centre, stops } satisfies Fill) : undefined
}

/** The file stretches a source rectangle to a target rectangle. Both together are the same as one crop. */
function readCrop(source: XmlNode | undefined, target: XmlNode | undefined): Sides {
  // The share of the width or height that remains between two sides.
  const span = (node: XmlNode | undefined, near: string, far: string) =>
    1 - share(node?.attributes[near]) - share(node?.attributes[far])
  // A target that reaches 25% beyond both sides has a span of 1.5, so an uncropped source loses
  // 0.25 / 1.5, or a sixth, at each side. A target that lies inside gives a negative crop. A span
  // of 0 is replaced by 1, to avoid dividing by it.
  const cut = (side: string, opposite: string) =>
    share(source?.attributes[side]) -
    (share(target?.attributes[side]) * span(source, side, opposite)) /
      (span(target, side, opposite) || 1)
  return { left: cut('l', 'r'), top: cut('t', 'b'), right: cut('r', 'l'), bottom: cut('b', 't') }
}
