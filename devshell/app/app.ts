/** The application as the client sees it: its life, paths, switches, and what it told the system about itself. */
import { EventEmitter } from 'node:events'
import type { App, Dock, LoginItemSettings, Settings } from 'electron'
import { shellObject } from '../shell-object.ts'
import { stackedWindows, windows } from '../window/window-list.ts'
import {
  applicationFolder,
  applicationName,
  applicationVersion,
  getPath,
  setPath,
} from './app-paths.ts'
import { commandLine } from './command-line.ts'
import { createInstanceLock } from './instance-lock.ts'
import { createLife } from './life.ts'

/** What pages read as `navigator.platform`. */
export const NAVIGATOR_PLATFORM = { darwin: 'MacIntel', win32: 'Win32' }[process.platform as string]

const SYSTEMS_IN_USER_AGENT: Record<string, string> = {
  darwin: 'Macintosh; Intel Mac OS X 10_15_7',
  win32: 'Windows NT 10.0; Win64; x64',
  linux: 'X11; Linux x86_64',
}

let loginItem: Settings = {}
let badgeCount = 0

const events = new EventEmitter()
const { windowAllClosed, ...life } = createLife(events)

export { windowAllClosed }

const getLocale = () =>
  commandLine.getSwitchValue('lang') || Intl.DateTimeFormat().resolvedOptions().locale

export const app = shellObject<App>(
  'app',
  {
    ...life,
    ...createInstanceLock(events, life.whenReady),

    isPackaged: !!process.env.DEVSHELL_PACKAGED,
    dock: process.platform === 'darwin' ? createDock() : undefined,
    commandLine,
    /** Every page and request is sent with it, unless its session has another. */
    userAgentFallback: defaultUserAgent(),

    getName: () => applicationName,
    getVersion: () => applicationVersion,
    getAppPath: () => applicationFolder,
    getPath,
    setPath,
    getLocale,
    getLocaleCountryCode: () => new Intl.Locale(getLocale()).maximize().region ?? '',
    disableHardwareAcceleration: () => commandLine.appendSwitch('disable-gpu'),

    // The system's side of these is kept in memory: nothing on the machine changes.
    setAsDefaultProtocolClient: () => true,
    setLoginItemSettings(settings) {
      loginItem = settings
    },
    getLoginItemSettings: (): LoginItemSettings => ({
      openAtLogin: loginItem.openAtLogin ?? false,
      executableWillLaunchAtLogin: (loginItem.openAtLogin && loginItem.enabled !== false) ?? false,
      wasOpenedAtLogin: false,
      status: loginItem.openAtLogin ? 'enabled' : 'not-registered',
      launchItems: [],
    }),
    setBadgeCount(count = 0) {
      badgeCount = count
      return true
    },
    getBadgeCount: () => badgeCount,
    setAppUserModelId() {},
    /** Windows: the oldest window that is visible. macOS: the client's foremost one. */
    focus() {
      const isMac = process.platform === 'darwin'
      const seen = isMac ? stackedWindows().toReversed() : [...windows.keys()]
      seen.find(window => window.isVisible() && (!isMac || window.isFocusable()))?.focus()
    },
    hide() {},
  },
  { events },
)

/** Chromium's user agent with the application's and Electron's names in it. */
function defaultUserAgent(): string {
  return [
    `Mozilla/5.0 (${SYSTEMS_IN_USER_AGENT[process.platform]}) AppleWebKit/537.36 (KHTML, like Gecko)`,
    `${applicationName.replaceAll(' ', '')}/${applicationVersion}`,
    `Chrome/${process.versions.chrome} Electron/${process.versions.electron} Safari/537.36`,
  ].join(' ')
}

function createDock(): Dock {
  let badge = ''
  let isVisible = true
  let lastBounce = 0
  return shellObject<Dock>('app.dock', {
    setIcon() {},
    setMenu() {},
    bounce: () => ++lastBounce,
    cancelBounce() {},
    setBadge(text) {
      badge = text
    },
    getBadge: () => badge,
    async show() {
      isVisible = true
    },
    hide() {
      isVisible = false
    },
    isVisible: () => isVisible,
  })
}
