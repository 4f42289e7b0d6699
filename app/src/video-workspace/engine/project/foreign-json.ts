import { parseJson } from '../../../lib/values'

const MAX_DEPTH = 1000

/** Parses what came with a project. Undefined also for lists that are nested so deep that this would take seconds. */
export function parseForeignJson(text: string): unknown {
  let depth = 0
  for (let i = 0; i < text.length && depth < MAX_DEPTH; i++) {
    const character = text[i]
    if (character === '[' || character === '{') depth++
    else if (character === ']' || character === '}') depth--
  }
  return depth < MAX_DEPTH ? parseJson(text) : undefined
}
