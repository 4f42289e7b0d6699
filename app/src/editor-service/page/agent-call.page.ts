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
/**
 * What agents read goes through the main process. A document can hold a name of any length, and many links can share one
 * long address, of which each gets a copy.
 */
const MAX_ANSWER_LENGTH = 20_000_000
const TOO_LONG = { error: 'INVALID_ARGUMENT', detail: '文档内容太多，无法读取' } as const
/** Their answers are always sent: a refusal would say that nothing was written. */
const WRITES = ['write', 'replace', 'undo', 'execute']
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

const { name, input }: { name: keyof PageFunctions; input?: { op: string } } =
  JSON.parse(scriptArgument)
sendAnswer(answerWithinLimit())

async function answerWithinLimit() {
  const answer = await PAGE_FUNCTIONS[name](input as never)
  if (input && WRITES.includes(input.op)) return answer
  return JSON.stringify([answer]).length > MAX_ANSWER_LENGTH ? TOO_LONG : answer
}
