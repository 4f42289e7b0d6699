/**
 * What the client gets for `electron` on a machine without the shell: register.cjs leads the import here. Each export
 * is real or throws "not available in devshell: NAME" when it is used, and so does each missing member.
 *
 * One Chromium draws all pages (chromium/). page/page.ts is one page of it, steered through the DevTools protocol;
 * page/contents.ts makes the shell's `webContents` of it, from the parts beside it. messages/ has the scripts that run
 * inside the pages, session/ the cookies and requests, window/, desktop/ and app/ what no page knows of.
 *
 * To add what the client calls next, write the member where its object is made; the compiler knows its type.
 */
import { keepPicture, obeyDriver } from './control.ts'
import * as shellModule from './electron.ts'
import { unavailable } from './shell-object.ts'

export { app } from './app/app.ts'
export {
  clipboard,
  dialog,
  globalShortcut,
  Notification,
  powerMonitor,
  shell,
  systemPreferences,
} from './desktop/desktop.ts'
export { Menu, MenuItem, Tray } from './desktop/menus.ts'
export { nativeImage } from './desktop/native-image.ts'
export { screen } from './desktop/screen.ts'
export { ipcMain } from './messages/ipc.ts'
export { webContents } from './page/web-contents.ts'
export { net, protocol, session } from './session/session.ts'
export { View, WebContentsView } from './window/view.ts'
export { BrowserWindow } from './window/window.ts'

export const autoUpdater = unavailable('autoUpdater')
export const BaseWindow = unavailable('BaseWindow')
export const BrowserView = unavailable('BrowserView')
export const ClipboardItem = unavailable('ClipboardItem')
export const contentTracing = unavailable('contentTracing')
export const crashReporter = unavailable('crashReporter')
export const desktopCapturer = unavailable('desktopCapturer')
export const ImageView = unavailable('ImageView')
export const inAppPurchase = unavailable('inAppPurchase')
export const IpcMainServiceWorker = unavailable('IpcMainServiceWorker')
export const MessageChannelMain = unavailable('MessageChannelMain')
export const nativeTheme = unavailable('nativeTheme')
export const netLog = unavailable('netLog')
export const powerSaveBlocker = unavailable('powerSaveBlocker')
export const pushNotifications = unavailable('pushNotifications')
export const safeStorage = unavailable('safeStorage')
export const ShareMenu = unavailable('ShareMenu')
export const TouchBar = unavailable('TouchBar')
export const utilityProcess = unavailable('utilityProcess')
export const webFrameMain = unavailable('webFrameMain')
export const WebSocket = unavailable('WebSocket')

// The compiler names what the shell exports and this module does not.
obeyDriver(shellModule satisfies Record<keyof typeof import('electron/main'), unknown>)
keepPicture()
