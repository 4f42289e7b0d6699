/**
 * A click selects a whole field, and what is typed then goes behind it. Who drags over it or double-clicks it has selected its
 * words like others, which the next letter replaces. A double click also selects another object with words.
 */
import type { Node } from '@tiptap/pm/model'
import { NodeSelection, Plugin, TextSelection } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'

/** In pixels, how far a hand may slip in a click on a narrow number. */
const SLIP = 4

export const isField = (node: Node | null) => node?.type.name === 'field'

export function selectFieldsAsText(): Plugin {
  let pressedAt = 0
  return new Plugin({
    props: {
      handleDoubleClickOn: select,
      handleTripleClickOn(view, _, node, from) {
        const { tr, doc } = view.state
        const $field = doc.resolve(from)
        const line = TextSelection.create(doc, $field.start(), $field.end())
        if (isField(node)) view.dispatch(tr.setSelection(line))
        return isField(node)
      },
      handleDOMEvents: {
        mousedown(_, { clientX }) {
          pressedAt = clientX
        },
        mouseup(view, { clientX }) {
          const { selection } = view.state
          if (!(selection instanceof NodeSelection) || !isField(selection.node)) return
          const { width } = (view.nodeDOM(selection.from) as Element).getBoundingClientRect()
          if (Math.abs(clientX - pressedAt) > Math.max(width / 2, SLIP))
            select(view, 0, selection.node, selection.from)
        },
      },
    },
  })
}

/** ProseMirror would select what stands before it, or the text within the field, which can't be changed. */
function select(view: EditorView, _: number, node: Node, from: number): boolean {
  const { tr, doc } = view.state
  const isObject = node.type.name === 'object' && /\S/.test(view.nodeDOM(from)!.textContent!)
  if (isField(node)) tr.setSelection(TextSelection.create(doc, from, from + node.nodeSize))
  else if (isObject) tr.setSelection(NodeSelection.create(doc, from))
  if (tr.selectionSet) view.dispatch(tr)
  return tr.selectionSet
}
