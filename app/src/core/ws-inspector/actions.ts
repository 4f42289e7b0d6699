/** Carries out what the inspector page asks for. */
import fs from 'node:fs/promises'
import type { BrowserWindow, Clipboard, Dialog } from 'electron'
import { errorMessage } from '../../lib/coded-error'
import { fieldsOf } from '../../lib/values'
import type { InspectorAnswer } from './channels'
import type { WsInspectorStore } from './store'

const EXPORT_NOTE =
  '本地 Core WS 脱敏记录；仅包含面板开启期间保留的消息，非 JSON 与超大消息不包含原文。'

export interface InspectorActionOptions {
  store: WsInspectorStore
  window: BrowserWindow
  clipboard: Pick<Clipboard, 'writeText'>
  dialog: Pick<Dialog, 'showSaveDialog'>
}

export function createInspectorActions({
  store,
  window,
  clipboard,
  dialog,
}: InspectorActionOptions) {
  // The action name comes from the page. A Map knows just these four names, whereas a plain object
  // would also answer to inherited ones such as "constructor".
  const actions = new Map<unknown, (input: unknown) => unknown>(
    Object.entries({ snapshot, clear, copy, export: exportRecords }),
  )
  let isExporting = false

  // Awaiting inside the `try` turns both thrown errors and rejected promises into an error answer.
  return async function run(action: unknown, input: unknown): Promise<InspectorAnswer> {
    const act = actions.get(action)
    if (!act) return { error: '不支持的操作' }
    try {
      return { value: await act(input) }
    } catch (error) {
      return { error: errorMessage(error) }
    }
  }

  function snapshot(input: unknown) {
    const { cursor, revision } = fieldsOf(input)
    // The revision may be negative, as the page begins with -1; a cursor may not.
    if (!isWhole(cursor) || cursor < 0 || !isWhole(revision)) throw new Error('无效游标')
    return store.snapshot(cursor, revision)
  }

  function clear() {
    store.clear()
    return true
  }

  async function copy(sequence: unknown) {
    if (!isWhole(sequence)) throw new Error('无效消息')
    // A snapshot holds the messages after its cursor, so message 7 is asked for with cursor 6. If
    // 7 has gone, the first one may be 9, and the comparison refuses to copy that instead.
    const message = store.snapshot(sequence - 1)?.messages[0]
    if (message?.sequence !== sequence) throw new Error('消息已清除或淘汰')
    await clipboard.writeText(message.raw)
    return true
  }

  async function exportRecords() {
    // This stands before the `try`, so a refused second call doesn't reach the `finally` and clear
    // the first one's flag.
    if (isExporting) throw new Error('正在导出')
    isExporting = true
    try {
      const records = store.snapshot() // as they are now, however long the dialog stays open
      const { canceled, filePath } = await dialog.showSaveDialog(window, {
        title: '导出脱敏 WS 日志',
        defaultPath: `ws-log-${Date.now()}.json`,
        filters: [{ name: 'JSON', extensions: ['json'] }],
      })
      if (canceled || !filePath) return false
      const content = { exportedAt: new Date().toISOString(), note: EXPORT_NOTE, ...records }
      // The mode lets only the file's owner read and write it, and applies when the file is newly
      // created.
      await fs.writeFile(filePath, JSON.stringify(content, null, 2), { mode: 0o600 })
      return true
    } finally {
      isExporting = false
    }
  }
}

function isWhole(value: unknown): value is number {
  return Number.isSafeInteger(value)
}
