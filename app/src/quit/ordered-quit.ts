/**
 * Quits in three phases: edits of cloud files are saved, the other open documents may refuse to close, then
 * everything is released. A phase that has to wait holds the quit and asks for it again when it is done, so that one
 * quit of the user passes here several times.
 */
import type { App, Dialog, Event } from 'electron'
import { errorMessage } from '../lib/coded-error'
import { withTimeLimit } from '../lib/time-limit'
import type { QuitGate } from './quit-gate'

const CLEANUP_LIMIT_MS = 10_000

const UNSAVED_EDITS = {
  type: 'warning',
  title: '本机文件尚未保存',
  message: '云端文件的本机编辑内容未能保存。继续退出可能丢失这些修改。',
  buttons: ['返回编辑', '仍然退出'],
  defaultId: 0,
  cancelId: 0,
  noLink: true,
} as const

export interface OrderedQuitOptions {
  app: Pick<App, 'quit' | 'relaunch'>
  gate: Pick<QuitGate, 'cancelQuit' | 'requestQuit'>
  dialog: Pick<Dialog, 'showMessageBox'>
  /** Local copies of cloud files that are open in editors; `save` returns whether all of them are safe. */
  cloudEdits?: { resourceIds: () => string[]; save: (ids: string[]) => Promise<boolean> }
  /** Documents opened from the system or by a page; returns whether every one of them agreed to close. */
  closeDocuments?: () => Promise<boolean>
  /** Ends what must not run during the release; called on every pass that gets there. */
  stopTimers: () => void
  /** The quit waits for it, but not for ever. */
  releaseAll: () => Promise<void>
}

export function createOrderedQuit({
  app,
  gate,
  dialog,
  cloudEdits,
  closeDocuments,
  stopTimers,
  releaseAll,
}: OrderedQuitOptions) {
  let edits: 'open' | 'saving' | 'settled' = 'open'
  let documents: 'open' | 'asking' | 'approved' = 'open'
  let cleanup: 'none' | 'running' | 'done' = 'none'
  let reportTrayQuit: (() => void) | undefined
  let restartPending = false

  return {
    /** The quit that follows comes from the tray's menu; it is reported unless it is cancelled. */
    markTrayQuit(report: () => void) {
      reportTrayQuit = report
    },

    /** Electron can't take a relaunch back, so it is asked for only when nothing can cancel the quit any more. */
    requestRestart() {
      restartPending = true
      gate.requestQuit()
    },

    /** Services take no new work any more. */
    isCleaningUp: () => cleanup !== 'none',

    onBeforeQuit(event: Event) {
      if (edits !== 'settled' && cloudEdits?.resourceIds().length) return saveEdits(event)
      if (documents !== 'approved' && closeDocuments) return askDocuments(event)

      reportTrayQuit?.()
      reportTrayQuit = undefined
      stopTimers()
      if (cleanup === 'done') return
      event.preventDefault()
      if (cleanup === 'none') releaseEverything()
    },
  }

  async function saveEdits(event: Event) {
    hold(event)
    if (edits === 'saving') return
    edits = 'saving'
    if ((await areEditsSaved()) || (await quitsAnyway())) {
      edits = 'settled'
      afterRefusal(() => app.quit())
    } else {
      edits = 'open'
      stay()
    }
  }

  async function areEditsSaved(): Promise<boolean> {
    try {
      return (await cloudEdits?.save(cloudEdits.resourceIds())) === true
    } catch (error) {
      console.error(`[cloud-artifact-edit] quit save failed: ${errorMessage(error)}`)
      return false
    }
  }

  /** The dialog has no parent window: the tray's quit has just hidden them. */
  async function quitsAnyway(): Promise<boolean> {
    const buttons = [...UNSAVED_EDITS.buttons]
    const staying = { response: 0 }
    const answer = await dialog.showMessageBox({ ...UNSAVED_EDITS, buttons }).catch(() => staying)
    return answer.response === 1
  }

  async function askDocuments(event: Event) {
    hold(event)
    if (documents === 'asking') return
    documents = 'asking'
    if (await doDocumentsAgree()) {
      documents = 'approved'
      afterRefusal(gate.requestQuit)
    } else {
      edits = 'open' // the next quit saves again
      stay()
    }
  }

  async function doDocumentsAgree(): Promise<boolean> {
    try {
      return (await closeDocuments?.()) === true
    } catch {
      return false // the documents stay open, and the next quit asks again
    }
  }

  /** The gate closes at once, or a click on the close button meanwhile would destroy the window with its draft. */
  function hold(event: Event) {
    event.preventDefault()
    gate.cancelQuit()
  }

  function stay() {
    documents = 'open'
    reportTrayQuit = undefined
    restartPending = false
    gate.cancelQuit()
  }

  async function releaseEverything() {
    cleanup = 'running'
    await withTimeLimit(releaseAll(), CLEANUP_LIMIT_MS, () =>
      console.error(`[main] quit cleanup timed out after ${CLEANUP_LIMIT_MS}ms; forcing quit`),
    )
    cleanup = 'done'
    if (restartPending) app.relaunch()
    afterRefusal(() => app.quit())
  }
}

export type OrderedQuit = ReturnType<typeof createOrderedQuit>

/**
 * When the quit comes from the system, promises go on before Electron sees that it was held. A new quit within the
 * held one would end halfway, with all windows closed and the client still running.
 */
function afterRefusal(quitAgain: () => void) {
  setImmediate(quitAgain)
}
