/** One recorder at a time: a page that records on its own borrows the microphone here, and presses wait meanwhile. */
import { randomUUID } from 'node:crypto'
import { isAllowedUrl } from '../../bridge/trusted-hosts'
import { type MessageHandlers, type Sender, senderIf } from '../../lib/message-handlers'
import { watchNavigations } from '../../window/navigation-watcher'
import { CAPTURE } from '../channels'
import type { Lease, Voice } from '../voice'

const REFUSED = { ok: false }

/** Returns how to stop. */
export function answerLeaseRequests(voice: Voice, handlers: Pick<MessageHandlers, 'answer'>) {
  // The idle voice page is left out: it belongs to the recorder that a lease has to keep waiting.
  const mayRecord = senderIf(
    ({ url, contents }) => isAllowedUrl(url) && contents.id !== voice.idle?.contentsId,
  )
  return handlers.answer(CAPTURE, mayRecord, REFUSED, ({ action, leaseId }, sender) => {
    if (action === 'release') {
      const lease = leaseOf(voice)
      // Owner and id must both match, so a late release can't end a newer lease. The answer is
      // positive either way, which makes a repeated release harmless.
      if (lease?.owner === keyOf(sender) && lease.leaseId === leaseId) dropLease(voice)
      return { ok: true }
    }
    // Any owner blocks, be it another lease or a recording that holds the microphone without one.
    if (action !== 'acquire' || voice.captureOwner) return REFUSED
    // Compares the lease itself, so an event of a page whose lease has ended can't drop its
    // successor.
    const lease = lend(sender, () => voice.captureOwner === lease && dropLease(voice))
    voice.captureOwner = lease
    return { ok: true, leaseId: lease.leaseId }
  })
}

/**
 * Clears an owner without a lease as well. Only a lease has listeners to take off.
 */
export function dropLease(voice: Voice) {
  leaseOf(voice)?.cleanup()
  voice.captureOwner = undefined
}

/** A page that has gone or moved on can't give the microphone back itself. */
function lend(sender: Sender, onGone: () => void): Lease {
  const page = sender.contents
  const stopWatching = watchNavigations(page, { started: onGone, movedInPage: onGone })
  page.on('destroyed', onGone).on('render-process-gone', onGone)
  return {
    owner: keyOf(sender),
    leaseId: randomUUID(),
    // Without this, each lease would leave its listeners on a page that goes on living. `off`
    // needs the same function that `on` was given.
    cleanup() {
      stopWatching()
      page.off('destroyed', onGone).off('render-process-gone', onGone)
    },
  }
}

/**
 * Only a lease has a `leaseId`, which tells it from the other kind of owner.
 */
function leaseOf({ captureOwner }: Voice): Lease | undefined {
  return captureOwner && 'leaseId' in captureOwner ? captureOwner : undefined
}

/**
 * Names the frame, not just the page: contents 3, process 7 and routing 1 give `3:7:1`, and
 * another frame of that page gets a different key.
 */
function keyOf({ contents, processId, routingId }: Sender): string {
  return `${contents.id}:${processId}:${routingId}`
}
