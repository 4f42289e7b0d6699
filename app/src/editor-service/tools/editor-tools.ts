/** The tools for the documents that the user has open, in the order in which agents see them. */
import { isOutdated } from '../../documents/office-preview/view-script'
import { type Fields, fieldsOf } from '../../lib/values'
import { type EditorTool, EditorToolError, objectSchema } from '../tool'
import { createEditLog } from './edit-log'
import { createHistoryTools } from './history-tools'
import { createNativeTools } from './native-tools'
import { saveRecord } from './saving'
import { createSheetTools } from './sheet-tools'
import { createSlideTools } from './slide-tools'
import { createTextTools } from './text-tools'
import { type Editors, requireEditable } from './views'

const WRITE_TOOLS = [
  'text_replace',
  'sheet_write',
  'slides_set_text',
  'undo_edit',
  'editor_execute',
]

const READ_TOOLS = ['text_read', 'text_find', 'sheet_read', 'slides_read']
const OUTDATED =
  '其他程序已修改该文件，编辑器尚未显示这些修改，所以这里不是最新内容。请稍后重新读取；若仍有此提示，请让用户点击该文档以外的地方，如有未保存的修改则先保存或放弃'

const GET_POOL_STATUS = {
  name: 'get_pool_status',
  description:
    '列出 Desktop 中当前打开的文档编辑器：fileId、文件名、格式、是否编辑模式、是否有未保存修改。',
  inputSchema: objectSchema({}),
}

const SAVE_FILE = {
  name: 'save_file',
  description: '保存指定文件在编辑器里的修改到磁盘。返回 saved=true 表示已保存。',
  inputSchema: objectSchema(
    {
      fileId: {
        type: 'string',
        minLength: 1,
        description: '文件 ID：get_pool_status 返回的 fileId，也是选区里的 viewId',
      },
    },
    'fileId',
  ),
}

export function createEditorTools({ manager }: { manager: Editors }): EditorTool[] {
  const tools = [
    { ...GET_POOL_STATUS, handler: listFiles },
    { ...SAVE_FILE, handler: saveFile },
    ...createDocumentTools(manager),
    ...createNativeTools(manager),
  ]
  return tools.map(tool => {
    if (READ_TOOLS.includes(tool.name)) return noticingChanges(tool)
    return WRITE_TOOLS.includes(tool.name) ? reportingWrites(tool) : tool
  })

  async function listFiles() {
    const files = []
    for (const { fileId, fileName, kind, mode, ready } of manager.listEditors()) {
      const editable = mode === 'edit'
      const unsaved = editable && (await isUnsaved(fileId))
      files.push({ fileId, fileName, kind, editable, ready, unsaved })
    }
    return { files }
  }

  /** An editor that is closing or hangs must not keep the others from being listed. */
  async function isUnsaved(fileId: string) {
    return (await manager.editorHasUnsavedChanges(fileId).catch(() => null)) === true
  }

  async function saveFile(args: Fields) {
    const view = requireEditable(manager, args)
    if (await saveRecord(manager, view)) return { fileId: view.viewId, saved: true }
    throw new EditorToolError(
      'SAVE_FAILED',
      '保存失败，修改仍保留在编辑器里；请让用户在编辑器里手动保存',
    )
  }

  /** While the user works in a document or has unsaved changes, it doesn't show what other programs have written. */
  function noticingChanges(tool: EditorTool): EditorTool {
    return {
      ...tool,
      async handler(args, context) {
        const payload = fieldsOf(await tool.handler(args, context))
        const view = manager.editorRecord(String(payload.fileId))
        return view && (await isOutdated(view.page)) ? { ...payload, notice: OUTDATED } : payload
      },
    }
  }

  /** A selection that the workspace has queued before the write can no longer be trusted. */
  function reportingWrites(tool: EditorTool): EditorTool {
    return {
      ...tool,
      async handler(args, context) {
        const payload = await tool.handler(args, context)
        manager.markAgentWrite(String(fieldsOf(payload).fileId))
        return payload
      },
    }
  }
}

/** They share one log of the agents' edits. */
function createDocumentTools(manager: Editors): EditorTool[] {
  const log = createEditLog()
  const groups = [createTextTools, createSheetTools, createSlideTools, createHistoryTools]
  return groups.flatMap(create => create(manager, log))
}
