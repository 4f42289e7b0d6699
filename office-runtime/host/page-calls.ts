/** Calls the controls of an editor's page. A page that crashes or hangs must not hold a save, or the quit, for ever. */
import type { EventEmitter } from 'node:events'
import type { WebContents } from 'electron'
import {
  DOCUMENT_USE,
  type DocumentUse,
  OFFICE_PREVIEW_RENDERER_STATUS_CHANNEL,
} from '../../app/src/documents/office-preview/editor-channels'
import { whilePageLives } from '../../app/src/lib/page-life'
import { withTimeLimit } from '../../app/src/lib/time-limit'
import { fieldsOf } from '../../app/src/lib/values'
import { holdInput } from './held-input'

/** Long enough for a renderer that is laying out a large document. */
export const ANSWER_LIMIT_MS = 30_000
/** The limit when closing. If the question came later, the user would think that the client hangs, and end it. */
export const PATIENCE_MS = 10_000

interface PageCallsOptions {
  /** Whether the user sees the page, and can click it. */
  isInSight(): boolean
  /** Closes a preview. */
  onEscape?: () => void
  /** Whether the user could write into another row than he sees, when a program has added one. */
  hasRows: boolean
}

export function createPageCalls(
  page: WebContents,
  { isInSight, onEscape, hasRows }: PageCallsOptions,
) {
  const limits = new Set<NodeJS.Timeout>()
  let servedRequests = 0
  let openCalls = 0
  let wasThrottled = false
  let inputs = 0
  let reloading: Promise<void> | undefined
  const isGone = () => page.isDestroyed() || page.isCrashed()
  ;(page as EventEmitter).on(DOCUMENT_USE, (use: DocumentUse) => {
    use.mayBegin = reloading
  })
  page.on('input-event', (_event, { type }) => {
    if (/Down$/.test(type)) inputs++
  })

  return {
    isGone,
    isReloading: () => reloading !== undefined,
    /** Keys and presses so far. The page may not have handled the last ones yet. */
    countInputs: () => inputs,

    /** Rejects when the page is gone, the call fails or no answer comes. */
    async ask(call: string, limitMs = ANSWER_LIMIT_MS): Promise<unknown> {
      if (reloading) await reloading
      if (isGone()) throw new Error('the editor is gone')
      // A hidden editor needs its timers and animation frames to finish what is being typed.
      if (!openCalls++) wasThrottled = page.getBackgroundThrottling()
      if (wasThrottled) page.setBackgroundThrottling(false)
      try {
        return await run(`orvoOfficeEditor.${call}`, limitMs)
      } finally {
        if (!--openCalls && wasThrottled && !isGone()) page.setBackgroundThrottling(true)
      }
    },

    /** Resolves once the page has opened its document again, or has refused to go. Other calls wait for that. */
    reload(): Promise<void> {
      reloading = loadAgain()
        .catch(() => {}) // the next call finds the page gone
        .finally(() => {
          reloading = undefined
        })
      return reloading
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

  async function loadAgain() {
    const { promise, resolve } = Promise.withResolvers<unknown>()
    const hear = (_event: unknown, channel: string, status: unknown) => {
      if (channel === OFFICE_PREVIEW_RENDERER_STATUS_CHANNEL.name) resolve(fieldsOf(status).state)
    }
    const onRefusal = () => resolve('refused')
    const input = holdInput(page, onEscape)
    let isReady = false
    page.on('ipc-message', hear).on('will-prevent-unload', onRefusal)
    page.setBackgroundThrottling(false) // a hidden view would never draw its document
    page.reload()
    try {
      const outcome = await withTimeLimit(whilePageLives(page, promise), ANSWER_LIMIT_MS, () => {})
      // A hidden page gets few animation frames, and agents and saves would wait for them without need.
      if (outcome === 'ready' && (isInSight() || input.isAny()))
        await run('orvoOfficeEditor.whenDrawn()', ANSWER_LIMIT_MS)
      if (outcome === 'ready' && hasRows && input.isAny()) {
        // First, since the user may be in the middle of a word.
        await run('orvoOfficeEditor.tellOfMissedInput(true)', PATIENCE_MS)
        input.drop()
      }
      // A page that refuses still has the old document, with all that was typed.
      isReady = outcome === 'ready' || outcome === 'refused'
    } finally {
      page.off('ipc-message', hear).off('will-prevent-unload', onRefusal)
      const isTextLost = input.release({ isReady })
      if (!isGone()) page.setBackgroundThrottling(true)
      if (isTextLost && !isGone())
        await run('orvoOfficeEditor.tellOfMissedInput(false)', PATIENCE_MS)
    }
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
