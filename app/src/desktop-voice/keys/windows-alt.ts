/** Tells an Alt key that is held alone from a tap, which opens a menu, and from a combination such as Alt+Tab. */
import type { KeyEvent } from './key-adapter'
import { RI_KEY_BREAK, RI_KEY_E0 } from './raw-input'

export const HOLD_MS = 300

const VK_MENU = 0x12
const ALT_KEYS = new Map([
  ['AltLeft', 0xa4],
  ['AltRight', 0xa5],
])
/** The virtual keys below 8 are the mouse buttons, with which Alt marks columns of text. */
const MOUSE_BUTTONS = { first: 1, last: 7 }
const ALL_KEYS = { first: 1, last: 254 }
/** Editors let the user press the button well after Alt. A later click doesn't end a dictation. */
const MOUSE_WATCH_MS = 1000

interface Hold {
  side: string
  triggered: boolean
  triggeredAt?: number
  blocked: boolean
  timer: NodeJS.Timeout
}

export interface AltShortcutOptions {
  isKeyDown(virtualKey: number): boolean
  onKey(event: KeyEvent): void
}

export function createWindowsAltShortcut({ isKeyDown, onKey }: AltShortcutOptions) {
  const listeners = new Map<string, () => void>()
  let hold: Hold | undefined
  let pendingCancel: { side: string } | undefined

  return {
    register(side: string, onPress: () => void): boolean {
      if (!ALT_KEYS.has(side) || listeners.has(side)) return false
      listeners.set(side, onPress)
      return true
    },

    unregister,

    /**
     * A key whose recording is about to be cancelled, as by Alt+Tab, counts as down. Otherwise the watchdog could take it
     * for released first, and the recording would be sent.
     */
    isDown(side: string): boolean {
      if (hold?.triggeredAt && performance.now() - hold.triggeredAt < MOUSE_WATCH_MS)
        if (isAnotherKeyDown(hold.side, MOUSE_BUTTONS)) block(hold)
      return (
        pendingCancel?.side === side || (hold?.side === side && hold.triggered && isAltDown(side))
      )
    },

    handle(key: number, flags: number) {
      const side = sideOf(key, flags)
      if (flags & RI_KEY_BREAK) {
        if (!hold || hold.side !== side) return
        if (hold.triggered) setImmediate(onKey, 'release')
        endHold()
      } else if (hold) {
        if (hold.side !== side) block(hold)
      } else if (side && listeners.has(side)) {
        const timer = setTimeout(trigger, HOLD_MS).unref()
        hold = { side, triggered: false, blocked: isAnotherKeyDown(side), timer }
      }
    },

    suspend: endHold,

    dispose: () => [...listeners.keys()].forEach(unregister),
  }

  function unregister(side: string) {
    listeners.delete(side)
    if (hold?.side === side) endHold()
    if (pendingCancel?.side === side) pendingCancel = undefined
  }

  function trigger() {
    if (!hold || hold.blocked) return
    hold.blocked = !isAltDown(hold.side) || isAnotherKeyDown(hold.side)
    if (hold.blocked) return
    hold.triggered = true
    hold.triggeredAt = performance.now()
    listeners.get(hold.side)?.()
  }

  function block(joined: Hold) {
    clearTimeout(joined.timer)
    if (joined.triggered && !joined.blocked) queueCancel({ side: joined.side })
    joined.blocked = true
  }

  function queueCancel(cancellation: { side: string }) {
    pendingCancel = cancellation
    setImmediate(() => {
      if (pendingCancel !== cancellation) return
      pendingCancel = undefined
      onKey('cancel')
    })
  }

  function endHold() {
    clearTimeout(hold?.timer)
    hold = undefined
  }

  function isAltDown(side: string): boolean {
    return isKeyDown(ALT_KEYS.get(side)!)
  }

  function isAnotherKeyDown(side: string, { first, last } = ALL_KEYS): boolean {
    for (let key = first; key <= last; key++)
      if (key !== VK_MENU && key !== ALT_KEYS.get(side) && isKeyDown(key)) return true
    return false
  }
}

function sideOf(key: number, flags: number): string | undefined {
  if (key === VK_MENU) return flags & RI_KEY_E0 ? 'AltRight' : 'AltLeft'
  return [...ALT_KEYS].find(([, altKey]) => altKey === key)?.[0]
}
