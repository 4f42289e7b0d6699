/**
 * Decides which addresses the pages of a main window may open, depending on the frame that asks. This concerns only
 * navigations that a page starts, not what the client itself loads, or the page's history.
 */
import type {
  BrowserWindow,
  WebContentsWillFrameNavigateEventParams as FrameNavigation,
  WebFrameMain,
} from 'electron'
import { type FrameSnapshot, isSameFrame, readFrameSnapshot } from '../../lib/frames'
import { isBuiltinPdfViewerUrl } from '../../local-preview/preview-urls'

export interface LocalPreviewNavigations {
  /** "block" and "allow" are final. For "pass", the rules here decide. */
  handleFrameNavigation(navigation: FrameNavigation): 'block' | 'allow' | 'pass'
}

export interface NavigationGuardOptions {
  isAllowedUrl: (url: string) => boolean
  /** If absent, the window has no local previews. */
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
  // Otherwise a file that is dropped onto the window, for example, would replace the workspace.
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
    return false // a frame has disappeared meanwhile, so the blob has no owner
  }

  /** The frame's parent, if it is trusted and has created the blob. */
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
