/**
 * A global shortcut that the user can change: keeps it in a file, registers it, and suspends it while a settings page
 * records a new one.
 */
import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import type { BrowserWindow } from 'electron'
import { writeFileAtomic } from '../../lib/atomic-file'
import { quietly } from '../../lib/quietly'
import { fieldsOf, parseJson } from '../../lib/values'
import { watchNavigations } from '../../window/navigation-watcher'
import { normalizeShortcut, type SingleKeys } from './accelerator'

export const DEFAULT_SHORTCUT = 'Alt+Space'
export const CAPTURE_TIMEOUT_MS = 30_000
/**
 * One to 80 letters, digits, underscores or hyphens; a token with a space, such as "no token", is
 * refused.
 */
const CAPTURE_TOKEN = /^[\w-]{1,80}$/

export interface UserShortcutOptions extends SingleKeys {
  platform: string
  filePath: string
  globalShortcut: {
    register(accelerator: string, onPress: () => void): boolean
    unregister(accelerator: string): void
  }
  onTrigger(): unknown
  /** The current shortcut could not be registered. */
  onUnavailable(accelerator: string): unknown
  defaultShortcut?: string
  /** False when a registration has been lost. */
  isRegistered?(accelerator: string): boolean | undefined
  /** Records the keys that never reach a page. Returns how to stop. */
  captureShortcut?(
    onCaptured: (value: string) => void,
    captureModifiers: boolean,
  ): (() => void) | undefined
}

export type UserShortcut = ReturnType<typeof createUserShortcut>

export function createUserShortcut(options: UserShortcutOptions) {
  const { platform, filePath, globalShortcut } = options
  const normalize = (value: unknown) => normalizeShortcut(value, options)
  // A default that can't be normalised gives way to Alt+Space.
  let shortcut = normalize(options.defaultShortcut) ?? DEFAULT_SHORTCUT
  let phase: 'idle' | 'started' | 'disposed' = 'idle'
  // What this object last achieved, not whether it still holds: `isLive` also asks `isRegistered`.
  let registered = false
  let capture: { owner: BrowserWindow; token: string; stops: (() => void)[] } | undefined

  const isSupported = () => phase === 'started' && (platform === 'win32' || platform === 'darwin')
  // Only an explicit false means lost. Without `isRegistered`, or when it answers undefined, the
  // own record counts.
  const isLive = () => registered && options.isRegistered?.(shortcut) !== false
  const state = () => ({ supported: isSupported(), shortcut, registered: isLive() })
  const success = () => ({ succ: true as const, ...state() })
  const failure = (code: string) => ({ succ: false as const, ...state(), error: { code } })

  return {
    get: success,

    // Takes effect once; later calls, also after `dispose`, just report the state. On an
    // unsupported platform neither the file is read nor anything registered.
    start() {
      if (phase !== 'idle') return state()
      phase = 'started'
      if (isSupported()) shortcut = normalize(readStoredShortcut(filePath)) ?? shortcut
      restoreRegistration()
      return state()
    },

    // Registers the new combination and stores it before the old one is released, so a live
    // shortcut survives a refusal or a failed write.
    set(value: unknown) {
      if (!isSupported()) return failure('NOT_READY')
      const next = normalize(value)
      if (!next) return failure('INVALID_ARGUMENT')
      // Ending the capture registers the old shortcut again, so that it is in force if a later
      // step fails.
      releaseCapture()
      // Clears the record of a lost registration. Otherwise choosing the same keys again would
      // return success on the next line without registering them.
      if (!isLive()) unregisterCurrent()
      if (next === shortcut && registered) return success()
      if (!register(next)) return failure('SHORTCUT_UNAVAILABLE')
      if (!storeShortcut(filePath, next)) {
        unregister(next)
        return failure('SHORTCUT_WRITE_FAILED')
      }
      // Has to run before `shortcut` changes, because it unregisters whatever that variable names.
      // If the same keys were just registered anew, `registered` is still false here and they are
      // kept.
      unregisterCurrent()
      shortcut = next
      registered = true
      return success()
    },

    beginCapture(
      owner: BrowserWindow | null | undefined,
      token: unknown,
      onCaptured?: (value: string) => void,
      captureModifiers = false,
    ) {
      if (!isSupported()) return failure('NOT_READY')
      if (typeof token !== 'string' || !CAPTURE_TOKEN.test(token) || !owner || !hasFocus(owner))
        return failure('INVALID_ARGUMENT')
      if (capture) return failure('CAPTURE_BUSY')
      // The object also serves as identity: `passOn` compares it with `capture`, so keys that
      // arrive late from an ended capture don't reach the page, even if another capture has begun
      // since.
      const lease = { owner, token, stops: [watchCaptureOwner(owner, releaseCapture)] }
      capture = lease
      unregisterCurrent() // so that the current combination reaches the page too
      const passOn = (value: string) => {
        if (capture === lease && hasFocus(owner)) onCaptured?.(value)
      }
      const stopNativeCapture = onCaptured && options.captureShortcut?.(passOn, captureModifiers)
      if (stopNativeCapture) lease.stops.push(stopNativeCapture)
      return success()
    },

    endCapture(owner: BrowserWindow | null | undefined, token: unknown) {
      // Owner and token must both match. A late call from an earlier capture changes nothing, yet
      // still gets the current state as a success.
      if (capture?.owner === owner && capture?.token === token) releaseCapture()
      return success()
    },

    refresh() {
      // `restoreRegistration` does nothing while `registered` is true, so a lost registration must
      // be cleared first.
      if (!isLive()) unregisterCurrent()
      restoreRegistration()
      return state()
    },

    dispose() {
      // Set first, because `releaseCapture` tries to restore the registration, which is refused
      // once the phase is no longer `started`.
      phase = 'disposed'
      releaseCapture()
      unregisterCurrent()
    },
  }

  function restoreRegistration() {
    // During a capture this waits: `releaseCapture` calls it again at the end.
    if (!isSupported() || registered || capture) return
    registered = register(shortcut)
    if (!registered) quietly(() => options.onUnavailable(shortcut))
  }

  function register(accelerator: string): boolean {
    try {
      return globalShortcut.register(accelerator, () => {
        // Checked at each press, so a callback that still fires after disposal or during a capture
        // has no effect.
        if (phase !== 'disposed' && !capture) options.onTrigger()
      })
    } catch {
      return false
    }
  }

  /** While the client quits, Electron may have removed its shortcuts already. */
  function unregister(accelerator: string) {
    quietly(() => globalShortcut.unregister(accelerator))
  }

  function unregisterCurrent() {
    if (registered) unregister(shortcut)
    registered = false
  }

  function releaseCapture() {
    if (!capture) return
    const { stops } = capture
    // Cleared before the stops run: a nested release then returns at once, and
    // `restoreRegistration` is no longer held back by the capture.
    capture = undefined
    stops.forEach(quietly)
    restoreRegistration()
  }
}

function hasFocus(window: BrowserWindow): boolean {
  return !window.isDestroyed() && window.isFocused()
}

/** A page that is gone or out of focus can't end its capture itself. Returns how to stop watching. */
function watchCaptureOwner(owner: BrowserWindow, release: () => void): () => void {
  const page = owner.webContents
  // `unref` keeps this timer from holding the process open by itself.
  const timer = setTimeout(release, CAPTURE_TIMEOUT_MS).unref()
  const stopWatching = watchNavigations(page, { started: release, movedInPage: release })
  owner.on('blur', release).on('closed', release)
  page.on('render-process-gone', release)
  // The window can outlive many captures, so every listener and the timer are removed each time.
  // Left behind, an old timer could end a later capture early.
  return () => {
    clearTimeout(timer)
    stopWatching()
    owner.off('blur', release).off('closed', release)
    page.off('render-process-gone', release)
  }
}

function readStoredShortcut(filePath: string): unknown {
  try {
    const { version, shortcut } = fieldsOf(parseJson(fs.readFileSync(filePath, 'utf8')))
    // Another version yields undefined, just like a missing file, and `start` then keeps the
    // default.
    return version === 1 ? shortcut : undefined
  } catch {
    return // no file, so the default holds
  }
}

/**
 * An exception counts as a failed write, on which `set` gives the new keys back.
 */
function storeShortcut(filePath: string, shortcut: string): boolean {
  try {
    return writeFileAtomic(filePath, `${JSON.stringify({ version: 1, shortcut })}\n`, {
      tag: randomUUID(),
    })
  } catch {
    return false
  }
}
