/**
 * What a held Backspace takes, or a later paste brings, is an undo step of its own: in one step with the typing, undo would
 * take the rest away too. Quick corrections stay part of the typing, as do the Backspaces and pastes that input methods send
 * between letters.
 */
const CORRECTION_MS = 500

export function watchForPauses() {
  let typedAt = Infinity

  return {
    noteTyping() {
      typedAt = performance.now()
    },

    /** Whether the present deletion or paste begins a step. Deletions after it go on with that step, until something is typed. */
    isAfterPause(): boolean {
      if (performance.now() - typedAt <= CORRECTION_MS) return false
      typedAt = Infinity
      return true
    },
  }
}
