/** The voice key on Windows. A hidden window receives raw input; no key but the held one is remembered. */
import type Electron from 'electron'
import { lazy } from '../../lib/lazy'
import { quietly } from '../../lib/quietly'
import type { KeyEvent, VoiceKeyAdapter } from './key-adapter'
import { functionsOf, type Ref } from './native-calls'
import {
  HEADER_SIZE,
  isKeyDown,
  RI_KEY_BREAK,
  RIM_TYPEHID,
  RIM_TYPEKEYBOARD,
  readRawInput,
  unwatchDevices,
  WM_INPUT,
  watchDevices,
} from './raw-input'
import { createWindowsAltShortcut } from './windows-alt'
import { createWindowsFnApi, createWindowsFnShortcut } from './windows-fn'

const KEYBOARD_USAGE = 6
const VK_ESCAPE = 0x1b
const VK_SPACE = 0x20
/**
 * F1 to F24 have consecutive codes from here on.
 */
const VK_F1 = 0x70

const user32 = functionsOf('user32.dll')
const GetForegroundWindow = user32<Ref>('intptr_t GetForegroundWindow()')
const GetWindowRect = user32('int GetWindowRect(intptr_t, void *)')

export interface WindowsVoiceInputOptions
  extends Pick<typeof Electron, 'BrowserWindow' | 'screen'> {
  onKey(event: KeyEvent): void
}

/**
 * Throws if Windows refuses the keyboard registration. Otherwise the caller owns a hidden window
 * and must call `dispose`.
 */
export function createWindowsVoiceInput(options: WindowsVoiceInputOptions): VoiceKeyAdapter {
  const { BrowserWindow, screen } = options
  let disposed = false
  /** The shortcut of the current press, and its virtual key when it is a combination. */
  let activeShortcut = ''
  let activeKey: number | undefined

  // The shortcuts queue their events with `setImmediate`, so one can still arrive after `dispose`.
  // It ends here.
  const onKey = (event: KeyEvent) => !disposed && options.onKey(event)
  const window = new BrowserWindow({
    show: false,
    skipTaskbar: true,
    webPreferences: { sandbox: true, contextIsolation: true, nodeIntegration: false },
  })
  // Read as signed, because `register` in the raw input module writes it back as a signed 64-bit
  // number.
  const handle = window.getNativeWindowHandle().readBigInt64LE()
  const alt = createWindowsAltShortcut({ isKeyDown, onKey })
  // Devices are searched only when Fn is first registered. The other methods go through `ifMade`,
  // so that suspending or disposing doesn't start that search.
  const fn = lazy(() => createWindowsFnShortcut(handle, onKey, createWindowsFnApi()))

  try {
    // An exception must not escape into the window's message handling.
    window.hookWindowMessage(WM_INPUT, (_wParam, lParam) => quietly(() => onInput(lParam)))
    if (!watchDevices(KEYBOARD_USAGE, handle)) throw new Error('VOICE_NATIVE_UNAVAILABLE')
  } catch (error) {
    // The caller gets no adapter to dispose of, so the window has to go here.
    window.destroy()
    throw error
  }

  return {
    registerFn: onPress => !disposed && fn().register(onPress),
    unregisterFn: () => fn.ifMade()?.unregister(),
    registerAlt: (side, onPress) => !disposed && alt.register(side, onPress),
    unregisterAlt: alt.unregister,
    isShortcutDown,

    suspend() {
      alt.suspend()
      fn.ifMade()?.suspend()
    },

    // A combination is taken as pressed on the caller's word. Fn or Alt alone is checked, since it
    // may have been let go by now. `Alt+Space` gives the key 0x20, `AltRight` gives none.
    shortcutPressed(shortcut) {
      activeShortcut = shortcut
      activeKey = finalKeyOf(shortcut)
      return activeKey === undefined ? isShortcutDown() : !disposed
    },

    display() {
      const rect = Buffer.alloc(16)
      // Without a foreground window the handle is 0 and the call fails, which leads to the primary
      // display.
      if (!GetWindowRect(GetForegroundWindow(), rect)) return screen.getPrimaryDisplay()
      // Left, top, right and bottom as 32-bit integers. They are signed: a display left of the
      // primary one has negative coordinates.
      const [x = 0, y = 0, right = 0, bottom = 0] = [0, 4, 8, 12].map(at => rect.readInt32LE(at))
      const pixels = { x, y, width: right - x, height: bottom - y }
      return screen.getDisplayMatching(screen.screenToDipRect(null, pixels))
    },

    dispose() {
      if (disposed) return
      // Set before the rest, so that neither input nor queued events get through while the parts
      // are taken down.
      disposed = true
      alt.dispose()
      fn.ifMade()?.dispose()
      unwatchDevices(KEYBOARD_USAGE)
      // A destroyed window throws on any further call, and it may have been closed from elsewhere.
      if (window.isDestroyed()) return
      window.unhookWindowMessage(WM_INPUT)
      window.destroy()
    },
  }

  function isShortcutDown(): boolean {
    if (disposed) return false
    if (activeKey !== undefined) return isKeyDown(activeKey)
    return activeShortcut === 'Fn' ? !!fn.ifMade()?.isDown() : alt.isDown(activeShortcut)
  }

  function onInput(lParam: Buffer) {
    // Must be read here and now: the handle in `lParam` ends with the message.
    const record = disposed ? undefined : readRawInput(lParam.readBigUInt64LE())
    const type = record?.readUInt32LE(0)
    if (!record) return
    if (type === RIM_TYPEHID) return fn.ifMade()?.handle(record)
    // The keyboard part takes 16 bytes after the header, so a record needs at least 40. Flags lie
    // at 2 and the virtual key at 6 within it.
    if (type !== RIM_TYPEKEYBOARD || record.length < HEADER_SIZE + 16) return

    const flags = record.readUInt16LE(HEADER_SIZE + 2)
    const key = record.readUInt16LE(HEADER_SIZE + 6)
    const isUp = (flags & RI_KEY_BREAK) !== 0
    // Gets every key, not only Alt, because any other key turns a hold into a combination.
    alt.handle(key, flags)
    if (key === activeKey && isUp) setImmediate(onKey, 'release')
    if (key === VK_ESCAPE && !isUp) setImmediate(onKey, 'cancel')
  }
}

/** Only a combination's last key counts: letting go of a modifier first does not end the recording. */
function finalKeyOf(shortcut: string): number | undefined {
  const key = shortcut.split('+').at(-1)!
  if (key === 'Space') return VK_SPACE
  // For capital letters and digits the virtual key equals the character code: `A` is 0x41.
  if (/^[A-Z0-9]$/.test(key)) return key.charCodeAt(0)
  // `F13` gives 0x70 + 13 - 1 = 0x7c. Names outside F1 to F24 fall through to undefined.
  if (/^F([1-9]|1\d|2[0-4])$/.test(key)) return VK_F1 + Number(key.slice(1)) - 1
}
