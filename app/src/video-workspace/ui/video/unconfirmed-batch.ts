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
}

export function createUnconfirmedBatch(sessionId: string) {
  const storageKey = `lattice-video-batch:${sessionId}`
  return {
    read(): UnconfirmedBatch | undefined {
      try {
        const { key, id, isDelivered } = JSON.parse(localStorage.getItem(storageKey) ?? '{}')
        if (typeof key !== 'string' || typeof id !== 'string') return
        return { key, id, isDelivered: isDelivered === true }
      } catch {
        return
      }
    },

    remember({ key, id, isDelivered = false }: UnconfirmedBatch) {
      try {
        localStorage.setItem(storageKey, JSON.stringify({ key, id, isDelivered }))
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
