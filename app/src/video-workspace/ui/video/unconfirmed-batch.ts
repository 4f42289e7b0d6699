/**
 * The notes that were handed over and whose new version isn't confirmed yet, kept outside this page. A chat that is
 * reloaded meanwhile closes the editor over it: the same notes then go out under the same id again, by which the chat
 * knows what it has got. And a client that ends forgets what the agent was at.
 */
export interface UnconfirmedBatch {
  /** The notes as they were prepared. */
  key: string
  id: string
  /** The agent has them, and the list doesn't any more. */
  isDelivered?: boolean
  /** The one before it, which the agent may be at again when the host refuses this one. */
  earlier?: Omit<UnconfirmedBatch, 'earlier'>
}

export function createUnconfirmedBatch(sessionId: string) {
  const storageKey = `lattice-video-batch:${sessionId}`
  return {
    read(): UnconfirmedBatch | undefined {
      try {
        const stored = JSON.parse(localStorage.getItem(storageKey) ?? '{}')
        const batch = parseBatch(stored)
        return batch && { ...batch, earlier: parseBatch(stored.earlier) }
      } catch {
        return
      }
    },

    remember({ key, id, isDelivered = false, earlier }: UnconfirmedBatch) {
      try {
        const batch = { key, id, isDelivered, earlier: parseBatch(earlier) }
        localStorage.setItem(storageKey, JSON.stringify(batch))
      } catch {
        // Then a repeated message may come twice.
      }
    },

    forget() {
      try {
        localStorage.removeItem(storageKey)
      } catch {
        // Where nothing can be removed, nothing was stored.
      }
    },
  }
}

/** Only what is stored: a prepared batch holds more, and one that was read names another before it. */
function parseBatch({ key, id, isDelivered }: Partial<UnconfirmedBatch> = {}) {
  if (typeof key !== 'string' || typeof id !== 'string') return
  return { key, id, isDelivered: isDelivered === true }
}
