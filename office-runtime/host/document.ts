/** One open document, as the main process holds it: its file, its backend, and the guard of its page's draft. */
import { createHash } from 'node:crypto'
import type { EventEmitter } from 'node:events'
import path from 'node:path'
import { app, type BrowserWindow, dialog, type WebContents } from 'electron'
import type { SaveOptions } from '../../app/src/documents/office-preview/contracts'
import { askAboutDraft } from '../../app/src/documents/office-preview/draft-question'
import { textLabels } from '../../app/src/documents/office-preview/text-editor/labels'
import { errorMessage } from '../../app/src/lib/coded-error'
import { sendToFrame, topFrame } from '../../app/src/lib/frames'
import { createSerialQueue } from '../../app/src/lib/serial-queue'
import { fieldsOf, textOf } from '../../app/src/lib/values'
import { pickLabels } from '../page/pick-labels'
import type { Backend, OpenBackend } from './backend'
import { MODEL_NEWS, type OpenAnswer, type SaveAnswer } from './channels'
import { openFileSession } from './file-session'
import { createPageCalls, PATIENCE_MS } from './page-calls'

const CLOSE_QUESTION = {
  en: (name: string) => `Save the changes to “${name}”?`,
  zh: (name: string) => `保存对“${name}”的修改？`,
}

export interface DocumentOptions {
  filePath: string
  editable: boolean
  openBackend: OpenBackend
  onEscape?: () => void
}

export type OpenDocument = ReturnType<typeof openDocument>

export function openDocument(page: WebContents, options: DocumentOptions) {
  const { filePath, editable, openBackend, onEscape } = options
  const extension = path.extname(filePath).slice(1).toLowerCase()
  const inTurn = createSerialQueue().run
  const calls = createPageCalls(page)
  let isGivenUp = false
  let isDescribed = false
  let backend: Backend | undefined
  let pendingClose: Promise<boolean> | undefined

  // The file is read while the page loads.
  const opening = load()
  opening.catch(() => {}) // the page hears of it when it asks

  return {
    saveChanges,
    agent: () => backend?.agent,
    escape: () => void (editable || onEscape?.()),
    callModel: async (message: unknown) => (await opening).backend.answer?.(message),
    serve: calls.serve,
    write: (draft: unknown) => calls.serve(() => inTurn(() => write(draft))),

    async describe(): Promise<OpenAnswer> {
      try {
        // A reloaded page would show the file as it was opened, and its next save would undo the earlier ones.
        if (editable && isDescribed) throw new Error('the page was loaded again')
        isDescribed = true
        const content = await (await opening).backend.content()
        return { extension, fileKey: createHash('sha256').update(filePath).digest('hex'), content }
      } catch (error) {
        log(`open failed: ${describeFailure(error)}`)
        return { failure: textOf(fieldsOf(error).code) || 'other' }
      }
    },

    requestClose(win: BrowserWindow): Promise<boolean> {
      pendingClose ??= mayClose(win).finally(() => {
        pendingClose = undefined
      })
      return pendingClose
    },

    /** From now on nothing is written, not even by a save that is on its way. */
    discardChanges() {
      isGivenUp = true
    },

    dispose() {
      isGivenUp = true
      opening.then(opened => opened.backend.dispose?.()).catch(() => {}) // nothing was opened
    },
  }

  async function load() {
    const file = await openFileSession(filePath)
    const tellPage = (news: unknown) => void sendToFrame(topFrame(page), MODEL_NEWS, news)
    backend = await openBackend({ bytes: file.bytes, extension, editable, tellPage })
    return { file, backend }
  }

  async function saveChanges(how: SaveOptions = {}): Promise<boolean> {
    return !editable || (await calls.ask(`save(${JSON.stringify(how)})`)) === true
  }

  async function mayClose(win: BrowserWindow): Promise<boolean> {
    // A page that hangs may hold changes, and the user must still be able to give them up.
    const isUnsaved =
      editable && (await calls.ask('hasUnsavedChanges()', PATIENCE_MS).catch(() => true))
    if (isUnsaved === false) return true
    if (calls.isGone()) return false
    const locale = app.getLocale()
    const closeTitle = pickLabels(locale, CLOSE_QUESTION)(path.basename(filePath))
    const choice = await askAboutDraft(dialog, win, { ...textLabels(locale), closeTitle })
    return !page.isDestroyed() && (choice === 'save' ? saveChanges() : choice === 'discard')
  }

  async function write(draft: unknown): Promise<SaveAnswer> {
    if (!editable || isGivenUp) return { error: 'unavailable' }
    const operation: { type: 'save'; finish?(result: string): void } = { type: 'save' }
    ;(page as EventEmitter).emit('orvo-document-operation', operation)
    try {
      const { file, backend } = await opening
      const { bytes, onSaved } = await backend.serialize(draft)
      await file.save(bytes, () => !isGivenUp)
      onSaved?.()
      operation.finish?.('success')
      return {}
    } catch (error) {
      log(`save failed: ${describeFailure(error)}`)
      operation.finish?.('fail')
      const { code } = fieldsOf(error)
      const isKnown = code === 'conflict' || code === 'readOnly' || code === 'unencodable'
      return { error: isKnown ? code : 'unavailable' }
    }
  }

  function log(line: string) {
    console.warn(`[office-runtime] ${extension} ${line}`)
  }
}

/** The file system's messages name the path. */
function describeFailure(error: unknown): string {
  const { syscall, code } = fieldsOf(error)
  return syscall ? `${syscall} ${code}` : errorMessage(error)
}
