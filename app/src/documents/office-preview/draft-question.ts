/** Asks what shall become of unsaved changes when their editor is to close. */
import type { BrowserWindow, Dialog } from 'electron'

const CHOICES = ['save', 'discard', 'cancel'] as const

export type DraftChoice = (typeof CHOICES)[number]

export async function askAboutDraft(
  dialog: Pick<Dialog, 'showMessageBox'>,
  win: BrowserWindow,
  labels: Record<DraftChoice | 'closeTitle', string>,
): Promise<DraftChoice> {
  revealForQuestion(win)
  const { response } = await dialog.showMessageBox(win, {
    type: 'question',
    message: labels.closeTitle,
    buttons: CHOICES.map(choice => labels[choice]),
    defaultId: 0,
    cancelId: 2,
    noLink: true,
  })
  return CHOICES[response] ?? 'cancel'
}

/** A quit from the tray finds the window hidden, and a question attached to it could not be answered. */
export function revealForQuestion(win: BrowserWindow) {
  if (win.isMinimized()) win.restore()
  if (win.isVisible()) return
  win.setSkipTaskbar(false) // it left the taskbar when it was closed to the tray
  win.show()
}
