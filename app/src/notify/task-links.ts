/** Leads the user from a notification or the tray's menu to a place in the workspace. */
import type { BrowserWindow } from 'electron'
import { broadcastOpenUrlCallback } from '../bridge/open-url-callback'

type BringForward = (event: string) => BrowserWindow | null

export function openTaskInWindow(bringForward: BringForward, task: TaskPlace) {
  const window = bringForward('[main] open-task-in-window')
  const link = buildHistoryDeeplink(task)
  console.log(`[main] open-task-in-window deeplink=${link}`)
  broadcastOpenUrlCallback(window, link)
}

export function openTrayLink(bringForward: BringForward, event: string, link: string) {
  const window = bringForward(`[main][tray-deeplink] ${event}`)
  console.log(`[main][tray-deeplink] broadcast ${link}`)
  broadcastOpenUrlCallback(window, link)
}

interface Windows {
  current(): BrowserWindow | null
  focusExistingWindow(window: BrowserWindow | null): void
  open(): BrowserWindow | null
  requestVisibility(): void
}

/** For a click on a notification. Without a link it only brings the client forward. */
export function openNoticeLink(windows: Windows, win: BrowserWindow | null, link: string) {
  windows.requestVisibility()
  const window = win ?? windows.current() ?? windows.open()
  windows.focusExistingWindow(window)
  if (link) broadcastOpenUrlCallback(window, link)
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
