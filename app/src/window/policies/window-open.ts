/**
 * No page gets a window of its own. What a trusted page opens is handed back to the workspace, which knows what to do
 * with its links; other pages' links go to the system's browser.
 */
import type { BrowserWindow, HandlerDetails, Shell, WindowOpenHandlerResponse } from 'electron'
import { broadcastOpenUrlCallback } from '../../bridge/open-url-callback'
import { isLocalPreviewRequestUrl } from '../../local-preview/preview-urls'
import { resolveExternalPopupUrl } from './external-url'

export interface WindowOpenOptions {
  isAllowedUrl: (url: string) => boolean
  shell: Pick<Shell, 'openExternal'>
  /** Answers for the workspace's overlays, the one kind of page that may open; null for all others. */
  globalOverlayWindowOpenResponse?: (
    window: BrowserWindow,
    details: HandlerDetails,
  ) => WindowOpenHandlerResponse | null
}

export function registerWindowOpenHandler(
  window: BrowserWindow,
  { isAllowedUrl, shell, globalOverlayWindowOpenResponse }: WindowOpenOptions,
) {
  window.webContents.setWindowOpenHandler(details => {
    const { url, referrer } = details
    if (isLocalPreviewRequestUrl(url) || isLocalPreviewRequestUrl(referrer.url)) {
      return { action: 'deny' }
    }
    const overlay = globalOverlayWindowOpenResponse?.(window, details)
    if (overlay) return overlay
    if (isAllowedUrl(referrer.url)) broadcastOpenUrlCallback(window, url)
    else openInSystemBrowser(url)
    return { action: 'deny' }
  })

  function openInSystemBrowser(url: string) {
    const accepted = resolveExternalPopupUrl(url)
    if (!accepted) return
    shell.openExternal(accepted).catch(error => {
      console.warn(`[window] external link failed: ${error}`)
    })
  }
}
