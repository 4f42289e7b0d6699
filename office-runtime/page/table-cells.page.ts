/** Keys and clicks in a table's cells, where Tiptap and prosemirror-tables do something else than the user means. */
import type { Node as ModelNode } from '@tiptap/pm/model'
import { Plugin, type Selection, TextSelection } from '@tiptap/pm/state'
import type { EditorView } from '@tiptap/pm/view'

export const tableCells = () =>
  new Plugin({
    props: {
      handleKeyDown: ({ state }, { key }) => key === 'Delete' && isAtCellEnd(state.selection),
      handleTripleClickOn: selectText,
    },
  })

const isCell = (node?: ModelNode) => node?.type.spec.tableRole === 'cell'

/** Tiptap would delete an empty last line there, and a key that is held down go on in the next cell. */
const isAtCellEnd = ({ empty, $from }: Selection) =>
  empty && isCell($from.node(-1)) && $from.pos + 1 === $from.end(-1)

/** prosemirror-tables would select the cell, which a Word file can't paste over, and which stays selected in markdown. */
function selectText({ state, dispatch }: EditorView, position: number, node: ModelNode): boolean {
  if (!isCell(node)) return false
  const $click = state.doc.resolve(position)
  const [start, end] = [$click.start(), $click.end()].map(one => state.doc.resolve(one))
  dispatch(state.tr.setSelection(TextSelection.between(start!, end!)))
  return true
}
