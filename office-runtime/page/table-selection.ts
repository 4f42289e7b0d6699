/**
 * What is selected between two places: within a cell words, from one cell to another cells, and from a table to the text beside
 * it whole rows.
 */
import { type Node, type ResolvedPos, Slice } from '@tiptap/pm/model'
import {
  type EditorState,
  Plugin,
  Selection,
  TextSelection,
  type Transaction,
} from '@tiptap/pm/state'
import { CellSelection, fixTables, tableEditing } from '@tiptap/pm/tables'
import type { Mappable } from '@tiptap/pm/transform'
import { Decoration, DecorationSet } from '@tiptap/pm/view'

function selectBetween(from: ResolvedPos, to: ResolvedPos): Selection {
  // An agent may also name places between cells.
  const selection = TextSelection.between(from, to)
  const { $anchor, $head } = selection
  const depth = $anchor.sharedDepth($head.pos)
  const { tableRole } = $anchor.node(depth).type.spec
  if (tableRole === 'table' || tableRole === 'row') {
    const cell = depth + (tableRole === 'row' ? 1 : 2)
    return CellSelection.create($anchor.doc, $anchor.before(cell), $head.before(cell))
  }
  const side = $anchor.pos < $head.pos ? 1 : -1
  const [first, last] = [rowsAt($anchor, depth, -side), rowsAt($head, depth, side)]
  return first || last ? new WordsAndRows($anchor, $head, first, last) : selection
}

/** From the row that holds this end of the selection to the edge of its table. All rows are the table itself. */
export function rowsAt($end: ResolvedPos, outside: number, side: number) {
  let depth = outside + 1
  while (depth < $end.depth && $end.node(depth).type.spec.tableRole !== 'table') depth++
  if (depth >= $end.depth) return
  const [start, end] = [$end.start(depth), $end.end(depth)]
  const [from, to] = side > 0 ? [start, $end.after(depth + 1)] : [$end.before(depth + 1), end]
  const more = Number(from === start && to === end)
  const textAt = (place: number) => Selection.findFrom($end.doc.resolve(place), -side, true)?.$head
  const [$beside, $edge] = side > 0 ? [textAt(from), textAt(to)] : [textAt(to), textAt(from)]
  // A press beside a table that begins the document is in no text.
  if (!$beside || !$edge) return
  return { from: from - more, to: to + more, $beside, $edge }
}

type Rows = ReturnType<typeof rowsAt>

/** ProseMirror would take the rows for words, too, and put the text beside them into a cell. */
export class WordsAndRows extends TextSelection {
  /** What a typed letter replaces. */
  readonly words: Selection
  /** All that is selected but the rows at either end. With another table beside them, that is more than words. */
  private readonly rest: Selection
  private readonly rows: NonNullable<Rows>[]

  constructor($anchor: ResolvedPos, $head: ResolvedPos, first: Rows, last: Rows) {
    super(first?.$edge ?? $anchor, last?.$edge ?? $head)
    const [$start, $end] = [first?.$beside ?? $anchor, last?.$beside ?? $head]
    // Two tables may have no text between them.
    const isBetween = ($end.pos - $start.pos) * ($head.pos - $anchor.pos) >= 0
    this.rest = isBetween ? selectBetween($start, $end) : new TextSelection(first ? $head : $anchor)
    this.words = this.rest instanceof WordsAndRows ? this.rest.words : this.rest
    this.rows = [first, last].filter(rows => !!rows).sort((one, other) => other.from - one.from)
  }

  /** With the whole rows. */
  get outline() {
    const from = Math.min(this.from, ...this.rows.map(rows => rows.from))
    const to = Math.max(this.to, ...this.rows.map(rows => rows.to))
    return { from, to }
  }

  override content(): Slice {
    const { from, to } = this.outline
    const { content, openStart, openEnd } = this.$from.doc.slice(from, to, true)
    return new Slice(content, openStart || 1, openEnd || 1)
  }

  override map(doc: Node, mapping: Mappable) {
    const { $anchor, $head } = super.map(doc, mapping)
    return selectBetween($anchor, $head)
  }

  override replace(tr: Transaction, content?: Slice) {
    const start = tr.steps.length
    for (const { from, to } of this.rows) tr.delete(from, to)
    const rest = this.rest.map(tr.doc, tr.mapping.slice(start))
    tr.setSelection(rest).selection.replace(tr, content)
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
      decorations: showWholeCells,
      // These two are for cells alone: with text beside them, they would look only at the selection's end.
      handlePaste(view, event, slice) {
        const areRows = view.state.selection instanceof WordsAndRows
        return !areRows && spec.props!.handlePaste!.call(this, view, event, slice)
      },
      handleKeyDown(view, event) {
        const { selection } = view.state
        const areWords = selection instanceof TextSelection && !selection.empty
        return !areWords && spec.props!.handleKeyDown!.call(this, view, event)
      },
    },
    appendTransaction(changes, before, state) {
      if (!(state.selection instanceof TextSelection))
        return spec.appendTransaction!(changes, before, state)
      const tr = fixTables(state, before) ?? state.tr
      const { selection } = tr
      const meant = selectBetween(selection.$anchor, selection.$head)
      const isMeant = meant.constructor === selection.constructor
      if (!isMeant) tr.setSelection(meant)
      return tr.docChanged || !isMeant ? tr : null
    },
  })
}

/** Chromium marks only their words. A whole table is marked as one, since it may have thousands of cells. */
function showWholeCells({ doc, selection }: EditorState): DecorationSet {
  const { from, to } = selection instanceof WordsAndRows ? selection.outline : selection
  const cells: Decoration[] = []
  const show = (cell: Node, position: number) => {
    cells.push(Decoration.node(position, position + cell.nodeSize, { class: 'selectedCell' }))
  }
  if (selection instanceof CellSelection) selection.forEachCell(show)
  else
    doc.nodesBetween(from, to, (node, position) => {
      const isWhole = position >= from && position + node.nodeSize <= to
      const isMarked = isWhole && /^(table|cell)$/.test(node.type.spec.tableRole)
      if (isMarked) show(node, position)
      return !isMarked && !node.isTextblock
    })
  return DecorationSet.create(doc, cells)
}
