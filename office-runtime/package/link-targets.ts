/** Links of a Word file or a presentation that show their own address, and lead to another one once they show it. */
import { addressIn, showsAddress } from '../page/link-address'
import type { Relationship } from './package'

/** A part of the text in its order, with its link's relationship. An end of a paragraph has none. */
export interface LinkedText {
  link: string | undefined
  text: string
}

/** The new targets by their relationships. One that several links share stays as it is. */
export function followTargets(
  old: LinkedText[],
  now: LinkedText[],
  relationships: Relationship[],
): Map<string, string> {
  const [was, words] = [wordsOfLinks(old), wordsOfLinks(now)]
  const targets = new Map<string, string>()
  for (const { id, target, isExternal } of relationships) {
    const [before, after] = [was.get(id), words.get(id)]
    const isOwn = isExternal && before?.length === 1 && showsAddress(before[0]!, target)
    if (!isOwn || after?.length !== 1 || showsAddress(after[0]!, target)) continue
    const address = addressIn(after[0]!, target)
    if (address) targets.set(id, address)
  }
  return targets
}

function wordsOfLinks(pieces: LinkedText[]) {
  const words = new Map<string, string[]>()
  pieces.forEach(({ link, text }, index) => {
    if (link === undefined) return
    const own = words.get(link) ?? []
    words.set(link, own)
    if (pieces[index - 1]?.link === link) own.push(own.pop()! + text)
    else own.push(text)
  })
  return words
}
