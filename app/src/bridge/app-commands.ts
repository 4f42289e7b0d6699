/**
 * The one command that workspace pages call for most things. Each name leads to the service that answers it; a name
 * that nobody serves answers the empty text, so that a page written for a newer client takes its older way.
 */
import type { BrowserWindow } from 'electron'
import type { UserConfig } from '../foundation/user-config'
import { errorMessage, publicErrorCode } from '../lib/coded-error'
import type { MessageHandlers } from '../lib/message-handlers'
import type { NotifySettings } from '../notify/notify-settings'
import type { TaskDoneNotifier } from '../notify/task-done-notifier'
import type { RecentTasksStore } from '../notify/tray/recent-tasks'
import type { StartOnBootStatus } from '../startup/start-on-boot'
import { applyZoomCommand, isZoomCommand } from '../window/zoom/zoom'
import { APP_COMMAND } from './channels'
import { isAllowedUrl } from './trusted-hosts'

type Fields = Record<string, unknown>
type Answer = string | object

export interface AppCommandServices {
  BrowserWindow: Pick<typeof BrowserWindow, 'fromWebContents'>
  clientVersion: string
  identity: { ensureDeviceId: () => string; getDeviceIdSource: () => string }
  installChannel: string
  startOnBoot: {
    getStatus: () => StartOnBootStatus
    setEnabled: (enabled: unknown) => Promise<StartOnBootStatus>
  }
  userConfig: { merge: (patch: unknown) => boolean; getAll: () => UserConfig }
  taskDoneNotifier: Pick<TaskDoneNotifier, 'notifyTaskDone' | 'notifyUserInputRequired'>
  notifySettings: Pick<NotifySettings, 'read' | 'setEnabled'>
  recentTasks: Pick<
    RecentTasksStore,
    'set' | 'isLoggedIn' | 'setAnalyticsContext' | 'getAnalyticsContext'
  >
  applyWindowCommand: (
    window: BrowserWindow | null,
    cmd: string,
    action: string,
  ) => { succ: boolean }
  /** Where a user without a login begins. */
  buildLauncherUrl: () => string
}

interface Call {
  window: BrowserWindow | null
  /** The command's argument: for most commands the JSON text of an object. */
  text: string
}

const INVALID_ARGUMENT = failure('INVALID_ARGUMENT')

/** Only trusted pages are answered; to the others no command exists. Answers how to stop. */
export function answerAppCommands(handlers: MessageHandlers, services: AppCommandServices) {
  const commands = createCommands(services)
  const isTrusted = ({ url }: { url: string }) => isAllowedUrl(url)
  return handlers.answer(APP_COMMAND, isTrusted, '', ({ eventName, p1 }, { contents }) => {
    const command = Object.hasOwn(commands, eventName) ? commands[eventName] : undefined
    const window = services.BrowserWindow.fromWebContents(contents)
    return command?.({ window, text: p1 || '{}' }) ?? ''
  })
}

function createCommands(
  services: AppCommandServices,
): Record<string, (call: Call) => Answer | Promise<Answer>> {
  const { identity, startOnBoot, userConfig, taskDoneNotifier, notifySettings, recentTasks } =
    services
  return {
    NativeBrowserControl({ window, text }) {
      const { cmd, action } = readObject(text) ?? {}
      if (isZoomCommand(cmd)) return applyZoomCommand(window, cmd)
      return services.applyWindowCommand(window, String(cmd ?? ''), String(action ?? ''))
    },

    /** The client has neither an address bar nor a title bar of its own. */
    hasLocateVude: () => '0',
    onGetBrowserPid: () => services.installChannel,
    GetVersion: () => services.clientVersion,

    /** The sealed credential, and the text that it stands for. */
    GetDeviceData: () => ({
      ORVO_SN: identity.ensureDeviceId(),
      ORVO_SN_SRC: identity.getDeviceIdSource(),
    }),

    /** The client opens device pages without the launcher around them, and leads back when the user signs out. */
    GetSupportStandaloneVude: () => ({ succ: true, supported: true }),

    openHomePage({ window }) {
      if (!window || window.isDestroyed()) return failure('NO_WINDOW')
      try {
        // Not awaited: the page that asks is the one that goes.
        window.loadURL(services.buildLauncherUrl()).catch(() => {})
        return { succ: true }
      } catch (error) {
        return {
          succ: false,
          error: { code: 'OPEN_HOME_FAILED', message: errorMessage(error) },
        }
      }
    },

    GetStartOnBootStatus() {
      return withStatus('START_ON_BOOT_QUERY_FAILED', () => startOnBoot.getStatus())
    },

    SetStartOnBoot({ text }) {
      const { enabled } = readObject(text) ?? {}
      if (typeof enabled !== 'boolean') return INVALID_ARGUMENT
      return withStatus('START_ON_BOOT_UPDATE_FAILED', () => startOnBoot.setEnabled(enabled))
    },

    SetUserConfig({ text }) {
      const patch = readObject(text)
      if (!patch) return INVALID_ARGUMENT
      return userConfig.merge(patch) ? { succ: true } : failure('USER_CONFIG_WRITE_FAILED')
    },

    GetUserConfig: () => ({ succ: true, config: userConfig.getAll() }),

    NotifyTaskDone({ text }) {
      const task = readObject(text)
      if (!task) return invalidPayload('notify', 'NotifyTaskDone')
      return notify(() => taskDoneNotifier.notifyTaskDone(task))
    },

    NotifyUserInputRequired({ text }) {
      const task = readObject(text)
      if (!task || Array.isArray(task)) return INVALID_ARGUMENT
      return notify(() => taskDoneNotifier.notifyUserInputRequired(task))
    },

    GetTaskDoneNotifyEnabled() {
      return attempt('NOTIFY_SETTINGS_READ_FAILED', () => {
        const enabled = notifySettings.read().taskDoneNotifyEnabled
        console.log(`[notify] task done notify queried enabled=${enabled}`)
        return { succ: true, enabled }
      })
    },

    SetTaskDoneNotifyEnabled({ text }) {
      const request = readObject(text)
      if (!request) return invalidPayload('notify', 'SetTaskDoneNotifyEnabled')
      const { enabled } = request
      if (typeof enabled !== 'boolean') return INVALID_ARGUMENT
      console.log(`[notify] task done notify set request enabled=${enabled}`)
      return attempt('NOTIFY_SETTINGS_WRITE_FAILED', () => {
        const stored = notifySettings.setEnabled(enabled).taskDoneNotifyEnabled
        console.log(`[notify] task done notify set result enabled=${stored}`)
        return { succ: true, enabled: stored }
      })
    },

    UpdateTrayAnalyticsContext({ text }) {
      const context = readObject(text)
      if (!context || Array.isArray(context)) return INVALID_ARGUMENT
      const { personal, userId } = context
      if (typeof personal !== 'boolean' || typeof userId !== 'string') return INVALID_ARGUMENT
      recentTasks.setAnalyticsContext({ personal, userId })
      const isReady = recentTasks.getAnalyticsContext().personal
      console.log(`[tray] analytics context ready=${isReady}`)
      return { succ: true }
    },

    UpdateRecentTasks({ text }) {
      const update = readObject(text)
      if (!update) return invalidPayload('tray', 'UpdateRecentTasks')
      const { loggedIn, personal, userId } = update
      const isList = Array.isArray(update)
      const list = isList ? update : (update.tasks ?? update.list ?? [])
      const count = recentTasks.set(list, { loggedIn: isList || loggedIn, personal, userId })
      const sourceCount = Array.isArray(list) ? list.length : 0
      const state = `count=${count} loggedIn=${recentTasks.isLoggedIn()}`
      console.log(`[tray] recent tasks updated sourceCount=${sourceCount} ${state}`)
      return { succ: true, count }
    },
  }
}

function notify(send: () => object | undefined): object {
  return attempt('NOTIFY_FAILED', () => send() ?? { succ: true })
}

/** A failure tells the page the real state as well, when it is known. */
async function withStatus(
  fallbackCode: string,
  ask: () => StartOnBootStatus | Promise<StartOnBootStatus>,
): Promise<object> {
  try {
    const status = await ask()
    if (status.supported) return { succ: true, ...status }
    const code = status.reason ?? 'UNSUPPORTED_PLATFORM'
    return { succ: false, ...status, error: { code } }
  } catch (error) {
    const { status } = error as { status?: object }
    return { succ: false, ...status, error: { code: publicErrorCode(error, fallbackCode) } }
  }
}

function attempt(code: string, action: () => object): object {
  try {
    return action()
  } catch (error) {
    console.error(`[bridge] ${code}: ${errorMessage(error)}`)
    return failure(code)
  }
}

function invalidPayload(area: string, command: string): object {
  console.log(`[${area}] invalid payload cmd=${command}`)
  return INVALID_ARGUMENT
}

function failure(code: string) {
  return { succ: false, error: { code } }
}

/** A list counts as an object; nothing for everything else. */
function readObject(text: string): Fields | undefined {
  try {
    const value = JSON.parse(text)
    return typeof value === 'object' && value ? value : undefined
  } catch {
    return undefined
  }
}
