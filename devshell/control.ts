/** How the running client is reached from outside: by a test through its channel, by a person through the viewer. */
import { app } from './app/app.ts'
import { beforeReady, endProcess } from './app/life.ts'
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
  process.once('disconnect', () => endProcess()) // the driver has ended
}

/** Lets a person use the client: in a window on the display, and in a browser at the address in `DEVSHELL_VIEWER`. */
export function showClient(): void {
  const viewer = () => import('./viewer/viewer.ts')
  if (!isHeadless()) beforeReady.push(async () => (await viewer()).openViewer())
  else if (process.env.DEVSHELL_VIEWER)
    beforeReady.push(async () => void (await (await viewer()).serveClient()))
}
