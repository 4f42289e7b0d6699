/** Deletes a shape together with all that points at it: PowerPoint wants to repair a file that animates a missing shape. */
import { codedError } from '../../../app/src/lib/coded-error'
import { child, descendants, parseXml, type XmlNode } from '../../package/xml'
import type { Piece, SlideState } from '../read/slide'
import { removedFrom, search } from './pieces'

const CONNECTIONS = ['a:stCxn', 'a:endCxn']
const TIME_NODE_LISTS = ['p:tnLst', 'p:childTnLst', 'p:subTnLst']

type Ids = Set<string | undefined>

/** The new XML of every piece that the deletion touches. */
export function removeShape(slide: SlideState, doomed: Piece): Map<Piece, string> {
  const others = slide.pieces.filter(piece => piece !== doomed && piece.node)
  const remaining = new Set(others.flatMap(idsIn))
  const ids: Ids = new Set(idsIn(doomed).filter(id => id && !remaining.has(id)))
  // Animations that come in several versions are no piece, so they can't be mended.
  const versioned = slide.context.part.root.children.filter(one => one.name.startsWith('mc:'))
  if (versioned.some(one => mentions(one, ids))) throw animated()

  const changes = new Map([[doomed, '']])
  for (const piece of others) {
    const node = piece.node!
    const ends = search(node, one => CONNECTIONS.includes(one.name) && ids.has(one.attributes.id))
    if (ends.length) changes.set(piece, removedFrom(node, ends))
    if (node.name === 'p:timing' && mentions(node, ids)) changes.set(piece, mendTiming(node, ids))
  }
  return changes
}

const idsIn = ({ node }: Piece) => descendants(node, 'p:cNvPr').map(label => label.attributes.id)

const mentions = (node: XmlNode, ids: Ids) =>
  search(node, one => ids.has(one.attributes.spid)).length > 0

const animated = () => codedError('animated', 'the animation of another shape depends on this one')

function mendTiming(timing: XmlNode, ids: Ids): string {
  const effects = effectsOn(timing, ids)
  if (child(timing, 'p:tnLst')?.children.every(root => effects.includes(root))) return ''
  const list = child(timing, 'p:bldLst')
  const builds = list?.children.filter(one => ids.has(one.attributes.spid)) ?? []
  const emptied = list && builds.length === list.children.length ? [list] : builds
  const xml = removedFrom(timing, [...effects, ...emptied])

  const mended = parseXml(xml, timing.scope)
  const gone = new Set(effects.flatMap(one => descendants(one, 'p:cTn').map(t => t.attributes.id)))
  const waitsForGone = descendants(mended, 'p:tn').some(one => gone.has(one.attributes.val))
  if (waitsForGone || mentions(mended, ids)) throw animated()
  return xml
}

/** The outermost time nodes that act on nothing else, so that no empty step or sequence is left. */
function effectsOn(node: XmlNode, ids: Ids): XmlNode[] {
  return node.children.flatMap(one => {
    const targets = TIME_NODE_LISTS.includes(node.name) ? targetsOf(one) : []
    return targets.length && targets.every(id => ids.has(id)) ? [one] : effectsOn(one, ids)
  })
}

/** A shape in a condition triggers the node, and isn't acted on. */
function targetsOf(node: XmlNode): string[] {
  if (node.name === 'p:cond') return []
  return node.attributes.spid ? [node.attributes.spid] : node.children.flatMap(targetsOf)
}
