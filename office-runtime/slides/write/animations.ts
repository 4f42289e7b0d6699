/** Adapts animations when shapes change. If a file animates a missing shape, PowerPoint says that it needs repair. */
import { codedError } from '../../../app/src/lib/coded-error'
import { child, descendants, outerXml, parseXml, type XmlNode } from '../../package/xml'
import { rewrite } from '../../package/xml-edit'
import type { Piece, SlideState } from '../read/slide'
import { removedFrom, replacedIn, search } from './pieces'
import type { EditedParagraph } from './text'

const TIME_NODE_LISTS = ['p:tnLst', 'p:childTnLst', 'p:subTnLst']

/** The ids of shapes in the file. Animations refer to them as `spid`. */
type ShapeIds = Set<string | undefined>
type Changes = [Piece, string][]
/** Returns the new XML of an element that refers to a shape, or an empty text if what it refers to is gone. */
type Renewal = (target: XmlNode) => string

export const withoutShapes = (slide: SlideState, ids: ShapeIds) => mend(slide, ids, () => '')

/** A paragraph's animation also applies to lines that were split off it. It is deleted with the paragraph. */
export function followParagraphs(
  slide: SlideState,
  shapeId: string | undefined,
  before: EditedParagraph[],
  after: EditedParagraph[],
): Changes {
  const isSame = before.length === after.length && before.every((one, at) => isFrom(one, after[at]))
  if (isSame) return []
  const mendWith = (passesOn: boolean) =>
    mend(slide, new Set([shapeId]), target => renew(target, passesOn))
  try {
    return mendWith(false)
  } catch {
    // Text must stay editable. An animation on which others depend passes to the paragraph now in that place.
    return mendWith(true)
  }

  function renew(target: XmlNode, passesOn: boolean): string {
    const range = child(target, 'p:txEl', 'p:pRg')
    const { st, end } = range?.attributes ?? {}
    const animated = before.slice(Number(st), Number(end) + 1)
    if (!range || !animated.length) return outerXml(target)
    const isShown = (one: EditedParagraph) => animated.some(old => isFrom(old, one))
    const place = passesOn ? Math.min(Number(st), after.length - 1) : -1
    const [first, last] = [after.findIndex(isShown), after.findLastIndex(isShown)]
    const attributes = first < 0 ? { st: place, end: place } : { st: first, end: last }
    return attributes.st < 0 ? '' : replacedIn(target, [[range, rewrite(range, { attributes })]])
  }
}

const isFrom = (before: EditedParagraph, after?: EditedParagraph) => before.node === after?.node

function mend({ pieces }: SlideState, ids: ShapeIds, renew: Renewal): Changes {
  return pieces.flatMap(piece => {
    const { node } = piece
    // Effects that older programs don't know come in two versions.
    const versions = node?.name === 'p:timing' ? [node] : descendants(node, 'p:timing')
    const mended = versions.map((one): [XmlNode, string] => [one, mendTiming(one, ids, renew)])
    if (mended.every(([one, xml]) => xml === outerXml(one))) return []
    return [[piece, mended.some(([, xml]) => xml) ? replacedIn(node!, mended) : '']]
  })
}

function mendTiming(timing: XmlNode, ids: ShapeIds, renew: Renewal): string {
  const namesOneIn = (outer?: XmlNode) => search(outer, one => ids.has(one.attributes.spid))
  if (!namesOneIn(timing).length) return outerXml(timing)
  const isGone = (one: XmlNode) => ids.has(one.attributes.spid) && !renew(one)
  const effects = effectsOn(timing, isGone)
  const roots = child(timing, 'p:tnLst')
  if (roots?.children.every(one => effects.includes(one))) return ''
  const left = new Set(
    namesOneIn(roots)
      .filter(one => !isGone(one))
      .map(one => one.attributes.spid),
  )
  const list = child(timing, 'p:bldLst')
  const builds = namesOneIn(list).filter(one => !left.has(one.attributes.spid))
  const emptied = list && builds.length === list.children.length ? [list] : builds
  const mended = parseXml(removedFrom(timing, [...effects, ...emptied]), timing.scope)

  const gone = new Set(effects.flatMap(one => descendants(one, 'p:cTn').map(t => t.attributes.id)))
  const waitsForGone = descendants(mended, 'p:tn').some(one => gone.has(one.attributes.val))
  const named = namesOneIn(mended)
  if (waitsForGone || named.some(isGone))
    throw codedError('animated', 'the animation of another shape depends on this one')
  return replacedIn(
    mended,
    named.map(one => [one, renew(one)]),
  )
}

/** The outermost time nodes that affect only deleted targets. They are removed whole, so that no empty step remains. */
function effectsOn(node: XmlNode, isGone: (target: XmlNode) => boolean): XmlNode[] {
  return node.children.flatMap(one => {
    const targets = TIME_NODE_LISTS.includes(node.name) ? targetsOf(one) : []
    return targets.length && targets.every(isGone) ? [one] : effectsOn(one, isGone)
  })
}

/** A shape in a condition triggers the node, and isn't acted on. */
function targetsOf(node: XmlNode): XmlNode[] {
  if (node.name === 'p:cond') return []
  return node.attributes.spid ? [node] : node.children.flatMap(targetsOf)
}
