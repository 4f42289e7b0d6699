/** The states that a document went through, for undo and redo. Each has a version that no other state ever gets. */

const MAX_STEPS = 200
/** The client ends when its main process runs out of memory. A letter of XML can take 40 bytes of it. */
const MAX_LETTERS = 10_000_000
const BURST_PAUSE_MS = 2000

interface Step<Content> {
  version: number
  content: Content
  letters: number
}

/** `lettersIn` says how much XML a new content doesn't share with the one before. */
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

    /** Steps of one burst replace each other. */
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

    /** For a save. It ends the burst, so that undo comes back to what was saved. A version that is gone stays gone. */
    keep(version: unknown): Content {
      burst = undefined
      return (steps.find(step => step.version === version) ?? steps[position]!).content
    },
  }
}
