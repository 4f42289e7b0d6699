/**
 * Splitting or copying repeats the ids of tracked changes, content controls and pictures, which Word wants unique.
 * A repeated id gets a new number, but never in XML that is copied from the source.
 */

/** XML forbids this character, so no text holds it. */
export const EDGE = '\0'
const ID =
  /(<(?:[\w.-]+:)?(ins|del|moveFrom|moveTo|cell(?:Ins|Del|Merge)|\w+Change|id|docPr)(?:\s[^>]*?)?\s(?:[\w.-]+:)?(?:id|val)\s*=\s*["'])(-?\d+)/g
/** Far above the ids in headers and notes, which must differ from these but aren't searched. */
const FIRST_NEW_ID = 1_000_000_000
const ANY_ID = /[\s:](?:id|val)\s*=\s*["'](\d+)/g

/** Marks a whole element that is copied from the source. `settleIds` leaves it as it is. */
export const verbatim = (xml: string) => EDGE + xml + EDGE

/** Returns the XML in pieces, of which every second one is an element that was marked as copied. */
export function settleIds(marked: string): string[] {
  const parts = marked.split(EDGE)
  const isVerbatim = (index: number) => index % 2 === 1
  let used: Set<string> | undefined
  let taken: Set<number> | undefined
  let fresh = FIRST_NEW_ID
  return parts.map((part, index) => (isVerbatim(index) ? part : part.replace(ID, renumber)))

  function renumber(whole: string, start: string, name: string, id: string): string {
    used ??= idsIn(parts.filter((_, index) => isVerbatim(index)).join(''))
    if (!used.has(`${name} ${id}`)) {
      used.add(`${name} ${id}`)
      return whole
    }
    taken ??= new Set(Array.from(marked.matchAll(ANY_ID), ([, id]) => Number(id)))
    while (taken.has(fresh)) fresh++
    return start + fresh++
  }
}

const idsIn = (xml: string) =>
  new Set(Array.from(xml.matchAll(ID), ([, , name, id]) => `${name} ${id}`))
