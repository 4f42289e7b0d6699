/**
 * Asks the workspace page to show its login, by handing it a link. On a cold start the page is ready later than its
 * window, so the link is offered again and again until a trusted frame takes it or the prompt is cancelled.
 */
import type { BrowserWindow } from 'electron'
import { isAllowedUrl } from '../bridge/trusted-hosts'
import { codedError } from '../lib/coded-error'
import { allFrames, runInFrame } from '../lib/frames'

const LOGIN_URL = 'orvodesk://router/vude/show-window'
const PROMPT_RETRY_MS = 200
/** A frame that navigates away never answers. */
const FRAME_LIMIT_MS = 3000

export interface LoginPromptOptions {
  /** Shows the main window, and opens one if there is none. */
  prepareWindow: () => void
  /** Never shows or opens a window. */
  getWindow: () => BrowserWindow | null
}

export function createLoginPrompt({ prepareWindow, getWindow }: LoginPromptOptions) {
  let attempt: PromiseWithResolvers<{ ok: true }> | undefined
  let isDisposed = false

  return {
    /** Rejects with LOGIN_PROMPT_CANCELLED or LOGIN_WINDOW_UNAVAILABLE. A call during an attempt joins that attempt. */
    open({ signal, url = LOGIN_URL }: { signal?: AbortSignal; url?: string } = {}) {
      if (isDisposed || signal?.aborted) return Promise.reject(codedError('LOGIN_PROMPT_CANCELLED'))
      const isPrepared = tryToPrepare()
      if (attempt) return attempt.promise
      if (!isPrepared) return Promise.reject(codedError('LOGIN_WINDOW_UNAVAILABLE'))
      const mine = Promise.withResolvers<{ ok: true }>()
      attempt = mine
      const abort = () => attempt === mine && cancelPending()
      signal?.addEventListener('abort', abort)
      void deliver(url, mine).finally(() => signal?.removeEventListener('abort', abort))
      return mine.promise
    },

    cancelPending,

    dispose() {
      isDisposed = true
      cancelPending()
    },
  }

  function cancelPending() {
    attempt?.reject(codedError('LOGIN_PROMPT_CANCELLED'))
    attempt = undefined
  }

  function tryToPrepare(): boolean {
    try {
      prepareWindow()
      return true
    } catch {
      return false
    }
  }

  async function deliver(url: string, mine: NonNullable<typeof attempt>) {
    const isCurrent = () => attempt === mine
    while (isCurrent()) {
      if ((await offerToFrames(url, isCurrent)) && isCurrent()) {
        attempt = undefined
        return mine.resolve({ ok: true })
      }
      await new Promise(resolve => setTimeout(resolve, PROMPT_RETRY_MS).unref())
    }
  }

  async function offerToFrames(url: string, isCurrent: () => boolean): Promise<boolean> {
    const window = getWindow()
    const livingPage = () =>
      window && !window.isDestroyed() && !window.webContents.isDestroyed()
        ? window.webContents
        : null
    for (const frame of allFrames(livingPage())) {
      if (!isCurrent()) break
      if (!isAllowedUrl(frame.url)) continue
      const script = offerLink(url, new URL(frame.url).origin)
      const isTaken = await runInFrame(frame, script, {
        deadlineMs: FRAME_LIMIT_MS,
        userGesture: true,
      })
      if (isTaken === true) return livingPage() !== null
    }
    return false
  }
}

export type LoginPrompt = ReturnType<typeof createLoginPrompt>

/** `openUrlCallback` does nothing until the page has added its link element to the document. */
function offerLink(url: string, origin: string): string {
  return `(() => {
    if (location.origin !== ${JSON.stringify(origin)} || typeof window.openUrlCallback !== 'function') return false
    if (customElements.get('url-open-modal-view') && !document.querySelector('url-open-modal-view')) return false
    window.openUrlCallback(${JSON.stringify(url)})
    return true
  })()`
}
