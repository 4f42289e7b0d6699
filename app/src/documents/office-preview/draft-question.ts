/** Asks what shall become of unsaved changes when their editor is to close. */
import type { BrowserWindow, Dialog } from 'electron'

const CHOICES = ['save', 'discard', 'cancel'] as const

export type DraftChoice = (typeof CHOICES)[number]

export async function askAboutDraft(
  dialog: Pick<Dialog, 'showMessageBox'>,
  win: BrowserWindow,
  labels: Record<DraftChoice | 'closeTitle', string>,
): Promise<DraftChoice> {
  // A quit from the tray finds the window hidden, and a question attached to it could not be answered.
  if (!win.isVisible()) win.show()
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
