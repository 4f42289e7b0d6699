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
  /** A page that was still loading may finish before the reload takes its place. */
  let isReplaced = false
  const stopWatching = watchNavigations(page, {
    loaded: () => isReplaced && resolve('refreshed'),
    replaced({ isMainFrame, errorCode }) {
      isReplaced ||= isMainFrame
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
export async function followBinding(
  window: BrowserWindow | null,
  { code, data }: DeviceBindResult,
  owner: WebContents | undefined,
  prepareReload: () => Promise<boolean>,
) {
  const page = livingPage(window)
  if (code !== 0 || !data?.targetUrl || !owner || !page || page === owner) return
  const showsEntry = () => !page.isDestroyed() && isDesktopBootstrapEntryUrl(page.getURL())
  // The entry page may hold the draft of a file that was opened from the system.
  if (!showsEntry() || !(await prepareReload()) || !showsEntry()) return
  page.loadURL(data.targetUrl).catch(({ errno }) => {
    if (errno !== LOAD_ABORTED) console.log('[device-bind-v2] main context refresh unavailable')
  })
}

function livingPage(window: BrowserWindow | null): WebContents | undefined {
  const page = window && !window.isDestroyed() ? window.webContents : undefined
  return page?.isDestroyed() ? undefined : page
}
