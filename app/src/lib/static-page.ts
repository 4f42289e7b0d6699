/** For the client's own small pages, which never lead anywhere: what navigates there is a fault, or somebody's trick. */
import type { WebContents } from 'electron'

export function keepPageAtHome(page: WebContents): void {
  page.setWindowOpenHandler(() => ({ action: 'deny' }))
  page.on('will-navigate', event => event.preventDefault())
  page.on('will-attach-webview', event => event.preventDefault())
}
