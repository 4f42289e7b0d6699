/** Who may ask about opened documents: any frame of the main window that shows a document origin. */
import type { BrowserWindow } from 'electron'
import { isDocumentOrigin } from '../../../bridge/workspace-pages'
import type { Sender } from '../../../lib/message-handlers'

export interface DocumentCaller extends Sender {
  win: BrowserWindow
}

export function documentCaller(sender: Sender, win: BrowserWindow | null): DocumentCaller | null {
  if (!win || win.isDestroyed() || win.webContents !== sender.contents) return null
  return !sender.detached && isDocumentOrigin(sender.url) ? { ...sender, win } : null
}
