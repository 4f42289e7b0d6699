/**
 * Hands content to the pages of windows, one delivery at a time. During a cold start the page may be reloaded after it
 * has filled its input box, so until that danger has passed an acknowledgement can be provisional: the next document
 * gets the delivery again.
 */
import type { BrowserWindow, WebContents } from 'electron'
import { createDeliveryQueue, type Delivery } from '../../lib/delivery-queue'
import { createHold } from '../../lib/hold'
import { type PageReadiness, watchPageReadiness } from '../../window/page-readiness'

const RESEND_INTERVAL_MS = 500
/** From the first loaded page: covers the core's start, and the notice and reload that follow it. */
const PROVISIONAL_LIMIT_MS = 90_000

/** A delivery is given up when the page's process has crashed this often while the page was taking it. */
const MAX_CRASHES = 2

/** The main window, or quick chat. */
export type Target = 'main' | 'small'

export interface WindowQueuePolicy<Content> {
  name: string
  /** Waiting and provisional deliveries together. */
  capacity: number
  /** Whether a window that has already loaded when it is attached is sent to. */
  trustsLoadedWindow: boolean
  isProvisional: (content: Content) => boolean
  broadcast: (page: WebContents, content: Content, deliveryId: string) => void
  /** The delivery was dropped because it crashes the page. */
  onGivenUp: (deliveryId: string) => void
}

export function createWindowQueue<Content>(policy: WindowQueuePolicy<Content>) {
  type Entry = { content: Content; target: Target; isBeingTaken?: boolean; crashes?: number }
  const pages = new Map<Target, PageReadiness & { contents: WebContents }>()
  const queue = createDeliveryQueue<Entry>({
    name: policy.name,
    retryIntervalMs: RESEND_INTERVAL_MS,
    isReachable: ({ target }) => !isHeld() && isReady(target),
    send: ({ target, content, deliveryId }) =>
      policy.broadcast(pages.get(target)!.contents, content, deliveryId),
  })
  const { isHeld, holdFor } = createHold(queue.resend)
  /** Undefined once acknowledgements are final. */
  let provisional: Delivery<Entry>[] | undefined = []
  let deadline: { at: number; timer: NodeJS.Timeout } | undefined
  const headTarget = () => queue.pending()[0]?.target

  return {
    settleProvisionalAcknowledgements: settle,

    /** Sends nothing until the given work is done, after which the pages may be others. */
    holdFor,

    /** What waits for a window that has closed goes to the next one of its target. */
    attachWindow({ webContents: contents }: BrowserWindow, target: Target = 'main') {
      if (pages.get(target)?.contents === contents) return
      pages.get(target)?.stop()
      const onCrash = () => countCrash(target)
      contents.on('render-process-gone', onCrash)
      const readiness = watchPageReadiness(contents, {
        isLoaded: policy.trustsLoadedWindow && !contents.isLoadingMainFrame(),
        onLeaving() {
          noteTaking(target, false)
          restoreProvisional(target)
        },
        onReady() {
          startDeadline()
          resendTo(target)
        },
      })
      pages.delete(target) // nothing goes out before the restored deliveries stand in front
      restoreProvisional(target)
      pages.set(target, {
        ...readiness,
        contents,
        stop() {
          readiness.stop()
          contents.off('render-process-gone', onCrash)
        },
      })
      resendTo(target)
    },

    /** Returns the delivery's id, or null when the queue is full. */
    enqueue(content: Content, target: Target = 'main', receivedAt?: number): string | null {
      const isFull = queue.pending().length + (provisional?.length ?? 0) >= policy.capacity
      return isFull ? null : queue.enqueue({ content, target }, receivedAt)
    },

    /** Accepted only for the oldest delivery, and only while its page is ready, not when it is about to be replaced. */
    acknowledge(deliveryId: unknown, { failed = false } = {}): boolean {
      const done = isReady(headTarget()) && queue.acknowledge(deliveryId)
      if (!done) return false
      settleWhenDue()
      if (!failed && policy.isProvisional(done.content)) provisional?.push(done)
      return true
    },

    /** The page has the oldest delivery, and is busy with it until it acknowledges it. */
    onReceived(deliveryId: unknown) {
      const head = queue.pending()[0]
      if (head && head.deliveryId === deliveryId) noteTaking(head.target, true)
    },

    /** Whether the oldest delivery is meant for this page. */
    isDeliverySender(sender: WebContents): boolean {
      const target = headTarget()
      return !!target && pages.get(target)?.contents === sender && !sender.isDestroyed()
    },

    /** Drops what has arrived up to this time. Returns how many of these deliveries no page has had yet. */
    dropUntil(time: number): number {
      provisional = provisional?.filter(({ receivedAt }) => receivedAt > time)
      return queue.dropUntil(time)
    },

    hasPendingTarget: (target: Target) => queue.pending().some(entry => entry.target === target),

    dispose() {
      settle()
      queue.dispose()
      for (const page of pages.values()) page.stop()
      pages.clear()
    },
  }

  function isReady(target: Target | undefined): boolean {
    return !!target && !!pages.get(target)?.isReady()
  }

  function noteTaking(target: Target, isBeingTaken: boolean) {
    const head = queue.pending()[0]
    if (head?.target === target) head.isBeingTaken = isBeingTaken
  }

  function countCrash(target: Target) {
    const head = queue.pending()[0]
    if (head?.target !== target || !head.isBeingTaken) return
    head.isBeingTaken = false
    head.crashes = (head.crashes ?? 0) + 1
    if (head.crashes < MAX_CRASHES) return
    queue.acknowledge(head.deliveryId)
    policy.onGivenUp(head.deliveryId)
  }

  function resendTo(target: Target) {
    if (headTarget() === target) queue.resend()
  }

  function restoreProvisional(target: Target) {
    settleWhenDue()
    const restored = provisional?.filter(entry => entry.target === target) ?? []
    provisional = provisional?.filter(entry => entry.target !== target)
    queue.putBack(restored)
  }

  function startDeadline() {
    if (!provisional || deadline) return
    const timer = setTimeout(settle, PROVISIONAL_LIMIT_MS).unref()
    deadline = { at: performance.now() + PROVISIONAL_LIMIT_MS, timer }
  }

  /** A timer may stand still while the computer sleeps. */
  function settleWhenDue() {
    if (deadline && performance.now() >= deadline.at) settle()
  }

  function settle() {
    provisional = undefined
    clearTimeout(deadline?.timer)
  }
}
