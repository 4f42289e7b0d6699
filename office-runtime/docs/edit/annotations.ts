/** What colleagues have added to the text: comments and struck words. They go with the lines that they belong to. */
import type { Transaction } from '@tiptap/pm/state'
import { ReplaceStep } from '@tiptap/pm/transform'
import { WORDS } from '../../../app/src/lib/text-difference'
import type { Marker } from '../model'

interface Annotation {
  /** Of its markers. Struck words are one. */
  indexes: number[]
  isStruck: boolean
}

const COMMENT = /^w:comment(RangeStart|RangeEnd|Reference)$/
/** An end of something else, which must not go with the struck words around it. */
const LOOSE_END = /<\w+:(fldChar|\w+(Start|End|Reference))\b/

export function annotationsAmong(markers: Marker[]): Annotation[] {
  const struck: Annotation[] = []
  const comments = new Map<string | undefined, number[]>()
  markers.forEach(({ node, xml }, index) => {
    const id = node.attributes['w:id']
    if (COMMENT.test(node.name)) comments.set(id, [...(comments.get(id) ?? []), index])
    if (node.name === 'w:del' && !LOOSE_END.test(xml))
      struck.push({ indexes: [index], isStruck: true })
  })
  // The rest of a comment may lie within an object.
  const whole = [...comments.values()].filter(({ length }) => length === 3)
  return [...struck, ...whole.map(indexes => ({ indexes, isStruck: false }))]
}

/** The markers of those that go with the text which a change deletes. New text takes over what the old one had. */
export function annotationsDeletedBy(
  change: Transaction,
  positions: number[],
  annotations: Annotation[],
): Set<number> {
  const { before, doc, mapping } = change
  const text = annotations.length ? deletedText(change) : undefined
  // An emptied document may get its new text next.
  const isEmptied = doc.content.size <= 2
  const isDeleted = ({ indexes, isStruck }: Annotation) => {
    // Struck words show, so a line that has nothing else isn't empty.
    if (isStruck ? !text : isEmptied) return false
    return indexes.every(index => {
      const place = mapping.mapResult(positions[index]!)
      if (place.deletedAcross) return true
      if (!place.deletedBefore && !place.deletedAfter) return false
      const $place = before.resolve(positions[index]!)
      const [start, end] = [$place.start(), $place.end()].map(edge => mapping.mapResult(edge))
      if (start!.pos !== end!.pos) return false
      const isGone = start!.deletedBefore || end!.deletedAfter
      return isGone || (isStruck && hasSeveralWords($place.parent.textContent))
    })
  }
  return new Set(
    text === undefined ? [] : annotations.filter(isDeleted).flatMap(one => one.indexes),
  )
}

/** Nothing for a change that also writes or leaves emptied cells, unless it only drags the text elsewhere. */
function deletedText(change: Transaction): string | undefined {
  const isMove = change.getMeta('uiEvent') === 'drop'
  let text = ''
  for (const [index, step] of change.steps.entries()) {
    if (!(step instanceof ReplaceStep)) continue
    if (!isMove && step.slice.size) return
    text += change.docs[index]!.textBetween(step.from, step.to, '', '*')
  }
  return text
}

/** Whoever deletes a single word may mean only that, also where it has its line to itself. */
const hasSeveralWords = (text: string) => [...WORDS.segment(text.trim())].length > 1
