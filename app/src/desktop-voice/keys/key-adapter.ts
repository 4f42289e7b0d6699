/** What the voice service needs of a platform: when its key goes down and up, Escape, and where the user is working. */
import type { VoiceDisplay } from '../request'

/**
 * The adapter reports them on a later turn, never from within a callback of the operating system. Only "interrupted" can
 * arrive during a call into the adapter: when that call stops watching a key that is held.
 */
export type KeyEvent = 'release' | 'cancel' | 'chord' | 'interrupted'

export interface VoiceKeyAdapter extends Partial<WindowsKeys>, Partial<MacKeys> {
  registerFn(onPress: () => void): boolean
  unregisterFn(): void
  /** Notes the physical key that the coming release belongs to. False when the press can't be followed. */
  shortcutPressed(shortcut: string): boolean
  isShortcutDown(): boolean
  /** The display of the user's foreground window. */
  display(): VoiceDisplay
  /** Forgets the key that is held: the computer sleeps or is locked, and nobody hears it go up. */
  suspend(): void
  dispose(): void
}

interface WindowsKeys {
  registerAlt(side: string, onPress: () => void): boolean
  unregisterAlt(side: string): void
}

interface MacKeys {
  start(): void
  isFnAvailable(): boolean
  fnUnavailableReason(): string
  registerModifier(key: string, onPress: () => void): boolean
  unregisterModifier(key: string): void
  isModifierAvailable(key: string): boolean
  modifierUnavailableReason(key: string): string
  /** For the settings: reports one tap of Fn, or also of a modifier. */
  beginFnCapture(onCaptured: (key: string) => void, captureModifiers: boolean): boolean
  endFnCapture(): void
  fnCaptureUnavailableReason(): string
  requestFnPermission(): boolean
  setCancelEnabled(enabled: boolean): void
}
