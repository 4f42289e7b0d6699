/**
 * Keeps one of the client's own small pages from navigating. They have no links, so an attempt is a fault or an attack.
 */
import type { WebContents } from 'electron'

export function keepPageAtHome(page: WebContents): void {
  page.setWindowOpenHandler(() => ({ action: 'deny' }))
  page.on('will-navigate', event => event.preventDefault())
  page.on('will-attach-webview', event => event.preventDefault())
}
