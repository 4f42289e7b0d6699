/**
 * What the client gets for `electron` on a machine without Electron: register.cjs redirects the import here. An export
 * or member that devshell lacks throws "not available in devshell: NAME" when it is used.
 *
 * One Chromium draws all pages (chromium/). page/page.ts is one page of it, steered through the DevTools protocol;
 * page/contents.ts builds Electron's `WebContents` around it. messages/ has the scripts that run inside the pages,
 * session/ the cookies and requests; window/, desktop/ and app/ are kept in memory. user.ts plays the user, and
 * viewer/ shows it all to a person.
 *
 * To add what the client calls next, write the member where its object is made; the compiler knows its type.
 */
import { obeyDriver, showClient } from './control.ts'
import * as shellModule from './electron.ts'
import { makers } from './makers.ts'
import { createContents } from './page/contents.ts'
import { unavailable } from './shell-object.ts'
import { BrowserWindow, createWindow, duringDialog } from './window/window.ts'

export { app } from './app/app.ts'
export { ClipboardItem, clipboard } from './desktop/clipboard.ts'
export {
  globalShortcut,
  Notification,
  nativeTheme,
  powerMonitor,
  shell,
  systemPreferences,
} from './desktop/desktop.ts'
export { desktopCapturer } from './desktop/desktop-capturer.ts'
export { dialog } from './desktop/dialog.ts'
export { Menu, MenuItem, Tray } from './desktop/menus.ts'
export { nativeImage } from './desktop/native-image.ts'
export { screen } from './desktop/screen.ts'
export { ipcMain } from './messages/ipc.ts'
export { webContents, webFrameMain } from './page/web-contents.ts'
export { net, protocol, session } from './session/session.ts'
export { View, WebContentsView } from './window/view.ts'
export { BrowserWindow } from './window/window.ts'

export const autoUpdater = unavailable('autoUpdater')
export const BaseWindow = unavailable('BaseWindow')
export const BrowserView = unavailable('BrowserView')
export const contentTracing = unavailable('contentTracing')
export const crashReporter = unavailable('crashReporter')
export const ImageView = unavailable('ImageView')
export const inAppPurchase = unavailable('inAppPurchase')
export const IpcMainServiceWorker = unavailable('IpcMainServiceWorker')
export const MessageChannelMain = unavailable('MessageChannelMain')
export const netLog = unavailable('netLog')
export const powerSaveBlocker = unavailable('powerSaveBlocker')
export const pushNotifications = unavailable('pushNotifications')
export const safeStorage = unavailable('safeStorage')
export const ShareMenu = unavailable('ShareMenu')
export const TouchBar = unavailable('TouchBar')
export const utilityProcess = unavailable('utilityProcess')
export const WebSocket = unavailable('WebSocket')

makers.createContents = createContents
makers.createWindow = createWindow
makers.windowOf = BrowserWindow.fromWebContents
makers.duringDialog = duringDialog
// The compiler reports any export of Electron that this module lacks.
obeyDriver(shellModule satisfies Record<keyof typeof import('electron/main'), unknown>)
showClient()
