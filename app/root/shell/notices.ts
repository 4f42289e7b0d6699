/** The notifications about tasks, and the tray icon with its menu. */
import path from 'node:path'
import electron, { net } from 'electron'
import { APPLICATION_ID, type ResolvePath } from '../../src/foundation/application'
import { errorMessage } from '../../src/lib/coded-error'
import type { MessageHandlers } from '../../src/lib/message-handlers'
import { createNotificationPresenter } from '../../src/notify/notification-presenter'
import { notifyCommands } from '../../src/notify/notify-commands'
import { createNotifySettings } from '../../src/notify/notify-settings'
import { createTaskDoneNotifier } from '../../src/notify/task-done-notifier'
import { buildHistoryDeeplink, createTaskOpener, openTrayLink } from '../../src/notify/task-links'
import { createRecentTasksStore } from '../../src/notify/tray/recent-tasks'
import { type AppTray, createAppTray } from '../../src/notify/tray/tray'
import { createTrayAnalytics } from '../../src/notify/tray/tray-analytics'
import { createTrayAttention } from '../../src/notify/tray/tray-attention'
import type { Needs } from '../bootstrap'
import type { Windows } from './windows'

type ToastModule = typeof import('../../src/notify/toast/toast-window')

type ClientNeeds = Needs<
  | 'handlers'
  | 'identity'
  | 'quit'
  | 'releases'
  | 'resolvePath'
  | 'settingsFolder'
  | 'sls'
  | 'timeline'
>

interface Neighbours {
  /**
   * Absent when the client has no computer use to pause. The tray's toggle then does nothing, and
   * its question about the pause is undefined.
   */
  computerUse?: { togglePaused: () => unknown; isPaused: () => boolean }
  windows: Windows
}

/**
 * The stores and the notifier come before the tray, because the tray's menu reads them, while they
 * reach the tray through closures. The returned parts work without a tray as well.
 */
export function wireNotices(client: ClientNeeds, { computerUse, windows }: Neighbours) {
  const { handlers, identity, quit, releases, resolvePath, settingsFolder, sls, timeline } = client
  // Stays undefined until the tray is made, and for good if that fails. Whoever uses it must
  // therefore read it at the time of the call and with ?., not keep a copy.
  let appTray: AppTray | undefined

  const tasks = createTaskOpener(windows)
  // The list may change before there is a tray. That change needs no refresh, since the menu asks
  // getTop for its tasks.
  const recentTasks = createRecentTasksStore({ onChange: () => appTray?.refreshMenu() })
  const notifySettings = createNotifySettings(path.join(settingsFolder, 'notify-settings.json'))
  // Only Windows loads the toast module and makes its window. Elsewhere the notifier gets
  // undefined, and the release below has nothing to destroy.
  const toastWindow =
    process.platform === 'win32' ? makeToastWindow(handlers, resolvePath) : undefined
  releases.add('toast', () => toastWindow?.destroy())

  const presenter = createNotificationPresenter({ electron, appId: APPLICATION_ID })
  const taskDoneNotifier = createTaskDoneNotifier({
    sls,
    getWindow: windows.main,
    settings: notifySettings,
    presenter,
    trayAttention: createTrayAttention({ electron, getTray: () => appTray?.tray }),
    toastWindow,
    buildDeeplink: buildHistoryDeeplink,
    // Goes through the same opener as the tray's tasks, so that giveUp can drop a task whichever
    // of the two it came from.
    onDeeplink: ({ win, deeplink }) => tasks.openNotice(win, deeplink),
  })

  const reportClick = createTrayAnalytics({
    fetch: net.fetch,
    getDeviceId: identity.getDeviceId,
    recentTasks,
  })

  const endTraySpan = timeline.markSpan('托盘创建')
  try {
    appTray = createAppTray({
      electron,
      // Opens a window if there is none, unlike getCurrentWindow below, which only looks. Swapping
      // the two would make a mere question open a window.
      getWindow: () => windows.current() ?? windows.open(),
      getCurrentWindow: windows.current,
      focusWindow: windows.focusExistingWindow,
      onShow: windows.requestVisibility,
      onQuit() {
        const event = { action: 'click', page: 'desktop_tray_pop', set: 'quit' } as const
        // The click is handed over as a callback instead of being reported at once, so a quit that
        // isn't accepted leaves no quit click in the statistics.
        quit.request({ onAccepted: () => reportClick(event) })
      },
      reportProductEvent: reportClick,
      onComputerUseToggle: () => computerUse?.togglePaused(),
      isComputerUsePaused: computerUse?.isPaused,
      getRecentTasks: recentTasks.getTop,
      isLoggedIn: recentTasks.isLoggedIn,
      onNewTask() {
        tasks.giveUp() // or a task that he chose before would take the new one's place
        openTrayLink(windows.bringForward, 'onNewTask', 'orvodesk://router/vude/new')
      },
      // Unlike onNewTask, this leaves a task that is still waiting to be opened alone, since it
      // puts nothing in its place.
      onShowWindow: () =>
        openTrayLink(windows.bringForward, 'onShowWindow', 'orvodesk://router/vude/show-window'),
      onOpenTask: tasks.openTask,
    })
    // Inside the try, after the creation, so only a tray that exists is registered for release.
    releases.add('tray', () => appTray?.tray.destroy())
  } catch (error) {
    // Such as a picture that is missing after an incomplete update.
    console.error(`[main] no tray: ${errorMessage(error)}`)
  }
  // After the catch, so that the span also ends when there is no tray.
  endTraySpan()

  const { clearAttention } = taskDoneNotifier
  // Registered for each window as it opens, so a window that replaces the first one clears its own
  // attention when it gets the focus.
  windows.onOpened(window => window.on('focus', () => clearAttention(window)))

  return {
    commands: notifyCommands({ recentTasks, notifySettings, taskDoneNotifier }),
    // Looks up the window at the time of the call, since the one that was open at the wiring may
    // have been replaced.
    clearAttention: () => clearAttention(windows.current()),
    presenter,

    /** The account has gone whose tasks the tray's menu and the notifications name. */
    forgetTasks() {
      // The old account's tasks can linger in three places: an opening that still waits, the list
      // behind the tray's menu, and the notices already shown. The waiting one goes first, or it
      // could still open a task of the account that left.
      tasks.giveUp()
      recentTasks.clear()
      taskDoneNotifier.takeAwayNotices()
    },
  }
}

function makeToastWindow(messages: MessageHandlers, resolvePath: ResolvePath) {
  // Required here and not imported above, so that platforms without the toast never load it.
  const { createToastWindow }: ToastModule = require('../../src/notify/toast/toast-window')
  return createToastWindow({ electron, resolvePath, messages })
}
