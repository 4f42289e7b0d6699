/** Deletes a shape together with all that points at it. */
import { descendants } from '../../package/xml'
import type { Piece, SlideState } from '../read/slide'
import { withoutShapes } from './animations'
import { removedFrom, search } from './pieces'

const CONNECTIONS = ['a:stCxn', 'a:endCxn']

/** The new XML of every piece that the deletion touches. */
export function removeShape(slide: SlideState, doomed: Piece): Map<Piece, string> {
  const others = slide.pieces.filter(piece => piece !== doomed && piece.node)
  const remaining = new Set(others.flatMap(idsIn))
  const ids = new Set(idsIn(doomed).filter(id => id && !remaining.has(id)))
  const changes = new Map([[doomed, ''], ...withoutShapes(slide, ids)])
  for (const piece of others) {
    const ends = search(
      piece.node,
      one => CONNECTIONS.includes(one.name) && ids.has(one.attributes.id),
    )
    if (ends.length) changes.set(piece, removedFrom(piece.node!, ends))
  }
  return changes
}

const idsIn = ({ node }: Piece) => descendants(node, 'p:cNvPr').map(label => label.attributes.id)
