/**
 * Finds the changes of single instances that may now apply to another element. Instances are named by counting
 * elements, so a new element takes over the name of the next one. The text that a change was made for tells them apart,
 * unless another element has the same text.
 */
import { createHash } from 'node:crypto'
import type { JSXElement } from '@babel/types'
import {
  isSameVideoText as isSame,
  type VideoInstanceEdit,
  type VideoScene,
  type VideoSourceInstance,
  videoSourceInstanceKey,
} from '../../shared/videoEdit'
import { findPlace } from './assess'
import type { SourcePlace } from './places'
import type { SourceFile, Sources } from './sources'
import { type Code, createTracer, isPlainBreak } from './trace'

type Found = NonNullable<ReturnType<typeof findPlace>>

/** Limits the search for where a value comes from, which might never end. */
const MOST_EXPRESSIONS = 5000

const squash = (text: string) => text.replace(/\s+/g, '')

/** For each step of the path, a hash of the elements that it is counted among, without their texts and styles. */
export const surroundingsOf = (sources: Sources, { path }: VideoSourceInstance): string[] =>
  path.map(({ sourceId }) => {
    const found = findPlace({ sources }, sourceId)
    const forms = found ? countedWith(found).map(place => formOf(place, found.source)) : []
    return createHash('sha256').update(JSON.stringify(forms)).digest('hex').slice(0, 8)
  })

/** Elements with the same tag in the same declaration. */
const countedWith = ({ place, source }: Found) =>
  source.places.filter(
    ({ declaration, tag }) => declaration === place.declaration && tag === place.tag,
  )

function formOf({ node, isNative }: SourcePlace, { text }: SourceFile): string {
  const parts = isNative ? node.children : node.openingElement.attributes
  return parts
    .filter(part => textOf(part) === undefined && !isPlainBreak(part))
    .map(({ start, end }) => text.slice(start!, end!))
    .join()
}

function textOf(part: JSXElement['children'][number] | { type: string }): string | undefined {
  if (part.type === 'JSXText') return (part as { value: string }).value
  const { expression } = part as { expression?: { type: string; value: string } }
  return expression?.type === 'StringLiteral' ? expression.value : undefined
}

/** Returns the keys of the instances whose changes are unsure. */
export function unsureEdits(scenes: VideoScene[], readCode: () => Code): string[] {
  return scenes
    .flatMap(({ instanceEdits = [] }) => instanceEdits)
    .filter(edit => isUnsure(edit, readCode))
    .map(({ instance }) => videoSourceInstanceKey(instance))
}

function isUnsure({ instance, original, surroundings }: VideoInstanceEdit, readCode: () => Code) {
  const words = original?.text
  if (words === undefined || !Array.isArray(surroundings)) return false
  const code = readCode()
  const now = surroundingsOf(code.sources, instance)
  const isMoved = now.map((surrounding, at) => surrounding !== surroundings[at])
  const found = findPlace(code, instance.path.at(-1)!.sourceId)
  if (!found || !isMoved.includes(true)) return false
  const { source } = found
  const fitting = countedWith(found).map(place => timesWritten(code, { place, source }, words))
  if (isMoved.at(-1) && fitting.filter(Boolean).length > 1) return true
  return isMoved.slice(0, -1).includes(true) && timesWritten(code, found, words) > 1
}

/** In how many places of the source the words of the element may stand; those of a computed text count as one. */
function timesWritten(code: Code, { place, source }: Found, words: string): number {
  const { node, parents } = place
  const parts = node.children.filter(part => textOf(part)?.trim() !== '' && !isPlainBreak(part))
  const times = parts.map(part => {
    const written = new Set<object>()
    let visited = 0
    const { trace } = createTracer(code, ({ node }) => {
      if (++visited > MOST_EXPRESSIONS) throw new Error('This text comes from too many places')
      const text = textOf(node) ?? ('value' in node ? String(node.value) : undefined)
      if (text === undefined) return
      const isMeant = parts.length > 1 ? squash(words).includes(squash(text)) : isSame(text, words)
      if (isMeant) written.add(node)
    })
    try {
      const origin = trace({ node: part, parents: [...parents, node], source })
      return origin === 'fixed' ? written.size : 1
    } catch {
      return 1
    }
  })
  return times.includes(0) ? 0 : Math.max(0, ...times)
}
