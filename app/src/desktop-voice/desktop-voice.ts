/**
 * Hold-to-talk voice input, on Windows and macOS. While the shortcut is held, the workspace's voice page records in a
 * small card that never takes the focus; on release its transcript goes to quick chat.
 */
import type { EventEmitter } from 'node:events'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import type { ResolvePath } from '../foundation/application'
import type { MessageHandlers } from '../lib/message-handlers'
import { MODIFIER_SHORTCUTS } from './channels'
import type { KeyEvent, VoiceKeyAdapter } from './keys/key-adapter'
import { entryCommand } from './messages/hand-off'
import { answerLeaseRequests, dropLease } from './messages/microphone-lease'
import { answerPageCommands } from './messages/page-commands'
import { destroy, fail } from './outcomes'
import { followDisplays } from './presentation'
import { discardStaleIdle, followPresses } from './presses'
import { availableUser, type Voice, type VoiceServices } from './voice'
import { createVoiceShortcut, type ShortcutServices } from './voice-shortcut'
import { createWindow } from './voice-windows'

const WARMUP_DELAY_MS = 750
const KEY_REFRESH_MS = 2000

/** Sleep and a locked screen pause voice input apart: a computer that wakes to its lock screen must not listen. */
type Pause = 'suspend' | 'lock'

export interface DesktopVoiceOptions extends VoiceServices, ShortcutServices {
  handlers: Pick<MessageHandlers, 'answer'>
  resolvePath: ResolvePath
  createNative(onKey: (event: KeyEvent) => void): VoiceKeyAdapter
}

/**
 * Builds the service without starting it: key, messages and system events are connected by
 * `start()`, which works once. `dispose()` is final.
 */
export function createDesktopVoice(options: DesktopVoiceOptions) {
  const { handlers, resolvePath, electron } = options
  // A set, so that overlapping causes end independently. The key is watched while it is empty.
  const pauses = new Set<Pause>()
  // Undo steps collected by `start()` and run by `dispose()`.
  const stops: (() => void)[] = []
  let started = false
  let warmTimer: NodeJS.Timeout | undefined

  // The state shared with the other modules, which get the two warm-up functions through it.
  const voice: Voice = {
    ...options,
    fallbackUrl: pathToFileURL(resolvePath(path.join(__dirname, 'page', 'fallback.html'))).href,
    preloadPath: resolvePath(path.join(__dirname, 'page', 'voice-bridge.preload.js')),
    records: new Map(),
    preparingWindows: new Map(),
    disposed: false,
    scheduleWarmup,
    cancelWarmup,
  }
  // The shortcut needs `presses.onTrigger`, so this comes first. `isWatchingKey` reads `shortcut`,
  // which doesn't exist yet, so `followPresses` must not call it right away.
  const presses = followPresses(voice, isWatchingKey)
  const shortcut = createVoiceShortcut(voice, options, presses.onTrigger)

  return {
    start,
    dispose,
    contextChanged,
    shortcut,
    entryCommand: (requestId: string, type: string, code?: string | null) =>
      entryCommand(voice, requestId, type, code),
  }

  function start() {
    if (started) return
    started = true
    stops.push(answerPageCommands(voice, handlers), answerLeaseRequests(voice, handlers))
    // Must precede the warm-up at the end, which does nothing unless the shortcut is registered.
    watchKey()
    listen(electron.powerMonitor, {
      suspend: () => pause('suspend'),
      resume: () => endPause('suspend'),
      'lock-screen': () => pause('lock'),
      'unlock-screen': () => endPause('lock'),
    })
    listen(electron.screen, {
      'display-removed': () => followDisplays(voice),
      'display-metrics-changed': () => followDisplays(voice),
    })
    scheduleWarmup()
  }

  function dispose() {
    if (!started || voice.disposed) return
    // Set first, so that a warm-up asked for during the clean-up below is refused.
    voice.disposed = true
    cancelWarmup()
    dropLease(voice)
    stopWatchingKey()
    for (const record of [...voice.records.values()]) destroy(voice, record)
    for (const stop of stops) stop()
  }

  // A sign-out gives no `userId`, so the requests fail with `AUTH_REQUIRED` but stay. They are
  // destroyed when a different user is known: a request of `ann` goes when `bob` signs in.
  function contextChanged() {
    const { userId, cloudAvailable } = voice.getContext() ?? {}
    discardStaleIdle(voice)
    // Loops over a copy, so the loop doesn't depend on what `destroy` does to the map.
    for (const record of [...voice.records.values()]) {
      if (userId && userId !== record.userId) destroy(voice, record)
      else if (!cloudAvailable) fail(voice, record, 'AUTH_REQUIRED')
    }
    if (!userId) dropLease(voice)
    scheduleWarmup()
  }

  function watchKey() {
    try {
      // The adapter is stored before the shortcut starts, because registering a key may need it.
      voice.native = options.createNative(presses.onKey)
      shortcut.start()
      voice.native.start?.()
    } catch {
      // Any of the three steps can fail, so this also undoes a partial start. The service itself
      // goes on, with a notice in place of a working key.
      stopWatchingKey()
      return voice.onUnavailable('NATIVE_UNAVAILABLE')
    }
    if (voice.platform !== 'darwin') return
    const timer = setInterval(refreshSingleKey, KEY_REFRESH_MS).unref()
    stops.push(() => clearInterval(timer))
  }

  /** macOS does not tell when the permission has been granted. */
  function refreshSingleKey() {
    const isSingleKey = ['Fn', ...MODIFIER_SHORTCUTS].includes(shortcut.get().shortcut)
    // During a pause a refresh could register the key again, so it waits for `endPause`.
    if (isSingleKey && pauses.size === 0) shortcut.refresh()
  }

  function stopWatchingKey() {
    shortcut.dispose()
    voice.native?.dispose()
    voice.native = undefined
  }

  function isWatchingKey(): boolean {
    return !voice.disposed && pauses.size === 0 && shortcut.get().registered
  }

  // The cause is recorded first, so nothing below can schedule a new warm-up. With the adapter
  // suspended the release of a held key can't be relied on, so the press logic is told
  // `interrupted`.
  function pause(cause: Pause) {
    pauses.add(cause)
    cancelWarmup()
    voice.native?.suspend()
    if (voice.idle) destroy(voice, voice.idle)
    presses.onKey('interrupted')
    dropLease(voice)
  }

  function endPause(cause: Pause) {
    pauses.delete(cause)
    // With lock, sleep and wake in that order the lock is still in the set, and nothing resumes
    // until the screen is unlocked.
    if (pauses.size > 0) return
    // Precedes the warm-up, which requires a registered shortcut.
    shortcut.refresh()
    scheduleWarmup()
  }

  function scheduleWarmup() {
    // One spare window is enough, so none is planned beside an active request, an idle window or a
    // timer already set.
    if (!isWatchingKey() || voice.active || voice.idle || warmTimer) return
    warmTimer = setTimeout(warmUp, WARMUP_DELAY_MS).unref()
  }

  /** A press, a pause and the quit all cancel the timer, so only the account can have changed meanwhile. */
  function warmUp() {
    // Cleared first, or `scheduleWarmup` would take the spent timer for a pending one and plan no
    // further window.
    warmTimer = undefined
    const userId = availableUser(voice)
    try {
      if (userId) createWindow(voice, userId, true)
    } catch {
      // Logging suffices, since a press without a warm window creates its own.
      voice.log('voice preload creation failed')
    }
  }

  function cancelWarmup() {
    clearTimeout(warmTimer)
    warmTimer = undefined
  }

  function listen(source: EventEmitter, listeners: Record<string, () => void>) {
    for (const [event, listener] of Object.entries(listeners)) {
      source.on(event, listener)
      // Removes the same function object that was added, which `off` needs to find it.
      stops.push(() => source.off(event, listener))
    }
  }
}
