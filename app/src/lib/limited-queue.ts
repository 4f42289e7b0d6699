/** Runs a few tasks at a time, the others in their order. A task must never await a later one of the same queue. */
export function createLimitedQueue(atOnce: number) {
  const waiting: (() => void)[] = []
  let running = 0

  return {
    get active() {
      return running
    },

    async run<Value>(task: () => Value | Promise<Value>): Promise<Value> {
      if (running < atOnce) running++
      else await new Promise<void>(resolve => waiting.push(resolve))
      try {
        return await task()
      } finally {
        // The place is handed over, not freed: a new task could otherwise get in between.
        const next = waiting.shift()
        if (next) next()
        else running--
      }
    },
  }
}

export type LimitedQueue = ReturnType<typeof createLimitedQueue>
