/** How the document tools refuse. Each message tells the agent what to do next. */
import { isRecord, textOf } from '../../lib/values'
import type { Refusal } from '../editor-agents'
import { EditorToolError } from '../tool'

const PAGE_ERRORS = {
  EDITOR_NOT_READY: '编辑器还在加载，请稍后重试',
  READ_ONLY_VIEW: '文件处于预览模式，请让用户切换到编辑后再试',
  EDITOR_BUSY: '用户正在输入，请稍后重试',
  ANCHOR_OUT_OF_RANGE: '位置超出文档范围，请重新读取或让用户重新选中',
  STALE_SELECTION: '选区内容已变化（用户改过或位置已移动），请让用户重新选中后再试，不要自己猜位置',
  OVERLAPPING_EDITS: '同一批修改的位置有重叠，请合并成一处后再提交',
  MULTILINE_UNSUPPORTED: '该编辑器不支持换行替换，请去掉换行后再试',
  WRITE_FAILED: '编辑器没有接受这次修改，请让用户确认文件可编辑后重试',
  UNDO_NOT_AVAILABLE: '没有可撤销的 AI 修改（只能撤销最近一次，且编辑器里的撤销记录还在）',
  CHANGED_AFTER_EDIT: '这次 AI 修改之后文件又被改过，不能自动撤销；请让用户在编辑器里手动撤销',
  SHEET_NOT_FOUND: '找不到该工作表，请先用 sheet_read 读取或让用户重新选中',
  RANGE_NOT_LOADED: '该区域还没加载到编辑器，请让用户滚动到该区域或等表格加载完成后再试',
  ELEMENT_NOT_FOUND: '找不到该页或文本框，请先用 slides_read 读取',
  MULTI_CELL_SELECTION:
    '这是 Word 表格的多单元格选区，选区坐标和指纹不能直接用于读写；请用 text_find 在这些单元格里分别定位，用返回的 anchor 和 hash 替换',
  INVALID_ARGUMENT: '参数不合法',
}

const PROTECTED = '文件本身受保护（如限制编辑或数字签名），不能修改，切换到编辑也不行'

type PageErrorCode = keyof typeof PAGE_ERRORS

export function failure(code: PageErrorCode, detail?: string) {
  return new EditorToolError(code, PAGE_ERRORS[code], detail)
}

export function invalidArgument(message: string) {
  return new EditorToolError('INVALID_ARGUMENT', message)
}

/** Names one edit of a request. The index counts from 0. */
export const editPosition = (index: number) => `第 ${index + 1} 处修改`

/** Returns a page's answer, or throws the refusal that it is. */
export function accepted<Answer>(answer: Answer): Exclude<Answer, Refusal> {
  const refusal = pageFailure(answer)
  if (refusal) throw refusal
  return answer as Exclude<Answer, Refusal>
}

function pageFailure(answer: unknown): EditorToolError | undefined {
  if (!isRecord(answer)) return failure('EDITOR_NOT_READY')
  if (!answer.error) return
  const code = String(answer.error)
  const reason = textOf(answer.detail)
  const position = Number.isInteger(answer.index) ? editPosition(Number(answer.index)) : ''
  // The page is asked only in edit mode, so it is the file itself that allows no change.
  if (code === 'READ_ONLY_VIEW') return new EditorToolError(code, PROTECTED)
  // What these messages advise would not help then.
  if (code === 'WRITE_FAILED' && reason) return new EditorToolError(code, reason, position)
  const detail = position && reason ? `${position}（${reason}）` : position || reason
  return failure(
    Object.hasOwn(PAGE_ERRORS, code) ? (code as PageErrorCode) : 'WRITE_FAILED',
    detail,
  )
}
