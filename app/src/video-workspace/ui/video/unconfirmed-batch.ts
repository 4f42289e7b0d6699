/**
 * Remembers the notes that were handed over until their new version is confirmed. When the chat is reloaded meanwhile,
 * it closes the editor: the same notes are then sent again under the same id, by which the chat knows what it has got.
 * And when the client has ended, only this tells what the agent was working on.
 */
export interface UnconfirmedBatch {
  /** The notes as they were prepared. */
  key: string
  id: string
  /**
   * True once the agent has the notes, which have then left the list. False while no answer has come, so that they are in
   * the list and the agent may have them too. Undefined when they were refused, and the user was told why.
   */
  isDelivered?: boolean
  /** The batch before this one. If the host refuses this one, the agent may still be working on that. */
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

    remember({ key, id, isDelivered, earlier }: UnconfirmedBatch) {
      try {
        const batch = { key, id, isDelivered, earlier: parseBatch(earlier) }
        localStorage.setItem(storageKey, JSON.stringify(batch))
      } catch {
        // Without it, the chat may get the same message twice.
      }
    },

    forget() {
      try {
        localStorage.removeItem(storageKey)
      } catch {
        // If nothing can be removed from the storage, nothing was stored there either.
      }
    },
  }
}

/** Reads only the stored fields: batches in use have more, and one that was read also has `earlier`. */
function parseBatch({ key, id, isDelivered }: Partial<UnconfirmedBatch> = {}) {
  if (typeof key !== 'string' || typeof id !== 'string') return
  return { key, id, ...(typeof isDelivered === 'boolean' && { isDelivered }) }
}
