/** The stories around the body: header, footer, notes, and the texts of comments. */
import type { Schema } from '@tiptap/pm/model'
import { childrenNamed, type XmlNode } from '../../package/xml'
import { html } from '../../page/dom.page'
import { textIn } from '../format/values'
import { marginalOf } from '../look/sheet'
import type { WordFile } from '../model'
import { readStory } from '../read/blocks'
import { createDrawing } from './drawing.page'
import { openPart, type Part } from './parts.page'

export async function loadMargins(file: WordFile, main: Part) {
  const related = (type: string) => file.package.related(file.part, type)
  const [header, footer, footnotes, endnotes, comments] = await Promise.all(
    [
      main.targetOf(marginalOf(file, 'header')),
      main.targetOf(marginalOf(file, 'footer')),
      ...['footnotes', 'endnotes', 'comments'].map(related),
    ].map(load),
  )
  const notes = new Map<string | undefined, HTMLElement>()
  const noteList = html('aside', { className: 'doc-notes' })
  let listed = ''

  return {
    comments: new Map(
      childrenNamed(comments?.root, 'w:comment').map(({ attributes, children }) => [
        attributes['w:id'],
        [attributes['w:author'], ...children.map(textIn)].filter(Boolean).join('\n'),
      ]),
    ),

    surround(body: HTMLElement, schema: Schema): HTMLElement[] {
      const draw = (node: XmlNode, part: Part) =>
        createDrawing(file, readStory(node), part).whole(schema)
      for (const [kind, loaded] of Object.entries({ footnote: footnotes, endnote: endnotes })) {
        for (const note of childrenNamed(loaded?.root, `w:${kind}`)) {
          notes.set(
            `${kind} ${note.attributes['w:id']}`,
            html('div', {}, ...draw(note, loaded!.part)),
          )
        }
      }
      const margin = (tag: 'header' | 'footer', loaded: typeof header) =>
        html(tag, { className: `doc-${tag}` }, ...(loaded ? draw(loaded.root, loaded.part) : []))
      return [margin('header', header), body, noteList, margin('footer', footer)]
    },

    noteText: (reference: string | undefined) => notes.get(reference)?.textContent.trim() ?? '',

    /** Shows the notes that the body refers to, in its order: the style sheet numbers notes and references alike. */
    listNotes(body: HTMLElement) {
      const references = ['footnote', 'endnote'].flatMap(kind =>
        Array.from(body.querySelectorAll<HTMLElement>(`.${kind}`), ({ dataset }) => dataset.note),
      )
      if (String(references) === listed) return
      listed = String(references)
      const wanted = references.flatMap((reference, index) => {
        const note = notes.get(reference)
        const isCopy = references.indexOf(reference) < index
        return note ? [isCopy ? note.cloneNode(true) : note] : []
      })
      noteList.replaceChildren(...wanted)
    },
  }

  /** A damaged part is left out: the body can still be read, and a save keeps the part as it is. */
  async function load(found: Promise<string | undefined>) {
    const name = await found
    const root = name && (await file.package.xml(name).catch(() => undefined))
    return root ? { root, part: openPart(file.package, name) } : undefined
  }
}
