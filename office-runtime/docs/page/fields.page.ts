/**
 * A click selects a whole field, and what is typed then goes beside it. Who drags over all of its words, or double-clicks its
 * only one, has selected them like other text, which the next letter replaces. A double click also selects another object with
 * words, such as one with its reading above it.
 */
import type { Node } from '@tiptap/pm/model'
import { NodeSelection, Plugin, TextSelection } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'

/** In pixels, how far a hand may slip in a click on a narrow number. */
const SLIP = 4
/** A single word, or an amount with its currency. */
const ONE_WORD = /^\S+(\s\p{Sc})?$/u

export const isField = (node: Node | null) => node?.type.name === 'field'

export function selectFieldsAsText(): Plugin {
  let press: MouseEvent | undefined
  return new Plugin({
    props: {
      handleDoubleClickOn(view, _, node, position) {
        const { tr, doc } = view.state
        const isWord = isField(node) && ONE_WORD.test(node.textContent)
        if (isWord) selectText(view, position, position + node.nodeSize)
        // ProseMirror would select what stands before it.
        const isObject =
          node.type.name === 'object' && /\S/.test(view.nodeDOM(position)!.textContent!)
        if (isObject) view.dispatch(tr.setSelection(NodeSelection.create(doc, position)))
        return isWord || isObject
      },
      // ProseMirror would select the text within the field, which can't be changed.
      handleTripleClickOn(view, _, node, position) {
        const $field = view.state.doc.resolve(position)
        if (isField(node)) selectText(view, $field.start(), $field.end())
        return isField(node)
      },
      handleDOMEvents: {
        mousedown(_, event) {
          press = event
        },
        mouseup(view, release) {
          const { selection } = view.state
          if (!press || !(selection instanceof NodeSelection)) return
          const { node, from, to } = selection
          if (isField(node) && textBetween(press, release).includes(node.textContent))
            selectText(view, from, to)
        },
      },
    },
  })
}

function selectText({ state: { tr, doc }, dispatch }: EditorView, from: number, to: number) {
  dispatch(tr.setSelection(TextSelection.create(doc, from, to)))
}

/** The letters that the mouse has passed, in either direction. */
function textBetween(press: MouseEvent, release: MouseEvent): string {
  const [first, last] = [press, release].map(({ clientX, clientY }) =>
    document.caretPositionFromPoint(clientX, clientY),
  )
  const distance = Math.hypot(release.clientX - press.clientX, release.clientY - press.clientY)
  if (!first || !last || distance < SLIP) return ''
  const range = document.createRange()
  range.setStart(first.offsetNode, first.offset)
  range.setEnd(last.offsetNode, last.offset)
  // An end before the start takes the start along.
  if (range.collapsed) range.setEnd(first.offsetNode, first.offset)
  return range.toString()
}
