/** The tools that list an agent's edits and take one back, provided that nobody has changed the same content since. */
import type { Fields } from '../../lib/values'
import { type EditorTool, objectSchema } from '../tool'
import { boolArg, FILE_ID_SCHEMA, idArg, SAVE_SCHEMA } from './arguments'
import type { EditLog, LoggedEdit } from './edit-log'
import { askTextPage } from './editor-pages'
import { failure } from './failures'
import { saveResult } from './saving'
import { undoSheetEdit } from './sheet-tools'
import { undoSlidesEdit } from './slide-tools'
import { type Editors, requireEditable, requireFileId, requireReady, type View } from './views'

const LIST_EDITS = {
  name: 'list_edits',
  description: '列出本次打开期间 AI 对该文件做过的修改（最近的在前）。',
  inputSchema: objectSchema({ fileId: FILE_ID_SCHEMA }, 'fileId'),
}

const UNDO_EDIT = {
  name: 'undo_edit',
  description:
    '撤销一次 AI 修改，默认最近一次。文字类与幻灯片只能撤销最近一次且之后没人改过；表格可撤销任一次，前提是那块区域之后没被改过。',
  inputSchema: objectSchema(
    { fileId: FILE_ID_SCHEMA, editId: { type: 'string', minLength: 1 }, save: SAVE_SCHEMA },
    'fileId',
  ),
}

export function createHistoryTools(manager: Editors, log: EditLog): EditorTool[] {
  // The log runs from oldest to newest, and undone edits are passed over: once edit 3 of three is
  // undone, edit 2 is the latest, so repeated calls step backwards.
  const latestOf = (view: View) => log.logFor(view).findLast(edit => !edit.undone)

  async function list(args: Fields) {
    const view = requireReady(manager, requireFileId(args))
    const latest = latestOf(view)
    const edits = log.logFor(view).map(edit => {
      const { editId, at, summary, undone } = edit
      return { editId, at, summary, undone, latest: edit === latest }
    })
    // The map above made a new array, so reversing it in place leaves the log in the order that
    // latestOf relies on.
    return { fileId: view.viewId, edits: edits.reverse() }
  }

  async function undo(args: Fields) {
    const view = requireEditable(manager, args)
    const save = boolArg(args.save, 'save')
    const wanted = idArg(args.editId, 'editId 必须是写入工具返回的 editId')
    const latest = latestOf(view)
    // A wanted edit is looked up among the undone ones too, and the next line refuses it just as
    // it does an unknown id or an empty log.
    const edit = wanted ? log.logFor(view).find(({ editId }) => editId === wanted) : latest
    if (!edit || edit.undone) throw failure('UNDO_NOT_AVAILABLE')
    // With edits 1 and 2 both standing, a sheet can take back 1 first, while text and slides
    // refuse 1 until 2 is undone.
    if (edit !== latest && edit.undo.type !== 'sheet') {
      throw failure('UNDO_NOT_AVAILABLE', '文字类与幻灯片只能撤销最近一次 AI 修改')
    }
    await takeBack(view, edit)
    // Marked only after the editor has taken the edit back, so a refusal leaves it available for
    // another try. A failed save comes later and does not clear the mark.
    edit.undone = true
    const saved = await saveResult(manager, view, save)
    return { fileId: view.viewId, editId: edit.editId, undone: true, ...saved }
  }

  function takeBack(view: View, { editId, undo }: LoggedEdit) {
    if (undo.type === 'sheet') return undoSheetEdit(view, undo)
    if (undo.type === 'slides') return undoSlidesEdit(manager, view, undo)
    return askTextPage(view, { op: 'undo', token: editId })
  }

  return [
    { ...LIST_EDITS, handler: list },
    { ...UNDO_EDIT, handler: undo },
  ]
}
