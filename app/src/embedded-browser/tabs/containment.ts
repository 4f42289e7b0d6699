/** Keeps a foreign page inside its tab: no other scheme, no window of its own, no permission. Downloads are let out. */
import type { HandlerDetails, Session, WebPreferences } from 'electron'
import type { Downloads } from './downloads'
import { normalizeBrowserUrl, type SentForm, type Tab } from './tab'

/**
 * Electron shows what a page says or asks on the window, even for a hidden tab, and each answer may bring the next. At an
 * agent's click, a page could also open a picture-in-picture window above everything that the user does.
 */
export const viewPreferences = ({ isForAgent }: { isForAgent: boolean }): WebPreferences => ({
  contextIsolation: true,
  nodeIntegration: false,
  nodeIntegrationInSubFrames: false,
  sandbox: true,
  webSecurity: true,
  allowRunningInsecureContent: false,
  safeDialogs: true,
  safeDialogsMessage: '不再显示此网站的对话框',
  ...(isForAgent && {
    disableDialogs: true,
    disableBlinkFeatures: 'DocumentPictureInPictureAPI',
    additionalArguments: ['--blink-settings=pictureInPictureEnabled=false'], // for videos
  }),
})

interface ContainmentOptions extends Pick<Downloads, 'watchDownload'> {
  /** The page wanted a new window for this address. */
  onPopup: (opener: Tab, url: string, form?: SentForm) => void
  log: (line: string) => void
}

export function createContainment({ watchDownload, onPopup, log }: ContainmentOptions) {
  const hardened = new Set<Session>()

  return {
    contain(tab: Tab) {
      const page = tab.webContents
      hardenSession(page.session)
      page.on('will-navigate', refuseOtherSchemes).on('will-redirect', refuseOtherSchemes)
      // Electron would give any site the first certificate of the user's, which holds his name.
      page.on('select-client-certificate', (event, _url, _certificates, answer) => {
        event.preventDefault()
        const refuse = answer as () => void
        refuse()
      })
      page.setWindowOpenHandler(details => {
        // Later than this handler: until it returns, Chromium is still deciding about the window.
        setImmediate(() => tab.disposed || followPopup(tab, details))
        return { action: 'deny' }
      })
    },

    dispose() {
      for (const session of hardened) session.off('will-download', watchDownload)
      hardened.clear()
    },
  }

  function hardenSession(session: Session) {
    if (hardened.has(session)) return
    hardened.add(session)
    session.setPermissionCheckHandler(() => false)
    session.setPermissionRequestHandler((_page, _permission, answer) => answer(false))
    session.on('will-download', watchDownload)
  }

  function followPopup(tab: Tab, { url, referrer, postBody }: HandlerDetails) {
    const address = normalizeBrowserUrl(url)
    if (address) return onPopup(tab, address, postBody && { ...postBody, referrer })
    const asking =
      normalizeBrowserUrl(referrer?.url) ?? normalizeBrowserUrl(tab.webContents.getURL())
    const blob = URL.parse(url)
    if (!asking || blob?.protocol !== 'blob:' || blob.origin !== new URL(asking).origin) return
    try {
      tab.webContents.downloadURL(url)
    } catch {
      log(`popup download failed browserId=${tab.browserId}`)
    }
  }
}

function refuseOtherSchemes(event: { url: string; preventDefault(): void }) {
  if (!normalizeBrowserUrl(event.url, { allowBlank: true })) event.preventDefault()
}
