/** What the client gets for `electron`: each export is real or throws "not available in devshell" when it is used. */
import { keepPicture, obeyDriver } from './control.ts'
import * as shellModule from './electron.ts'
import { unavailable } from './unavailable.ts'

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
export { webContents, webFrameMain } from './page/web-contents.ts'
export { net } from './session/net.ts'
export { protocol, session } from './session/session.ts'
export { BrowserWindow, View, WebContentsView } from './window/window.ts'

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
export const WebSocket = unavailable('WebSocket')

// The compiler names what the shell exports and this module does not.
obeyDriver(shellModule satisfies Record<keyof typeof import('electron/main'), unknown>)
keepPicture()
