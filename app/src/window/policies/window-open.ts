/**
 * Pages can't open windows of their own. What a trusted page opens is passed to the workspace, which handles its links.
 * Links of other pages open in the system's browser.
 */
import type { BrowserWindow, HandlerDetails, Shell, WindowOpenHandlerResponse } from 'electron'
import { broadcastOpenUrlCallback } from '../../bridge/open-url-callback'
import { isLocalPreviewRequestUrl } from '../../local-preview/preview-urls'
import { resolveExternalPopupUrl } from './external-url'

export interface WindowOpenOptions {
  isAllowedUrl: (url: string) => boolean
  shell: Pick<Shell, 'openExternal'>
  /** Returns the answer for the workspace's overlays, the only pages that may open windows. Null for all others. */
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
