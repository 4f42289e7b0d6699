/** The ids with which agents may connect. A page registers one, and it holds as long as that page is there. */
import type { FrameOwner } from '../../bridge/frame-owner'
import { createObservers } from './observers'
import { type IsGone, ownerIsLive } from './owners'

// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is refused
export const SESSION_ID_RE = /^[^\x00-\x1f\x7f\s]{1,256}$/

export function createAgentSessions(log: (line: string) => void) {
  const owners = new Map<string, FrameOwner>()
  const revocations = createObservers<[sessionId: string]>(() =>
    log('session revocation observer failed'),
  )

  function revoke(sessionId: string) {
    if (owners.delete(sessionId)) revocations.tell(sessionId)
  }

  return {
    ownerOf: (sessionId = '') => owners.get(sessionId),
    register: (sessionId: string, owner: FrameOwner) => void owners.set(sessionId, owner),
    subscribeRevocations: revocations.subscribe,
    revoke,

    revokeIf(isGone: IsGone) {
      for (const [sessionId, owner] of owners) if (isGone(owner)) revoke(sessionId)
    },

    /** Revokes a session whose owner turns out to have gone. */
    isReady(sessionId: string): boolean {
      const owner = owners.get(sessionId)
      if (owner && ownerIsLive(owner)) return true
      revoke(sessionId)
      return false
    },
  }
}
