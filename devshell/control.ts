/** How the running client is reached from outside: by a test through its channel, by a person through pictures. */
import fs from 'node:fs'
import type { BrowserWindow } from 'electron'
import { app } from './app/app.ts'
import { pictureOf } from './window/picture.ts'

interface Order {
  id: number
  /** The text of a function, which gets the shell's module and the argument. */
  code: string
  argument?: unknown
}

/** Runs what a test driver sends, in the main process, and answers with what comes out. */
export function obeyDriver(electron: object): void {
  if (!process.send) return
  process.on('message', async ({ id, code, argument }: Order) => {
    await app.whenReady()
    try {
      // biome-ignore lint/security/noGlobalEval: running the driver's code is what this is for
      const value = await globalThis.eval(`(${code})`)({ ...electron, pictureOf }, argument)
      process.send?.({ id, value })
    } catch (error) {
      process.send?.({ id, error: error instanceof Error ? error.stack : String(error) })
    }
  })
  process.once('disconnect', () => process.exit()) // whoever drove it has ended
}

/** Keeps a picture of the visible window in the file that `DEVSHELL_PICTURE` names. */
export function keepPicture(file = process.env.DEVSHELL_PICTURE): void {
  if (!file) return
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
