/** Leads the user from a notification or the tray's menu to a place in the workspace. */
import type { BrowserWindow } from 'electron'
import { offerUntilTaken } from '../bridge/link-offer'
import { broadcastOpenUrlCallback } from '../bridge/open-url-callback'
import { isDesktopBootstrapEntryUrl } from '../bridge/workspace-pages'

type BringForward = (event: string) => BrowserWindow | null

interface Windows {
  bringForward: BringForward
  current(): BrowserWindow | null
  focusExistingWindow(window: BrowserWindow | null): void
  /** Without the card that is shown during the first preparation. */
  main(): BrowserWindow | null
  open(): BrowserWindow | null
  requestVisibility(): void
}

/** Shows a task in the workspace, whose page may have yet to load. A newer choice replaces one that still waits. */
export function createTaskOpener(windows: Windows) {
  let latest: symbol | undefined

  return {
    openTask(task: TaskPlace) {
      windows.bringForward('[main] open-task-in-window')
      const link = buildHistoryDeeplink(task)
      console.log(`[main] open-task-in-window deeplink=${link}`)
      offer(link)
    },

    /** For a click on a notification. Without a link it only brings the client forward. */
    openNotice(win: BrowserWindow | null, link: string) {
      windows.requestVisibility()
      windows.focusExistingWindow(win ?? windows.current() ?? windows.open())
      if (link) offer(link)
    },

    /** For when the account has gone whose task it is, or the user has gone on to something else. */
    giveUp() {
      latest = undefined
    },
  }

  function offer(link: string) {
    const mine = Symbol(link)
    latest = mine
    void offerUntilTaken(link, {
      getWindow: windows.main,
      isWanted: () => latest === mine,
      toAll: true,
      // The entry site takes every link, but shows only the login. The workspace comes after it.
      isMeantFor: address => !isDesktopBootstrapEntryUrl(address),
    })
  }
}

export function openTrayLink(bringForward: BringForward, event: string, link: string) {
  const window = bringForward(`[main][tray-deeplink] ${event}`)
  console.log(`[main][tray-deeplink] broadcast ${link}`)
  broadcastOpenUrlCallback(window, link)
}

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
