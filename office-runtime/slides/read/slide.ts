/**
 * A slide as the model holds it. It never changes: an edit makes a new one, which shares all untouched pieces with the
 * old one, so a keystroke parses and reads one shape and not the slide.
 */
import { descendants, outerXml, parseXml, type XmlNode } from '../../package/xml'
import type { Shape, Slide } from '../model'
import { showNumber } from '../slide-numbers'
import { type ReadContext, shapeNodesOf } from './context'
import { readShape } from './shapes'

/** The elements that can contain animations. These may come in several versions. */
const ANIMATIONS = ['p:timing', 'mc:AlternateContent']

/** An element of the slide that edits replace as a whole: a shape that is in no group, or the animations. */
export interface Piece {
  original: XmlNode
  /** Absent once the piece is deleted. */
  node?: XmlNode
  /** The model's ids, one for each `p:cNvPr` in the piece. In a file several shapes can have the same id. */
  ids: string[]
  shape?: Shape
}

export interface SlideState {
  context: ReadContext
  /** Its `p:sldId` in the presentation. */
  entry: XmlNode
  /** The position of its section, or -1. */
  section: number
  pieces: Piece[]
  view: Slide
}

export function readPieces(context: ReadContext): Piece[] {
  const { root } = context.part
  const counts = new Map<string, number>()
  const uniqueId = ({ attributes }: XmlNode) => {
    const [id = ''] = /^\d{1,10}$/.exec(attributes.id ?? '') ?? []
    const count = (counts.get(id) ?? 0) + 1
    counts.set(id, count)
    return count > 1 || !id ? `${id}#${count}` : id
  }
  const animations = root.children.filter(one => ANIMATIONS.includes(one.name))
  return [...shapeNodesOf(root), ...animations].map(node => {
    const ids = descendants(node, 'p:cNvPr').map(uniqueId)
    return readPiece({ original: node, node, ids }, context)
  })
}

/** `changes` contains the new XML of pieces. An empty text deletes the piece. */
export function changePieces(
  slide: SlideState,
  changes: Map<Piece, string>,
  /** The changed shape of a piece, where it is already known and needs no reading. */
  known: (piece: Piece) => Shape | undefined = () => undefined,
): SlideState {
  const pieces = slide.pieces.map(piece => {
    const xml = changes.get(piece)
    if (xml === undefined || (piece.node && xml === outerXml(piece.node))) return piece
    const node = xml ? parseXml(xml, piece.original.scope) : undefined
    const changed = { ...piece, node }
    const shape = node && known(piece)
    return shape ? { ...changed, shape } : readPiece(changed, slide.context)
  })
  return pieces.every((piece, at) => piece === slide.pieces[at]) ? slide : showing(slide, pieces)
}

export const shapesOf = (pieces: Piece[]) => pieces.flatMap(piece => piece.shape ?? [])

/** The shapes, and all shapes within their groups. */
export function withMembers(shapes: Shape[]): Shape[] {
  return shapes.flatMap(one => (one.kind === 'group' ? [one, ...withMembers(one.shapes)] : [one]))
}

function showing(slide: SlideState, pieces: Piece[]): SlideState {
  const { view } = slide
  return { ...slide, pieces, view: { ...view, shapes: showNumber(shapesOf(pieces), view.number) } }
}

function readPiece(piece: Piece, context: ReadContext): Piece {
  const { node } = piece
  const ids = new Map(descendants(piece.node, 'p:cNvPr').map((one, at) => [one, piece.ids[at]!]))
  const idOf = (label: XmlNode) => ids.get(label)!
  const freedom = context.isLocked ? 'none' : 'all'
  return { ...piece, shape: node && readShape(node, { ...context, idOf, freedom }) }
}
