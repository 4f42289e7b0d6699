const BURST_MS = 100

/** Answers calls that come in quick succession with one run, soon after the first of them. */
export function oncePerBurst(run: () => void): () => void {
  let isDue = false
  return () => {
    if (isDue) return
    isDue = true
    setTimeout(() => {
      isDue = false
      run()
    }, BURST_MS).unref()
  }
}
