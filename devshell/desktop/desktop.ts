/**
 * Electron's small desktop modules. Nothing on the machine changes: each remembers what the client asked for, and a
 * test plays the system by emitting events or replacing a function.
 */
import fs from 'node:fs'
import type {
  Clipboard,
  GlobalShortcut,
  NotificationConstructorOptions,
  PowerMonitor,
  Shell,
  SystemPreferences,
} from 'electron'
import { ShellClass, shellObject, tell } from '../shell-object.ts'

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
    shell.opened.push(url)
  },
  /** As in Electron, a failure is the result and no rejection. */
  async openPath(path) {
    if (!fs.existsSync(path)) return 'Failed to open path'
    shell.opened.push(path)
    return ''
  },
  /** A played shortcut is a JSON file. */
  readShortcutLink: path => JSON.parse(fs.readFileSync(path, 'utf8')),
  writeShortcutLink(path, operation, details?: object) {
    const kept = operation === 'update' ? shell.readShortcutLink(path) : {}
    fs.writeFileSync(path, JSON.stringify({ ...kept, ...details }))
    return true
  },
  showItemInFolder: path => void shell.revealed.push(path),
})

let copied = ''

export const clipboard = shellObject<Clipboard>('clipboard', {
  readText: async () => copied,
  async writeText(text) {
    copied = text
  },
})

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

export const powerMonitor = shellObject<PowerMonitor>('powerMonitor', {})

export const systemPreferences = shellObject<SystemPreferences>('systemPreferences', {
  askForMediaAccess: async () => true,
})

export class Notification extends ShellClass {
  /** For tests: the notifications on the screen now. */
  static readonly shown = new Set<Notification>()
  static isSupported = () => true

  constructor(options: NotificationConstructorOptions = {}) {
    super()
    Object.assign(this, options)
  }

  show() {
    Notification.shown.add(this)
    tell(this, 'show')
  }

  close() {
    if (Notification.shown.delete(this)) tell(this, 'close')
  }
}
