/** Keys and clicks in a table's cells, where Tiptap and prosemirror-tables do something else than the user means. */
import type { Node as ModelNode } from '@tiptap/pm/model'
import { Plugin, type Selection } from '@tiptap/pm/state'

export const tableCells = () =>
  new Plugin({
    props: {
      handleKeyDown: ({ state }, { key }) => key === 'Delete' && isAtCellEnd(state.selection),
    },
  })

const isCell = (node?: ModelNode) => node?.type.spec.tableRole === 'cell'

/** Tiptap would delete an empty last line there, and a key that is held down go on in the next cell. */
const isAtCellEnd = ({ empty, $from }: Selection) =>
  empty && isCell($from.node(-1)) && $from.pos + 1 === $from.end(-1)
