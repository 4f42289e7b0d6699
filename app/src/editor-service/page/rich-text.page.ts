/** The text tools in the word-processor and markdown editors. Anchors are ProseMirror positions. */
import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import type {} from '@tiptap/starter-kit' // declares the commands undo and redo
import type { TextPageInput } from '../page-calls'
import { findEditor, followUser } from './rich-editor.page'
import { piecesOf, positionAt } from './rich-text-pieces.page'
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
    find: (query, limit) => find(editor.state.doc, query, limit),
    write: edits => writeRichText(editor, edits),
    // The editor by itself would select what was selected at the time of the edit.
    undo() {
      const user = followUser(editor)
      const isDone = editor.commands.undo()
      user.comesBack()
      user.stop()
      return isDone
    },
    redo() {
      editor.commands.redo()
      const { tr } = editor.state
      editor.view.dispatch(tr.setSelection(selection.map(tr.doc, tr.mapping)))
    },
  }
}

/** A match lies within one text block. */
function find(doc: Node, query: string, limit: number): Span[] {
  const spans: Span[] = []
  doc.descendants((node, position) => {
    if (spans.length >= limit) return false
    if (!node.isTextblock) return true
    const pieces = piecesOf(node, { from: 0, to: node.content.size })
    const text = pieces.map(({ node, text }) =>
      node.isText || !node.isLeaf ? text : OBJECT_REPLACEMENT,
    )
    for (const index of findAll(text.join(''), query, limit - spans.length)) {
      const [from, to] = [
        positionAt(pieces, index),
        positionAt(pieces, index + query.length, 'end'),
      ]
      spans.push({ from: position + 1 + from, to: position + 1 + to })
    }
    return false
  })
  return spans
}
