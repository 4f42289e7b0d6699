/** The sessions through which the interception sends a session's requests, since their connections are that one's too. */
import type { Session } from 'electron'

const behind = new WeakMap<Session, Session[]>()

export function addForwardingSession(session: Session, added: Session): void {
  behind.set(session, [...(behind.get(session) ?? []), added])
}

/** The session itself comes first. */
export const withForwardingSessions = (session: Session): Session[] => [
  session,
  ...(behind.get(session) ?? []),
]
