/** Protocol sessions. A page has one debugger, which all sessions on it share and the last one detaches. */
import { randomUUID } from 'node:crypto'
import { codedError } from '../../lib/coded-error'
import { quietly } from '../../lib/quietly'
import { type Fields, fieldsOf } from '../../lib/values'
import type { Target } from '../tabs/tab'

export const DEBUGGER_VERSION = '1.3'

export interface Connection {
  /** The agent session, not a protocol session. */
  sessionId: string
  /** Revokes the connection when its agent session has gone. */
  isServed(): boolean
  send(message: object): void
}

interface Attachment {
  connection: Connection
  target: Target
  /** Whether the session has enabled the `Runtime` domain. */
  hasRuntime: boolean
  /** How to end what the session has begun in the tab, by its name. */
  endings: Map<string, () => unknown>
}

interface Debugging {
  /** The script contexts of the page as Chromium has reported them, by their ids. */
  contexts: Map<unknown, unknown>
  stopListening(): void
  detach(): void
}

export type Attachments = ReturnType<typeof createAttachments>

export function createAttachments() {
  /** By protocol session id. */
  const attached = new Map<string, Attachment>()
  const debugged = new Map<Target, Debugging>()

  return {
    /** Returns the id of a new protocol session. */
    attach(connection: Connection, target: Target): string {
      if (!debugged.has(target)) debugged.set(target, startDebugging(target))
      const sessionId = `session:${randomUUID()}`
      attached.set(sessionId, { connection, target, hasRuntime: false, endings: new Map() })
      return sessionId
    },

    /** Undefined also for another connection's protocol session. */
    targetOf(connection: Connection, sessionId: string): Target | undefined {
      const attachment = attached.get(sessionId)
      return attachment?.connection === connection ? attachment.target : undefined
    },

    /** To be called before each command is sent, since all sessions of a tab share what some of them do. */
    noteCommand(sessionId: string, method: string) {
      const attachment = attached.get(sessionId)!
      const { connection, target, endings } = attachment
      const contexts = debugged.get(target)?.contexts
      if (method === 'Fetch.enable') endings.set('Fetch', () => stopFetch(target))
      if (method === 'Fetch.disable')
        for (const [, other] of sessionsOn(target)) other.endings.delete('Fetch')
      if (method === 'Runtime.disable') contexts?.clear()
      // Chromium reports the contexts only when the domain is first enabled, and client libraries wait for them.
      if (method === 'Runtime.enable' && !attachment.hasRuntime)
        for (const params of contexts?.values() ?? [])
          connection.send({ method: 'Runtime.executionContextCreated', params, sessionId })
      if (/^Runtime\.(enable|disable)$/.test(method))
        attachment.hasRuntime = method === 'Runtime.enable'
    },

    /** Registers how to end what the session has begun. What it has begun under the same name before ends now. */
    atEnd(sessionId: string, name: string, end: () => void) {
      const endings = attached.get(sessionId)?.endings
      endings?.get(name)?.()
      if (endings) endings.set(name, end)
      else end()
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

    const contexts: Debugging['contexts'] = new Map()
    const onMessage = (_event: unknown, method: string, params: unknown) => {
      followContexts(contexts, method, fieldsOf(params))
      for (const [sessionId, { connection }] of sessionsOn(target))
        connection.send({ method, params: params ?? {}, sessionId })
    }
    const onDetach = (_event: unknown, reason: string) => {
      const params = { reason: reason || 'target_closed' }
      endSessions(target, sessionId => ({ method: 'Inspector.detached', params, sessionId }))
    }
    inspector.on('message', onMessage).on('detach', onDetach)
    return {
      contexts,
      stopListening: () => void inspector.off('message', onMessage).off('detach', onDetach),
      // The page may have gone already.
      detach: () => quietly(() => inspector.isAttached() && inspector.detach()),
    }
  }

  function detach(sessionId: string) {
    const { target } = attached.get(sessionId) ?? {}
    forget(sessionId)
    if (target && sessionsOn(target).length === 0) release(target)
  }

  function forget(sessionId: string) {
    const endings = attached.get(sessionId)?.endings
    attached.delete(sessionId)
    for (const end of endings?.values() ?? []) end()
  }

  /** The requests that the session has held back would otherwise wait for good, and all later ones with them. */
  async function stopFetch(target: Target) {
    if (sessionsOn(target).some(([, { endings }]) => endings.has('Fetch'))) return
    try {
      await target.webContents.debugger.sendCommand('Fetch.disable')
    } catch {
      // The tab has gone, and its requests with it.
    }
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
      forget(sessionId)
      connection.send(farewell(sessionId))
    }
  }

  function sessionsOn(target: Target) {
    return [...attached].filter(([, attachment]) => attachment.target === target)
  }
}

function followContexts(contexts: Debugging['contexts'], method: string, params: Fields) {
  if (method === 'Runtime.executionContextCreated')
    contexts.set(fieldsOf(params.context).id, params)
  if (method === 'Runtime.executionContextDestroyed') contexts.delete(params.executionContextId)
  if (method === 'Runtime.executionContextsCleared') contexts.clear()
}
