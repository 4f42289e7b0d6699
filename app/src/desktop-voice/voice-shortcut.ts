/** The voice shortcut: a changeable global shortcut whose single keys (Fn, Alt, a modifier) the key adapter watches. */
import type { UserShortcut, UserShortcutOptions } from '../floating-ball/quick-chat/user-shortcut'
import { MODIFIER_SHORTCUTS } from './channels'
import type { Voice } from './voice'

const SHORTCUT = 'Fn'
const WINDOWS_SHORTCUT = 'AltLeft'

export interface ShortcutServices {
  shortcutSettingsPath: string
  globalShortcut: UserShortcutOptions['globalShortcut']
  createShortcut(options: UserShortcutOptions): UserShortcut
}

export type VoiceShortcut = ReturnType<typeof createVoiceShortcut>

export function createVoiceShortcut(
  voice: Voice,
  { shortcutSettingsPath, globalShortcut, createShortcut }: ShortcutServices,
  onTrigger: (shortcut: string) => void,
) {
  const isMac = voice.platform === 'darwin'
  const isModifier = (key: string) => MODIFIER_SHORTCUTS.includes(key)
  const isAltSide = (key: string) => key === 'AltLeft' || key === 'AltRight'
  /** By key: why its last registration failed, or null after a success. */
  const reportedFailures = new Map<string, string | null>()

  const shortcut: UserShortcut = createShortcut({
    platform: voice.platform,
    filePath: shortcutSettingsPath,
    defaultShortcut: isMac ? SHORTCUT : WINDOWS_SHORTCUT,
    allowFn: true,
    allowStandaloneModifiers: isMac,
    allowStandaloneAlt: !isMac,
    globalShortcut: { register, unregister },
    isRegistered(key) {
      if (isModifier(key)) return voice.native?.isModifierAvailable?.(key) === true
      return key !== 'Fn' || voice.native?.isFnAvailable?.() !== false
    },
    captureShortcut: isMac ? captureSingleKey : undefined,
    onTrigger: () => onTrigger(shortcut.get().shortcut),
    onUnavailable(accelerator) {
      if (isMac && accelerator === 'Fn') return
      voice.log(`voice shortcut register unavailable accelerator=${accelerator}`)
    },
  })

  return {
    ...shortcut,
    requestInputMonitoringPermission: () => voice.native?.requestFnPermission?.() === true,
  }

  function register(key: string, onPress: () => void): boolean {
    const { native } = voice
    if (isAltSide(key)) return native?.registerAlt?.(key, onPress) === true
    if (key === 'Fn') {
      const isWatched = native?.registerFn(onPress) === true
      if (isMac) report(key, 'Fn input', isWatched, native?.fnUnavailableReason?.())
      return isWatched
    }
    if (!isModifier(key)) return globalShortcut.register(key, onPress)
    const isWatched = native?.registerModifier?.(key, onPress) === true
    report(key, `modifier input key=${key}`, isWatched, native?.modifierUnavailableReason?.(key))
    return isWatched
  }

  function unregister(key: string) {
    if (isAltSide(key)) voice.native?.unregisterAlt?.(key)
    else if (key === 'Fn') voice.native?.unregisterFn()
    else if (isModifier(key)) voice.native?.unregisterModifier?.(key)
    else globalShortcut.unregister(key)
  }

  /** A failed registration is tried again every few seconds; the user hears only of a change. */
  function report(key: string, subject: string, isWatched: boolean, why = 'HID_UNAVAILABLE') {
    const reason = isWatched ? null : why
    if (reportedFailures.get(key) === reason) return
    reportedFailures.set(key, reason)
    voice.log(`voice ${subject} ${reason ? `unavailable reason=${reason}` : 'ready source=IOHID'}`)
    if (reason) voice.onUnavailable(reason)
  }

  function captureSingleKey(onCaptured: (key: string) => void, captureModifiers: boolean) {
    const { native } = voice
    if (!native?.beginFnCapture?.(onCaptured, captureModifiers))
      voice.onUnavailable(native?.fnCaptureUnavailableReason?.() ?? 'HID_UNAVAILABLE')
    return () => native?.endFnCapture?.()
  }
}
