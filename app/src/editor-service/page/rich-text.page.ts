/** The text tools in the word-processor and markdown editors. Anchors are ProseMirror positions. */
import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import type {} from '@tiptap/starter-kit' // declares the commands undo and redo
import type { TextPageInput } from '../page-calls'
import { findEditor, followUser, toldPlacesIn } from './rich-editor.page'
import { endOf, offsetAt, piecesOf, positionAt } from './rich-text-pieces.page'
import { writeRichText } from './rich-text-write.page'
import { findAll, operate, type Span, type TextSurface } from './text-operations.page'

const OBJECT_REPLACEMENT = '\uFFFC'

export function richTextPage(input: TextPageInput) {
  const editor = findEditor(input.kind)?.editor
  return editor ? operate(surfaceOf(editor), input) : { error: 'EDITOR_NOT_READY' }
}

function surfaceOf(editor: Editor): TextSurface<Node> {
  const size = () => editor.state.doc.content.size
  const { selection } = editor.state
  return {
    anchorFields: ['from', 'to'],
    positionsPerChar: 2,
    isEditable: editor.isEditable,
    isComposing: editor.view.composing,
    content: () => editor.state.doc,
    isEqual: (one, other) => one.eq(other),
    size,
    // As the selection assistant reads it, so that the hash of a user's selection matches.
    textOf: ({ from, to }) => editor.state.doc.textBetween(from, Math.min(to, size()), '\n', '\n'),
    describePlace(at) {
      const { doc } = editor.state
      const { parent, parentOffset } = doc.resolve(at)
      let paragraphs = 0
      doc.nodesBetween(0, at, node => {
        if (node.isTextblock) paragraphs++
        return !node.isTextblock
      })
      return [paragraphs, parent.isTextblock ? parent.textContent : '', parentOffset]
    },
    places: toldPlacesIn(editor),
    find: (query, limit, from) => find(editor.state.doc, query, limit, from),
    write: edits => writeRichText(editor, edits),
    // The editor by itself would select what was selected at the time of the edit.
    undo() {
      const user = followUser(editor)
      const isDone = editor.commands.undo()
      user.comesBack()
      return isDone
    },
    redo() {
      editor.commands.redo()
      const { tr } = editor.state
      editor.view.dispatch(tr.setSelection(selection.map(tr.doc, tr.mapping)))
    },
  }
}

/** A match lies within one text block, and holds fields and formulas whole or not at all. */
function find(doc: Node, query: string, limit: number, start: number): Span[] {
  const spans: Span[] = []
  doc.descendants((node, position) => {
    if (spans.length >= limit || position + node.nodeSize <= start) return false
    if (!node.isTextblock) return true
    const content = position + 1
    const pieces = piecesOf(node, { from: 0, to: node.content.size })
    const text = pieces.map(({ node, text }) =>
      node.isText || !node.isLeaf ? text : OBJECT_REPLACEMENT,
    )
    const fields = pieces.filter(({ node }) => !node.isText && !node.isLeaf)
    const isCut = (at: number) => fields.some(field => field.from < at && at < endOf(field))
    const hits = findAll(text.join(''), query, {
      limit: limit - spans.length,
      from: start > content ? offsetAt(pieces, start - content) : 0,
      isHit: at => !isCut(at) && !isCut(at + query.length),
    })
    for (const index of hits) {
      const [from, to] = [positionAt(pieces, index), positionAt(pieces, index + query.length)]
      spans.push({ from: content + from, to: content + to })
    }
    return false
  })
  return spans
}
