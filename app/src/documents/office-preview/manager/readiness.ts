/** Decides when a hidden view's document really shows, and gives every way in which it can fail a code. */
import type { Unchecked } from '../../../lib/messages'
import { textOf } from '../../../lib/values'
import type { OfficeViewRecord } from '../contracts'
import type { RendererStatus } from '../editor-channels'
import { READY_SCRIPTS } from './kinds'

export const PREVIEW_READY_TIMEOUT_MS = 60_000
const PREVIEW_READY_POLL_MS = 120
const LOAD_ABORTED = -3
const RENDERER_CODE = /^[A-Z0-9_]{1,64}$/

interface ReadinessListener {
  opened(): void
  /** The document shows again, after its page was loaded anew. May also come once more after `opened`. */
  reopened(): void
  /** The editor shows a prompt before the document, or the user has answered it. */
  awaitsInput(isWaiting: boolean): void
  /** The document can't be shown. Also comes after `opened`, when the page is gone. */
  failed(code: string): void
}

export type Readiness = ReturnType<typeof armReadiness>

export function armReadiness(
  { page, kind }: Pick<OfficeViewRecord, 'page' | 'kind'>,
  listener: ReadinessListener,
) {
  let phase: 'probing' | 'paused' | 'over' = 'probing'
  /** Grows with each change of the phase. The answer to a probe from an earlier phase is ignored. */
  let epoch = 0
  let probedEpoch: number | undefined
  let readyTimer: NodeJS.Timeout | undefined
  let watchdogTimer: NodeJS.Timeout | undefined

  page.on('did-finish-load', poll).on('did-fail-load', onLoadFailure)
  page.on('render-process-gone', onGone).on('destroyed', onGone)
  probeAfresh()

  return {
    hear(message: Unchecked<RendererStatus>) {
      if (message.kind !== kind) return
      const { state } = message
      const code = textOf(message.code)
      if (state === 'error') listener.failed(RENDERER_CODE.test(code) ? code : 'RENDER_FAILED')
      else if (state === 'ready' && phase === 'over') listener.reopened()
      else if (phase === 'over') return
      else if (state === 'ready') succeed()
      else if (state === 'awaiting-input') pause()
      else if (state === 'resuming') resume()
    },

    stop() {
      enter('over')
      page.off('did-finish-load', poll).off('did-fail-load', onLoadFailure)
      page.off('render-process-gone', onGone).off('destroyed', onGone)
    },
  }

  function enter(next: typeof phase) {
    phase = next
    epoch += 1
    clearTimeout(readyTimer)
    clearTimeout(watchdogTimer)
  }

  function probeAfresh() {
    enter('probing')
    watchdogTimer = setTimeout(listener.failed, PREVIEW_READY_TIMEOUT_MS, 'RENDER_TIMEOUT').unref()
    void poll()
  }

  function pause() {
    enter('paused')
    listener.awaitsInput(true)
  }

  function resume() {
    listener.awaitsInput(false)
    probeAfresh()
  }

  function succeed() {
    enter('over')
    listener.opened()
  }

  async function poll() {
    if (phase !== 'probing' || probedEpoch === epoch) return
    const askedIn = epoch
    probedEpoch = askedIn
    const answer = await probe()
    if (askedIn !== epoch) return
    probedEpoch = undefined
    if (answer === true) return succeed()
    if (answer === 'failed') return listener.failed('RENDER_INIT_FAILED')
    if (page.isDestroyed()) return onGone()
    clearTimeout(readyTimer)
    readyTimer = setTimeout(poll, PREVIEW_READY_POLL_MS).unref()
  }

  async function probe(): Promise<unknown> {
    try {
      return await page.executeJavaScript(READY_SCRIPTS[kind])
    } catch {
      return false // asked again shortly
    }
  }

  /** An embedded page that fails must not close the document around it. */
  function onLoadFailure(
    _event: unknown,
    code: number,
    _text: string,
    _url: string,
    isTop: boolean,
  ) {
    if (isTop && code !== LOAD_ABORTED) listener.failed('RENDER_LOAD_FAILED')
  }

  function onGone() {
    listener.failed('RENDERER_GONE')
  }
}
