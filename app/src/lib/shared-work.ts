/**
 * Work that repeated calls share: they join it while it runs, and get its result afterwards. A failure isn't kept. A
 * caller that is cut off may take the work with it; whoever else waits for it, or asks next, then begins it anew.
 */
export function createSharedWork<Result>() {
  let current: { result: Promise<Result>; signal?: AbortSignal } | undefined

  return async function share(begin: () => Promise<Result>, signal?: AbortSignal): Promise<Result> {
    for (;;) {
      current ??= start(begin, signal)
      const work = current
      try {
        return await work.result
      } catch (error) {
        if (work.signal === signal || !work.signal?.aborted) throw error
      }
    }
  }

  function start(begin: () => Promise<Result>, signal?: AbortSignal) {
    const work = { result: begin(), signal }
    work.result.catch(() => {
      current = undefined
    })
    return work
  }
}
