/** The commands with which the workspace notifies the user and fills the tray's menu. */
import { type AppCommands, attempt, INVALID_ARGUMENT, readObject } from '../bridge/app-commands'
import type { NotifySettings } from './notify-settings'
import type { TaskDoneNotifier } from './task-done-notifier'
import type { RecentTasksStore } from './tray/recent-tasks'

/**
 * Narrowed to the methods the commands call, so that a caller need not supply the whole objects.
 */
export interface NotifyCommandsOptions {
  taskDoneNotifier: Pick<TaskDoneNotifier, 'notifyTaskDone' | 'notifyUserInputRequired'>
  notifySettings: Pick<NotifySettings, 'read' | 'setEnabled'>
  recentTasks: Pick<
    RecentTasksStore,
    'set' | 'isLoggedIn' | 'setAnalyticsContext' | 'getAnalyticsContext'
  >
}

/**
 * Commands that take text parse it first and answer with INVALID_ARGUMENT when it does not fit,
 * before the notifier, the settings or the task store are touched.
 */
export function notifyCommands({
  taskDoneNotifier,
  notifySettings,
  recentTasks,
}: NotifyCommandsOptions): AppCommands {
  return {
    NotifyTaskDone({ text }) {
      const task = readObject(text)
      if (!task) return invalidPayload('notify', 'NotifyTaskDone')
      return notify(() => taskDoneNotifier.notifyTaskDone(task))
    },

    NotifyUserInputRequired({ text }) {
      const task = readObject(text)
      // A list is a wrong argument here, unlike in UpdateRecentTasks, where it may be the whole
      // payload.
      if (!task || Array.isArray(task)) return INVALID_ARGUMENT
      return notify(() => taskDoneNotifier.notifyUserInputRequired(task))
    },

    GetTaskDoneNotifyEnabled() {
      // This attempt comes from the bridge and takes an error code before the action, unlike the
      // one in ./attempt, which takes the action and a fallback.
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
      // Text such as "false" is refused, because it would count as true in a plain truth test.
      if (typeof enabled !== 'boolean') return INVALID_ARGUMENT
      console.log(`[notify] task done notify set request enabled=${enabled}`)
      return attempt('NOTIFY_SETTINGS_WRITE_FAILED', () => {
        // Answers with the value that setEnabled returned, not with the requested one.
        const stored = notifySettings.setEnabled(enabled).taskDoneNotifyEnabled
        console.log(`[notify] task done notify set result enabled=${stored}`)
        return { succ: true, enabled: stored }
      })
    },

    UpdateTrayAnalyticsContext({ text }) {
      const context = readObject(text)
      if (!context || Array.isArray(context)) return INVALID_ARGUMENT
      const { personal, userId } = context
      // Both types are checked before anything is stored, so a refused request leaves the earlier
      // context in place.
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
      // The payload is either the list itself or an object that holds it under tasks or, failing
      // that, under list.
      const isList = Array.isArray(update)
      const list = isList ? update : (update.tasks ?? update.list ?? [])
      // A bare list has no field for the login, so sending one counts as being logged in.
      const count = recentTasks.set(list, { loggedIn: isList || loggedIn, personal, userId })
      // The number sent is logged beside the number the store returned, so that a difference
      // between them can be seen.
      const sourceCount = Array.isArray(list) ? list.length : 0
      const state = `count=${count} loggedIn=${recentTasks.isLoggedIn()}`
      console.log(`[tray] recent tasks updated sourceCount=${sourceCount} ${state}`)
      return { succ: true, count }
    },
  }
}

/**
 * A send that returns nothing counts as a success, while a result of its own, such as one with
 * skipped, is used as it is.
 */
function notify(send: () => object | undefined): object {
  return attempt('NOTIFY_FAILED', () => send() ?? { succ: true })
}

function invalidPayload(area: string, command: string): object {
  console.log(`[${area}] invalid payload cmd=${command}`)
  return INVALID_ARGUMENT
}
