/** Protocol sessions. A page has one debugger, which all sessions on it share and the last one detaches. */
import { randomUUID } from 'node:crypto'
import { codedError } from '../../lib/coded-error'
import { quietly } from '../../lib/quietly'
import { type Fields, fieldsOf } from '../../lib/values'
import type { EmbeddedBrowserManager } from '../tabs/manager'
import type { Target } from '../tabs/tab'

export const DEBUGGER_VERSION = '1.3'

export interface Connection {
  /** The agent session, not a protocol session. */
  sessionId: string
  /** Revokes the connection when its agent session has gone. */
  isServed(): boolean
  send(message: object): void
}

const INTERCEPT_CHOOSERS = 'Page.setInterceptFileChooserDialog'

/** What a session changes for the whole tab, and the command that undoes it. */
const UNDOING: Record<string, [method: string, params?: object]> = {
  // The requests that the session has held back would otherwise wait for good, and all later ones with them.
  'Fetch.enable': ['Fetch.disable'],
  'Network.emulateNetworkConditions': [
    'Network.emulateNetworkConditions',
    { offline: false, latency: 0, downloadThroughput: -1, uploadThroughput: -1 },
  ],
  'Network.setBlockedURLs': ['Network.setBlockedURLs', { urls: [] }],
  'Network.setExtraHTTPHeaders': ['Network.setExtraHTTPHeaders', { headers: {} }],
  'Emulation.setCPUThrottlingRate': ['Emulation.setCPUThrottlingRate', { rate: 1 }],
  'Emulation.setDeviceMetricsOverride': ['Emulation.clearDeviceMetricsOverride'],
  'Emulation.setEmulatedMedia': ['Emulation.setEmulatedMedia', { media: '', features: [] }],
  'Emulation.setFocusEmulationEnabled': ['Emulation.setFocusEmulationEnabled', { enabled: true }],
  'Emulation.setGeolocationOverride': ['Emulation.clearGeolocationOverride'],
  'Emulation.setLocaleOverride': ['Emulation.setLocaleOverride'],
  'Emulation.setScriptExecutionDisabled': [
    'Emulation.setScriptExecutionDisabled',
    { value: false },
  ],
  'Emulation.setTimezoneOverride': ['Emulation.setTimezoneOverride', { timezoneId: '' }],
  'Emulation.setTouchEmulationEnabled': ['Emulation.setTouchEmulationEnabled', { enabled: false }],
  'Emulation.setUserAgentOverride': ['Emulation.setUserAgentOverride', { userAgent: '' }],
  'Input.setIgnoreInputEvents': ['Input.setIgnoreInputEvents', { ignore: false }],
  [INTERCEPT_CHOOSERS]: [INTERCEPT_CHOOSERS, { enabled: false }],
}

interface Attachment {
  connection: Connection
  target: Target
  /** Whether the session has enabled the `Runtime` domain. */
  hasRuntime: boolean
  /** The commands by which the session has changed the tab, with their parameters. */
  changes: Map<string, Fields>
  /** Ends the session's own way of saving downloads. */
  endDownloads?: () => void
}

interface Debugging {
  /** The script contexts of the page as Chromium has reported them, by their ids. */
  contexts: Map<unknown, unknown>
  stopListening(): void
  detach(): void
}

export type Attachments = ReturnType<typeof createAttachments>

export function createAttachments({
  isHidden,
  subscribeVisibility,
}: Pick<EmbeddedBrowserManager, 'isHidden' | 'subscribeVisibility'>) {
  /** By protocol session id. */
  const attached = new Map<string, Attachment>()
  const debugged = new Map<Target, Debugging>()

  return {
    /** Returns the id of a new protocol session. */
    attach(connection: Connection, target: Target): string {
      if (!debugged.has(target)) debugged.set(target, startDebugging(target))
      const sessionId = `session:${randomUUID()}`
      attached.set(sessionId, { connection, target, hasRuntime: false, changes: new Map() })
      return sessionId
    },

    /** Undefined also for another connection's protocol session. */
    targetOf(connection: Connection, sessionId: string): Target | undefined {
      const attachment = attached.get(sessionId)
      return attachment?.connection === connection ? attachment.target : undefined
    },

    /** To be called before each command is sent, since all sessions of a tab share what some of them do. */
    noteCommand(sessionId: string, method: string, params: Fields) {
      const attachment = attached.get(sessionId)!
      const { connection, target } = attachment
      const contexts = debugged.get(target)?.contexts
      for (const [change, [undoing]] of Object.entries(UNDOING))
        if (method === undoing && method !== change)
          for (const [, { changes }] of sessionsOn(target)) changes.delete(change)
      if (Object.hasOwn(UNDOING, method)) attachment.changes.set(method, params)
      if (method === 'Page.disable') attachment.changes.delete(INTERCEPT_CHOOSERS)
      if (method === 'Runtime.disable') contexts?.clear()
      // Chromium reports the contexts only when the domain is first enabled, and client libraries wait for them.
      if (method === 'Runtime.enable' && !attachment.hasRuntime)
        for (const params of contexts?.values() ?? [])
          connection.send({ method: 'Runtime.executionContextCreated', params, sessionId })
      if (/^Runtime\.(enable|disable)$/.test(method))
        attachment.hasRuntime = method === 'Runtime.enable'
    },

    /** The session's way of saving downloads, which `end` ends, takes the place of its last one. */
    changeDownloads(sessionId: string, end: () => void) {
      const attachment = attached.get(sessionId)
      if (!attachment) return end()
      attachment.endDownloads?.()
      attachment.endDownloads = end
    },

    guardFileChoosers,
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
    // A hidden page gets no frames, for which movements of the mouse and its wheel would wait.
    void order(target, 'Emulation.setFocusEmulationEnabled', { enabled: true })
    guardFileChoosers(target)

    const contexts: Debugging['contexts'] = new Map()
    const onMessage = (_event: unknown, method: string, params: unknown) => {
      followContexts(contexts, method, fieldsOf(params))
      for (const [sessionId, { connection }] of sessionsOn(target))
        connection.send({ method, params: params ?? {}, sessionId })
    }
    const onDetach = (_event: unknown, reason: string) => {
      const params = { reason: reason || 'target_closed' }
      // Later, since the debugger of a closing page goes just before the tab, with which its sessions end.
      setImmediate(() => {
        if (debugged.get(target) === debugging)
          endSessions(target, sessionId => ({ method: 'Inspector.detached', params, sessionId }))
      })
    }
    inspector.on('message', onMessage).on('detach', onDetach)
    const stopFollowing = subscribeVisibility(tab => tab === target && guardFileChoosers(target))
    const debugging: Debugging = {
      contexts,
      stopListening() {
        stopFollowing()
        inspector.off('message', onMessage).off('detach', onDetach)
      },
      // The page may have gone already.
      detach: () => quietly(() => inspector.isAttached() && inspector.detach()),
    }
    return debugging
  }

  /**
   * A file chooser is a dialog of the user's window, even for an agent's click in a hidden tab. There the page hears that it
   * was cancelled, unless a session wants to choose the files.
   */
  function guardFileChoosers(target: Target) {
    const wanted = sessionsOn(target).map(([, { changes }]) => changes.get(INTERCEPT_CHOOSERS))
    const isGuarded = isHidden(target)
    const params = wanted.findLast(params => params?.enabled) ?? {
      enabled: isGuarded,
      cancel: isGuarded,
    }
    if (isGuarded) void order(target, 'Page.enable') // or the interception would have no effect
    void order(target, INTERCEPT_CHOOSERS, params)
  }

  function detach(sessionId: string) {
    const { target } = attached.get(sessionId) ?? {}
    forget(sessionId)
    if (!target) return
    if (sessionsOn(target).length === 0) release(target)
    else guardFileChoosers(target)
  }

  function forget(sessionId: string) {
    const attachment = attached.get(sessionId)
    attached.delete(sessionId)
    attachment?.endDownloads?.()
    for (const change of attachment?.changes.keys() ?? []) void undo(attachment!.target, change)
  }

  /** Brings back what another session has set, if there is one. */
  function undo(target: Target, change: string) {
    const other = sessionsOn(target).findLast(([, { changes }]) => changes.has(change))
    const [method, params] = other ? [change, other[1].changes.get(change)] : UNDOING[change]!
    return order(target, method, params)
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

async function order({ webContents }: Target, method: string, params?: object) {
  try {
    await webContents.debugger.sendCommand(method, params)
  } catch {
    // The tab has gone.
  }
}

function followContexts(contexts: Debugging['contexts'], method: string, params: Fields) {
  if (method === 'Runtime.executionContextCreated')
    contexts.set(fieldsOf(params.context).id, params)
  if (method === 'Runtime.executionContextDestroyed') contexts.delete(params.executionContextId)
  if (method === 'Runtime.executionContextsCleared') contexts.clear()
}
