/** Adapts animations when shapes change. If a file animates a missing shape, PowerPoint says that it needs repair. */
import { codedError } from '../../../app/src/lib/coded-error'
import { child, descendants, outerXml, type XmlNode } from '../../package/xml'
import { rewrite } from '../../package/xml-edit'
import type { Piece, SlideState } from '../read/slide'
import { replacedIn, search } from './pieces'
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
  const isSame =
    before.length === after.length && before.every((one, at) => one.node === after[at]!.node)
  if (isSame) return []
  const placesAfter = findPlaces(before, after)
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
    const [from, to] = [Number(range?.attributes.st), Number(range?.attributes.end)]
    if (!range || !(from >= 0 && from <= to && from < before.length)) return outerXml(target)
    const place = passesOn ? Math.min(from, after.length - 1) : -1
    const { first, last } = placesAfter(from, Math.min(to, before.length - 1))
    const attributes = first > last ? { st: place, end: place } : { st: first, end: last }
    return attributes.st < 0 ? '' : replacedIn(target, [[range, rewrite(range, { attributes })]])
  }
}

/** Tells where the paragraphs of a range are after an edit, which keeps their order. If none is left, `first` > `last`. */
function findPlaces(before: EditedParagraph[], after: EditedParagraph[]) {
  const oldPlaces = new Map(before.map(({ node }, at) => [node, at]))
  /** For each old paragraph the first new one that is from it or a later one, and the last from it or an earlier one. */
  const firsts = before.map(() => after.length)
  const lasts = before.map(() => -1)
  for (const [at, { node }] of after.entries()) {
    const old = oldPlaces.get(node)!
    firsts[old] = Math.min(firsts[old]!, at)
    lasts[old] = at
  }
  for (let at = before.length - 2; at >= 0; at--)
    firsts[at] = Math.min(firsts[at]!, firsts[at + 1]!)
  for (let at = 1; at < before.length; at++) lasts[at] = Math.max(lasts[at]!, lasts[at - 1]!)
  return (from: number, to: number) => ({ first: firsts[from]!, last: lasts[to]! })
}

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
  const named = search(timing, one => ids.has(one.attributes.spid))
  const renewed = new Map(named.map(one => [one, renew(one)]))
  if (named.every(one => renewed.get(one) === outerXml(one))) return outerXml(timing)
  const isGone = (one: XmlNode) => renewed.get(one) === ''
  const removed = new Set(effectsOn(timing, isGone))
  if (child(timing, 'p:tnLst')?.children.every(one => removed.has(one))) return ''

  const list = child(timing, 'p:bldLst')
  const isBuild = (one: XmlNode) => !!list && one.start > list.start && one.end < list.end
  const left = new Set(
    named.filter(one => !isBuild(one) && !isGone(one)).map(one => one.attributes.spid),
  )
  const gone = new Set(
    [...removed].flatMap(one => descendants(one, 'p:cTn').map(node => node.attributes.id)),
  )
  const builds = named.filter(one => isBuild(one) && !left.has(one.attributes.spid))
  for (const one of builds.length === list?.children.length ? [list] : builds) removed.add(one)

  const waitsForGone = (one: XmlNode) => one.name === 'p:tn' && gone.has(one.attributes.val)
  const changed = search(timing, one => removed.has(one) || renewed.has(one) || waitsForGone(one))
  if (changed.some(one => !removed.has(one) && (isGone(one) || waitsForGone(one))))
    throw codedError('animated', 'the animation of another shape depends on this one')
  return replacedIn(
    timing,
    changed.map(one => [one, removed.has(one) ? '' : renewed.get(one)!]),
  )
}

/** The outermost time nodes that affect only deleted targets. They are removed whole, so that no empty step remains. */
function effectsOn(timing: XmlNode, isGone: (target: XmlNode) => boolean): XmlNode[] {
  const effects: XmlNode[] = []
  survey(timing)
  return effects

  /** Returns whether the node has targets that are gone, and others. */
  function survey(node: XmlNode): { hasGone: boolean; hasOthers: boolean } {
    // A shape in a condition triggers the node, and isn't acted on.
    if (node.name === 'p:cond') return { hasGone: false, hasOthers: false }
    if (node.attributes.spid)
      return isGone(node)
        ? { hasGone: true, hasOthers: false }
        : { hasGone: false, hasOthers: true }
    let [hasGone, hasOthers] = [false, false]
    for (const one of node.children) {
      const known = effects.length
      const found = survey(one)
      hasGone ||= found.hasGone
      hasOthers ||= found.hasOthers
      if (!TIME_NODE_LISTS.includes(node.name) || !found.hasGone || found.hasOthers) continue
      effects.length = known
      effects.push(one)
    }
    return { hasGone, hasOthers }
  }
}
