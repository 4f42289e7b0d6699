/**
 * Decides where the pages of a main window may go, judged by the frame that asks. Only navigations that a page
 * starts pass here: what the client loads itself, and a page's own history, do not.
 */
import type {
  BrowserWindow,
  WebContentsWillFrameNavigateEventParams as FrameNavigation,
  WebFrameMain,
} from 'electron'
import { type FrameSnapshot, isSameFrame, readFrameSnapshot } from '../../lib/frames'
import { isBuiltinPdfViewerUrl } from '../../local-preview/preview-urls'

export interface LocalPreviewNavigations {
  /** "block" and "allow" are final; anything else leaves the navigation to the rules here. */
  handleFrameNavigation(navigation: FrameNavigation): 'block' | 'allow' | 'pass'
}

export interface NavigationGuardOptions {
  isAllowedUrl: (url: string) => boolean
  /** Without it no local previews exist in the window. */
  localPreviewService?: LocalPreviewNavigations
}

export function registerNavigationGuard(window: BrowserWindow, options: NavigationGuardOptions) {
  // Electron sends this event for the main frame too, and before `will-navigate`.
  window.webContents.on('will-frame-navigate', navigation => {
    if (!mayNavigate(navigation, options)) navigation.preventDefault()
  })
}

function mayNavigate(
  navigation: FrameNavigation,
  { isAllowedUrl, localPreviewService }: NavigationGuardOptions,
): boolean {
  const isWebUrl = /^https?:/i.test(navigation.url)
  // A file dropped onto the window, for one, would take the workspace's place.
  if (navigation.isMainFrame && !isWebUrl) return false
  const answer = localPreviewService?.handleFrameNavigation(navigation)
  if (answer === 'block') return false
  return answer === 'allow' || isWebUrl || isOwnedBlobNavigation(navigation, isAllowedUrl)
}

/** A trusted page may show a file that it holds as a blob, and Chromium's PDF viewer may work inside that blob. */
function isOwnedBlobNavigation(
  { url, frame, initiator }: FrameNavigation,
  isAllowedUrl: (url: string) => boolean,
): boolean {
  try {
    const owner = blobOwner(url, frame)
    if (owner && isSameFrame(owner, readFrameSnapshot(initiator))) return true
    if (!isBuiltinPdfViewerUrl(url) || !isBuiltinPdfViewerUrl(initiator?.url)) return false
    return isSameFrame(blobPreviewRoot(frame), blobPreviewRoot(initiator))
  } catch {
    return false // a frame went away meanwhile, and nobody owns what it was to show
  }

  /** The frame's parent, when it is trusted and the blob is its own. */
  function blobOwner(blobUrl: string, child: WebFrameMain | null): FrameSnapshot | undefined {
    const owner = readFrameSnapshot(child?.parent)
    if (!owner || owner.detached || child?.detached || !isAllowedUrl(owner.url)) return
    const blob = URL.parse(blobUrl)
    const isOwned = blob?.protocol === 'blob:' && blob.origin === URL.parse(owner.url)?.origin
    return isOwned ? owner : undefined
  }

  function blobPreviewRoot(start: WebFrameMain | null | undefined): FrameSnapshot | undefined {
    for (let next = start; next && !next.detached; next = next.parent)
      if (blobOwner(next.url, next)) return readFrameSnapshot(next)
  }
}
