/** Keys and clicks with which Tiptap and prosemirror-tables do something else than the user means. */
import { isMacOS } from '@tiptap/core'
import type { Node as ModelNode, ResolvedPos } from '@tiptap/pm/model'
import {
  type EditorState,
  NodeSelection,
  Plugin,
  Selection,
  TextSelection,
  type Transaction,
} from '@tiptap/pm/state'
import { CellSelection, cellAround, nextCell } from '@tiptap/pm/tables'
import type { EditorView } from '@tiptap/pm/view'
import { isGap } from './table-grid'
import { rowsAt, WordsAndRows } from './table-selection'

/** The code of a key that goes to an input method. Once that composes, Chromium can't write in another place any more. */
const INPUT_METHOD_KEY = 229
/** Front matter, notes and formulas in markdown; text boxes, fields and the numbers of notes in Word files. */
const LIKE_TEXT = '.source, .text-box, .field, .note-reference'

export const keysAsMeant = () =>
  new Plugin({
    filterTransaction: goToFirstCutCell,
    props: {
      handleKeyDown(view, event) {
        const { key, keyCode, metaKey } = event
        // On a Mac the key named End only scrolls.
        const isLineEnd = key === 'End' ? !isMacOS() : metaKey && key === 'ArrowRight'
        if (keyCode === INPUT_METHOD_KEY) findPlace(view)
        if (isLineEnd) leaveSpan(view, event)
        if (key === 'Home' ? !isMacOS() : metaKey && key === 'ArrowLeft') leaveTab(view, event)
        if (key === 'Home') forgetColumn(view)
        return (key === 'Delete' && isAtCellEnd(view.state.selection)) || goByParagraph(view, event)
      },
      handleKeyPress: findPlace,
      handleDOMEvents: {
        beforeinput(view, event) {
          // An emoji or a dictated text comes without a key.
          if (event.inputType === 'insertText') findPlace(view)
          return deleteBeyondLine(view, event)
        },
      },
      handleClick: clickWithCtrl,
      handleTripleClickOn: selectText,
      createSelectionBetween: endBesideTable,
    },
  })

/**
 * The menu and keys such as Ctrl+K on macOS delete without Backspace or Delete. Chromium would copy the elements of a line
 * that it joins, and ProseMirror does not know copies: pictures, notes, links and formats would be gone.
 */
function deleteBeyondLine(view: EditorView, event: InputEvent): boolean {
  const { empty, $from, $to } = view.state.selection
  const isForward = event.inputType.endsWith('Forward')
  const isWithinLine = empty
    ? $from.parentOffset !== (isForward ? $from.parent.content.size : 0)
    : $from.parent.isTextblock && $from.sameParent($to)
  if (!event.inputType.startsWith('delete') || event.isComposing || isWithinLine) return false
  const press = new KeyboardEvent('keydown', { key: isForward ? 'Delete' : 'Backspace' })
  const isDone = !!view.someProp('handleKeyDown', handle => handle(view, press))
  if (isDone) event.preventDefault()
  return isDone
}

/**
 * Ctrl+Up leads to the start of the paragraph, and Ctrl+Down to that of the next one. Chromium would stay in the column, and
 * select parts of two paragraphs, which the next letter would join. So it would with Option and Shift on a Mac.
 */
function goByParagraph({ state, dispatch }: EditorView, event: KeyboardEvent): boolean {
  const { selection, doc, tr } = state
  const { key, ctrlKey, shiftKey, altKey, metaKey } = event
  const isUp = key === 'ArrowUp'
  const isModified = isMacOS() ? altKey && shiftKey && !ctrlKey : ctrlKey && !altKey
  const isMeant = isModified && !metaKey && (isUp || key === 'ArrowDown')
  const { $anchor, $head } = selection
  if (!isMeant || !(selection instanceof TextSelection) || $head.parent.type.spec.code) return false
  const isAtStart = isUp && !$head.parentOffset
  const beside = doc.resolve(isUp ? $head.before() : $head.after())
  const next = (!isUp || isAtStart) && Selection.findFrom(beside, isUp ? -1 : 1, true)
  const isReached = next && (!shiftKey || cellAround(next.$head)?.pos === cellAround($head)?.pos)
  const place = isReached ? next.$head.start() : isUp ? $head.start() : $head.end()
  const head = doc.resolve(place)
  dispatch(tr.setSelection(new TextSelection(shiftKey ? $anchor : head, head)).scrollIntoView())
  return true
}

const isCell = (node?: ModelNode) => node?.type.spec.tableRole === 'cell'

/** Tiptap would delete an empty last line there, and a key that is held down go on in the next cell. */
const isAtCellEnd = ({ empty, $from }: Selection) =>
  empty && isCell($from.node(-1)) && $from.pos + 1 === $from.end(-1)

/**
 * Up and Down lead to the nearest line of the cell above or below, also from marked words. prosemirror-tables would go to its first
 * letter, where Backspace has nothing to delete, and Chromium to the cell beside.
 */
export function goToLineInNextCell(view: EditorView, event: KeyboardEvent): boolean {
  const { key, shiftKey, ctrlKey, altKey, metaKey } = event
  const { selection, doc } = view.state
  const isDown = key === 'ArrowDown'
  if (!(isDown || key === 'ArrowUp') || shiftKey || ctrlKey || altKey || metaKey) return false
  const { empty, to } = selection
  const $place = isDown ? selection.$to : selection.$from
  const $cell = cellAround($place)
  if (!$cell || !(selection instanceof TextSelection)) return false
  if (!empty) view.dispatch(view.state.tr.setSelection(new TextSelection($place)))
  // Where a whole line is marked, the selection ends in the next one already.
  if (!empty && isDown && view.coordsAtPos(to - 1, 1).bottom <= view.coordsAtPos(to, 1).top)
    return true
  const $next = nextCell($cell, 'vert', isDown ? 1 : -1)
  const isLastLine =
    nearestText($cell, !isDown).$head.sameParent($place) &&
    view.endOfTextblock(isDown ? 'down' : 'up')
  if (!$next || !isLastLine) return false
  const line = nearestText($next, isDown)
  const { top, bottom } = view.coordsAtPos(line.head)
  const { left } = view.coordsAtPos($place.pos)
  const found = view.posAtCoords({ left, top: (top + bottom) / 2 })
  const $found = found && doc.resolve(found.pos)
  const isThere = $found && cellAround($found)?.pos === $next.pos
  const reached = isThere ? Selection.near($found) : line
  view.dispatch(view.state.tr.setSelection(reached).scrollIntoView())
  return true
}

/**
 * With Shift, an arrow never leaves the table where the selection began. From the text beside a table, Up and Down stop at its
 * edge, also when they are held down, and then go on from row to row.
 */
export function selectByArrow(view: EditorView, event: KeyboardEvent): boolean {
  const { selection, doc, tr } = view.state
  const { key, shiftKey, ctrlKey, altKey, metaKey, repeat } = event
  if (!shiftKey || metaKey || !key.startsWith('Arrow')) return false
  const isHorizontal = /Left|Right/.test(key)
  const side = /Left|Up/.test(key) ? -1 : 1
  const isPlain = !ctrlKey && !altKey
  const select = (reached: Selection) => {
    view.dispatch(tr.setSelection(reached).scrollIntoView())
    return true
  }
  const selectCells = ($anchor: ResolvedPos, $cell: ResolvedPos) => {
    const $next = isPlain && nextCell($cell, isHorizontal ? 'horiz' : 'vert', side)
    if ($next) return select(new CellSelection($anchor, $next))
    // At the table's edge, the cell's last line is selected to its end.
    const { $head } = selection
    const isText = selection instanceof TextSelection && !isHorizontal
    const end = side > 0 ? $head.end() : $head.start()
    return !isText || select(TextSelection.create(doc, selection.anchor, end))
  }
  if (selection instanceof CellSelection)
    return selectCells(selection.$anchorCell, selection.$headCell)
  if (!(selection instanceof TextSelection) || !(isHorizontal || isPlain)) return false

  const { $anchor, $head } = selection
  const $cell = cellAround($head)
  const isInRow = !!$cell && selection instanceof WordsAndRows
  const isRightToLeft = isHorizontal && directionAt(view, $head) === 'rtl'
  const way = isRightToLeft ? -side : side
  const $line = isInRow ? $cell : $head
  const next = Selection.findFrom(doc.resolve(way > 0 ? $line.after() : $line.before()), way, true)
  const end = way > 0 ? $head.end() : $head.start()
  // Within a cell, or outside of tables, Chromium knows the way.
  const isWithin = next ? cellAround(next.$head)?.pos === $cell?.pos : !$cell
  const isAtEnd = isHorizontal ? $head.pos === end : view.endOfTextblock(side > 0 ? 'down' : 'up')
  if (isWithin || !(isInRow || isAtEnd)) return false
  const cellEnd = $cell && $cell.pos + $cell.nodeAfter!.nodeSize
  const leavesCell = $cell && !(next && next.head > $cell.pos && next.head < cellEnd!)
  if (leavesCell && !isInRow) return selectCells($cell, $cell)
  if (isHorizontal) return true
  const isBack = way * ($anchor.pos - $head.pos) > 0
  const goesOn = isInRow || isBack || (besideTables.has(selection) && !repeat)
  const reached = TextSelection.create(doc, $anchor.pos, next && goesOn ? next.head : end)
  if (!goesOn) besideTables.add(reached)
  return select(reached)
}

const directionAt = (view: EditorView, $place: ResolvedPos) =>
  getComputedStyle(view.nodeDOM($place.before()) as Element).direction

/** By mouse too, a selection that comes from outside and reaches only a table's edge ends beside it. No word there was passed. */
function endBesideTable({ state: { doc } }: EditorView, $anchor: ResolvedPos, $head: ResolvedPos) {
  const side = $anchor.pos < $head.pos ? 1 : -1
  const rows = rowsAt($head, $anchor.sharedDepth($head.pos), side)
  const edge = rows && Selection.findFrom(doc.resolve(side > 0 ? rows.from : rows.to), side, true)
  if (edge?.head !== $head.pos) return null
  const selection = TextSelection.between($anchor, rows!.$beside)
  besideTables.add(selection)
  return selection
}

const besideTables = new WeakSet<Selection>()

/** Whether the user has selected the end of the last line too, as far as the table below it. */
export const reachesTable = (selection: Selection) =>
  besideTables.has(selection) && selection.anchor < selection.head

/** The first or the last place in a cell. */
function nearestText({ doc, pos, nodeAfter }: ResolvedPos, isFirst: boolean): Selection {
  const end = isFirst ? pos + 1 : pos + nodeAfter!.nodeSize - 1
  return Selection.near(doc.resolve(end), isFirst ? 1 : -1)
}

function findPlace(view: EditorView) {
  goToActiveCell(view)
  leaveObject(view)
}

/**
 * Who clicks into an object that looks like text believes to type there, but has selected the whole, which a letter would
 * replace. It goes to the text behind it, before it at the end, or into a new paragraph, as beside notes in markdown.
 */
export function leaveObject(view: EditorView) {
  const { selection, tr, schema } = view.state
  if (!(selection instanceof NodeSelection) || !selection.node.isAtom) return
  const object = view.nodeDOM(selection.from) as Element
  if (!object.matches(LIKE_TEXT) && !object.querySelector(LIKE_TEXT)) return
  const { $from, $to, node } = selection
  const isNote = node.isBlock && object.matches('.source')
  const place = !isNote && (Selection.findFrom($to, 1, true) ?? Selection.findFrom($from, -1, true))
  if (place) return view.dispatch(tr.setSelection(place))
  const line = $from.index() ? $from.pos : $to.pos
  tr.insert(line, schema.nodes.paragraph!.create())
  view.dispatch(tr.setSelection(TextSelection.create(tr.doc, line + 1)))
}

/**
 * A click on a note's number or behind it puts the selection's end at that of the number's own span, from where Chromium would
 * go to the end of another line. Behind a tab it would stay, as that is a line of its own to Chromium, and so it starts behind the
 * first letter that is none. Anywhere else the caret must stay: set anew at a line's end, it would be in the next line.
 */
function leaveSpan(view: EditorView, { shiftKey }: KeyboardEvent) {
  const selection = getSelection()!
  const { focusNode: node, focusOffset, isCollapsed } = selection
  const { head, $head } = view.state.selection
  const isBehindTab = !!node?.parentElement?.matches('.tab') && head < $head.end()
  const isAtSpanEnd = node instanceof HTMLSpanElement && focusOffset === node.childNodes.length
  if (!isBehindTab && !isAtSpanEnd) return
  const nameOf = ({ type }: ModelNode) => (type.name === 'hardBreak' ? '\n' : ' ')
  const rest = $head.parent.textBetween($head.parentOffset, $head.parent.content.size, '', nameOf)
  const passed = isBehindTab ? /^\t*[^\n]?/.exec(rest)![0].length : 0
  const place = view.domAtPos(head + passed, 1)
  if (isCollapsed && !(isBehindTab && shiftKey)) selection.collapse(place.node, place.offset)
  else selection.extend(place.node, place.offset)
}

/** To Chromium, the line of a caret right behind a tab begins with that tab. */
function leaveTab(view: EditorView, { shiftKey }: KeyboardEvent) {
  const { head, $head } = view.state.selection
  const before = $head.parent.textBetween(0, $head.parentOffset, '', ' ')
  const [tabs] = /\t*$/.exec(before)!
  if (!tabs) return
  const { node, offset } = view.domAtPos(head - tabs.length, -1)
  const selection = getSelection()!
  if (shiftKey) selection.extend(node, offset)
  else selection.collapse(node, offset)
}

/**
 * In a blank line Home has nowhere to go, and Chromium keeps the column that the caret came from: Shift+Down would then
 * select words of the next line too.
 */
function forgetColumn({ state: { selection } }: EditorView) {
  const { anchorNode, anchorOffset } = getSelection()!
  if (selection.empty && !selection.$from.parent.content.size)
    getSelection()!.collapse(anchorNode, anchorOffset)
}

/** Enter is typed like a letter, but both editors take it before `keysAsMeant`. */
export function enterInActiveCell(view: EditorView, { key }: KeyboardEvent): boolean {
  if (key === 'Enter') goToActiveCell(view)
  return false
}

/**
 * As in a workbook, what is typed over several cells is for that where the selection began, and over rows and the words beside
 * them for these words. The others keep theirs.
 */
function goToActiveCell({ state: { selection, tr }, dispatch }: EditorView) {
  if (selection instanceof CellSelection)
    dispatch(tr.setSelection(new CellSelection(selection.$anchorCell)))
  if (selection instanceof WordsAndRows) dispatch(tr.setSelection(selection.words))
}

/**
 * What was cut can be pasted back at once. prosemirror-tables would go to the cell where the selection ended. The gap beside a
 * short row takes no caret. The cut itself is changed, and no transaction added behind it, so that redo leads there, too.
 */
function goToFirstCutCell(change: Transaction, { selection }: EditorState): boolean {
  if (change.getMeta('uiEvent') !== 'cut' || !(selection instanceof CellSelection)) return true
  const cells = selection.ranges.filter(({ $from }) => !isGap($from.parent))
  const start = Math.min(...cells.map(({ $from }) => $from.pos))
  if (cells.length) change.setSelection(Selection.near(change.doc.resolve(start)))
  return true
}

/**
 * As on a link. ProseMirror would select the whole paragraph, which the next letter replaces. Selected text that is clicked is
 * still selected here, and would be replaced too.
 */
function clickWithCtrl({ state, dispatch }: EditorView, position: number, event: MouseEvent) {
  if (!event.ctrlKey && !event.metaKey) return false
  const { selection, doc, tr } = state
  const isText = !selection.empty && !(selection instanceof NodeSelection)
  if (isText && !event.shiftKey) dispatch(tr.setSelection(Selection.near(doc.resolve(position))))
  return true
}

/**
 * prosemirror-tables would select the cell, which a Word file can't paste over, and which stays selected in markdown. In code,
 * ProseMirror would select all lines.
 */
function selectText({ state, dispatch }: EditorView, position: number, node: ModelNode): boolean {
  const { doc, tr } = state
  const $click = doc.resolve(position)
  let [start, end] = [$click.start(), $click.end()]
  if (node.type.name === 'codeBlock') {
    const { parentOffset, parent } = $click
    start += parent.textContent.lastIndexOf('\n', parentOffset - 1) + 1
    end = start + parent.textContent.slice(start - $click.start()).search(/\n|$/)
  } else if (!isCell(node)) return false
  dispatch(tr.setSelection(TextSelection.between(doc.resolve(start), doc.resolve(end))))
  return true
}
