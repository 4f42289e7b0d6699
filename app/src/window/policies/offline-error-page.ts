/** Shows the client's own page instead of one that could not be loaded. */
import { pathToFileURL } from 'node:url'
import type { BrowserWindow } from 'electron'
import { NETERROR_PAGE_PATH } from '../../offline-page/page-addresses'
import { watchNavigations } from '../navigation-watcher'

/** Does not contain -3 (aborted), which a page that changes its own route also causes. */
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
      // If a local page fails, such as this one, it must not be loaded again and again.
      if (!url || url.startsWith('file://')) return
      const page = pathToFileURL(NETERROR_PAGE_PATH)
      page.searchParams.set('url', url)
      window.loadURL(page.href).catch(() => {
        // The window has been closed or shows another page meanwhile.
      })
    },
  })
}
