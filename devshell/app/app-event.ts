/** The first argument of the shell's events: a listener may refuse what is about to happen. */
export interface AppEvent {
  preventDefault(): void
  readonly defaultPrevented: boolean
}

export function createAppEvent(): AppEvent {
  let defaultPrevented = false
  return {
    preventDefault() {
      defaultPrevented = true
    },
    get defaultPrevented() {
      return defaultPrevented
    },
  }
}
