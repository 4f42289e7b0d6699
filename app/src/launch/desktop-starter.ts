/**
 * Starts the desktop at most once. A process that was started only to grant files stays without it, and exits after
 * its last reply, unless a real launch promotes it first.
 */
export interface DesktopStarterOptions {
  startDesktop: () => void
  exit: (code: number) => void
}

export function createDesktopStarter({ startDesktop, exit }: DesktopStarterOptions) {
  let isStarted = false
  let pendingGrantReplies = 0
  let grantOnlyExitCode = 0

  return {
    promote() {
      if (isStarted) return
      isStarted = true
      startDesktop()
    },

    /** The grant resolves to whether it succeeded, once its reply has settled. */
    async trackGrant(grant: Promise<boolean>) {
      pendingGrantReplies++
      if (!(await grant.catch(() => false))) grantOnlyExitCode = 2
      pendingGrantReplies--
      if (pendingGrantReplies === 0 && !isStarted) exit(grantOnlyExitCode)
    },
  }
}
