/** How the client calls the user, and the tray icon through which the user calls the client. */
import path from 'node:path'
import electron, { type BrowserWindow, net } from 'electron'
import { resolvePath } from '../index'
import { broadcastOpenUrlCallback } from '../src/bridge/open-url-callback'
import { APPLICATION_ID } from '../src/foundation/application'
import { createProductAnalytics } from '../src/foundation/telemetry/product-analytics'
import { errorMessage } from '../src/lib/coded-error'
import { createMessageHandlers } from '../src/lib/message-handlers'
import { describeWindowState } from '../src/lib/window-description'
import { createNotificationPresenter } from '../src/notify/notification-presenter'
import { createNotifySettings } from '../src/notify/notify-settings'
import { createTaskDoneNotifier } from '../src/notify/task-done-notifier'
import { createToastWindow } from '../src/notify/toast/toast-window'
import { createRecentTasksStore } from '../src/notify/tray/recent-tasks'
import { type AppTray, createAppTray } from '../src/notify/tray/tray'
import { createTrayAttention } from '../src/notify/tray/tray-attention'
import type { Client } from './bootstrap'
import type { Windows } from './windows'

export function createNotices(client: Client, windows: Windows) {
  const { releasable, quit, quitGate, settingsFolder, timeline, sls, identity } = client
  let appTray: AppTray | undefined

  const recentTasks = createRecentTasksStore({ onChange: () => appTray?.refreshMenu() })
  const notifySettings = createNotifySettings(path.join(settingsFolder, 'notify-settings.json'))
  const toastWindow = process.platform === 'win32' ? createToast() : undefined
  releasable.toastWindow = toastWindow

  const taskDoneNotifier = createTaskDoneNotifier({
    sls,
    getWindow: windows.main,
    settings: notifySettings,
    presenter: createNotificationPresenter({ electron, appId: APPLICATION_ID }),
    trayAttention: createTrayAttention({ electron, getTray: () => appTray?.tray }),
    toastWindow,
    buildDeeplink: buildHistoryDeeplink,
    onDeeplink({ win, deeplink }) {
      windows.requestVisibility()
      const window = win ?? windows.current() ?? windows.open()
      windows.focusExistingWindow(window)
      if (deeplink) broadcastOpenUrlCallback(window, deeplink)
    },
  })

  const report = createProductAnalytics({
    fetch: net.fetch,
    getDeviceId: identity.getDeviceId,
    getUserId: () => recentTasks.getAnalyticsContext().userId,
    allPlatforms: true,
  })
  const reportPersonal = (event: Record<string, unknown>) => {
    if (recentTasks.getAnalyticsContext().personal) report(event)
  }
  releasable.reportTrayQuit = () =>
    reportPersonal({ action: 'click', page: 'desktop_tray_pop', set: 'quit' })

  const endTraySpan = timeline.markSpan('托盘创建')
  try {
    appTray = createAppTray({
      electron,
      getWindow: () => windows.current() ?? windows.open(),
      getCurrentWindow: windows.current,
      focusWindow: windows.focusExistingWindow,
      onShow: windows.requestVisibility,
      onQuit() {
        quit.markTrayQuit()
        quitGate.requestQuit()
      },
      reportProductEvent: event => reportPersonal({ ...event }),
      getRecentTasks: recentTasks.getTop,
      isLoggedIn: recentTasks.isLoggedIn,
      onNewTask: () => tellPage('onNewTask', 'orvodesk://router/vude/new'),
      onShowWindow: () => tellPage('onShowWindow', 'orvodesk://router/vude/show-window'),
      onOpenTask: task => openLink(windows.bringForward('[main] open-task-in-window'), task),
    })
    releasable.tray = appTray.tray
  } catch (error) {
    // Such as a picture that is missing after an incomplete update.
    console.error(`[main] no tray: ${errorMessage(error)}`)
  }
  endTraySpan()

  return { recentTasks, notifySettings, taskDoneNotifier, clearAttention }

  /** The user is back, and nothing needs to call any more. */
  function clearAttention(window = windows.current()) {
    const log = (outcome: string) => console.log(`[main] clear-task-done-attention ${outcome}`)
    log(`start ${describeWindowState(window)}`)
    try {
      taskDoneNotifier.clearActivationEffects(window)
      log(`result=ok ${describeWindowState(window)}`)
    } catch (error) {
      const message = errorMessage(error)
      log(message ? `error err=${message}` : 'error')
    }
  }

  function createToast() {
    return createToastWindow({
      electron,
      resolvePath,
      messages: createMessageHandlers(electron.ipcMain),
    })
  }

  function tellPage(event: string, link: string) {
    const window = windows.bringForward(`[main][tray-deeplink] ${event}`)
    console.log(`[main][tray-deeplink] broadcast ${link}`)
    broadcastOpenUrlCallback(window, link)
  }

  function openLink(window: BrowserWindow | null, task: TaskPlace) {
    const link = buildHistoryDeeplink(task)
    console.log(`[main] open-task-in-window deeplink=${link}`)
    broadcastOpenUrlCallback(window, link)
  }
}

export type Notices = ReturnType<typeof createNotices>

interface TaskPlace {
  sessionId?: string
  agentId?: string
  sessionKey?: string
  projectId?: string
}

/** Where the workspace finds a task. */
export function buildHistoryDeeplink({
  sessionId,
  agentId,
  sessionKey,
  projectId,
}: TaskPlace = {}) {
  const query = new URLSearchParams()
  if (sessionId) query.set('sessionId', sessionId)
  if (agentId) query.set('agentId', agentId)
  if (sessionKey) query.set('session_key', sessionKey)
  if (projectId) {
    query.set('projectId', projectId)
    query.set('source', 'project')
  }
  return `orvodesk://router/vude/history${query.size ? `?${query}` : ''}`
}
