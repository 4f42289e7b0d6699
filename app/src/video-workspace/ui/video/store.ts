/**
 * The state of a page, outside the components that show it: handlers of messages, timers and answers read the newest
 * values without waiting for a render.
 */
import { useSyncExternalStore } from 'react'

// biome-ignore lint/suspicious/noConfusingVoidType: most effects return nothing.
type Effect = () => void | (() => void)

interface Store<State> {
  /** The newest state; never changed in place. */
  readonly now: State
  set(changes: Partial<State>): void
  /** Runs `change` as one step: effects see its end alone. */
  batch(change: () => void): void
  /**
   * Runs `effect` at once and after each step that has changed one of the values that `select` returns. What the effect
   * returns undoes it, before it runs again and at the end. Effects run in the order in which they were added.
   */
  effect(select: (state: State) => readonly unknown[], effect: Effect): void
  subscribe(listener: () => void): () => void
  /** Calls the functions that the effects have returned, newest first. Later changes run no effects. */
  end(): void
  /** False once it has ended; what a late answer brings is dropped then. */
  isOpen(): boolean
}

export function createStore<State extends object>(initial: State): Store<State> {
  let now = initial
  let depth = 0
  let isEnded = false
  const effects: { run: () => void; undo: () => void }[] = []
  const listeners = new Set<() => void>()

  function step(change: () => void) {
    const before = now
    depth++
    try {
      change()
    } finally {
      depth--
    }
    if (depth || now === before) return
    settle()
    for (const listener of listeners) listener()
  }

  /** Effects may change the state again; those see the change in the next round. */
  function settle() {
    depth++
    try {
      for (let seen: State | undefined; seen !== now && !isEnded; ) {
        seen = now
        for (const { run } of effects) run()
      }
    } finally {
      depth--
    }
  }

  return {
    get now() {
      return now
    },
    set: changes =>
      step(() => {
        const names = Object.keys(changes) as (keyof State)[]
        if (names.some(name => !Object.is(now[name], changes[name]))) now = { ...now, ...changes }
      }),
    batch: step,

    effect(select, effect) {
      let values: readonly unknown[] | undefined
      let undo: ReturnType<Effect>
      const entry = {
        run() {
          const next = select(now)
          if (values?.every((value, index) => Object.is(value, next[index]))) return
          values = next
          undo?.()
          undo = effect()
        },
        undo: () => undo?.(),
      }
      effects.push(entry)
      entry.run()
    },

    subscribe(listener) {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },

    end() {
      if (isEnded) return
      isEnded = true
      for (const { undo } of effects.splice(0).reverse()) undo()
      listeners.clear()
    },
    isOpen: () => !isEnded,
  }
}

/** Returns the known object if a poll has brought the same values, so that nothing is rendered again. */
export const knownOr = <Answer>(known: unknown, answer: Answer): Answer =>
  JSON.stringify(known) === JSON.stringify(answer) ? (known as Answer) : answer

/** Returns the state, and renders the component again when it changes. */
export function useStore<State extends object>(store: Store<State>): State {
  return useSyncExternalStore(store.subscribe, () => store.now)
}
