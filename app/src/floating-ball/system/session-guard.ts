/**
 * Decides when the clipboard may be watched on Windows: never while the session is locked, logged off, disconnected or
 * asleep. Each cause is a blocker that only its own counterpart clears, since the notices come in any order.
 */
import type { EventEmitter } from 'node:events'
import type { Log } from '../contracts'
import { type Result, refusal } from '../records'
import {
  createListeners,
  type HostBinding,
  type HostClosedEvent,
  type LifetimeHost,
  type SessionChangeEvent,
} from './lifetime-host'
import { type WindowsNativeAbi, WTS_SESSION_EVENTS as WTS } from './windows-abi'

/**
 * Holds a set of blockers and is active just while `pauseReason` is undefined. The first consumer
 * starts the listening and the hidden window, and the last one to leave ends both. Session and
 * power notices go to `block`, which adds a cause and announces a pause, or to `resume`, which
 * removes causes and opens a new active period once none is left. Each period has its own abort
 * signal, and the generation goes up at every pause and resume, so late work can tell that its
 * period is over.
 */
const CONSUMER_KINDS = ['clipboard', 'capture']
const LAST_GENERATION = 0xffffffff
/**
 * No notice of their own ends these two, so any resume removes them. Other blockers still hold the
 * guard back.
 */
const CLEARED_BY_EVERY_RESUME = ['STARTUP', 'HOST']

/**
 * Both kinds of disconnect share one blocker, so a connect of either kind lifts it.
 */
export const PAUSE_WTS_BLOCKERS: Record<number, string> = {
  [WTS.CONSOLE_DISCONNECT]: 'WTS_DISCONNECTED',
  [WTS.REMOTE_DISCONNECT]: 'WTS_DISCONNECTED',
  [WTS.SESSION_LOGOFF]: 'WTS_LOGGED_OUT',
  [WTS.SESSION_LOCK]: 'WTS_LOCK',
}

export const RESUME_WTS_BLOCKERS: Record<number, string> = {
  [WTS.CONSOLE_CONNECT]: 'WTS_DISCONNECTED',
  [WTS.REMOTE_CONNECT]: 'WTS_DISCONNECTED',
  [WTS.SESSION_LOGON]: 'WTS_LOGGED_OUT',
  [WTS.SESSION_UNLOCK]: 'WTS_LOCK',
}

export interface SessionGuardState {
  active: boolean
  generation: number
  host: HostBinding | undefined
  pauseReason: string | undefined
  /** Aborted when the active period ends. */
  signal: AbortSignal
}

export type PauseEvent = SessionGuardState & { wasActive: boolean; reason: string }
/** What was copied up to `baselineSequence` is no new screenshot. */
export type ResumeEvent = SessionGuardState & { baselineSequence: number; source: string }

export interface SessionGuardOptions {
  lifetimeHost: LifetimeHost
  abi: Pick<WindowsNativeAbi, 'getClipboardSequenceNumber'>
  powerMonitor: Pick<EventEmitter, 'on' | 'off'>
  log: Log
}

export function createWindowsSensitiveSessionGuard(options: SessionGuardOptions) {
  const { lifetimeHost, abi, powerMonitor, log } = options
  const consumers = new Set<string>()
  const pauses = createListeners<PauseEvent>()
  const resumes = createListeners<ResumeEvent>()
  const powerHandlers = Object.entries({
    'lock-screen': () => block('POWER_LOCK', 'POWER_LOCK'),
    suspend: () => block('POWER_SUSPEND', 'POWER_SUSPEND'),
    'unlock-screen': () => resume('POWER_UNLOCK', 'POWER_LOCK'),
    resume: () => resume('POWER_RESUME', 'POWER_SUSPEND'),
  })
  let blockers = new Set(['STARTUP'])
  let pauseReason: string | undefined = 'PAUSED_STARTUP'
  let abort = new AbortController()
  let generation = 0
  let host: HostBinding | undefined
  let subscriptions: (() => void)[] = []
  let isDisposed = false
  // The guard starts paused, so the signal handed out before the first resume must already be
  // aborted.
  abort.abort(pauseReason)

  return {
    async acquire(kind: string): Promise<Result<SessionGuardState & { host: HostBinding }>> {
      if (isDisposed) return refusal('DISABLED')
      if (!CONSUMER_KINDS.includes(kind)) return refusal('PERMISSION_DENIED')
      if (consumers.size === 0) watchSystem()
      // Entered before the wait, so that a release in the meantime can be noticed after it.
      consumers.add(kind)
      const started = host ? ({ ok: true, value: host } as const) : await lifetimeHost.start()
      if (!started.ok) {
        consumers.delete(kind)
        if (consumers.size === 0) stopWatchingSystem()
        return started
      }
      // Released during the start: the host must not be handed to a consumer that has gone.
      if (!consumers.has(kind)) return refusal('DISABLED')
      // Two consumers may wait for the same start. The first to continue sets the host and the
      // starting pause; the second finds them and must not reset them.
      if (!host) {
        host = started.value
        blockers = new Set(['STARTUP'])
        enterPause('PAUSED_STARTUP')
      }
      return { ok: true, value: { ...getState(), host } }
    },

    async release(kind: string) {
      if (!consumers.delete(kind) || consumers.size > 0) return
      // Announced before the listening ends, so that the pause event still carries the host.
      block('NO_CONSUMERS', 'MANUAL')
      stopWatchingSystem()
      await lifetimeHost.stop()
    },

    subscribe({
      onPause = () => {},
      onResume = () => {},
    }: {
      onPause?: (event: PauseEvent) => void
      onResume?: (event: ResumeEvent) => void
    }) {
      const stops = [pauses.add(onPause), resumes.add(onResume)]
      return () => {
        for (const stop of stops) stop()
      }
    },

    /** For something that the user does in the client: somebody is at the computer, whatever Windows has reported before. */
    resumeFromLocalGesture: () => resume('LOCAL_USER', ...blockers),
    pause: (reason = 'PAUSED') => block(reason, 'MANUAL'),
    getState,

    async dispose() {
      if (isDisposed) return
      // Has to come before `isDisposed` is set, since `block` does nothing afterwards and the
      // consumers would not hear of the end.
      block('DISPOSED', 'MANUAL')
      isDisposed = true
      consumers.clear()
      stopWatchingSystem()
      await lifetimeHost.dispose()
      pauses.clear()
      resumes.clear()
      log('session guard disposed')
    },
  }

  function getState(): SessionGuardState {
    return { active: !pauseReason, generation, host, pauseReason, signal: abort.signal }
  }

  function watchSystem() {
    subscriptions = [
      lifetimeHost.subscribeSession(onSessionChange),
      lifetimeHost.subscribeClosed(onHostClosed),
    ]
    for (const [name, handler] of powerHandlers) powerMonitor.on(name, handler)
  }

  function stopWatchingSystem() {
    // Without a host, session events no longer match and every resume is refused.
    host = undefined
    for (const unsubscribe of subscriptions.splice(0)) unsubscribe()
    for (const [name, handler] of powerHandlers) powerMonitor.off(name, handler)
  }

  function onSessionChange({ eventCode, hostGeneration }: SessionChangeEvent) {
    // Drops events of an earlier window, and any that arrive while there is no host.
    if (hostGeneration !== host?.hostGeneration) return
    const [added, cleared] = [PAUSE_WTS_BLOCKERS[eventCode], RESUME_WTS_BLOCKERS[eventCode]]
    if (added) block(`WTS_${eventCode}`, added)
    if (cleared) resume(`WTS_${eventCode}`, cleared)
  }

  /** Stays paused with the new window too: a lock may have gone unheard while there was none. */
  async function onHostClosed({ hostGeneration }: HostClosedEvent) {
    if (hostGeneration !== host?.hostGeneration) return
    // Cleared before the wait, so that no resume can succeed while there is no window to report a
    // lock.
    host = undefined
    block('HWND_CLOSED', 'HOST')
    if (consumers.size === 0) return
    const started = await lifetimeHost.start()
    // During the wait the consumers may have left, or `acquire` may have set the new host already.
    if (!started.ok || consumers.size === 0 || host) return
    host = started.value
    blockers.add('HOST')
    // Announced directly, because `block` stays silent for a blocker that is already held and the
    // subscribers need to learn of the new host.
    announcePause('HWND_RECREATED')
  }

  // The same blocker twice gives one event. A lock reported by both sources gives two, POWER_LOCK
  // and WTS_LOCK, and just the first can have `wasActive` true; both must be cleared before the
  // guard resumes.
  function block(reason: string, blocker: string) {
    if (isDisposed || blockers.has(blocker)) return
    blockers.add(blocker)
    announcePause(reason)
  }

  function announcePause(reason: string) {
    const wasActive = !pauseReason
    enterPause(reason)
    pauses.tell({ ...getState(), wasActive, reason })
  }

  function enterPause(reason: string) {
    pauseReason = reason
    abort.abort(reason)
    // Wraps from 0xffffffff to 1, so 0 occurs just before the first pause. The first `acquire`
    // makes it 1 and the resume after it 2.
    generation = (generation % LAST_GENERATION) + 1
  }

  function resume(source: string, ...cleared: string[]): Result<{ generation: number }> {
    if (!host) return refusal('DISABLED')
    // Removed even when the resume is then refused. With POWER_LOCK and WTS_LOCK held,
    // POWER_UNLOCK leaves WTS_LOCK, and the later session unlock completes the resume.
    for (const blocker of [...CLEARED_BY_EVERY_RESUME, ...cleared]) blockers.delete(blocker)
    if (blockers.size > 0) return refusal('DISABLED')
    if (pauseReason) {
      // Read while still paused. If it fails, the blockers are gone but the guard stays paused,
      // and the next resume tries the reading again. A sequence of 0 is accepted.
      const baselineSequence = readSequence()
      if (baselineSequence === undefined) return refusal('UNAVAILABLE')
      pauseReason = undefined
      // An aborted signal cannot be used again, so each active period needs a new controller. It
      // is in place before the subscribers are told.
      abort = new AbortController()
      generation = (generation % LAST_GENERATION) + 1
      resumes.tell({ ...getState(), baselineSequence, source })
    }
    return { ok: true, value: { generation } }
  }

  function readSequence() {
    try {
      return abi.getClipboardSequenceNumber()
    } catch {
      return // the guard stays paused until the next resume
    }
  }
}

export type SessionGuard = ReturnType<typeof createWindowsSensitiveSessionGuard>
