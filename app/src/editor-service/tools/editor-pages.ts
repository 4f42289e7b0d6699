/** Runs the functions of ../page in an editor's page, where a change shows at once and enters the editor's history. */
import path from 'node:path'
import { waitForReload } from '../../documents/office-preview/view-script'
import { whilePageLives } from '../../lib/page-life'
import { pageScript } from '../../lib/page-script'
import { withTimeLimit } from '../../lib/time-limit'
import type { PageFunctions, SheetCall, TextInput, TextResult } from '../page-calls'
import { accepted, failure } from './failures'
import type { View } from './views'

const BUNDLE = path.join(__dirname, '..', 'page', 'agent-call.page.js')
/** For a page that hangs. */
const PAGE_CALL_LIMIT_MS = 60_000

/** Rejects when the page is gone, the function throws or no answer comes. */
export async function runInPage<Name extends keyof PageFunctions>(
  { page }: View,
  name: Name,
  ...[input]: Parameters<PageFunctions[Name]>
): Promise<Awaited<ReturnType<PageFunctions[Name]>>> {
  await waitForReload(page)
  const script = pageScript(BUNDLE, JSON.stringify({ name, input }))
  const answer = page.executeJavaScript(`new Promise(sendAnswer => ${script})`, true)
  return withTimeLimit(whilePageLives(page, answer), PAGE_CALL_LIMIT_MS, () => {
    throw new Error('the editor did not answer')
  })
}

export async function askTextPage<Input extends TextInput>(view: View, input: Input) {
  const name = view.kind === 'text' ? 'textAreaPage' : 'richTextPage'
  const kind = view.kind === 'markdown' ? 'md' : view.kind
  const answer = await runInPage(view, name, { ...input, kind }).catch(() => {
    throw failure('EDITOR_NOT_READY', '编辑器页面暂时无法访问')
  })
  return accepted(answer) as TextResult<Input>
}

export async function askSheetsPage(view: View, call: SheetCall) {
  const answer = await runInPage(view, 'sheetCall', call).catch(() => {
    throw failure('EDITOR_NOT_READY', '表格页面暂时无法访问')
  })
  return accepted(answer)
}
