/**
 * The browser-level methods, which the endpoint answers itself and for one agent session only. Every other method
 * goes to a tab's debugger. Agents rely on the order of events and replies, also where it differs from Chromium's.
 */
import { codedError } from '../../lib/coded-error'
import { type Fields, textOf } from '../../lib/values'
import type { EmbeddedBrowserManager } from '../tabs/manager'
import { describePage, type Target } from '../tabs/tab'
import { type Attachments, type Connection, DEBUGGER_VERSION } from './attachments'
import { createTabCommands } from './tab-commands'

export const EMBEDDED_CDP_PROTOCOL_VERSION = 1

interface Call {
  connection: Connection
  params: Fields
  reply(result?: object): void
}

export function createMethods(manager: EmbeddedBrowserManager, attachments: Attachments) {
  const methods: Record<string, (call: Call) => unknown> = {
    'Browser.getVersion': ({ reply }) =>
      reply({
        protocolVersion: DEBUGGER_VERSION,
        product: 'OrvoDesktop/embedded',
        revision: String(EMBEDDED_CDP_PROTOCOL_VERSION),
        userAgent: 'OrvoDesktop Embedded Browser',
        jsVersion: process.versions.v8 ?? '',
      }),
    'Browser.getWindowForTarget': call =>
      call.reply({ windowId: namedTarget(call).windowId, bounds: {} }),

    // Accepted without effect: target events are always sent, and no target is attached automatically.
    'Target.setDiscoverTargets': ({ reply }) => reply(),
    'Target.setAutoAttach': ({ reply }) => reply(),
    'Target.getTargetInfo': call => call.reply({ targetInfo: targetInfo(namedTarget(call)) }),

    'Target.getTargets'({ connection: { sessionId }, reply }) {
      const tabs = manager
        .list(sessionId)
        .map(tab => manager.recordForTarget(tab.targetId, sessionId))
      const targets = [...tabs, manager.recorderHostForSession(sessionId)].filter(
        target => !!target,
      )
      reply({ targetInfos: targets.map(targetInfo) })
    },

    async 'Target.createTarget'({ connection, params, reply }) {
      // The tab must be logged in from the start: the navigations that an agent makes don't wait for the login cookies.
      await manager.prepareAuthCookies()
      if (!connection.isServed()) return
      const created = manager.createForSession(connection.sessionId, textOf(params.url))
      if (!created.succ) throw codedError(created.error.code)
      reply({ targetId: created.state.targetId })
    },

    'Target.activateTarget'(call) {
      manager.activateTarget(namedTarget(call).targetId, call.connection.sessionId)
      call.reply()
    },

    async 'Target.closeTarget'(call) {
      const { targetId, type } = namedTarget(call)
      if (type) throw codedError('ORVO_EMBEDDED_CDP_TARGET_NOT_CLOSABLE')
      call.reply({ success: await manager.closeTarget(targetId, call.connection.sessionId) })
    },

    'Target.attachToTarget'(call) {
      const target = namedTarget(call)
      const sessionId = attachments.attach(call.connection, target)
      call.reply({ sessionId })
      const params = { sessionId, targetInfo: targetInfo(target), waitingForDebugger: false }
      call.connection.send({ method: 'Target.attachedToTarget', params })
    },

    'Target.detachFromTarget'({ connection, params, reply }) {
      const sessionId = textOf(params.sessionId)
      attachedTarget(connection, sessionId)
      attachments.detach(sessionId)
      reply()
    },

    'Orvo.setActorVisualState'({ connection, params: { targetIds, state }, reply }) {
      const ids = Array.isArray(targetIds) ? targetIds.map(textOf) : []
      reply({
        mode: 'embedded',
        updatedTargets: manager.setActorState(connection.sessionId, ids, state),
      })
    },
  }

  const runInTab = createTabCommands(manager, attachments)

  /** The method decides first: one of the table is answered here even when the request names a protocol session. */
  return async function answer(method: string, protocolSessionId: string, call: Call) {
    if (Object.hasOwn(methods, method)) return methods[method]?.(call)
    const target = attachedTarget(call.connection, protocolSessionId)
    const { connection, params } = call
    call.reply(await runInTab({ connection, sessionId: protocolSessionId, target, method, params }))
  }

  function namedTarget({ connection, params }: Call): Target {
    const target = manager.recordForTarget(textOf(params.targetId), connection.sessionId)
    if (!target) throw codedError('ORVO_EMBEDDED_CDP_TARGET_NOT_FOUND')
    return target
  }

  function attachedTarget(connection: Connection, protocolSessionId: string): Target {
    const target = attachments.targetOf(connection, protocolSessionId)
    if (target && manager.recordForTarget(target.targetId, connection.sessionId) === target)
      return target
    throw codedError('ORVO_EMBEDDED_CDP_SESSION_NOT_FOUND')
  }
}

export function targetInfo(target: Target) {
  const { targetId, type, webContents, openerTargetId } = target
  return {
    targetId,
    type: type ?? 'page',
    ...describePage(target),
    attached: !webContents.isDestroyed() && webContents.debugger.isAttached(),
    canAccessOpener: true,
    orvoTabId: type ? undefined : webContents.id,
    openerId: openerTargetId,
  }
}
