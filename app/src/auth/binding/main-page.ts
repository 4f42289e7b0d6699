/** What a binding does to the main window's page. Neither step shows or focuses the window. */
import type { BrowserWindow, WebContents } from 'electron'
import { isDesktopBootstrapEntryUrl } from '../../bridge/workspace-pages'
import { watchNavigations } from '../../window/navigation-watcher'
import type { DeviceBindResult } from '../bind-result'

const PAGE_REFRESH_MS = 15_000
const LOAD_ABORTED = -3

/** After an imported login. Without a page there is nothing to do: the next one opens signed in. */
export async function refreshMainPage(window: BrowserWindow | null) {
  const page = livingPage(window)
  if (!page) return 'deferred'
  const { promise, resolve } = Promise.withResolvers<'refreshed' | 'failed'>()
  const timer = setTimeout(resolve, PAGE_REFRESH_MS, 'failed').unref()
  const stopWatching = watchNavigations(page, {
    loaded: () => resolve('refreshed'),
    replaced({ isMainFrame, errorCode }) {
      if (isMainFrame && errorCode) resolve('failed')
    },
  })
  try {
    page.reload()
  } catch {
    resolve('failed')
  }
  return promise.finally(() => {
    clearTimeout(timer)
    stopWatching()
  })
}

/** When another window has bound the device, a main window that still shows the entry site follows to the device's page. */
export function followBinding(
  window: BrowserWindow | null,
  { code, data }: DeviceBindResult,
  owner: WebContents | undefined,
) {
  const page = livingPage(window)
  if (code !== 0 || !data?.targetUrl || !owner || !page || page === owner) return
  if (!isDesktopBootstrapEntryUrl(page.getURL())) return
  page.loadURL(data.targetUrl).catch(({ errno }) => {
    if (errno !== LOAD_ABORTED) console.log('[device-bind-v2] main context refresh unavailable')
  })
}

function livingPage(window: BrowserWindow | null): WebContents | undefined {
  const page = window && !window.isDestroyed() ? window.webContents : undefined
  return page?.isDestroyed() ? undefined : page
}
