/**
 * Electron's small desktop modules. Nothing on the machine changes: each remembers what the client asked for, and a
 * test plays the system by emitting events or replacing a function.
 */
import fs from 'node:fs'
import type {
  GlobalShortcut,
  NativeTheme,
  NotificationConstructorOptions,
  PowerMonitor,
  Shell,
  SystemPreferences,
} from 'electron'
import { openMachine } from '../platform/machine.ts'
import { readPermissions } from '../platform/other-windows.ts'
import { ShellClass, shellObject, tell } from '../shell-object.ts'
import { person } from './person.ts'

interface RecordingShell extends Shell {
  /** For tests: the addresses and paths handed to the system, in order. */
  opened: string[]
  /** For tests: the paths shown in the file manager. */
  revealed: string[]
}

export const shell: RecordingShell = shellObject<RecordingShell>('shell', {
  opened: [],
  revealed: [],
  async openExternal(url) {
    if (!URL.canParse(url)) throw new Error('Invalid URL')
    handOver(shell.opened, url)
  },
  /** As in Electron, a failure is the result and no rejection. */
  async openPath(path) {
    if (!fs.existsSync(path)) return 'Failed to open path'
    handOver(shell.opened, path)
    return ''
  },
  /** A played shortcut is a JSON file. */
  readShortcutLink: path => JSON.parse(fs.readFileSync(path, 'utf8')),
  writeShortcutLink(path, operation, details?: object) {
    const kept = operation === 'update' ? shell.readShortcutLink(path) : {}
    fs.writeFileSync(path, JSON.stringify({ ...kept, ...details }))
    return true
  },
  showItemInFolder: path => handOver(shell.revealed, path),
})

/** Nothing opens here, so a person is told what would. */
function handOver(list: string[], target: string) {
  list.push(target)
  void person.ask?.({ kind: 'message', message: 'The system would open:', detail: target })
}

export const shortcuts = new Map<string, () => void>()

export const globalShortcut = shellObject<GlobalShortcut>('globalShortcut', {
  register(accelerator, callback) {
    if (shortcuts.has(accelerator)) return false
    shortcuts.set(accelerator, callback)
    return true
  },
  isRegistered: accelerator => shortcuts.has(accelerator),
  unregister: accelerator => void shortcuts.delete(accelerator),
  unregisterAll: () => shortcuts.clear(),
})

export const powerMonitor = shellObject<PowerMonitor>('powerMonitor', {
  getSystemIdleState: () => 'active',
})

export const nativeTheme = shellObject<NativeTheme>('nativeTheme', { shouldUseDarkColors: false })

export const systemPreferences = shellObject<SystemPreferences>('systemPreferences', {
  isTrustedAccessibilityClient(prompt) {
    if (prompt) openMachine().noteCall('permission-prompt', ['accessibility'])
    return readPermissions().accessibility
  },
  askForMediaAccess: async () => true,
  getAnimationSettings: () => ({
    prefersAnimatedImagesStartPaused: false,
    prefersReducedMotion: false,
    scrollAnimationsEnabledBySystem: true,
    shouldRenderRichAnimation: true,
  }),
})

export class Notification extends ShellClass {
  /** For tests: the notifications on the screen now. */
  static readonly shown = new Set<Notification>()
  static isSupported = () => true

  declare readonly title: string
  declare readonly body: string

  constructor(options: NotificationConstructorOptions = {}) {
    super()
    Object.assign(this, { title: '', body: '' }, options)
  }

  show() {
    Notification.shown.add(this)
    tell(this, 'show')
  }

  close() {
    if (Notification.shown.delete(this)) tell(this, 'close')
  }
}
