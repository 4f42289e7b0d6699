/** Calls the controls of an editor's page. A page that crashes or hangs must not hold a save, or the quit, for ever. */
import type { WebContents } from 'electron'
import { whilePageLives } from '../../app/src/lib/page-life'

/** Long enough for a renderer that is laying out a large document. */
export const ANSWER_LIMIT_MS = 30_000
/** For a close: its question must come soon, or the user takes the client for hung and ends it. */
export const PATIENCE_MS = 10_000

export function createPageCalls(page: WebContents) {
  const limits = new Set<NodeJS.Timeout>()
  let servedRequests = 0
  const isGone = () => page.isDestroyed() || page.isCrashed()

  return {
    isGone,

    /** Rejects when the page is gone, the call fails or no answer comes. */
    async ask(call: string, limitMs = ANSWER_LIMIT_MS): Promise<unknown> {
      if (isGone()) throw new Error('the editor is gone')
      // A hidden editor needs its timers and animation frames to finish what is being typed.
      const wasThrottled = page.getBackgroundThrottling()
      if (wasThrottled) page.setBackgroundThrottling(false)
      try {
        return await run(`orvoOfficeEditor.${call}`, limitMs)
      } finally {
        if (wasThrottled && !isGone()) page.setBackgroundThrottling(true)
      }
    },

    /** Serves a page that needs the disk or the user. That time doesn't count for `ask`, whose limit begins anew. */
    async serve<Result>(request: () => Promise<Result>): Promise<Result> {
      servedRequests++
      try {
        return await request()
      } finally {
        servedRequests--
        for (const limit of limits) limit.refresh()
      }
    },
  }

  function run(script: string, limitMs: number): Promise<unknown> {
    const { promise, resolve, reject } = Promise.withResolvers()
    const limit = setInterval(() => {
      if (!servedRequests) reject(new Error('the editor did not answer'))
    }, limitMs)
    limits.add(limit)
    whilePageLives(page, page.executeJavaScript(script)).then(resolve, reject)
    return promise.finally(() => {
      clearInterval(limit)
      limits.delete(limit)
    })
  }
}
