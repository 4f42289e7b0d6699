import { parseJson } from '../../../lib/values'

const MAX_DEPTH = 1000
/** Records and lists: 36,000 scenes of one frame with an element each have half as many. */
const MAX_PARTS = 250_000

/** Parses what came with a project. Undefined also for what has so many parts, or so deep ones, that this would take seconds. */
export function parseForeignJson(text: string): unknown {
  let depth = 0
  let parts = 0
  for (let i = 0; i < text.length && depth < MAX_DEPTH && parts < MAX_PARTS; i++) {
    const character = text[i]
    if (character === '[' || character === '{') {
      depth++
      parts++
    } else if (character === ']' || character === '}') depth--
  }
  return depth < MAX_DEPTH && parts < MAX_PARTS ? parseJson(text) : undefined
}
