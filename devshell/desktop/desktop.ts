/**
 * What the shell does on the desktop around the windows. Nothing on the machine changes: each part remembers what the
 * client asked for, and a test plays the user by emitting events or replacing a function.
 */
import { EventEmitter } from 'node:events'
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
import { createAppEvent } from '../app/app-event.ts'
import { withClearGaps, withEvents } from '../unavailable.ts'

/** Without a user every box is dismissed; its text goes to the console. */
export const dialog = withClearGaps('dialog', {
  showErrorBox(title, content) {
    console.error(`[dialog] ${title}\n${content}`)
  },
  showMessageBox: async (...given: unknown[]) => dismiss(given.at(-1) as MessageBoxOptions),
  showMessageBoxSync: (...given: unknown[]) => dismiss(given.at(-1) as MessageBoxOptions).response,
  showOpenDialog: async () => ({ canceled: true, filePaths: [] }),
  showOpenDialogSync: () => undefined,
  showSaveDialog: async () => ({ canceled: true, filePath: '' }),
  showSaveDialogSync: () => '',
} satisfies Partial<Dialog>)

function dismiss({ buttons = [], cancelId, defaultId, ...texts }: MessageBoxOptions) {
  const response = cancelId ?? defaultId ?? 0
  console.log(`[dialog] ${texts.message}\n${texts.detail ?? ''} -> ${buttons[response]}`)
  return { response, checkboxChecked: texts.checkboxChecked ?? false }
}

/** In the order they were opened, for tests. */
const opened: string[] = []

export const shell = withClearGaps('shell', {
  ...({
    openExternal: async url => void opened.push(url),
    openPath: async path => {
      opened.push(path)
      return ''
    },
    showItemInFolder: path => void opened.push(path),
    beep() {},
  } satisfies Partial<Shell>),
  opened,
})

let copied = ''

export const clipboard = withClearGaps('clipboard', {
  readText: async () => copied,
  writeText: async text => {
    copied = text
  },
  clear() {
    copied = ''
  },
} satisfies Partial<Clipboard>)

const shortcuts = new Map<string, () => void>()

export const globalShortcut = withClearGaps('globalShortcut', {
  ...({
    register(accelerator, callback) {
      if (shortcuts.has(accelerator)) return false
      shortcuts.set(accelerator, callback)
      return true
    },
    isRegistered: accelerator => shortcuts.has(accelerator),
    unregister: accelerator => void shortcuts.delete(accelerator),
    unregisterAll: () => shortcuts.clear(),
  } satisfies Partial<GlobalShortcut>),
  /** Plays the user. */
  press: (accelerator: string) => shortcuts.get(accelerator)?.(),
})

export const powerMonitor = withClearGaps(
  'powerMonitor',
  withEvents({
    isOnBatteryPower: () => false,
    getSystemIdleTime: () => 0,
    getSystemIdleState: () => 'active',
  } satisfies Partial<PowerMonitor>),
)

export const systemPreferences = withClearGaps(
  'systemPreferences',
  withEvents({
    getMediaAccessStatus: () => 'granted',
    askForMediaAccess: async () => true,
  } satisfies Partial<SystemPreferences>),
)

export class Notification extends EventEmitter {
  /** Those on the screen now, for tests. */
  static readonly shown = new Set<Notification>()
  static isSupported = () => true

  constructor(options: NotificationConstructorOptions = {}) {
    super()
    Object.assign(this, options)
    // biome-ignore lint/correctness/noConstructorReturn: the same one, which tells of its gaps
    return withClearGaps('Notification', this)
  }

  show() {
    Notification.shown.add(this)
    this.emit('show', createAppEvent())
  }

  close() {
    if (Notification.shown.delete(this)) this.emit('close', createAppEvent())
  }
}
