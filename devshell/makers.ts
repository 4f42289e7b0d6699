/** Lets windows create pages and pages open windows, without importing each other. electron.ts fills it in. */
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
  /** Finds the window also for the page of one of its views. */
  windowOf(contents: WebContents): BrowserWindow | null
  /** A dialog of the system has the keyboard until the user has answered it. */
  duringDialog<Value>(answer: () => Value | Promise<Value>): Promise<Value>
}

export const makers = {} as Makers
