/** The start's delayed work: none of it keeps the process alive, and the quit ends it all at once. */
export function createStartupTimers() {
  const timers = new Set<NodeJS.Timeout>()

  return {
    scheduleStartupTask(task: () => void, delayMs: number) {
      const timer = setTimeout(() => {
        timers.delete(timer)
        task()
      }, delayMs)
      timers.add(timer.unref())
    },

    clear() {
      for (const timer of timers) clearTimeout(timer)
      timers.clear()
    },
  }
}
