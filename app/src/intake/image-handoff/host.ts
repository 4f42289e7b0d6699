/**
 * Where the workspace page's floating ball context arrives. The host passes it on to the ball, binds the frame that
 * sent it, and tells the image handoff's controller of both.
 */
import type { BrowserWindow } from 'electron'
import { type FloatingBallViewState, type Result, refusal } from '../../floating-ball/records'
import type { Sender } from '../../lib/message-handlers'
import { createSerialQueue } from '../../lib/serial-queue'
import { fieldsOf, textOf } from '../../lib/values'
import {
  createImageHandoffEntryBinding,
  type EntryBindingDescriptor,
  type EntryCandidate,
} from './entry-binding'

type BallAnswer = Result<FloatingBallViewState>

/** After any other refusal the ball holds the context, and only some part of it couldn't start. */
const NOT_TAKEN = ['INVALID_ARGUMENT', 'NOT_READY']

export interface ContextTaker {
  setContext(context: unknown): Promise<BallAnswer>
  clearContext(options?: { signedOut?: boolean }): Promise<BallAnswer>
  getViewState(): FloatingBallViewState
}

export interface HostStateTaker {
  updateEntryBinding(binding: null): unknown
  updateHostState(
    state: FloatingBallViewState,
    host: { contextEstablished: true; entryBinding: EntryBindingDescriptor | null },
  ): unknown
  clearHostContext(): unknown
}

/** Both controllers are made later than the host. */
export interface ImageHandoffHostOptions {
  getMainWindow: () => BrowserWindow | null
  getFloatingBallController: () => ContextTaker | null | undefined
  getImageHandoffController?: () => HostStateTaker | null | undefined
}

export function createImageHandoffHost({
  getMainWindow,
  getFloatingBallController,
  getImageHandoffController = () => null,
}: ImageHandoffHostOptions) {
  const binding = createImageHandoffEntryBinding({ getMainWindow, onInvalidated })
  const queue = createSerialQueue()
  let pending: EntryCandidate | null = null
  let contextEstablished = false
  let lastEntry: { userId: string; url: string } | undefined
  let isDisposed = false

  return {
    async setContext(context: unknown, sender: Sender): Promise<BallAnswer> {
      if (isDisposed) return refusal('NOT_READY')
      // Before the queue, so that a navigation during the wait is seen.
      const candidate = binding.capture(context, sender)
      return queue.run(() =>
        establish(context, candidate).finally(() => {
          pending = null
          candidate?.release()
        }),
      )
    },

    async clearContext(options?: { signedOut?: boolean }): Promise<BallAnswer> {
      if (isDisposed) return refusal('NOT_READY')
      if (options?.signedOut) forgetEntryUrl()
      return queue.run(async () => {
        binding.clear(false)
        const answer = await getFloatingBallController()?.clearContext(options)
        if (!answer?.ok) return answer ?? refusal('NOT_READY')
        contextEstablished = false
        await getImageHandoffController()?.clearHostContext()
        return answer
      })
    },

    /** A work window that the ball opens while it takes a context uses the frame that is being bound. */
    getEntryUrl: () => pending?.getUrl() ?? binding.getDescriptor()?.getUrl() ?? null,
    getEntryBinding: binding.getDescriptor,
    /** The account's last address, for the time without a network, when the main window shows no workspace. */
    getLastEntryUrl: () => lastEntry?.url ?? null,
    forgetEntryUrl,

    /** For a controller that is made after the page has set its context. */
    getHostContext: () => ({ contextEstablished, entryBinding: binding.getDescriptor() ?? null }),

    async dispose() {
      isDisposed = true
      pending = null
      binding.dispose()
      await queue.whenIdle()
    },
  }

  async function establish(context: unknown, candidate: EntryCandidate | null) {
    const ball = getFloatingBallController()
    if (isDisposed || !ball) return refusal('NOT_READY')
    const userId = textOf(fieldsOf(context).userId).trim()
    if (lastEntry?.userId !== userId) forgetEntryUrl()
    pending = candidate
    if (!binding.isSameActive(candidate)) {
      binding.clear(false)
      await getImageHandoffController()?.updateEntryBinding(null)
    }
    const answer = await ball.setContext(context)
    if (isDisposed) return refusal('NOT_READY')
    // Quick chat also opens beside a ball that couldn't start.
    const url = answer.ok || !NOT_TAKEN.includes(answer.code) ? candidate?.getUrl() : null
    if (url) lastEntry = { userId, url }
    if (!answer.ok) return answer
    const entryBinding = binding.commit(candidate).value ?? null
    contextEstablished = true
    await getImageHandoffController()?.updateHostState(ball.getViewState(), {
      contextEstablished: true,
      entryBinding,
    })
    return answer
  }

  function forgetEntryUrl() {
    lastEntry = undefined
  }

  function onInvalidated() {
    if (isDisposed) return
    void queue.run(async () => {
      // A context that was queued before this step may have bound a new frame, which must not be revoked.
      if (!binding.getDescriptor()) await getImageHandoffController()?.updateEntryBinding(null)
    })
  }
}

export type ImageHandoffHost = ReturnType<typeof createImageHandoffHost>
