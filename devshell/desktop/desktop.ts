/**
 * What the shell does on the desktop around the windows. Nothing on the machine changes: each part remembers what the
 * client asked for, and a test plays the user by emitting events or replacing a function.
 */
import type {
  Clipboard,
  Dialog,
  GlobalShortcut,
  MessageBoxOptions,
  NotificationConstructorOptions,
  PowerMonitor,
  Shell,
  SystemPreferences,
} from 'electron'
import { ShellClass, shellObject, tell } from '../shell-object.ts'

/** Without a user every box is dismissed; its text goes to the console. */
export const dialog = shellObject<Dialog>('dialog', {
  showErrorBox(title, content) {
    console.error(`[dialog] ${title}\n${content}`)
  },
  async showMessageBox(...given: unknown[]) {
    const { buttons = [], cancelId, defaultId, ...texts } = given.at(-1) as MessageBoxOptions
    const response = cancelId ?? defaultId ?? 0
    console.log(`[dialog] ${texts.message}\n${texts.detail ?? ''} -> ${buttons[response]}`)
    return { response, checkboxChecked: texts.checkboxChecked ?? false }
  },
  showOpenDialog: async () => ({ canceled: true, filePaths: [] }),
})

/** In the order they were opened, for tests. */
const opened: string[] = []

export const shell = shellObject<Shell & { opened: string[] }>('shell', {
  async openExternal(url) {
    opened.push(url)
  },
  async openPath(path) {
    opened.push(path)
    return ''
  },
  opened,
})

let copied = ''

export const clipboard = shellObject<Clipboard>('clipboard', {
  readText: async () => copied,
  async writeText(text) {
    copied = text
  },
})

const shortcuts = new Map<string, () => void>()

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
  /** Those on the screen now, for tests. */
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
