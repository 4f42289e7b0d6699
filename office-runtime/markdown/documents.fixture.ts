/** A markdown text, opened with the editor's schema but without a page. */
import { getSchema } from '@tiptap/core'
import type { Node as ModelNode } from '@tiptap/pm/model'
import { Transform } from '@tiptap/pm/transform'
import { EXTENSIONS } from './page/extensions.page'
import { readMarkdown } from './read/file'
import { writeMarkdown } from './write/file'
import { createLimits } from './write/limits'

export const schema = getSchema(EXTENSIONS)

export function openText(text: string) {
  const { file, content } = readMarkdown(Buffer.from(text))
  const opened = schema.nodeFromJSON(content)
  opened.check()
  const change = new Transform(opened)
  return {
    opened,
    change,
    canHold: createLimits(opened),
    write: (doc: ModelNode = change.doc) =>
      Buffer.from(writeMarkdown(file, opened, doc)).toString(),

    /** The range of the first occurrence within one run of text. */
    find(words: string): [from: number, to: number] {
      let from = -1
      change.doc.descendants((node, position) => {
        if (from < 0 && node.text?.includes(words)) from = position + node.text.indexOf(words)
      })
      if (from < 0) throw new Error(`no "${words}" in the document`)
      return [from, from + words.length]
    },
  }
}
