/** Listeners that are called in the order in which they came; one that throws doesn't cost the others their turn. */
export function createObservers<Args extends unknown[]>(onFailure: (...args: Args) => void) {
  const listeners = new Set<(...args: Args) => void>()

  return {
    subscribe(listener: (...args: Args) => void) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },

    tell(...args: Args) {
      for (const listener of listeners) {
        try {
          listener(...args)
        } catch {
          onFailure(...args)
        }
      }
    },
  }
}
