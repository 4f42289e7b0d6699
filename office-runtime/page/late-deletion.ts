/**
 * What a held Backspace takes is an undo step of its own: in one step with the typing, undo would take the rest away too.
 * Quick corrections stay part of the typing, as do the Backspaces that Vietnamese input methods send between letters.
 */
const CORRECTION_MS = 500

export function watchForLateDeletion() {
  let typedAt = Infinity

  return {
    noteTyping() {
      typedAt = performance.now()
    },

    /** Whether the present deletion begins a step. Those after it go on with that step, until something is typed. */
    isLate(): boolean {
      if (performance.now() - typedAt <= CORRECTION_MS) return false
      typedAt = Infinity
      return true
    },
  }
}
