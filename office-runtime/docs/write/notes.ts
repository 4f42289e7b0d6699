/** Notes go, move and are copied with their references: other programs match the two by their order. */
import type { PackageEdit } from '../../package/package'
import { outerXml } from '../../package/xml'
import { replacing, rewrite, splice } from '../../package/xml-edit'
import type { WordFile } from '../model'

/** Word wants them unique, and does without. */
const PARAGRAPH_IDS = / w14:(para|text)Id="\w*"/g

/** `pieces` are those of `settleIds`. Returns them with an id of its own for each copied reference. */
export async function settleNotes(
  file: WordFile,
  edit: PackageEdit,
  kind: string,
  pieces: string[],
): Promise<string[]> {
  const reference = RegExp(
    `(<(?:[\\w.-]+:)?${kind}Reference(?:\\s[^>]*?)?\\s(?:[\\w.-]+:)?id\\s*=\\s*["'])(-?\\d+)`,
    'g',
  )
  const idsIn = (xml: string) => Array.from(xml.matchAll(reference), ([, , id]) => id!)
  const before = idsIn(file.root.source)
  const part = before.length && (await file.package.related(file.part, `${kind}s`))
  // A damaged part stays as it is, or the words in the body couldn't be saved.
  const root = part && (await file.package.xml(part).catch(() => undefined))
  if (!root) return pieces

  const notes = new Map(root.children.map(note => [note.attributes['w:id'], note]))
  const isVerbatim = (index: number) => index % 2 === 1
  const kept = new Set(idsIn(pieces.filter((_, index) => isVerbatim(index)).join('')))
  let highest = Math.max(...[...notes.keys()].map(Number))
  /** By the id of each reference, the one that its note had. */
  const wanted = new Map<string, string>()
  const settled = pieces.map((xml, index) =>
    xml.replace(reference, (_, start: string, old: string) => {
      const isCopy = !isVerbatim(index) && (kept.has(old) || wanted.has(old))
      const id = isCopy ? String(++highest) : old
      wanted.set(id, old)
      return start + id
    }),
  )
  if (String([...wanted.keys()]) === String([...new Set(before)])) return pieces

  const content = [...wanted].map(([id, old]) => {
    const note = notes.get(old)
    if (!note || id === old) return note ? outerXml(note) : ''
    return rewrite(note, { attributes: { 'w:id': id } }).replace(PARAGRAPH_IDS, '')
  })
  const places = root.children.filter(note => before.includes(note.attributes['w:id']!))
  const changes = places.map((note, index) => replacing(note, index ? '' : content.join('')))
  edit.replace(part, splice(root, changes))
  return settled
}
