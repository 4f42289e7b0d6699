/** Opening a document takes several waits. A request ties them to the document that asked, and lets it cancel. */
import type { WebContents } from 'electron'
import { isSameFrame, readFrameSnapshot } from '../../lib/frames'
import type { Sender } from '../../lib/message-handlers'
import { watchNavigations } from '../../window/navigation-watcher'
import type { OfficePreviewManager } from './contracts'

/**
 * Between 1 and 128 letters, digits, underscores or hyphens: "open_1" passes, while an empty text
 * or "a b" does not.
 */
const REQUEST_ID = /^[A-Za-z0-9_-]{1,128}$/
const MAX_REQUESTS_PER_FRAME = 128

export interface OfficeOpenRequest {
  /** Asked before and after every wait. */
  current(): boolean
  /** Called once the open has answered, in whatever way. */
  finish(): void
}

interface Pending {
  owner: Sender
  /**
   * Undefined if the page sent no id. Such a request counts towards the frame's limit but cannot
   * be cancelled by id.
   */
  requestId: unknown
  cancel(): void
}

export function createOfficeOpenRequests(manager?: Pick<OfficePreviewManager, 'closeRequest'>) {
  // Keyed weakly by page, so this map does not keep a closed page in memory.
  const pendingByPage = new WeakMap<WebContents, Set<Pending>>()

  return {
    begin(
      owner: Sender,
      requestId: unknown,
      { allowSameOrigin = false } = {},
    ): OfficeOpenRequest | { error: string } {
      if (requestId !== undefined && !isRequestId(requestId)) return { error: 'INVALID_REQUEST' }
      const siblings = pendingOf(owner)
      const isTaken = requestId && siblings.some(other => other.requestId === requestId)
      // Both checks cover only unfinished requests of the same frame. With 128 pending the next is
      // refused, and an id is free again once its request finishes.
      if (isTaken || siblings.length >= MAX_REQUESTS_PER_FRAME) {
        return { error: 'TOO_MANY_REQUESTS' }
      }
      // The frame is read afresh, and this snapshot is what `current` later compares with.
      const initial = readFrameSnapshot(owner.frame)
      if (!initial || initial.detached) return { error: 'FORBIDDEN' }
      return register({ ...initial, contents: owner.contents }, requestId, allowSameOrigin)
    },

    /** A cancel that comes after the view was mounted still removes it. */
    cancel(owner: Sender, requestId: unknown): boolean {
      if (!isRequestId(requestId)) return false
      pendingOf(owner)
        .find(request => request.requestId === requestId)
        ?.cancel()
      // This runs even when no pending request was found, because the open may have finished
      // already. The result true means that the id was well formed, not that something was
      // cancelled.
      manager?.closeRequest(requestId, owner)
      return true
    },
  }

  function register(owner: Sender, requestId: unknown, allowSameOrigin: boolean) {
    const ofPage = pendingByPage.get(owner.contents) ?? new Set()
    const pending = { owner, requestId, cancel }
    pendingByPage.set(owner.contents, ofPage.add(pending))
    const stopWatching = watchNavigations(owner.contents, {
      // A new main document cancels the requests of all frames in the page; a replaced child frame
      // cancels only its own.
      replaced: ({ isMainFrame, from }) => (isMainFrame || isSameFrame(from, owner)) && cancel(),
    })
    let isCancelled = false
    return { current, finish }

    function current() {
      const now = readFrameSnapshot(owner.frame)
      if (isCancelled || !now || now.detached || owner.contents.isDestroyed()) return false
      // By default the URL must be unchanged to the letter, so going from "/a" to "/a#b" ends the
      // request. With `allowSameOrigin` that move is accepted.
      const isSamePlace = allowSameOrigin ? isSameOrigin(now.url, owner.url) : now.url === owner.url
      return isSamePlace && isSameFrame(now, owner)
    }

    function cancel() {
      // The flag stays set, so returning to the same URL does not revive the request. `finish`
      // alone leaves `current` unaffected.
      isCancelled = true
      finish()
    }

    // Without this call the entry would keep its id taken and use up the limit. It runs a second
    // time when a cancelled open finishes, so `stopWatching` has to bear being called twice.
    function finish() {
      ofPage.delete(pending)
      stopWatching()
    }
  }

  function pendingOf(owner: Sender): Pending[] {
    const ofPage = pendingByPage.get(owner.contents) ?? []
    return [...ofPage].filter(request => isSameFrame(request.owner, owner))
  }
}

export type OfficeOpenRequests = ReturnType<typeof createOfficeOpenRequests>

function isRequestId(value: unknown): value is string {
  return typeof value === 'string' && REQUEST_ID.test(value)
}

function isSameOrigin(one: string, other: string): boolean {
  // `URL.parse` gives null for a text that is no URL. The undefined check below keeps two such
  // texts from counting as the same origin.
  const origin = URL.parse(one)?.origin
  return origin !== undefined && origin === URL.parse(other)?.origin
}
