/** The notes on a sheet's cells. Of a conversation, the plain note beside it only says that it is one. */
import type { OfficePackage } from '../../package/package'
import { child, childrenNamed, type XmlNode } from '../../package/xml'
import type { Note } from '../model'
import { parseRange } from './address'
import { readText } from './cells'
import type { Styles } from './styles'

/**
 * Both kinds of notes meet in one map by cell address. Conversations are entered second, so they
 * replace the plain note of the same cell.
 */
export async function readNotes(
  file: OfficePackage,
  sheetPart: string,
  styles: Styles,
): Promise<Note[]> {
  const read = async (type: string, notesOf: (root: XmlNode) => XmlNode[]) => {
    const part = await file.related(sheetPart, type)
    return part ? notesOf(await file.xml(part)) : []
  }
  const plain = await read('comments', root => childrenNamed(child(root, 'commentList'), 'comment'))
  const messages = await read('threadedComment', root => root.children)
  const texts = new Map(
    plain.map(({ attributes: { ref }, children }) => {
      // The comment's first child holds its text. Only the words are kept, so runs with fonts are
      // joined.
      const text = children.length ? readText(children[0]!, styles) : ''
      return [ref, typeof text === 'string' ? text : text.map(run => run.text).join('')]
    }),
  )
  // A conversation's messages keep the file's order, with an empty line between them.
  for (const [ref, thread] of Map.groupBy(messages, one => one.attributes.ref))
    texts.set(ref, thread.map(one => child(one, 'text')?.text).join('\n\n'))
  // An entry with an unreadable address or no text is dropped.
  return [...texts].flatMap(([ref, text]) => {
    const place = parseRange(ref)
    return place && text ? { row: place.startRow, column: place.startColumn, text } : []
  })
}
