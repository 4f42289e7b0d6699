/** The states that a document went through, for undo and redo. Each has a version that no other state ever gets. */

const MAX_STEPS = 200
/** Limits the memory: a character of XML can take 40 bytes, and the editor ends with the user's edits when it has none left. */
const MAX_LETTERS = 10_000_000
const BURST_PAUSE_MS = 2000

interface Step<Content> {
  version: number
  content: Content
  letters: number
}

/** `lettersIn` counts the characters of XML that a content doesn't share with the one before it. */
export function createHistory<Content>(
  opened: Content,
  lettersIn: (content: Content, before: Content) => number,
) {
  const steps: Step<Content>[] = [{ version: 0, content: opened, letters: 0 }]
  let position = 0
  let lastVersion = 0
  let burst: { name: string; at: number } | undefined
  const isTooLong = () => steps.reduce((sum, { letters }) => sum + letters, 0) > MAX_LETTERS
  const canMove = (by: number) => !!steps[position + by]

  return {
    canMove,
    current: () => steps[position]!,

    /** Adds a step. Successive edits of one burst make a single step. */
    push(content: Content, name?: string) {
      const at = performance.now()
      const continues = burst && burst.name === name && at - burst.at < BURST_PAUSE_MS
      const letters = lettersIn(content, steps[position]!.content)
      steps.splice(continues ? position : position + 1, Infinity, {
        version: ++lastVersion,
        content,
        letters,
      })
      while (steps.length > MAX_STEPS + 1 || (steps.length > 2 && isTooLong())) steps.shift()
      position = steps.length - 1
      burst = name === undefined ? undefined : { name, at }
    },

    /** Undoes with -1 and redoes with 1. */
    move(by: -1 | 1) {
      if (canMove(by)) position += by
      burst = undefined
    },

    /** Returns the present state for a save. Ends the burst, so that undo can return to it. */
    keep(): Step<Content> {
      burst = undefined
      return steps[position]!
    },
  }
}
