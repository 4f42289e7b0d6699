/** Pastes what other programs have copied as Excel does, where Univer by itself would lose some of it. */
import type { IStyleData } from '@univerjs/core'
import { ISheetClipboardService } from '@univerjs/preset-sheets-core'
import { cellsIn, type Grid, type Mutation, SET_CELLS } from './grid.page'

const DEFAULT_PASTE = 'default-paste'
const TEXT_FORMAT = '@'
/** Marks the style of a text cell between Univer's own steps. */
const TEXT_MARK = 'text-cell:1;'

/** The parts of Univer's clipboard that are replaced here. */
interface Clipboard {
  _pastePlainText(text: string, type: string, target: unknown): Promise<boolean>
  _htmlToUSM: {
    _getMsoNumfmtForNode(node: Element): string | undefined
    _getStyle(node: Element, inherited: string): string
    _getCellStyleData(style?: string): IStyleData
  }
}

export function pasteAsExcel({ injector, commands }: Grid) {
  const clipboard = injector.get(ISheetClipboardService) as unknown as Clipboard
  keepTextCells(clipboard._htmlToUSM)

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
  commands.beforeCommandExecuted(({ id, params }, options) => {
    if (id !== SET_CELLS || !isPlainText || options?.applyFormulaCalculationResult) return
    isPlainText = false // the next mutation may be an undo of the paste, which has to restore formats
    const mutation = params as Mutation & { isOverrideStyle?: boolean }
    mutation.isOverrideStyle = false
    for (const [, , cell] of cellsIn(mutation.cellValue)) if (cell?.s === null) delete cell.s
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
  } satisfies typeof reader)
}
