/** Copies and pastes as Excel does, where Univer by itself would be late or lose some of it. */
import type { IStyleData } from '@univerjs/core'
import {
  IClipboardInterfaceService,
  ISheetClipboardService,
  LexerTreeBuilder,
  SheetClipboardController,
} from '@univerjs/preset-sheets-core'
import { cellsIn, type Grid, type Mutation, SET_CELLS } from './grid.page'

const DEFAULT_PASTE = 'default-paste'
/** Holds the copied formulas, for another workbook. */
const FORMULAS = 'data-formulas'
const TEXT_FORMAT = '@'
/** Marks the style of a text cell between Univer's own steps. */
const TEXT_MARK = 'text-cell:1;'

const BLOCKS = `address, article, aside, blockquote, center, dd, div, dl, dt, figcaption, figure, footer, form, h1, h2,
  h3, h4, h5, h6, header, hr, li, main, nav, ol, p, pre, section, ul`
const PREFORMATTED = /(?<=<pre\b[^>]*>)[\s\S]*?<\/pre>/gi

/** The parts of Univer's clipboard that are replaced here. */
interface Clipboard {
  _pasteHTML(html: string, type: string, formulas: unknown, target: unknown): Promise<boolean>
  _pastePlainText(text: string, type: string, target: unknown): Promise<boolean>
  _htmlToUSM: {
    /** The rules of further line breaks, for the HTML of some programs. */
    _afterProcessRules: unknown[]
    convert(html: string): unknown
    process(parent: Node | null, nodes: NodeListOf<Node>, ...rest: unknown[]): void
    _getMsoNumfmtForNode(node: Element): string | undefined
    _getStyle(node: Element, inherited: string): string
    _getCellStyleData(style?: string): IStyleData
  }
}

/**
 * Univer would use the browser's asynchronous clipboard. A paste could then bring the copy before the last one, and
 * end while the user types on, in a cell that it would leave.
 */
export function copyAndPasteAtOnce({ injector }: Grid) {
  injector.get(IClipboardInterfaceService).write = async (text, html, more = {}) => {
    const [formulas = ''] = Object.values(more)
    const table = `<table ${FORMULAS}="${new URLSearchParams({ formulas })}"`
    const onCopy = (event: ClipboardEvent) => {
      event.preventDefault()
      event.stopImmediatePropagation()
      event.clipboardData!.setData('text/plain', text)
      event.clipboardData!.setData(
        'text/html',
        html.replace('<table', () => table),
      )
    }
    addEventListener('copy', onCopy, true)
    document.execCommand('copy')
    removeEventListener('copy', onCopy, true)
  }

  Object.assign(injector.get(SheetClipboardController), {
    _readFormulaClipboardPayload: async () => {},
  })
  const clipboard = injector.get(ISheetClipboardService) as unknown as Clipboard
  const paste = clipboard._pasteHTML.bind(clipboard)
  clipboard._pasteHTML = (html, type, _, target) => {
    const stored = RegExp(`${FORMULAS}="([^"]*)"`).exec(html)?.[1]
    return paste(html, type, new URLSearchParams(stored).get('formulas'), target)
  }
}

/**
 * Over a formula, Univer would paste a value without its type, so that TRUE became 1. And it would make further copies
 * of a formula from the first one, in which references may have left the sheet.
 */
export function pasteWholeCells({ injector }: Grid) {
  const lexer = injector.get(LexerTreeBuilder)
  for (const hook of injector.get(ISheetClipboardService).getClipboardHooks()) {
    const paste = hook.onPasteCells?.bind(hook)
    if (!paste) continue
    hook.onPasteCells = (from, to, source, payload) => {
      const steps = paste(from, to, source, payload)
      for (const { id, params } of steps.redos) {
        if (id !== SET_CELLS) continue
        const { cellValue } = params as Mutation
        source.forValue((down, across, { f, t }) => {
          const [row, column] = [to.range.rows[down]!, to.range.cols[across]!]
          const cell = cellValue?.[row]?.[column]
          if (cell?.si && f && from) {
            const { rows, cols } = from.range
            const [sourceRow, sourceColumn] = [
              rows[down % rows.length]!,
              cols[across % cols.length]!,
            ]
            cell.f = lexer.moveFormulaRefOffset(f, column - sourceColumn, row - sourceRow)
            cell.si = null
          } else if (cell?.f === null && cell.v !== null) cell.t ??= t
        })
      }
      return steps
    }
  }
}

export function pasteAsExcel({ injector, commands }: Grid) {
  const clipboard = injector.get(ISheetClipboardService) as unknown as Clipboard
  keepTextCells(clipboard._htmlToUSM)
  keepLines(clipboard._htmlToUSM)

  // A plain text has no formats, so the cells keep theirs. All its lines and tabs count, also when only values are pasted.
  const paste = clipboard._pastePlainText.bind(clipboard)
  let isPlainText = false
  clipboard._pastePlainText = async (text, _, target) => {
    isPlainText = true
    try {
      return await paste(text, DEFAULT_PASTE, target)
    } finally {
      isPlainText = false
    }
  }
  commands.beforeCommandExecuted(({ id, params }) => {
    if (id !== SET_CELLS || !isPlainText) return
    const mutation = params as Mutation & { isOverrideStyle?: boolean }
    const cells = Array.from(cellsIn(mutation.cellValue), ([, , cell]) => cell)
    const plain = cells.filter(cell => cell?.s === null)
    // Formulas that the paste replaces are cleared before, by a mutation of their own.
    if (!plain.length && !mutation.isOverrideStyle) return
    isPlainText = false // the next mutation may be an undo of the paste, which has to restore formats
    mutation.isOverrideStyle = false
    for (const cell of plain) delete cell!.s
  })
}

/** Excel says only by the number format that a cell is a text, for which Univer would still read "007" as 7. */
function keepTextCells(reader: Clipboard['_htmlToUSM']) {
  const formatOf = reader._getMsoNumfmtForNode.bind(reader)
  const styleOf = reader._getStyle.bind(reader)
  const readStyle = reader._getCellStyleData.bind(reader)
  const isText = (node: Element) => formatOf(node) === TEXT_FORMAT
  Object.assign(reader, {
    _getMsoNumfmtForNode: node => (isText(node) ? undefined : formatOf(node)),
    _getStyle: (node, inherited) => styleOf(node, inherited) + (isText(node) ? TEXT_MARK : ''),
    _getCellStyleData: style =>
      style?.endsWith(TEXT_MARK)
        ? { ...readStyle(style), n: { pattern: TEXT_FORMAT } }
        : readStyle(style),
  } satisfies Partial<typeof reader>)
}

/** Univer knows no other line break than `<br>`, and would join a list's entries to one word. */
function keepLines(reader: Clipboard['_htmlToUSM']) {
  const convert = reader.convert.bind(reader)
  const process = reader.process.bind(reader)
  Object.assign(reader, {
    convert: html =>
      convert(html.replace(PREFORMATTED, text => text.replace(/\r?\n(?!<\/pre>)/gi, '<br>'))),
    process(parent, nodes, ...rest) {
      if (!parent && nodes[0]) {
        reader._afterProcessRules = []
        breakLines(nodes[0].parentNode!)
      }
      process(parent, nodes, ...rest)
    },
  } satisfies Partial<typeof reader>)
}

/** Each block gets lines of its own. Those in a table's cell stay in the cell. */
function breakLines(root: ParentNode) {
  let last: Text | undefined
  let isBreakDue = false
  breakWithin(root)

  function breakWithin(parent: ParentNode) {
    for (const node of [...parent.childNodes]) {
      if (node instanceof Text) addText(node)
      else if (node instanceof HTMLTableElement) {
        endLine()
        for (const cell of node.querySelectorAll('td, th'))
          if (cell.querySelector(BLOCKS)) breakLines(cell)
      } else if (node instanceof HTMLBRElement) {
        addBreakBefore(node)
        last = undefined
      } else if (node instanceof Element) {
        const isBlock = node.matches(BLOCKS)
        if (isBlock) endLine()
        breakWithin(node)
        if (isBlock) endLine()
      }
    }
  }

  function addText(text: Text) {
    if (/^ *$/.test(text.data)) {
      // Univer would drop a space between two words.
      if (last) last.data += text.data
      return text.remove()
    }
    addBreakBefore(text)
    if (!last) text.data = text.data.trimStart()
    last = text
  }

  function addBreakBefore(node: ChildNode) {
    if (isBreakDue) node.before(document.createElement('br'))
    isBreakDue = false
  }

  function endLine() {
    if (last) last.data = last.data.trimEnd()
    isBreakDue ||= !!last
    last = undefined
  }
}
