/** Decides which pages may use the camera, the clipboard and similar features, depending on the frame that asks. */
import type { Session, WebContents } from 'electron'
import { topFrame } from '../../lib/frames'
import { isLocalPreviewRequestUrl } from '../../local-preview/preview-urls'

/** Every page may use these, such as a video of another host that fills the screen: they reach no private device. */
const GRANTED_UI_PERMISSIONS = ['fullscreen', 'pointerLock']

export interface PermissionOptions {
  isAllowedUrl: (url: string | undefined) => boolean
  /** Only on macOS, where the system itself also asks the user. */
  askForMicrophone?: () => Promise<unknown>
}

export interface PermissionRequester {
  /** The page that asks; null for workers and some child frames. */
  contents: WebContents | null
  url: string | undefined
  isMainFrame: boolean
}

/** Must be called before the session has any page: without handlers, Electron allows everything. */
export function registerPermissionHandlers(
  session: Session,
  { isAllowedUrl, askForMicrophone }: PermissionOptions,
) {
  let hasAskedForMicrophone = false

  session.setPermissionRequestHandler((contents, permission, answer, details) => {
    const { requestingUrl: url, isMainFrame } = details
    const isAllowed = isPermissionAllowed(permission, { contents, url, isMainFrame }, isAllowedUrl)
    if (isAllowed && permission === 'media') askSystemOnce()
    answer(isAllowed)
  })
  session.setPermissionCheckHandler((contents, permission, url, { isMainFrame }) =>
    isPermissionAllowed(permission, { contents, url, isMainFrame }, isAllowedUrl),
  )

  function askSystemOnce() {
    if (hasAskedForMicrophone) return
    hasAskedForMicrophone = true
    askForMicrophone?.().catch(() => {
      // The page then finds no microphone, and tells the user.
    })
  }
}

export function isPermissionAllowed(
  permission: string,
  { contents, url, isMainFrame }: PermissionRequester,
  isAllowedUrl: PermissionOptions['isAllowedUrl'],
): boolean {
  // Sandboxed and local content may not even cover the window's own page.
  if (url === 'null' || isLocalPreviewRequestUrl(url) || (!url && !isMainFrame)) return false
  return GRANTED_UI_PERMISSIONS.includes(permission) || isAllowedUrl(url || topFrame(contents)?.url)
}
