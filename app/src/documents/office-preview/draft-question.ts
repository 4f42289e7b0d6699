/** The questions about unsaved changes: when their editor is to close, and when their file can't be replaced. */
import type { EventEmitter } from 'node:events'
import path from 'node:path'
import type { BrowserWindow, Dialog, WebContents } from 'electron'
import { codedError, publicErrorCode } from '../../lib/coded-error'
import { fieldsOf } from '../../lib/values'
import { revealForQuestion } from '../../window/appearance'
import { DOCUMENT_USE, type DocumentUse } from './editor-channels'

/** A view's contents emit this with the path of the copy that has become the document's file. */
export const DOCUMENT_MOVED = 'orvo-document-moved'
const QUESTION_OPENED = 'orvo-question-opened'

const CHOICES = ['save', 'discard', 'cancel'] as const

type DraftChoice = (typeof CHOICES)[number]

export async function askAboutDraft(
  dialog: Pick<Dialog, 'showMessageBox'>,
  win: BrowserWindow,
  labels: Record<DraftChoice | 'closeTitle', string>,
  filePath: string,
): Promise<DraftChoice> {
  revealForQuestion(win)
  const { response } = await dialog.showMessageBox(win, {
    type: 'question',
    message: labels.closeTitle,
    detail: path.basename(filePath),
    buttons: CHOICES.map(choice => labels[choice]),
    defaultId: 0,
    cancelId: 2,
    noLink: true,
  })
  return CHOICES[response] ?? 'cancel'
}

/** For the questions that decide what is saved, or where: agents don't touch the document meanwhile. */
export async function whileAsking<Answer>(
  page: WebContents,
  ask: () => Promise<Answer>,
): Promise<Answer> {
  const events = page as EventEmitter
  const tell = (use: DocumentUse) => {
    use.isUserAsked = true
  }
  events.on(DOCUMENT_USE, tell)
  events.emit(QUESTION_OPENED)
  try {
    return await ask()
  } finally {
    events.off(DOCUMENT_USE, tell)
  }
}

export function isUserAsked(page: WebContents): boolean {
  const use: DocumentUse = {}
  ;(page as EventEmitter).emit(DOCUMENT_USE, use)
  return !!use.isUserAsked
}

/** For an agent's save, which doesn't wait for the user: false as soon as he is being asked. */
export async function unlessAsked(
  page: WebContents,
  save: () => Promise<boolean>,
): Promise<boolean> {
  if (isUserAsked(page)) return false
  const events = page as EventEmitter
  const { promise, resolve } = Promise.withResolvers<boolean>()
  const giveWay = () => resolve(false)
  events.once(QUESTION_OPENED, giveWay)
  return Promise.race([save(), promise]).finally(() => events.off(QUESTION_OPENED, giveWay))
}

/** Why a file can't take a draft that another file can. */
const FILE_FAILURES: unknown[] = ['conflict', 'ENOENT', 'readOnly']
/** A folder that has gone, or takes no new file. */
const FOLDER_FAILURES = ['ENOENT', 'EACCES', 'EPERM', 'EROFS']
/** Where mail programs keep opened attachments. Nobody would find a copy there. */
const HIDDEN_FOLDER = /AppData[\\/]Local|Library\/Containers/

export interface ExportOffer {
  dialog: Pick<Dialog, 'showMessageBox' | 'showSaveDialog'>
  win: BrowserWindow
  labels: Record<'copyTitle' | 'readOnly' | 'saveCopy' | 'cancel', string>
  filePath: string
  /** The document stays with its own file. */
  exportCopy(chosenPath: string): Promise<void>
}

interface CopyOffer extends ExportOffer {
  page: WebContents
  labels: ExportOffer['labels'] & Record<'copySaved', string>
  /** Holds the client's own files, such as the local copies of cloud files. Nobody would find a copy there. */
  clientFolder: string
  /**
   * Under a free name beside the file, or at the place the user has chosen. The copy is the document's file from then on.
   * Returns its path.
   */
  saveCopy(chosenPath?: string): Promise<string>
}

/**
 * For a save that has failed because the file is read-only, or was changed or moved: the draft may become a file of its
 * own. Every other failure is thrown again. When the user declines, the error says so.
 */
export async function offerCopy(failure: unknown, offer: CopyOffer) {
  const { dialog, win, page, labels, filePath, clientFolder, saveCopy } = offer
  const { code } = fieldsOf(failure)
  if (!FILE_FAILURES.includes(code)) throw failure
  if (isInside(clientFolder, filePath)) return whileAsking(page, () => offerExport(offer, code))
  const copy = await whileAsking(page, async () => {
    await askAboutCopy(offer, code)
    if (HIDDEN_FOLDER.test(filePath)) return saveCopy(await askForPlace(offer, code))
    return saveCopy().catch(async error => {
      if (!FOLDER_FAILURES.includes(publicErrorCode(error, ''))) throw error
      return saveCopy(await askForPlace(offer, code))
    })
  })
  ;(page as EventEmitter).emit(DOCUMENT_MOVED, copy)
  // The document's tab goes on showing the old name. The save is done, and doesn't wait for the user to have read this.
  const detail = path.basename(copy)
  if (copy !== filePath)
    dialog.showMessageBox(win, { type: 'info', message: labels.copySaved, detail }).catch(() => {}) // the window has gone
}

/** For a draft in a file of the client's own that can't go where it belongs. */
export async function offerExport(offer: ExportOffer, code?: unknown) {
  await askAboutCopy(offer, code)
  await offer.exportCopy(await askForPlace(offer, code))
}

async function askAboutCopy({ dialog, win, labels, filePath }: ExportOffer, code: unknown) {
  revealForQuestion(win)
  const { response } = await dialog.showMessageBox(win, {
    type: 'question',
    message: code === 'readOnly' ? labels.readOnly : labels.copyTitle,
    detail: path.basename(filePath),
    buttons: [labels.saveCopy, labels.cancel],
    defaultId: 0,
    cancelId: 1,
    noLink: true,
  })
  if (response !== 0) throw declined(code)
}

async function askForPlace({ dialog, win, filePath }: ExportOffer, code: unknown): Promise<string> {
  const type = path.extname(filePath).slice(1)
  const place = await dialog.showSaveDialog(win, {
    defaultPath: path.basename(filePath),
    filters: type ? [{ name: type.toUpperCase(), extensions: [type] }] : [], // a name that is typed without a type gets it
  })
  if (!place.filePath) throw declined(code)
  return place.filePath
}

/** The editor goes on showing why the file didn't take the draft. */
function declined(code: unknown) {
  const shown = code === 'readOnly' ? code : 'conflict'
  return Object.assign(codedError(shown), { isDeclined: true })
}

function isInside(folder: string, filePath: string): boolean {
  const place = path.relative(folder, filePath)
  return !place.startsWith('..') && !path.isAbsolute(place)
}

/** Says in a dialog that the save failed which the user had asked for in a dialog. The window may be about to close. */
export async function tellSaveFailure(
  dialog: Pick<Dialog, 'showMessageBox'>,
  win: BrowserWindow,
  message: string,
  filePath: string,
) {
  await dialog.showMessageBox(win, { type: 'warning', message, detail: path.basename(filePath) })
}
