/** The voice key on macOS: a combination is followed through Carbon, Fn and the modifiers through the keyboards. */
import type { GlobalShortcut, Screen } from 'electron'
import type { WindowListEntry } from '../../floating-ball/system/mac-readers'
import { MODIFIER_SHORTCUTS } from '../channels'
import type { KeyEvent, VoiceKeyAdapter } from './key-adapter'
import { createMacFnShortcut, createMacModifierShortcut, type KeyHold } from './mac-holds'
import { createHotKeyWatch } from './mac-hot-keys'

export interface MacVoiceInputOptions {
  screen: Screen
  globalShortcut: Pick<GlobalShortcut, 'register' | 'unregister'>
  createFrontmostPidReader(): () => number
  createWindowListReader(): { read(): WindowListEntry[]; dispose(): void }
  onKey(event: KeyEvent): void
}

/**
 * Both readers are made at once, while keyboards are opened only by a registration and Carbon's
 * handler is installed only by `start`.
 */
export function createMacVoiceInput(options: MacVoiceInputOptions): VoiceKeyAdapter {
  const { screen, globalShortcut } = options
  const frontmostPid = options.createFrontmostPidReader()
  const windowList = options.createWindowListReader()
  // The delay also covers a key that went up before its press was claimed: `claimPress` reports
  // that release at once, but it arrives after `shortcutPressed` has returned.
  const hotKeys = createHotKeyWatch(() => setImmediate(onKey, 'release'))
  /** By "Fn" or the modifier's name, each made when it is first needed. */
  const holds = new Map<string, KeyHold>()
  let capture: KeyHold | undefined
  // Whether Escape is really registered. It stays false after a refused registration, so the next
  // call tries again.
  let cancelRegistered = false
  let disposed = false

  const unregister = (key: string) => holds.get(key)?.unregister()
  const isAvailable = (key: string) => holds.get(key)?.isAvailable() === true
  // The reason is empty while a registration works, so `||` replaces that as well as a hold that
  // was never made.
  const reasonOf = (hold?: KeyHold) => hold?.unavailableReason() || 'HID_UNAVAILABLE'

  return {
    // An error of the installation reaches the caller, as `attempt` isn't used here. Starting
    // again changes nothing.
    start: () => void (disposed || hotKeys.install()),

    registerFn: onPress => attempt(() => holdOf('Fn').register(onPress)),
    unregisterFn: () => unregister('Fn'),
    isFnAvailable: () => isAvailable('Fn'),
    fnUnavailableReason: () => reasonOf(holds.get('Fn')),

    // An unknown name is refused before a hold is made for it.
    registerModifier: (key, onPress) =>
      MODIFIER_SHORTCUTS.includes(key) && attempt(() => holdOf(key).register(onPress)),
    unregisterModifier: unregister,
    isModifierAvailable: isAvailable,
    modifierUnavailableReason: key => reasonOf(holds.get(key)),

    /** A capture that failed is kept until `endFnCapture`, so that the settings can ask why it failed. */
    beginFnCapture(onTap, captureModifiers) {
      endFnCapture()
      return attempt(() => {
        capture = captureModifiers
          ? createMacModifierShortcut({ capture: true, onTap })
          : createMacFnShortcut({ onTap })
        // The press is of no interest here, since the key is reported by `onTap` once it goes up.
        return capture.register(() => {})
      })
    },
    endFnCapture,
    fnCaptureUnavailableReason: () => reasonOf(capture),
    // Asks through the capture when there is one. Otherwise this may create the Fn hold, but
    // doesn't register it.
    requestFnPermission: () => attempt(() => (capture ?? holdOf('Fn')).requestPermission()),

    // A hold becomes active before it calls `onPress`, so it is already down when that callback
    // asks. A combination's press can be claimed just once.
    shortcutPressed: key =>
      key === 'Fn' || MODIFIER_SHORTCUTS.includes(key)
        ? holds.get(key)?.isDown() === true
        : hotKeys.claimPress(),
    isShortcutDown: () => hotKeys.isDown() || [...holds.values()].some(hold => hold.isDown()),
    setCancelEnabled,
    display: () => displayInFront() ?? screen.getDisplayNearestPoint(screen.getCursorScreenPoint()),

    suspend() {
      endFnCapture()
      // An active hold reports "interrupted" before this returns. The holds stay in the map and
      // can be registered again.
      for (const hold of holds.values()) hold.unregister()
    },

    dispose() {
      if (disposed) return
      // Escape has to be given back before `disposed` is set, because `setCancelEnabled` does
      // nothing afterwards. Setting it before the holds go keeps their interruptions from being
      // reported.
      setCancelEnabled(false)
      disposed = true
      hotKeys.dispose()
      endFnCapture()
      for (const hold of holds.values()) hold.dispose()
      holds.clear()
      windowList.dispose()
    },
  }

  function onKey(event: KeyEvent) {
    // Drops events that were queued before the disposal and run after it.
    if (!disposed) options.onKey(event)
  }

  function holdOf(key: string): KeyHold {
    // The Fn hold has no report for a chord: another key that Fn changes ends it with "release".
    const reports = { onRelease: () => onKey('release'), onInterrupted: () => onKey('interrupted') }
    const hold =
      holds.get(key) ??
      (key === 'Fn'
        ? createMacFnShortcut(reports)
        : createMacModifierShortcut({ ...reports, shortcut: key, onChord: () => onKey('chord') }))
    holds.set(key, hold)
    return hold
  }

  function endFnCapture() {
    capture?.dispose()
    capture = undefined
  }

  function setCancelEnabled(enabled: boolean) {
    // Repeating the current state does nothing, so Escape isn't registered twice.
    if (disposed || enabled === cancelRegistered) return
    if (!enabled) globalShortcut.unregister('Escape')
    cancelRegistered =
      enabled && globalShortcut.register('Escape', () => setImmediate(onKey, 'cancel'))
  }

  function displayInFront() {
    try {
      const pid = frontmostPid()
      // Takes the first listed window of the frontmost process that lies on the normal layer and
      // has an area. Without one, `display` falls back to the screen with the cursor.
      const front = windowList
        .read()
        .find(
          ({ ownerPid, layer, bounds }) =>
            ownerPid === pid && layer === 0 && bounds.width > 0 && bounds.height > 0,
        )
      return front && screen.getDisplayMatching(wholePixels(front.bounds))
    } catch {
      return // the readers fail while applications are switching
    }
  }

  /** Returns false for a failure. The reason can be asked for by `fnUnavailableReason` and its like. */
  function attempt(action: () => boolean): boolean {
    try {
      return !disposed && action()
    } catch {
      return false
    }
  }
}

/** Electron refuses a rectangle with fractions. */
function wholePixels({ x, y, width, height }: WindowListEntry['bounds']) {
  // Each number is rounded by itself: x 10.5 becomes 11, and width 99.4 becomes 99.
  const { round } = Math
  return { x: round(x), y: round(y), width: round(width), height: round(height) }
}
