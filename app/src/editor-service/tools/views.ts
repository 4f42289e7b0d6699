/** The checks with which every tool begins. An agent knows a document only by its `fileId`, the id of its view. */
import type {
  OfficePreviewManager,
  OfficeViewRecord,
  ViewKind,
} from '../../documents/office-preview/contracts'
import type { Fields } from '../../lib/values'
import { EditorToolError } from '../tool'
import { failure, invalidArgument } from './failures'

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

export function requireEditable(manager: Editors, fileId: string): View {
  if (requireOpen(manager, fileId).mode !== 'edit') throw failure('READ_ONLY_VIEW')
  return requireReady(manager, fileId)
}

export function requireKind(view: View, { kinds, label }: KindGroup): View {
  if (kinds.includes(view.kind)) return view
  throw invalidArgument(`该工具只用于${label}，当前文件格式是 ${view.kind}`)
}

function requireOpen(manager: Editors, fileId: string): View {
  const view = manager.editorRecord(fileId)
  if (view) return view
  throw new EditorToolError(
    'FILE_NOT_OPEN',
    '文件已关闭或 fileId 不存在，请让用户重新打开文件后再选中',
  )
}
