/** The checks with which every tool begins. An agent knows a document only by its `fileId`, the id of its view. */
import type {
  OfficePreviewManager,
  OfficeViewRecord,
  ViewKind,
} from '../../documents/office-preview/contracts'
import { isUserAsked } from '../../documents/office-preview/draft-question'
import type { Fields } from '../../lib/values'
import { EditorToolError } from '../tool'
import { failure, invalidArgument } from './failures'

// biome-ignore lint/suspicious/noControlCharactersInRegex: these are the characters that no Office file can hold
const UNWRITABLE = /[\0-\x08\v\f\x0e-\x1f\ufffe\uffff]/

const ASKED = '用户正在决定是否保存此文件，文件没有改动'

export type Editors = Pick<
  OfficePreviewManager,
  | 'editorHasUnsavedChanges'
  | 'editorRecord'
  | 'editorSlidesAgent'
  | 'listEditors'
  | 'markAgentWrite'
  | 'saveEditor'
>

export type View = OfficeViewRecord

/** The kinds that a group of tools serves, and how the agent is told of them. */
export interface KindGroup {
  kinds: ViewKind[]
  label: string
}

export function requireFileId({ fileId }: Fields): string {
  if (typeof fileId === 'string' && fileId) return fileId
  throw invalidArgument('fileId 必填，取 get_pool_status 返回的 fileId')
}

export function requireReady(manager: Editors, fileId: string): View {
  const view = requireOpen(manager, fileId)
  if (view.state !== 'ready') throw failure('EDITOR_NOT_READY')
  return view
}

/**
 * Also refuses before anything changes: while the user is being asked about the document, and arguments with a text that
 * couldn't be saved as it is.
 */
export function requireEditable(manager: Editors, args: Fields): View {
  const fileId = requireFileId(args)
  if (requireOpen(manager, fileId).mode !== 'edit') throw failure('READ_ONLY_VIEW')
  const view = requireReady(manager, fileId)
  if (isUserAsked(view.page)) throw failure('EDITOR_BUSY', ASKED)
  if (isWritable(args, view)) return view
  throw invalidArgument('文字里有文件无法保存的字符（控制字符或半个表情符号），请去掉后再试')
}

export function requireKind(view: View, { kinds, label }: KindGroup): View {
  if (kinds.includes(view.kind)) return view
  throw invalidArgument(`该工具只用于${label}，当前文件格式是 ${view.kind}`)
}

function isWritable(value: unknown, view: View): boolean {
  if (typeof value === 'object' && value)
    return Object.values(value).every(one => isWritable(one, view))
  if (typeof value !== 'string') return true
  // On slides it is a line break within a paragraph.
  const text = view.kind === 'pptx' ? value.replaceAll('\v', '\n') : value
  return text.isWellFormed() && !(view.kind === 'text' ? /\0/ : UNWRITABLE).test(text)
}

function requireOpen(manager: Editors, fileId: string): View {
  const view = manager.editorRecord(fileId)
  if (view) return view
  throw new EditorToolError(
    'FILE_NOT_OPEN',
    '文件已关闭或 fileId 不存在，请让用户重新打开文件后再选中',
  )
}
