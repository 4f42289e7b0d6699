/** The agents' connections: their requests, the target events they are told, and their end with their session. */
import type { WebSocket } from 'ws'
import { errorMessage } from '../../lib/coded-error'
import { fieldsOf, parseJson, textOf } from '../../lib/values'
import type { TargetEventName } from '../channels'
import type { EmbeddedBrowserManager } from '../tabs/manager'
import type { Target } from '../tabs/tab'
import { type Connection, createAttachments } from './attachments'
import { createMethods, targetInfo } from './methods'

const SERVER_ERROR = -32000
const POLICY_VIOLATION = 1008
/** What an agent may leave unread. A page can fill its console with any amount while the agent thinks. */
export const MAX_UNREAD_BYTES = 64 * 1024 ** 2

export function createConnections(manager: EmbeddedBrowserManager) {
  /** A connection that has left is never served or sent anything again. */
  const live = new Map<Connection, WebSocket>()
  const attachments = createAttachments(manager)
  const answer = createMethods(manager, attachments)

  return {
    accept(socket: WebSocket, sessionId: string) {
      const connection: Connection = {
        sessionId,
        isServed() {
          if (live.has(connection) && manager.isSessionReady(sessionId)) return true
          revoke(connection)
          return false
        },
        send(message) {
          if (!connection.isServed() || socket.readyState !== socket.OPEN) return
          // Tested before the message is added, so that a single large one always passes.
          if (socket.bufferedAmount <= MAX_UNREAD_BYTES) socket.send(JSON.stringify(message))
          else socket.terminate() // close() would wait until the agent has read everything
        },
      }
      live.set(connection, socket)
      socket.on('message', data => void serve(connection, String(data)))
      socket.on('close', () => forget(connection))
      socket.on('error', () => {}) // "close" follows
    },

    /** Returns how to stop, which ends all connections. */
    followManager() {
      const stopTargets = manager.subscribeTargets(announce)
      const stopRevocations = manager.subscribeSessionRevocations(sessionId => {
        for (const connection of live.keys())
          if (connection.sessionId === sessionId) revoke(connection)
      })
      return () => {
        stopTargets()
        stopRevocations()
        for (const connection of live.keys()) revoke(connection)
      }
    },
  }

  /** Each request is served on its own, so replies may overtake each other. */
  async function serve(connection: Connection, text: string) {
    const { id, method, params, sessionId } = fieldsOf(parseJson(text))
    if (typeof id !== 'number' || typeof method !== 'string' || !connection.isServed()) return
    try {
      await answer(method, textOf(sessionId), {
        connection,
        params: fieldsOf(params),
        reply: result => connection.send({ id, result: result ?? {} }),
      })
    } catch (error) {
      connection.send({ id, error: { code: SERVER_ERROR, message: errorMessage(error) } })
    }
  }

  /** A tab without a session is the user's own, and no agent hears of it. */
  function announce(event: TargetEventName, target: Target) {
    for (const connection of live.keys()) {
      const isShared = target.type === 'service_worker'
      if (isShared || target.sessionId === connection.sessionId)
        connection.send(eventFor(event, target))
    }
    if (event === 'closed') attachments.release(target)
  }

  function revoke(connection: Connection) {
    const socket = live.get(connection)
    forget(connection)
    socket?.close(POLICY_VIOLATION, 'session revoked')
  }

  function forget(connection: Connection) {
    if (live.delete(connection)) attachments.detachAll(connection)
  }
}

function eventFor(event: TargetEventName, target: Target) {
  if (event === 'closed')
    return { method: 'Target.targetDestroyed', params: { targetId: target.targetId } }
  const method = event === 'created' ? 'Target.targetCreated' : 'Target.targetInfoChanged'
  return { method, params: { targetInfo: targetInfo(target) } }
}
