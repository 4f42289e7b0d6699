/** All windows of the client, from the lowest id on. */
import type { BrowserWindow } from 'electron'

/** Asks the window; whether it has closed. */
type RequestClose = () => Promise<boolean>

export const windows = new Map<BrowserWindow, RequestClose>()

/** As a quit does: the others close even when one refuses. */
export async function closeAllWindows(): Promise<boolean> {
  const answers = await Promise.all([...windows.values()].map(requestClose => requestClose()))
  return answers.every(Boolean)
}
