/** Asks the workspace page to show its login, by handing it a link. */
import type { BrowserWindow } from 'electron'
import { offerUntilTaken } from '../bridge/link-offer'
import { codedError } from '../lib/coded-error'

const LOGIN_URL = 'orvodesk://router/vude/show-window'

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
    if (!(await offerUntilTaken(url, { getWindow, isWanted: () => attempt === mine }))) return
    attempt = undefined
    mine.resolve({ ok: true })
  }
}

export type LoginPrompt = ReturnType<typeof createLoginPrompt>
