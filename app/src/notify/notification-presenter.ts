/**
 * The operating system's own ways to alert the user: its notification, the flashing taskbar button of Windows, the
 * bouncing Dock icon and its badge on macOS. A way that is missing or fails returns false, and the caller goes on.
 */
import type { App, BrowserWindow, Notification } from 'electron'
import { attempt, errorSuffix } from './attempt'

/** Electron takes a notification off the screen when its object is forgotten, and its click is lost. */
const KEPT_NOTIFICATIONS = 50

export interface NotificationPresenterOptions {
  electron?: Partial<Pick<typeof import('electron'), 'Notification' | 'BrowserWindow' | 'app'>>
  platform?: NodeJS.Platform
  /** Windows shows no notification when this differs from the installed shortcut's, so the log names it. */
  appId?: string
  log?: (line: string) => void
}

export interface SystemNotification {
  title?: string
  body?: string
  onClick?: () => void
}

type Flashable = Pick<BrowserWindow, 'isDestroyed'> & Partial<Pick<BrowserWindow, 'flashFrame'>>

export type NotificationPresenter = ReturnType<typeof createNotificationPresenter>

export function createNotificationPresenter({
  electron: { Notification, BrowserWindow, app } = {},
  platform = process.platform,
  appId = '',
  log = console.log,
}: NotificationPresenterOptions = {}) {
  const isMac = platform === 'darwin'
  const origin = `platform=${platform} appId=${appId}`
  const kept: Notification[] = []

  return {
    /** Returns the shown notification, so that the caller can listen for its failure. */
    systemNotification({ title = '', body = '', onClick }: SystemNotification) {
      try {
        const unavailable = whyNoNotification()
        if (unavailable) {
          log(`[notify] system notification unavailable reason=${unavailable} ${origin}`)
          return null
        }
        const notification = new Notification!({ title, body })
        log(`[notify] system notification create ${origin} title=${title}`)
        notification.on('show', () => log('[notify] system notification shown'))
        notification.on('failed', (_event, error) =>
          log(`[notify] system notification failed ${origin}${errorSuffix(error)}`),
        )
        if (onClick) {
          notification.on('click', () => {
            log('[notify] system notification clicked')
            attempt(onClick)
          })
        }
        notification.show()
        if (kept.push(notification) > KEPT_NOTIFICATIONS) kept.shift()
        log(`[notify] system notification show() called ${origin}`)
        return notification
      } catch (error) {
        log(`[notify] system notification error ${origin}${errorSuffix(error)}`)
        return null
      }
    },

    /** Takes them off the screen and out of the system's list. */
    closeNotifications() {
      for (const notification of kept.splice(0)) attempt(() => notification.close())
    },

    flashTaskbar: (window?: Flashable | null) => setFlashing(window, true),
    stopFlashTaskbar: (window?: Flashable | null) => setFlashing(window, false),

    /** The request's id; -1 also while the client is the active application, for which the Dock never bounces. */
    bounceDock,
    bounceDockAfterDeactivation,

    cancelBounce(id: number): boolean {
      return withDock(dock => id >= 0 && dock.cancelBounce(id))
    },

    setBadgeCount,
    clearBadge: () => setBadgeCount(0),
  }

  function whyNoNotification() {
    if (!Notification) return 'no-Notification'
    return Notification.isSupported() ? undefined : 'not-supported'
  }

  function setFlashing(window: Flashable | null | undefined, isOn: boolean): boolean {
    if (platform !== 'win32') return false
    const name = isOn ? 'flash taskbar' : 'stop flash taskbar'
    try {
      const obstacle = whyNoFlash(window)
      if (obstacle) {
        log(`[notify] ${name} skipped platform=${platform} reason=${obstacle}`)
        return false
      }
      window!.flashFrame!(isOn)
      log(`[notify] ${name} result=ok platform=${platform}`)
      return true
    } catch (error) {
      log(`[notify] ${name} error platform=${platform}${errorSuffix(error)}`)
      return false
    }
  }

  function bounceDock(type: 'informational' | 'critical' = 'informational'): number {
    return isMac ? attempt(() => app?.dock?.bounce(type) ?? -1, -1) : -1
  }

  /**
   * For a client that is active while its main window is out of sight: gives up being active, bounces once the system
   * confirms that, and brings back what was visible without the focus. Returns how to call it off.
   */
  function bounceDockAfterDeactivation(
    window: BrowserWindow | null | undefined,
    onBounce: (id: number) => void,
  ): (() => void) | null {
    if (!isMac) return null
    return attempt(() => {
      if (!app || !BrowserWindow || !window || isInSight(window) || !app.isActive()) return null
      const visible = BrowserWindow.getAllWindows().filter(isInSight)
      // Somebody may be typing there.
      if (visible.some(other => other.isFocusable())) return null

      const bringBack = () => {
        for (const other of visible) if (!other.isDestroyed()) other.showInactive()
      }
      const bounce = () => {
        attempt(() => onBounce(bounceDock('critical')))
        bringBack()
      }
      const cancel = () => {
        app.off('did-resign-active', bounce)
        bringBack()
      }
      app.once('did-resign-active', bounce)
      try {
        app.hide()
      } catch {
        cancel()
        return null
      }
      return cancel
    }, null)
  }

  function setBadgeCount(count: number): boolean {
    return withDock(dock => dock.setBadge(count > 0 ? String(count) : ''))
  }

  /** True when the Dock was there and did not fail. */
  function withDock(action: (dock: NonNullable<App['dock']>) => unknown): boolean {
    return attempt(() => {
      if (!isMac || !app?.dock) return false
      action(app.dock)
      return true
    }, false)
  }
}

function whyNoFlash(window: Flashable | null | undefined) {
  if (!window) return 'no-window'
  if (window.isDestroyed()) return 'destroyed'
  return window.flashFrame ? undefined : 'no-flashFrame'
}

function isInSight(window: BrowserWindow): boolean {
  return !window.isDestroyed() && window.isVisible() && !window.isMinimized()
}
