/** Runs steps one at a time, in the order given. A step must never await a later step of the same queue. */

export function createSerialQueue() {
  let tail: Promise<unknown> = Promise.resolve()

  return {
    /** Returns the step's own outcome. A step that fails does not stop the later ones. */
    run<Value>(step: () => Value | Promise<Value>): Promise<Value> {
      const outcome = tail.then(step)
      tail = outcome.catch(() => {})
      return outcome
    },

    /** Resolves when no step is left, including those added meanwhile. */
    async whenIdle() {
      for (let awaited: unknown; awaited !== tail; ) {
        awaited = tail
        await tail
      }
    },
  }
}

export type SerialQueue = ReturnType<typeof createSerialQueue>
