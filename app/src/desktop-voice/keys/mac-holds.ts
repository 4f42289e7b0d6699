/** Tells when Fn or a modifier is held alone on a Mac. After a combination nothing counts until the keys are up again. */
import { MODIFIER_SHORTCUTS } from '../channels'
import { createMacHidInput, type KeyState, type MacHidInput } from './mac-hid'
import { type HeldKey, watchKeys } from './mac-key-watch'

const HOLD_DELAY_MS = 250

export interface HoldOptions {
  api?: MacHidInput
  onRelease?(): void
  /** The keyboard or the watch went away during a hold. */
  onInterrupted?(): void
  /** The key was pressed and released alone. */
  onTap?(key: string): void
}

export interface ModifierHoldOptions extends HoldOptions {
  shortcut?: string
  /** For the settings: Fn and every modifier count, and only their taps are reported. */
  capture?: boolean
  onChord?(): void
}

export type KeyHold = ReturnType<typeof createMacFnShortcut>

export function createMacFnShortcut(options: HoldOptions) {
  const { api = createMacHidInput(), onRelease, onInterrupted, onTap } = options
  let active = false
  let blocked = false

  const isFnDown = (): boolean => watch.keysDown().some(key => key.fn)
  const watch = watchKeys(api, {
    isEligible: key => key.fn,
    missingReason: 'FN_DEVICE_UNAVAILABLE',
    onDevice() {
      blocked ||= isFnDown()
    },
    onRemoved(_device, keys) {
      if (!active || !keys.some(key => key.fn && key.down)) return
      blocked = isFnDown()
      end(onInterrupted)
    },
    onChange() {
      if (!isFnDown()) {
        blocked = false
        if (end(onRelease)) onTap?.('Fn')
      } else if (watch.keysDown().some(key => !key.fn)) {
        blocked = true
        end(onRelease)
      } else if (!blocked && !active) {
        active = true
        watch.press()
      }
    },
    onReset() {
      blocked = false
      end(onInterrupted)
    },
  })

  return { ...watch.operations, isDown: () => active }

  /** False when there was no hold. */
  function end(report?: () => void): boolean {
    if (!active) return false
    active = false
    report?.()
    return true
  }
}

export function createMacModifierShortcut(options: ModifierHoldOptions): KeyHold {
  const { api = createMacHidInput({ observeKeyboard: true }), shortcut, capture } = options
  const names = capture
    ? ['Fn', ...MODIFIER_SHORTCUTS]
    : MODIFIER_SHORTCUTS.filter(name => name === shortcut)
  const isEligible = (key: KeyState) => names.includes(key.shortcut ?? '')
  /** The one eligible key that is down alone. */
  let candidate: HeldKey | undefined
  let timer: NodeJS.Timeout | undefined
  let active = false
  let blocked = false

  const watch = watchKeys(api, {
    isEligible,
    missingReason: 'MODIFIER_DEVICE_UNAVAILABLE',
    onDevice: keys => keys.some(key => key.down) && interrupt(options.onInterrupted),
    onRemoved: device => candidate?.device === device && interrupt(options.onInterrupted),
    onChange,
    onReset() {
      interrupt(options.onInterrupted)
      blocked = false
    },
  })

  return {
    ...watch.operations,
    register: onPress => names.length > 0 && watch.operations.register(onPress),
    isDown: () => active,
  }

  function onChange() {
    const [key, ...others] = watch.keysDown()
    if (!key) return complete()
    if (blocked) return
    const isAnotherKey = candidate && (candidate.key !== key.key || candidate.device !== key.device)
    if (others.length > 0 || !isEligible(key) || isAnotherKey) return interrupt(options.onChord)
    if (candidate) return
    candidate = key
    if (!capture) timer = setTimeout(activate, HOLD_DELAY_MS).unref()
  }

  function activate() {
    if (active) return
    active = true
    watch.press()
  }

  /** A tap that was shorter than the delay has its press and its release now. */
  function complete() {
    if (candidate && capture) options.onTap?.(candidate.shortcut!)
    else if (candidate) activate()
    interrupt(options.onRelease)
    blocked = false
  }

  function interrupt(report?: () => void) {
    const wasActive = active
    clearTimeout(timer)
    candidate = undefined
    blocked = true
    active = false
    if (wasActive) report?.()
  }
}
