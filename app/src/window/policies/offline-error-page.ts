/** Puts the client's own page in place of one that the network did not deliver. */
import { pathToFileURL } from 'node:url'
import type { BrowserWindow } from 'electron'
import { NETERROR_PAGE_PATH } from '../../offline-page/page-addresses'
import { watchNavigations } from '../navigation-watcher'

/** Without -3 (aborted), which a page's own change of route causes too. */
export const OFFLINE_ERROR_CODES: ReadonlySet<number> = new Set([
  -2, // failed
  -6, // file not found
  -9, // unexpected: a network failure behind the client's own request handlers
  -21, // network changed
  -100, // connection closed
  -101, // connection reset
  -102, // connection refused
  -103, // connection aborted
  -104, // connection failed
  -105, // name not resolved
  -106, // internet disconnected
  -109, // address unreachable
  -118, // connection timed out
  -137, // name resolution failed
  -324, // empty response
])

export function registerOfflineErrorPage(window: BrowserWindow) {
  watchNavigations(window.webContents, {
    replaced({ url, isMainFrame, errorCode = 0 }) {
      if (!isMainFrame || !OFFLINE_ERROR_CODES.has(errorCode)) return
      // A local page that fails, this one included, must not call itself for ever.
      if (!url || url.startsWith('file://')) return
      const page = pathToFileURL(NETERROR_PAGE_PATH)
      page.searchParams.set('url', url)
      window.loadURL(page.href).catch(() => {
        // The window was closed or went elsewhere meanwhile.
      })
    },
  })
}
