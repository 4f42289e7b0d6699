/** Runs one function for an agent's tool in the editor's own world. The main process sends this bundle with each call. */
import type { SheetsAgent } from '../editor-agents'
import type { PageFunctions } from '../page-calls'
import { nativeDocumentPage } from './native-document.page'
import { richTextPage } from './rich-text.page'
import { textAreaPage } from './text-area.page'

/** JSON text: in an object literal, a key named `__proto__` would set the prototype. */
declare const scriptArgument: string
declare function sendAnswer(answer: unknown): void

const NOT_READY = { error: 'EDITOR_NOT_READY' } as const
const sheets = (window as { orvoOfficeAgentSheets?: Partial<SheetsAgent> }).orvoOfficeAgentSheets

const PAGE_FUNCTIONS: PageFunctions = {
  richTextPage,
  textAreaPage,
  nativeDocumentPage,
  nativeSheetPage: async input => sheets?.nativeCommand?.(input) ?? NOT_READY,
  sheetCall: async ({ op, input }) =>
    (op === 'read' ? sheets?.read?.(input) : sheets?.write?.(input)) ?? NOT_READY,
  prepareCsvSave: async () => (await sheets?.prepareCsvSave?.()) ?? 'not-ready',
  cancelCsvSave: async () => void (await sheets?.cancelCsvSave?.()),
}

const { name, input }: { name: keyof PageFunctions; input: never } = JSON.parse(scriptArgument)
sendAnswer(PAGE_FUNCTIONS[name](input))
