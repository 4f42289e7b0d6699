/** Saves a view for an agent. Nobody may be watching, so a delimited sheet's question about its format is skipped. */
import { setTimeout as delay } from 'node:timers/promises'
import { extensionOf, formatOf } from '../../documents/formats'
import { createSerialQueue, type SerialQueue } from '../../lib/serial-queue'
import { runInPage } from './editor-pages'
import type { Editors, View } from './views'

const CSV_LOAD_TIMEOUT_MS = 60_000
const CSV_LOAD_POLL_MS = 500

/** One save at a time: of two that run together, only the first would skip the question about the file's format. */
const delimitedSaves = new WeakMap<View, SerialQueue>()

/** The last fields of a write tool's result. A failed save does not fail the tool: the change is in the editor. */
export async function saveResult(
  manager: Editors,
  view: View,
  isWanted: boolean,
  saveError = '修改已写进编辑器但保存失败，请让用户在编辑器里手动保存',
) {
  if (!isWanted) return { saved: false }
  return (await saveRecord(manager, view)) ? { saved: true } : { saved: false, saveError }
}

export async function saveRecord(manager: Editors, view: View): Promise<boolean> {
  if (!isDelimitedSheet(view)) return manager.saveEditor(view.viewId)
  const queue = delimitedSaves.get(view) ?? createSerialQueue()
  delimitedSaves.set(view, queue)
  return queue.run(() => saveDelimitedSheet(manager, view))
}

async function saveDelimitedSheet(manager: Editors, view: View): Promise<boolean> {
  try {
    return (await prepareDelimitedSave(view)) && (await manager.saveEditor(view.viewId))
  } finally {
    // If no save came of it, the user's own next save must ask the question again.
    await runInPage(view, 'cancelCsvSave').catch(() => {})
  }
}

function isDelimitedSheet({ fileName }: View): boolean {
  const format = formatOf(extensionOf(fileName))
  return format?.name === 'csv' || format?.name === 'tsv'
}

/** Waits until the sheet has loaded completely, which a hidden page only does while it is not throttled. */
async function prepareDelimitedSave(view: View): Promise<boolean> {
  const { page } = view
  const deadline = performance.now() + CSV_LOAD_TIMEOUT_MS
  let hasLiftedThrottling = false
  try {
    for (;;) {
      const state = await runInPage(view, 'prepareCsvSave')
      if (state === 'ready' || state === 'not-csv') return true
      if (state !== 'loading' || performance.now() >= deadline) return false
      if (page.getBackgroundThrottling()) {
        page.setBackgroundThrottling(false)
        hasLiftedThrottling = true
      }
      await delay(CSV_LOAD_POLL_MS, undefined, { ref: false })
    }
  } catch {
    return false // the page is gone
  } finally {
    if (hasLiftedThrottling && !page.isDestroyed()) page.setBackgroundThrottling(true)
  }
}
