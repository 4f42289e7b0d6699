/** The states that a document went through, for undo and redo. Each has a version that no other state ever gets. */

const MAX_STEPS = 200
const BURST_PAUSE_MS = 2000

interface Step<Content> {
  version: number
  content: Content
}

export function createHistory<Content>(opened: Content) {
  const steps: Step<Content>[] = [{ version: 0, content: opened }]
  let position = 0
  let lastVersion = 0
  let burst: { name: string; at: number } | undefined
  const canMove = (by: number) => !!steps[position + by]

  return {
    canMove,
    current: () => steps[position]!,

    /** Steps of one burst replace each other. */
    push(content: Content, name?: string) {
      const at = performance.now()
      const continues = burst && burst.name === name && at - burst.at < BURST_PAUSE_MS
      steps.splice(continues ? position : position + 1, Infinity, {
        version: ++lastVersion,
        content,
      })
      if (steps.length > MAX_STEPS + 1) steps.shift()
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
