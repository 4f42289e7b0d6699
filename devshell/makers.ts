/** Windows make pages, and pages open windows: whoever needs the other asks here. electron.ts fills it. */
import type {
  BrowserWindow,
  BrowserWindowConstructorOptions,
  WebContents,
  WebPreferences,
} from 'electron'
import type { Popup } from './page/page.ts'

interface Makers {
  createContents(preferences: WebPreferences, popup?: Popup): WebContents
  /** The options of a popup's window carry the page that Chromium has made for it. */
  createWindow(
    options: BrowserWindowConstructorOptions & { webContents: WebContents },
  ): BrowserWindow
}

export const makers = {} as Makers
