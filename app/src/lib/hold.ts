/** For what has to wait while some work is under way. Work that begins meanwhile prolongs the wait. */
export function createHold(onReleased: () => void) {
  let latest: Promise<unknown> | undefined

  return {
    isHeld: () => latest !== undefined,

    async holdFor(work: Promise<unknown>) {
      latest = work
      await work.catch(() => {}) // whoever began it reports the failure
      if (latest !== work) return
      latest = undefined
      onReleased()
    },
  }
}
