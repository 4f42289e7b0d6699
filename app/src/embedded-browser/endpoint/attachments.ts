/** Protocol sessions. A page has one debugger, which all sessions on it share and the last one detaches. */
import { randomUUID } from 'node:crypto'
import { codedError } from '../../lib/coded-error'
import { quietly } from '../../lib/quietly'
import type { Target } from '../tabs/tab'

export const DEBUGGER_VERSION = '1.3'

export interface Connection {
  /** The agent session, not a protocol session. */
  sessionId: string
  /** Revokes the connection when its agent session has gone. */
  isServed(): boolean
  send(message: object): void
}

export type Attachments = ReturnType<typeof createAttachments>

export function createAttachments() {
  /** By protocol session id. */
  const attached = new Map<string, { connection: Connection; target: Target }>()
  const debugged = new Map<Target, { stopListening(): void; detach(): void }>()

  return {
    /** Returns the id of a new protocol session. */
    attach(connection: Connection, target: Target): string {
      if (!debugged.has(target)) debugged.set(target, startDebugging(target))
      const sessionId = `session:${randomUUID()}`
      attached.set(sessionId, { connection, target })
      return sessionId
    },

    /** Undefined also for another connection's protocol session. */
    targetOf(connection: Connection, sessionId: string): Target | undefined {
      const attachment = attached.get(sessionId)
      return attachment?.connection === connection ? attachment.target : undefined
    },

    detach,
    release,

    detachAll(leaving: Connection) {
      for (const [sessionId, { connection }] of attached)
        if (connection === leaving) detach(sessionId)
    },
  }

  function startDebugging(target: Target) {
    const inspector = target.webContents.debugger
    if (!inspector) throw codedError('ORVO_EMBEDDED_CDP_DEBUGGER_UNAVAILABLE')
    if (!inspector.isAttached()) inspector.attach(DEBUGGER_VERSION)

    const onMessage = (_event: unknown, method: string, params: unknown) => {
      for (const [sessionId, { connection }] of sessionsOn(target))
        connection.send({ method, params: params ?? {}, sessionId })
    }
    const onDetach = (_event: unknown, reason: string) => {
      const params = { reason: reason || 'target_closed' }
      endSessions(target, sessionId => ({ method: 'Inspector.detached', params, sessionId }))
    }
    inspector.on('message', onMessage).on('detach', onDetach)
    return {
      stopListening: () => void inspector.off('message', onMessage).off('detach', onDetach),
      // The page may have gone already.
      detach: () => quietly(() => inspector.isAttached() && inspector.detach()),
    }
  }

  function detach(sessionId: string) {
    const { target } = attached.get(sessionId) ?? {}
    attached.delete(sessionId)
    if (target && sessionsOn(target).length === 0) release(target)
  }

  function release(target: Target) {
    const { targetId } = target
    const debugging = debugged.get(target)
    endSessions(target, sessionId => ({
      method: 'Target.detachedFromTarget',
      params: { sessionId, targetId },
    }))
    debugging?.detach()
  }

  function endSessions(target: Target, farewell: (sessionId: string) => object) {
    debugged.get(target)?.stopListening()
    debugged.delete(target)
    for (const [sessionId, { connection }] of sessionsOn(target)) {
      attached.delete(sessionId)
      connection.send(farewell(sessionId))
    }
  }

  function sessionsOn(target: Target) {
    return [...attached].filter(([, attachment]) => attachment.target === target)
  }
}
