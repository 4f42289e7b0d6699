/** One open document, as the main process holds it: its file, its backend, and the guard of its page's draft. */
import type { EventEmitter } from 'node:events'
import { app, BrowserWindow, dialog, type WebContents, type WebContentsView } from 'electron'
import { extensionOf, formatOf } from '../../app/src/documents/formats'
import type { MayClose, Saved, SaveOptions } from '../../app/src/documents/office-preview/contracts'
import {
  askAboutDraft,
  offerCopy,
  tellSaveFailure,
  whileAsking,
} from '../../app/src/documents/office-preview/draft-question'
import {
  DOCUMENT_USE,
  type DocumentUse,
} from '../../app/src/documents/office-preview/editor-channels'
import { openDocumentFile } from '../../app/src/documents/saving/document-file'
import { errorMessage } from '../../app/src/lib/coded-error'
import { whilePageLives } from '../../app/src/lib/page-life'
import { createSerialQueue } from '../../app/src/lib/serial-queue'
import { sha256 } from '../../app/src/lib/sha256'
import { fieldsOf, textOf } from '../../app/src/lib/values'
import { unreadable } from '../package/failure'
import { type Bytes, readZipSteps } from '../package/zip'
import { saveLabels } from '../page/save-labels'
import type { Backend, OpenBackend } from './backend'
import { type OpenAnswer, SAVE_ERRORS, type SaveAnswer, type SaveError } from './channels'
import { followFile } from './follow-file'
import { createPageCalls, PATIENCE_MS } from './page-calls'
import { inTurns } from './turns'

const MAX_FILE_BYTES = 512 * 1024 * 1024
const ARCHIVES = ['docx', 'xlsx', 'pptx']

export interface DocumentOptions {
  filePath: string
  editable: boolean
  openBackend: OpenBackend
  onEscape?: () => void
}

export type OpenDocument = ReturnType<typeof openDocument>

export function openDocument(page: WebContents, options: DocumentOptions) {
  const { filePath, editable, openBackend, onEscape } = options
  const extension = extensionOf(filePath)
  const format = formatOf(extension)?.name ?? extension
  const inTurn = createSerialQueue().run
  const calls = createPageCalls(page, {
    isInSight: () => isInSight(page),
    onEscape: editable ? undefined : onEscape,
    hasRows: editable && formatOf(extension)?.kind === 'xlsx',
  })
  let isGivenUp = false
  let isDescribed = false
  let backend: Backend | undefined
  let pendingClose: Promise<MayClose> | undefined
  /** Why the last save failed, if nobody has told the user yet. */
  let untold: SaveError | undefined

  // The file is read while the page loads.
  const reading = openDocumentFile(filePath, { maxBytes: MAX_FILE_BYTES, editable })
  let opening = load()
  opening.catch(() => {}) // `describe` reports this to the page
  const outside = followFile({
    opening: reading,
    calls,
    hasFocus: () => page.isFocused() && windowShowing(page)?.isFocused() === true,
    isWhole: bytes => isWhole(bytes as Bytes, format),
    version: () => backend?.version?.(),
  })
  ;(page as EventEmitter).on(DOCUMENT_USE, (use: DocumentUse) => {
    use.isOutdated = () => outside.isOutdated().catch(() => false) // a save will report a missing file
  })

  return {
    saveChanges,
    /** The document for agents' tools. Undefined while the page reloads, since their changes would be lost. */
    agent: () => (calls.isReloading() ? undefined : backend?.agent),
    escape: () => void (editable || onEscape?.()),
    callModel: (message: unknown) =>
      calls.serve(async () => (await opening).backend.answer?.(message)),
    serve: calls.serve,
    write: (draft: unknown, background = false) =>
      calls.serve(() => inTurn(() => write(draft, background))),

    async describe(): Promise<OpenAnswer> {
      try {
        if (isDescribed) reopen()
        isDescribed = true
        const content = await (await opening).backend.content()
        return { fileKey: sha256(filePath), content }
      } catch (error) {
        log(`open failed: ${describeFailure(error)}`)
        return { failure: textOf(fieldsOf(error).code) || 'other' }
      }
    },

    requestClose(win: BrowserWindow): Promise<MayClose> {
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
      outside.stop()
      disposeBackend()
    },
  }

  /** For a reloaded page, which must get the present file: its next save would otherwise undo the earlier ones. */
  function reopen() {
    outside.acceptChange()
    disposeBackend()
    opening = load()
  }

  function disposeBackend() {
    opening.then(opened => opened.backend.dispose?.()).catch(() => {}) // nothing was opened
  }

  async function load() {
    const file = await reading.catch(describeUnopened)
    const runInPage = (script: string) => whilePageLives(page, page.executeJavaScript(script))
    backend = await openBackend({ bytes: file.bytes(), extension: format, editable, runInPage })
    return { file, backend }
  }

  async function saveChanges(how: SaveOptions = {}): Promise<Saved> {
    if (!editable) return true
    const saved = (await calls.ask(`save(${JSON.stringify(how)})`)) as Saved
    // An unchanged document isn't written. So the file must still be there, which somebody else may have removed.
    if (how.besideUser && !(await (await reading).isThere())) return false
    return saved
  }

  async function mayClose(win: BrowserWindow): Promise<MayClose> {
    // A page that hangs may hold changes, and the user must still be able to give them up.
    const isUnsaved =
      editable && (await calls.ask('hasUnsavedChanges()', PATIENCE_MS).catch(() => true))
    if (isUnsaved === false) return true
    if (calls.isGone()) return false
    const labels = saveLabels(app.getLocale())
    const choice = await whileAsking(page, () => askAboutDraft(dialog, win, labels, filePath))
    if (page.isDestroyed() || choice === 'cancel') return false
    if (choice === 'discard') return choice
    untold = undefined
    const isSaved = await saveChanges().catch(error => {
      log(`save failed: ${describeFailure(error)}`)
      untold = 'unavailable'
    })
    const reason = untold ? labels[untold] : !isSaved && (await whyUnwritten())
    if (reason) await tellSaveFailure(dialog, win, reason, filePath)
    return isSaved === true
  }

  async function whyUnwritten(): Promise<string> {
    return textOf(await calls.ask('whyUnwritten()', PATIENCE_MS).catch(() => undefined))
  }

  async function write(draft: unknown, background: boolean): Promise<SaveAnswer> {
    if (!editable || isGivenUp) return { error: 'unavailable' }
    const operation: { type: 'save'; finish?(result: string): void } = { type: 'save' }
    ;(page as EventEmitter).emit('orvo-document-operation', operation)
    untold = undefined
    try {
      const { file, backend } = await opening
      const { bytes, onSaved } = await backend.serialize(draft)
      await file.save(bytes, { isWanted: () => !isGivenUp }).catch(failure => {
        const win = windowShowing(page)
        if (background || isGivenUp || !win) throw failure
        return offerCopy(failure, {
          dialog,
          win,
          page,
          labels: saveLabels(app.getLocale()),
          clientFolder: app.getPath('userData'),
          filePath: file.path(),
          saveCopy: chosenPath => file.saveCopy(bytes, chosenPath),
          exportCopy: chosenPath => file.exportCopy(bytes, chosenPath),
        })
      })
      onSaved?.()
      operation.finish?.('success')
      return {}
    } catch (error) {
      log(`save failed: ${describeFailure(error)}`)
      operation.finish?.('fail')
      const { code, isDeclined } = fieldsOf(error)
      const shown = SAVE_ERRORS.find(known => known === code) ?? 'unavailable'
      if (!isDeclined) untold = shown
      return { error: shown }
    }
  }

  function log(line: string) {
    console.warn(`[office-runtime] ${extension} ${line}`)
  }
}

export function windowShowing(page: WebContents): BrowserWindow | undefined {
  return BrowserWindow.getAllWindows().find(win => viewOf(page, win))
}

function isInSight(page: WebContents): boolean {
  const win = windowShowing(page)
  return !!win?.isVisible() && !win.isMinimized() && viewOf(page, win)!.getVisible()
}

function viewOf(page: WebContents, win: BrowserWindow) {
  return win.contentView.children.find(view => (view as WebContentsView).webContents === page)
}

/** Whether a program that writes the file has finished. An archive's directory comes last. */
async function isWhole(bytes: Bytes, format: string): Promise<boolean> {
  if (!ARCHIVES.includes(format)) return format !== 'pdf' || bytes.length > 0
  try {
    return (await inTurns(readZipSteps(bytes))).length > 0
  } catch {
    return false
  }
}

function describeUnopened(error: unknown): never {
  const { code } = fieldsOf(error)
  if (code === 'unavailable') throw unreadable('type_mismatch', 'it is no file')
  if (code === 'tooLarge') throw unreadable('too_large', 'the file is too large')
  throw error
}

/** The file system's own messages contain the path, so only the call and the code are used. */
function describeFailure(error: unknown): string {
  const { syscall, code } = fieldsOf(error)
  return syscall ? `${syscall} ${code}` : errorMessage(error)
}
