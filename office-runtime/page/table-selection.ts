/**
 * What is selected between two places: within a cell words, from one cell to another cells, and from a table to the text beside
 * it whole rows.
 */
import { type Node, type ResolvedPos, Slice } from '@tiptap/pm/model'
import { Plugin, Selection, TextSelection, type Transaction } from '@tiptap/pm/state'
import { CellSelection, fixTables, tableEditing } from '@tiptap/pm/tables'

/** Nothing where no table has a say. */
function selectBetween($anchor: ResolvedPos, $head: ResolvedPos): Selection | undefined {
  const depth = $anchor.sharedDepth($head.pos)
  const { tableRole } = $anchor.node(depth).type.spec
  if (tableRole === 'table' || tableRole === 'row') {
    const cell = depth + (tableRole === 'row' ? 1 : 2)
    return CellSelection.create($anchor.doc, $anchor.before(cell), $head.before(cell))
  }
  const side = $anchor.pos < $head.pos ? 1 : -1
  const [first, last] = [rowsAt($anchor, depth, -side), rowsAt($head, depth, side)]
  return first || last ? new WordsAndRows($anchor, $head, first, last) : undefined
}

const select = ($anchor: ResolvedPos, $head: ResolvedPos) =>
  selectBetween($anchor, $head) ?? TextSelection.between($anchor, $head)

/** From the row that holds this end of the selection to the edge of its table. All rows are the table itself. */
export function rowsAt($end: ResolvedPos, outside: number, side: number) {
  let depth = outside + 1
  while (depth < $end.depth && $end.node(depth).type.spec.tableRole !== 'table') depth++
  if (depth >= $end.depth) return
  const [start, end] = [$end.start(depth), $end.end(depth)]
  const [from, to] = side > 0 ? [start, $end.after(depth + 1)] : [$end.before(depth + 1), end]
  const more = Number(from === start && to === end)
  const textAt = (place: number) => Selection.findFrom($end.doc.resolve(place), -side, true)!.$head
  const [$beside, $edge] = side > 0 ? [textAt(from), textAt(to)] : [textAt(to), textAt(from)]
  return { from: from - more, to: to + more, $beside, $edge }
}

type Rows = ReturnType<typeof rowsAt>

/** ProseMirror would take the rows for words, too, and put the text beside them into a cell. */
export class WordsAndRows extends TextSelection {
  readonly words: Selection
  private readonly rest: Selection
  private readonly rows: NonNullable<Rows>[]

  constructor($anchor: ResolvedPos, $head: ResolvedPos, first: Rows, last: Rows) {
    super(first?.$edge ?? $anchor, last?.$edge ?? $head)
    const [$start, $end] = [first?.$beside ?? $anchor, last?.$beside ?? $head]
    // Two tables may have no text between them.
    const isBetween = ($end.pos - $start.pos) * ($head.pos - $anchor.pos) >= 0
    this.rest = isBetween ? select($start, $end) : new TextSelection(first ? $head : $anchor)
    this.words = this.rest instanceof WordsAndRows ? this.rest.words : this.rest
    this.rows = [first, last].filter(rows => !!rows).sort((one, other) => other.from - one.from)
  }

  override content(): Slice {
    const from = Math.min(this.from, ...this.rows.map(rows => rows.from))
    const to = Math.max(this.to, ...this.rows.map(rows => rows.to))
    const { content, openStart, openEnd } = this.$from.doc.slice(from, to, true)
    return new Slice(content, openStart || 1, openEnd || 1)
  }

  override replace(tr: Transaction, content?: Slice) {
    const start = tr.steps.length
    for (const { from, to } of this.rows) tr.delete(from, to)
    const { $anchor, $head } = this.rest.map(tr.doc, tr.mapping.slice(start))
    tr.setSelection(select($anchor, $head)).selection.replace(tr, content)
  }

  /** What is typed is for the words alone. */
  override replaceWith(tr: Transaction, node: Node) {
    this.words.replaceWith(tr, node)
  }
}

/** prosemirror-tables without its own corrections of selected text. */
export function tableSelection(): Plugin {
  const { spec } = tableEditing()
  return new Plugin({
    ...spec,
    props: {
      ...spec.props,
      // Left and Right end a selection in its own cell, as elsewhere.
      handleKeyDown(view, event) {
        const isOfText = view.state.selection instanceof TextSelection && !event.shiftKey
        if (isOfText && /Left|Right/.test(event.key)) return false
        return spec.props!.handleKeyDown!.call(this, view, event)
      },
    },
    appendTransaction(changes, before, state) {
      if (!(state.selection instanceof TextSelection))
        return spec.appendTransaction!(changes, before, state)
      const tr = fixTables(state, before) ?? state.tr
      const { selection } = tr
      const isMeant = selection instanceof WordsAndRows
      const meant = !isMeant && selectBetween(selection.$anchor, selection.$head)
      if (meant) tr.setSelection(meant)
      return tr.docChanged || meant ? tr : null
    },
  })
}
