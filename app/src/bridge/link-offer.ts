/**
 * Hands a link to the workspace for sure. After a cold start or a reload its pages are ready later than their window, so
 * the link is offered again and again until a trusted frame takes it, or nobody wants it any more.
 */
import type { BrowserWindow } from 'electron'
import { allFrames, runInFrame } from '../lib/frames'
import { isAllowedUrl } from './trusted-hosts'

const RETRY_MS = 200
/** A frame that navigates away never answers. */
const FRAME_LIMIT_MS = 3000

interface LinkOffer {
  /** Never shows or opens a window. */
  getWindow: () => BrowserWindow | null
  isWanted: () => boolean
  /** Whether all frames get it that can take it, and not only the first. */
  toAll?: boolean
  /** Whether the page at this address knows what to do with the link; by default every trusted one does. */
  isMeantFor?: (address: string) => boolean
}

/** Resolves to false when the link was no longer wanted. */
export async function offerUntilTaken(url: string, offer: LinkOffer): Promise<boolean> {
  while (offer.isWanted()) {
    if ((await offerToFrames(url, offer)) && offer.isWanted()) return true
    await new Promise(resolve => setTimeout(resolve, RETRY_MS).unref())
  }
  return false
}

async function offerToFrames(url: string, offer: LinkOffer) {
  const { getWindow, isWanted, toAll, isMeantFor = () => true } = offer
  const window = getWindow()
  const livingPage = () =>
    window && !window.isDestroyed() && !window.webContents.isDestroyed() ? window.webContents : null
  let isTaken = false
  for (const frame of allFrames(livingPage())) {
    if (!isWanted() || (isTaken && !toAll)) break
    if (!isAllowedUrl(frame.url) || !isMeantFor(frame.url)) continue
    const script = callIfReady(url, new URL(frame.url).origin)
    const answer = await runInFrame(frame, script, {
      deadlineMs: FRAME_LIMIT_MS,
      userGesture: true,
    })
    isTaken ||= answer === true
  }
  return isTaken && livingPage() !== null
}

/**
 * `openUrlCallback` does nothing until the page has added its link element to the document. A page that was busy for long
 * runs every script that waits for it, and only the latest is still meant.
 */
function callIfReady(url: string, origin: string): string {
  return `(() => {
    if (Date.now() > ${Date.now() + FRAME_LIMIT_MS}) return false
    if (location.origin !== ${JSON.stringify(origin)} || typeof window.openUrlCallback !== 'function') return false
    if (customElements.get('url-open-modal-view') && !document.querySelector('url-open-modal-view')) return false
    window.openUrlCallback(${JSON.stringify(url)})
    return true
  })()`
}
