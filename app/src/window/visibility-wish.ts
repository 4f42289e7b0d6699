/** Whether the user wants to see the main window. It exists before any window does, since launches can come earlier. */

export interface VisibilityRequest {
  /** Whether a quick chat that was requested earlier must still open. */
  preserveSmallWindowLaunch?: boolean
}

export function createVisibilityWish(isWantedAtStart: boolean) {
  let isWanted = isWantedAtStart
  const onRequested: ((request: VisibilityRequest) => void)[] = []
  const onWithdrawn: (() => void)[] = []

  return {
    isWanted: () => isWanted,

    request(request: VisibilityRequest = {}) {
      isWanted = true
      for (const listener of onRequested) listener(request)
    },

    /** The user has closed a window to the tray. */
    withdraw() {
      isWanted = false
      for (const listener of onWithdrawn) listener()
    },

    onRequested: (listener: (request: VisibilityRequest) => void) =>
      void onRequested.push(listener),
    onWithdrawn: (listener: () => void) => void onWithdrawn.push(listener),
  }
}

export type VisibilityWish = ReturnType<typeof createVisibilityWish>
