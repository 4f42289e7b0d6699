/** How the running client is reached from outside: by a test through its channel, by a person through the viewer or a picture. */
import fs from 'node:fs'
import type { BrowserWindow } from 'electron'
import { app } from './app/app.ts'
import { beforeReady } from './app/life.ts'
import { isHeadless } from './chromium/browser.ts'
import type { Notification, shell } from './desktop/desktop.ts'
import type { Tray } from './desktop/menus.ts'
import type { screen } from './desktop/screen.ts'
import { user } from './user.ts'
import { pictureOf, pictureOfDesktop } from './window/picture.ts'

const TEST_TOOLS = { user, pictureOf, pictureOfDesktop }

/** What a test's function gets: Electron's module with the members that devshell adds, and the test tools. */
export type DrivenElectron = typeof import('electron/main') &
  typeof TEST_TOOLS & {
    shell: typeof shell
    screen: typeof screen
    Tray: Pick<typeof Tray, 'all'>
    Notification: Pick<typeof Notification, 'shown'>
  }

interface Order {
  id: number
  /** The text of a function, which gets `DrivenElectron` and the argument. */
  code: string
  argument?: unknown
}

/** Runs what a test driver sends, in the main process, and sends the result back. */
export function obeyDriver(electron: object): void {
  if (!process.send) return
  process.on('message', async ({ id, code, argument }: Order) => {
    await app.whenReady()
    try {
      // biome-ignore lint/security/noGlobalEval: running the driver's code is what this is for
      const value = await globalThis.eval(`(${code})`)({ ...electron, ...TEST_TOOLS }, argument)
      process.send?.({ id, value })
    } catch (error) {
      process.send?.({ id, error: error instanceof Error ? error.stack : String(error) })
    }
  })
  process.once('disconnect', () => process.exit()) // the driver has ended
}

/** Lets a person see the client: on the display, or else in the file that `DEVSHELL_PICTURE` names. */
export function showClient(): void {
  const file = process.env.DEVSHELL_PICTURE
  if (!isHeadless()) beforeReady.push(async () => (await import('./viewer/viewer.ts')).openViewer())
  else if (file) keepPicture(file)
}

/** Writes a picture of a visible window whenever it is shown or has loaded. */
function keepPicture(file: string) {
  app.on('browser-window-created', (_event, window: BrowserWindow) => {
    const page = window.webContents
    const take = async () => {
      const isSettled = page.getURL() !== '' && !page.isLoading()
      if (!window.isVisible() || !isSettled) return
      const picture = await pictureOf(window).catch(() => undefined) // closed meanwhile
      if (picture) fs.writeFileSync(file, picture)
    }
    window.on('show', take)
    page.on('did-stop-loading', take)
  })
}
