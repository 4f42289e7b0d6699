/** What takes a click beside the windows: the bar with the Dock's icon, the windows and the tray, and notifications. */
import { app } from '../app/app.ts'
import { Notification } from '../desktop/desktop.ts'
import { Tray } from '../desktop/menus.ts'
import { nativeImage } from '../desktop/native-image.ts'
import { tell } from '../shell-object.ts'
import { stackedWindows, windows } from '../window/window-list.ts'
import type { Button } from './viewer.page.ts'

export type Gesture = 'click' | 'right-click'

export interface DesktopButton extends Button {
  click(gesture: Gesture): void
}

const ids = new WeakMap<object, number>()
let lastId = 0

export function readButtons(): DesktopButton[] {
  const isListed = (window: Electron.BrowserWindow) => window.isVisible() || window.isMinimized()
  const listed = [...windows.keys()].filter(
    window => isListed(window) && !windows.get(window)!.skipsTaskbar,
  )
  return [
    ...(app.dock ? [dockButton(app.dock)] : []),
    ...listed.flatMap(window => [windowButton(window), closeButton(window)]),
    ...Array.from(Tray.all, trayButton),
    ...Array.from(Notification.shown, noticeButton),
  ]
}

/** Brings back also what was closed. On Windows the tray does that. */
function dockButton(dock: Electron.Dock): DesktopButton {
  const click = () => tell(app, 'activate', stackedWindows().length > 0)
  return { id: idOf(dock), place: 'windows', text: app.getName(), click }
}

function windowButton(window: Electron.BrowserWindow): DesktopButton {
  const click = () => {
    if (window.isMinimized()) window.restore()
    window.focus()
  }
  return { id: idOf(window), place: 'windows', text: window.getTitle() || app.getName(), click }
}

/** Beside the window's own button, because the viewer draws no title bars. */
function closeButton(window: Electron.BrowserWindow): DesktopButton {
  const click = () => window.close()
  return { id: idOf(windows.get(window)!), place: 'windows', text: '×', click }
}

function trayButton(tray: Tray): DesktopButton {
  const { image, toolTip } = tray
  const icon = typeof image === 'string' ? nativeImage.createFromPath(image) : image
  const click = (gesture: Gesture) => {
    // An attached menu opens in place of the event: on Windows with the right button, on macOS with either.
    const opensMenu = tray.menu && (gesture === 'right-click' || process.platform !== 'win32')
    if (opensMenu) tray.popUpContextMenu()
    else tell(tray, gesture)
  }
  return { id: idOf(tray), place: 'tray', text: toolTip, icon: icon.toDataURL(), click }
}

function noticeButton(notice: Notification): DesktopButton {
  const click = () => {
    tell(notice, 'click')
    notice.close()
  }
  return { id: idOf(notice), place: 'notices', text: `${notice.title}\n${notice.body}`, click }
}

function idOf(thing: object): number {
  if (!ids.has(thing)) ids.set(thing, ++lastId)
  return ids.get(thing)!
}
