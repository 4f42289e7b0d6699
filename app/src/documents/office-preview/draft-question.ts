/** The questions about unsaved changes: when their editor is to close, and when their file can't be replaced. */
import path from 'node:path'
import type { BrowserWindow, Dialog } from 'electron'
import { codedError, publicErrorCode } from '../../lib/coded-error'
import { fieldsOf } from '../../lib/values'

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

interface CopyOffer {
  dialog: Pick<Dialog, 'showMessageBox' | 'showSaveDialog'>
  win: BrowserWindow
  labels: Record<'copyTitle' | 'saveCopy' | 'cancel', string>
  filePath: string
  /** Holds the client's own files, such as the local copies of cloud files. Nobody would find a copy there. */
  clientFolder: string
  /** Under a free name beside the file, or at the place the user has chosen. */
  saveCopy(chosenPath?: string): Promise<void>
}

/**
 * For a save that has failed because the file was changed or moved: the draft may become a file of its own. Every other
 * failure is thrown again, and so is "declined".
 */
export async function offerCopy(failure: unknown, offer: CopyOffer) {
  const { dialog, win, labels, filePath, clientFolder, saveCopy } = offer
  const { code } = fieldsOf(failure)
  if ((code !== 'conflict' && code !== 'ENOENT') || isInside(clientFolder, filePath)) throw failure
  revealForQuestion(win)
  const { response } = await dialog.showMessageBox(win, {
    type: 'question',
    message: labels.copyTitle,
    detail: path.basename(filePath),
    buttons: [labels.saveCopy, labels.cancel],
    defaultId: 0,
    cancelId: 1,
    noLink: true,
  })
  if (response !== 0) throw codedError('declined')
  try {
    await saveCopy()
  } catch (error) {
    if (publicErrorCode(error, '') !== 'ENOENT') throw error
    const place = await dialog.showSaveDialog(win, { defaultPath: path.basename(filePath) })
    if (!place.filePath) throw codedError('declined')
    await saveCopy(place.filePath)
  }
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

/** A quit from the tray finds the window hidden, and a question attached to it could not be answered. */
export function revealForQuestion(win: BrowserWindow) {
  if (win.isMinimized()) win.restore()
  if (win.isVisible()) return
  win.setSkipTaskbar(false) // it left the taskbar when it was closed to the tray
  win.show()
}
