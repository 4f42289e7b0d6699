/** Turns an element of a slide's shape tree into what the page draws. */
import { colorOf } from '../../package/theme'
import { child, descendants, type XmlNode } from '../../package/xml'
import type { Figure, Fill, Frame, KeptFrame, Shape, TextBody } from '../model'
import { identityOf, lineageOf, masterStyleOf, placeholderOf, type ReadContext } from './context'
import { readGeometry, type TextBox } from './geometry'
import { FILLS, readFill, readLine, readPicture, readShadow, readStyleFill } from './paint'
import { readTable } from './table'
import { isPlainText, readText } from './text'
import {
  childOfEach,
  degrees,
  inheritedAttribute,
  inheritedChild,
  isOn,
  type Lineage,
  lookUp,
  points,
} from './values'

/**
 * Elements that readFigure handles. In readContent, `p:grpSp` goes to readGroup and every other
 * name is read as a graphic.
 */
const FIGURES: Record<string, Figure['kind']> = {
  'p:sp': 'shape',
  'p:pic': 'picture',
  'p:cxnSp': 'connector',
}
/**
 * The key is the last segment of the graphic's `uri`, so one that ends in `/chartex` counts as a
 * chart. An unlisted segment becomes 'object' in readGraphic.
 */
const KEPT_GRAPHICS: Record<string, KeptFrame['what']> = {
  diagram: 'diagram',
  chart: 'chart',
  chartex: 'chart',
}
/**
 * Tested against the end of the picture's name, in any case. A match makes readFigure return a
 * kept frame in place of a picture.
 */
const UNDRAWABLE_PICTURE = /\.(emf|wmf|emz|wmz|tiff?|pict?|wdp)$/i
/** The alternatives of one shape normally contain a single shape each. */
const MAX_ALTERNATIVES = 100
/**
 * The neutral space: readFrame subtracts nothing and scales by 1, so a shape outside any group
 * keeps its own numbers.
 */
const SLIDE_SPACE = { left: 0, top: 0, scaleX: 1, scaleY: 1 }

interface ShapeContext extends ReadContext {
  /** The id for a `p:cNvPr` element. */
  idOf(identity: XmlNode): string
  /** Which edits are allowed at this depth. */
  freedom: 'all' | 'text' | 'none'
  /**
   * Set by readGroup for its members. `space` converts their coordinates into the group's frame,
   * and `fill` is what `a:grpFill` stands for. Absent for shapes outside groups.
   */
  group?: { space: typeof SLIDE_SPACE; fill?: Fill }
}

/** Nothing for a hidden shape, and for an element that is no shape. */
export function readShape(node: XmlNode, context: ShapeContext): Shape | undefined {
  if (node.name === 'mc:AlternateContent') return readAlternatives(node, context)
  const identity = identityOf(node)
  const label = child(identity, 'p:cNvPr')
  if (!label || isOn(label.attributes.hidden)) return undefined
  const lineage = lineageOf(node, context)
  // The first element of the lineage with a size supplies the whole transform, so position, size,
  // rotation and flips always come from the same element and are never mixed.
  const transform = lineage.map(transformOf).find(one => child(one, 'a:ext'))
  const frame = readFrame(transform, context.group?.space)
  // The locks element has another name for each kind of shape, such as `a:spLocks` or
  // `a:picLocks`, so only the ending is compared.
  const locks = identity?.children[1]?.children.find(one => one.name.endsWith('Locks'))
  // Members of a group have the freedom 'text', so this is false for them whatever their locks
  // say.
  const mayChange = (lock: string) => context.freedom === 'all' && !isOn(locks?.attributes[lock])
  const content = readContent(lineage, frame, context)
  const body = child(node, 'p:txBody')
  // A group without a space of its own leaves its children where they are, whatever its frame.
  const isPlaced = !!transformHolderOf(node) && (content.kind !== 'group' || !!spaceOf(transform))
  return {
    id: context.idOf(label),
    name: label.attributes.name ?? '',
    frame,
    placeholder: placeholderOf(node)?.type,
    can: {
      editText:
        context.freedom !== 'none' &&
        content.kind === 'shape' &&
        !isOn(locks?.attributes.noTextEdit) &&
        !!body &&
        isPlainText(body),
      move: isPlaced && mayChange('noMove'),
      resize: isPlaced && mayChange('noResize') && content.kind !== 'table',
      delete: context.freedom === 'all',
    },
    ...content,
  }
}

/** The element that holds the shape's transform, or would hold it. */
export function transformHolderOf(shape: XmlNode): XmlNode | undefined {
  return shape.name === 'p:graphicFrame' ? shape : inheritedChild([shape], 'p:spPr', 'p:grpSpPr')
}

/**
 * The shape itself is searched too, for elements that hold their transform directly and not in a
 * properties element.
 */
export function transformOf(shape: XmlNode): XmlNode | undefined {
  return inheritedChild([transformHolderOf(shape), shape], 'a:xfrm', 'p:xfrm', 'p14:xfrm')
}

/** Shows the version for older programs. It can only be deleted, as an edit would have to reach every version. */
function readAlternatives(node: XmlNode, context: ShapeContext): Shape | undefined {
  // The first child is the second choice, for when the fallback is missing or none of its elements
  // gives a visible shape.
  for (const branch of [child(node, 'mc:Fallback'), node.children[0]]) {
    for (const one of branch?.children.slice(0, MAX_ALTERNATIVES) ?? []) {
      // The freedom 'none' turns off every edit in the branch. Deleting is then restored from the
      // outer context, so it stays off inside a group.
      const shape = readShape(one, { ...context, freedom: 'none' })
      if (shape) return { ...shape, can: { ...shape.can, delete: context.freedom === 'all' } }
    }
  }
  return undefined
}

/**
 * Relies on the lineage starting with the shape itself. Only figures use the rest of it; groups
 * and graphics are read from their own node.
 */
function readContent(lineage: XmlNode[], frame: Frame, context: ShapeContext) {
  const node = lineage[0]!
  const kind = lookUp(FIGURES, node.name)
  if (kind) return readFigure(kind, lineage, frame, context)
  return node.name === 'p:grpSp' ? readGroup(node, frame, context) : readGraphic(node, context)
}

function readFigure(kind: Figure['kind'], lineage: XmlNode[], frame: Frame, context: ShapeContext) {
  const node = lineage[0]!
  const properties = childOfEach(lineage, 'p:spPr')
  const reference = (name: string) => childOfEach(lineage, 'p:style', name)[0]
  const geometry = inheritedChild(properties, 'a:prstGeom', 'a:custGeom')
  const { outline, textBox } = readGeometry(geometry, frame)
  const picture = readPicture(descendants(node, 'p:blipFill').at(-1), context)
  if (kind === 'picture' && (!picture || UNDRAWABLE_PICTURE.test(picture.picture))) {
    // A video or audio clip is a `p:pic` as well, so a clip without a drawable picture is reported
    // as media.
    const isMedia = inheritedChild(
      [child(identityOf(node), 'p:nvPr')],
      'a:videoFile',
      'a:audioFile',
    )
    return kept(isMedia ? 'media' : 'picture')
  }
  // `useBgFill` ranks above a picture. If this yields nothing, the fill comes from the properties
  // and then from the style.
  const ownFill = isOn(node.attributes.useBgFill) ? context.background : picture
  const body = child(node, 'p:txBody')
  const font = reference('a:fontRef')
  // The list styles start at the second element of the lineage. The shape's own list style is left
  // out because readText takes it from the body, where it ranks above `style`; here it would rank
  // below.
  const sources = {
    frames: childOfEach(lineage, 'p:txBody', 'a:bodyPr'),
    inherited: [
      ...childOfEach(lineage.slice(1), 'p:txBody', 'a:lstStyle'),
      masterStyleOf(node, context),
    ],
    style: { color: colorOf(font, context), font: font?.attributes.idx },
  }
  return {
    kind,
    outline,
    fill: ownFill ?? fillOf(properties, reference('a:fillRef'), context),
    line: readLine(childOfEach(properties, 'a:ln'), reference('a:lnRef'), context),
    shadow: readShadow(properties, reference('a:effectRef'), context),
    text: body && {
      box: turnBox(textBox, frame, sources.frames),
      ...readText(body, sources, context),
    },
  }
}

/** In a box turned by 90 degrees, the text wraps at the box's height. */
function turnBox(box: TextBox, { rotation, flipV }: Frame, frames: Lineage): TextBody['box'] {
  // Upright text cancels the shape's rotation: a shape turned by 30 gives its text -30, and a
  // vertical flip takes off another 180.
  const isUpright = isOn(inheritedAttribute(frames, 'upright'))
  const upright = isUpright ? -rotation - (flipV ? 180 : 0) : 0
  const turn = degrees(inheritedAttribute(frames, 'rot')) + upright
  if (Math.round(turn / 90) % 2 === 0) return { ...box, rotation: turn }
  const { x, y, width, height } = box
  // Swapping the sides must keep the centre in place. A box of 100 by 40 at (0, 0) has a shift of
  // 30 and becomes 40 by 100 at (30, -30); both have their centre at (50, 20).
  const shift = (width - height) / 2
  return { x: x + shift, y: y - shift, width: height, height: width, rotation: turn }
}

function fillOf(properties: Lineage, reference: XmlNode | undefined, context: ShapeContext) {
  const own = inheritedChild(properties, ...FILLS)
  // The group's fill is final, even if there is none: the style reference is not asked. For a
  // nested group with `a:grpFill`, this hands the outer group's fill on to the members.
  if (own?.name === 'a:grpFill') return context.group?.fill
  return own ? readFill(own, context) : readStyleFill(reference, context)
}

function readGroup(node: XmlNode, frame: Frame, context: ShapeContext) {
  const own = spaceOf(transformOf(node))
  // For a group without its own space, members are still measured in this outer one. Moving its
  // corner by the group's position makes their frames relative to the group, so on the slide they
  // stay put.
  const outer = context.group?.space ?? SLIDE_SPACE
  // Members get frames relative to the group's corner. With a frame 200 wide, a child space 400
  // wide and `left` 50, scaleX is 0.5 and a member at 150 lands at (150 - 50) * 0.5 = 50. The
  // frame is already scaled by outer groups, so nested scales multiply. A space without width or
  // height scales by 1, which avoids a division by zero.
  const space = own
    ? {
        left: own.x,
        top: own.y,
        scaleX: own.width ? frame.width / own.width : 1,
        scaleY: own.height ? frame.height / own.height : 1,
      }
    : {
        ...outer,
        left: outer.left + frame.x / (outer.scaleX || 1),
        top: outer.top + frame.y / (outer.scaleY || 1),
      }
  const inner: ShapeContext = {
    ...context,
    freedom: context.freedom === 'none' ? 'none' : 'text',
    group: { space, fill: fillOf([child(node, 'p:grpSpPr')], undefined, context) },
  }
  // Hidden members and children that are no shapes, such as the group's properties, give undefined
  // and drop out here.
  const shapes = node.children.flatMap(one => readShape(one, inner) ?? [])
  return { kind: 'group' as const, shapes }
}

function readGraphic(node: XmlNode, context: ShapeContext) {
  const graphic = child(node, 'a:graphic', 'a:graphicData')
  const table = child(graphic, 'a:tbl')
  if (table) return { kind: 'table' as const, ...readTable(table, context) }
  // A chart that the part does not hold falls through to a kept frame, which the `uri` still
  // labels as a chart.
  const chart = context.part.charts.get(child(graphic, 'c:chart')?.attributes['r:id'] ?? '')
  if (chart) return { kind: 'chart' as const, chart }
  return kept(lookUp(KEPT_GRAPHICS, graphic?.attributes.uri?.split('/').at(-1)) ?? 'object')
}

const kept = (what: KeptFrame['what']) => ({ kind: 'kept' as const, what })

function readFrame(transform: XmlNode | undefined, space = SLIDE_SPACE): Frame {
  const { rot, flipH, flipV } = transform?.attributes ?? {}
  const own = readBox(child(transform, 'a:off'), child(transform, 'a:ext'))
  const rotation = degrees(rot)
  // A shape that lies on its side is stretched along its other axis.
  const isOnSide = Math.round(rotation / 90) % 2 !== 0
  const width = own.width * (isOnSide ? space.scaleY : space.scaleX)
  const height = own.height * (isOnSide ? space.scaleX : space.scaleY)
  // Scaling keeps the centre where the space puts it. A shape of 100 by 40 at (0, 0), turned by 90
  // in a space with scales 2 and 1, becomes 100 by 80 at (50, -20), and its centre (50, 20) moves
  // to (100, 20).
  return {
    x: (own.x - space.left) * space.scaleX + (own.width * space.scaleX - width) / 2,
    y: (own.y - space.top) * space.scaleY + (own.height * space.scaleY - height) / 2,
    width,
    height,
    rotation,
    flipH: isOn(flipH),
    flipV: isOn(flipV),
  }
}

/** The box in which a group's children are measured. */
function spaceOf(transform: XmlNode | undefined) {
  // Without `a:chExt` the group has no space of its own: readShape then forbids moving and
  // resizing it, and readGroup builds on the outer space.
  const size = child(transform, 'a:chExt')
  return size && readBox(child(transform, 'a:chOff'), size)
}

function readBox(corner: XmlNode | undefined, size: XmlNode | undefined) {
  // Negative sizes become 0, which readGroup then treats as a side that cannot be scaled.
  return {
    x: points(corner?.attributes.x),
    y: points(corner?.attributes.y),
    width: Math.max(points(size?.attributes.cx), 0),
    height: Math.max(points(size?.attributes.cy), 0),
  }
}
