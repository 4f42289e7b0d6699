/** The application as the client sees it: its life, paths, switches, and what it told the system about itself. */
import type { App, CommandLine, LoginItemSettings, Settings } from 'electron'
import { withClearGaps, withEvents } from '../unavailable.ts'
import { applicationFolder, getName, getPath, packageData, setName, setPath } from './app-paths.ts'
import { commandLine } from './command-line.ts'
import { createInstanceLock } from './instance-lock.ts'
import { createLife } from './life.ts'

const protocolClients = new Set<string>()
let loginItem: Settings = {}
let badgeCount = 0
let hardwareAcceleration = true

const events = withEvents({
  isPackaged: false,
  dock: undefined, // macOS only
  commandLine: commandLine as CommandLine,
  /** Every page and request is sent with it, unless its session has another. */
  userAgentFallback: defaultUserAgent(),

  get name() {
    return getName()
  },
  set name(name) {
    setName(name)
  },
  getName,
  setName,
  getVersion: () => packageData.version ?? process.version,
  getAppPath: () => applicationFolder,
  getPath,
  setPath,
  setAppLogsPath: (folder?: string) => setPath('logs', folder ?? getPath('logs')),

  getLocale: () => commandLine.getSwitchValue('lang') || systemLocale(),
  getSystemLocale: systemLocale,
  getPreferredSystemLanguages: () => [systemLocale()],
  getLocaleCountryCode: () => new Intl.Locale(systemLocale()).region ?? '',

  disableHardwareAcceleration() {
    commandLine.appendSwitch('disable-gpu')
    hardwareAcceleration = false
  },
  isHardwareAccelerationEnabled: () => hardwareAcceleration,

  // The system's side of these is kept in memory: it can be read back, and nothing on the machine changes.
  setAsDefaultProtocolClient: (scheme: string) => !!protocolClients.add(scheme),
  removeAsDefaultProtocolClient: (scheme: string) => protocolClients.delete(scheme),
  isDefaultProtocolClient: (scheme: string) => protocolClients.has(scheme),
  setLoginItemSettings(settings: Settings) {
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
  focus() {},
  show() {},
  hide() {},
} satisfies Partial<App>)

const { windowAllClosed, ...life } = createLife(events)

export { windowAllClosed }

export const app = withClearGaps(
  'app',
  Object.assign(events, life, createInstanceLock(events, life.whenReady)),
)

function systemLocale(): string {
  return Intl.DateTimeFormat().resolvedOptions().locale
}

/** Chromium's own text with the application and the shell in it. */
function defaultUserAgent(): string {
  const system = {
    win32: 'Windows NT 10.0; Win64; x64',
    darwin: 'Macintosh; Intel Mac OS X 10_15_7',
  }[process.platform as string]
  return [
    `Mozilla/5.0 (${system ?? 'X11; Linux x86_64'}) AppleWebKit/537.36 (KHTML, like Gecko)`,
    `${getName().replaceAll(' ', '')}/${packageData.version ?? '0'}`,
    `Chrome/${process.versions.chrome} Electron/${process.versions.electron} Safari/537.36`,
  ].join(' ')
}
