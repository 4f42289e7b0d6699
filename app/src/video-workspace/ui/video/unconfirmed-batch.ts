/**
 * The notes that were handed over and not confirmed yet, kept outside this page: a chat that is reloaded meanwhile closes
 * the editor over it. The same notes then go out under the same id again, by which the chat knows what it has got.
 */
export interface UnconfirmedBatch {
  /** The notes as they were prepared. */
  key: string
  id: string
}

export function createUnconfirmedBatch(sessionId: string) {
  const storageKey = `lattice-video-batch:${sessionId}`
  return {
    read(): UnconfirmedBatch | undefined {
      try {
        const { key, id } = JSON.parse(localStorage.getItem(storageKey) ?? '{}')
        return typeof key === 'string' && typeof id === 'string' ? { key, id } : undefined
      } catch {
        return
      }
    },

    remember({ key, id }: UnconfirmedBatch) {
      try {
        localStorage.setItem(storageKey, JSON.stringify({ key, id }))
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
