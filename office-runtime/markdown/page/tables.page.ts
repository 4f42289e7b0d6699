/** Tables as markdown has them: the first row is the heading, a cell is one line, and a column has one alignment. */
import type { Command } from '@tiptap/core'
import { Table, TableCell, TableRow } from '@tiptap/extension-table'
import { Fragment, type Node as ModelNode, Slice } from '@tiptap/pm/model'
import { type EditorState, Plugin, TextSelection } from '@tiptap/pm/state'
import { isInTable } from '@tiptap/pm/tables'
import { fitMergedCells } from '../../page/pasted-table.page'
import { tableSelection } from '../../page/table-selection'
import { pasteCells } from './pasted-cells.page'

const LEFT_OUT = /^(mergeCells|splitCell|mergeOrSplit|toggleHeader.*|setCellAttribute)$/
/**
 * An agent may ask for a table of any size, and the merged cells and short rows of a pasted one may add as many: a huge one
 * would hang the editor with its draft.
 */
const MAX_NEW_CELLS = 10_000
const ALIGNMENTS = ['left', 'center', 'right']
const CELLS = 'td, th'
const BLOCKS = `hr, p, div, pre, blockquote, ul, ol, li, h1, h2, h3, h4, h5, h6, table, tbody, thead, tr, ${CELLS}`

const fixed = (value: unknown) => ({ default: value, rendered: false, parseHTML: () => value })

const Cell = TableCell.extend({
  content: 'paragraph',
  addAttributes: () => ({
    colspan: fixed(1),
    rowspan: fixed(1),
    colwidth: fixed(null),
    align: {
      default: null,
      renderHTML: ({ align }) => ({ align }),
      parseHTML: cell =>
        ALIGNMENTS.find(it => it === (cell.getAttribute('align') ?? cell.style.textAlign)),
    },
  }),
  parseHTML: () => [{ tag: 'td' }, { tag: 'th' }],
})

const Grid = Table.extend({
  addCommands() {
    const commands = this.parent!()
    return {
      ...Object.fromEntries(Object.entries(commands).filter(([name]) => !LEFT_OUT.test(name))),
      insertTable:
        ({ rows = 3, cols = 3 } = {}): Command =>
        props =>
          !isInTable(props.state) &&
          [rows, cols, rows * cols].every(count => count >= 1 && count <= MAX_NEW_CELLS) &&
          commands.insertTable!({ rows, cols, withHeaderRow: false })(props),
    }
  },

  addKeyboardShortcuts() {
    // As in the word processor, a new line in the cell. Tab goes to the next one.
    const Enter = () => {
      const { commands, state } = this.editor
      const { $from, $to } = state.selection
      const isInCell =
        state.selection instanceof TextSelection && $from.sameParent($to) && isInTable(state)
      return isInCell ? commands.setHardBreak() : commands.goToNextCell()
    }
    return { ...this.parent?.(), Enter }
  },

  addProseMirrorPlugins() {
    let dropTarget: Element | undefined
    const tidy = new Plugin({
      appendTransaction: (_, before, after) => alignColumns(before, after),
      props: {
        transformPastedHTML: flattenPastedCells,
        // A drop lands under the pointer, a paste at the caret.
        handleDOMEvents: {
          drop(_, { target }) {
            dropTarget = target as Element
          },
          paste() {
            dropTarget = undefined
          },
        },
        transformPasted: (slice, { state }) =>
          (dropTarget ? dropTarget.closest('td') : isInTable(state))
            ? asOneLine(slice, state, !dropTarget)
            : withClosedTable(slice),
      },
    })
    const [, ...others] = this.parent!()
    const pasting = new Plugin({ props: { handlePaste: pasteCells } })
    return [pasting, tableSelection(), ...others, tidy]
  },

  // ProseMirror takes the places beside and behind Tiptap's own view for those before its first cell.
  addNodeView: () => null,
  // Other programs show its lines by this attribute, and take it for a table by them.
  renderHTML: () => ['table', { border: 1 }, ['tbody', 0]],
})

export const TABLES = [Grid, TableRow.extend({ content: 'tableCell*' }), Cell]

/** New and pasted cells take the alignment of their column. */
function alignColumns(before: EditorState, { doc, tr }: EditorState) {
  const from = before.doc.content.findDiffStart(doc.content)
  if (from === null) return null
  const to = Math.max(from, before.doc.content.findDiffEnd(doc.content)!.b)
  doc.nodesBetween(from, to, (table, start) => {
    if (table.type.name !== 'table') return !table.isTextblock
    const aligns: (string | null)[] = []
    for (const row of table.children) {
      for (const [column, cell] of row.children.entries()) aligns[column] ??= cell.attrs.align
    }
    table.descendants((cell, offset, _row, column) => {
      if (cell.type.name !== 'tableCell') return true
      const align = aligns[column]
      if (cell.attrs.align !== align) tr.setNodeAttribute(start + 1 + offset, 'align', align)
      return false
    })
    return false
  })
  return tr.docChanged ? tr : null
}

/** Merged cells are taken apart, and the blocks of a cell become lines of one paragraph. */
function flattenPastedCells(html: string): string {
  if (!/<table/i.test(html)) return html
  const { body } = new DOMParser().parseFromString(html, 'text/html')
  // A single copied cell is its text.
  const [cell, more] = body.querySelectorAll(CELLS)
  if (!more && cell?.textContent.trim() === body.textContent.trim()) {
    cell.closest('table')!.replaceWith(...cell.childNodes)
  }
  for (const outer of body.querySelectorAll(CELLS)) {
    separateBlocks(outer)
    // An empty one, such as a line across, still keeps words apart.
    for (const block of outer.querySelectorAll(BLOCKS))
      block.replaceWith(...(block.hasChildNodes() ? block.childNodes : [' ']))
  }
  // HTML shows no line after a last break, and many programs fill empty cells with one.
  for (const cell of body.querySelectorAll(':is(td, th):has(br)'))
    cell.innerHTML = cell.innerHTML.replace(/<br[^>]*>(?=(\s|<\/[^>]+>)*$)/, '')
  for (const table of body.querySelectorAll('table')) {
    if (fitMergedCells(table) > MAX_NEW_CELLS) table.replaceWith(...paragraphsOf(table))
    else splitMergedCells([...table.rows])
  }
  return body.innerHTML
}

/** A page shows blocks below each other, but some side by side, such as a picture and a name. */
function separateBlocks(cell: Element) {
  const walker = document.createTreeWalker(cell, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT)
  let last: Node | undefined
  while (walker.nextNode()) {
    const node = walker.currentNode
    const isBreak = node.nodeName === 'BR'
    if (!isBreak && node.nodeName !== 'IMG' && !node.nodeValue?.trim()) continue
    if (last) separate(last, node)
    // In HTML a break at the end of a block begins no further line.
    last = isBreak ? undefined : node
  }
}

function separate(last: Node, next: Node) {
  let [above, below] = [last, next]
  while (!below.parentNode!.contains(last)) below = below.parentNode!
  const parent = below.parentElement!
  while (above.parentNode !== parent) above = above.parentNode!
  const blocks = [above, below].filter(
    node => node instanceof HTMLElement && (node.matches(BLOCKS) || node.querySelector(BLOCKS)),
  ) as HTMLElement[]
  if (!blocks.length) return
  const { display, flexDirection } = parent.style
  const isRow = parent.nodeName === 'TR' || (/flex$/.test(display) && !/^col/.test(flexDirection))
  const isBeside = isRow || blocks.every(({ style }) => style.display.startsWith('inline'))
  parent.insertBefore(isBeside ? new Text(' ') : document.createElement('br'), below)
}

/** One for each row that says something. */
function paragraphsOf(table: HTMLTableElement): HTMLElement[] {
  const paragraphs = Array.from(table.rows, row => {
    const paragraph = document.createElement('p')
    for (const cell of row.cells) paragraph.append(...cell.childNodes, ' ')
    return paragraph
  })
  return paragraphs.filter(paragraph => paragraph.textContent.trim())
}

function splitMergedCells(rows: HTMLTableRowElement[]) {
  for (let column = 0; rows.some(row => row.cells[column]); column++) {
    for (const [index, row] of rows.entries()) {
      const cell = row.cells[column]
      if (!cell) continue
      const below = rows[index + 1]
      if (cell.rowSpan > 1 && below) {
        const { colSpan, rowSpan } = cell
        const filler = below.insertCell(Math.min(column, below.cells.length))
        Object.assign(filler, { colSpan, rowSpan: rowSpan - 1 })
      }
      if (cell.colSpan > 1) row.insertCell(column + 1).colSpan = cell.colSpan - 1
    }
  }
}

/** Open at its end, a table would take up the words in front of which it is pasted. */
const withClosedTable = (slice: Slice): Slice =>
  slice.content.childCount > 1 && slice.content.lastChild!.type.name === 'table'
    ? new Slice(slice.content, slice.openStart, 0)
    : slice

/** Blocks put into a cell would split the table. Pasted cells fill the grid, dropped ones can't. */
function asOneLine(slice: Slice, { schema }: EditorState, isPasted: boolean): Slice {
  const { content } = slice
  const role = content.firstChild?.type.spec.tableRole
  if (isPasted && (role === 'row' || (role && content.childCount === 1))) return slice
  const line: ModelNode[] = []
  content.descendants(node => {
    if (node.isTextblock && line.length) line.push(schema.text(' '))
    else if (node.isInline) line.push(node)
    return !node.isInline
  })
  return new Slice(Fragment.fromArray(line), 0, 0)
}
