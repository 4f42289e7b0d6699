/** The card in a real window of its own, from the notification to the user's click. */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { build } from 'esbuild'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { type Client, startClient } from '../../../../devshell/driver.ts'
import { removeHome } from '../../../../devshell/fixture.ts'
import type { ToastWindow } from './toast-window'

/**
 * Exists only in the client's main process, where CLIENT puts it on globalThis. The declaration
 * serves the callbacks that are evaluated there.
 */
declare const toast: ToastWindow

/**
 * The main process of the small client under test. Electron quits by default once all windows are
 * closed; the empty listener prevents that.
 */
const CLIENT = `
  import { app, BrowserWindow, ipcMain, screen } from 'electron'
  import { createMessageHandlers } from '../../lib/message-handlers'
  import { createToastWindow } from './toast-window'
  const messages = createMessageHandlers(ipcMain)
  const durationMs = 600_000 // however slowly the user acts, the card waits
  globalThis.toast = createToastWindow({ electron: { BrowserWindow, screen }, messages, durationMs, resolvePath: file => file })
  app.on('window-all-closed', () => {})`

let home: string
let client: Client

beforeAll(async () => {
  home = fs.mkdtempSync(path.join(os.tmpdir(), 'toast-'))
  const source = path.join(__dirname, '..', '..', '..')
  // The temporary home repeats the folders of the source tree, so that relative paths between the
  // page and the files copied below still hold.
  const folder = path.join(home, 'src', 'notify', 'toast')
  // Electron stays out of the bundles because the running client supplies it.
  const output = { bundle: true, external: ['electron'], outdir: folder }
  await Promise.all([
    build({
      ...output,
      stdin: { contents: CLIENT, resolveDir: __dirname },
      platform: 'node',
      format: 'cjs',
    }),
    build({ ...output, entryPoints: [path.join(__dirname, 'toast.preload.ts')], format: 'cjs' }),
    build({ ...output, entryPoints: [path.join(__dirname, 'toast.page.ts')] }),
  ])
  // Needs the builds to have finished, since esbuild creates the folder that these copies go into.
  for (const file of ['toast.html', 'toast.css']) {
    fs.copyFileSync(path.join(__dirname, file), path.join(folder, file))
  }
  for (const file of ['src/offline-page/local-page.css', 'build/icon.svg']) {
    fs.cpSync(path.join(source, file), path.join(home, file))
  }
  // esbuild names its output stdin.js when the source comes from stdin rather than from a file.
  client = startClient(path.join(folder, 'stdin.js'), { home })
  await client.evaluate(({ app }) => app.whenReady())
})
afterAll(async () => {
  await client.stop()
  await removeHome(home)
})

/** At a place of the card as the user sees it, counted from the window's corner. */
const mouse = (type: 'mouseMove' | 'mouseDown' | 'mouseUp', x: number, y: number) =>
  client.evaluate(
    ({ BrowserWindow }, event) =>
      BrowserWindow.getAllWindows()[0]!.webContents.sendInputEvent(event),
    { type, x, y, button: 'left', clickCount: 1 } as const,
  )
const click = async (x: number, y: number) => {
  await mouse('mouseDown', x, y)
  await mouse('mouseUp', x, y)
}
/**
 * The callback runs in the client and cannot see this function's variables, so the notice travels
 * as an argument. The title doubles as the cid, which the log lines awaited below contain.
 */
const show = (title: string, body: string) =>
  client.evaluate(
    (_electron, notice) => {
      toast.show({ ...notice, onView: () => console.log(`viewed ${notice.title}`) })
    },
    { title, body, cid: title },
  )
/**
 * Reads what is rendered rather than what was sent: the visible text, the computed opacity and the
 * actual window size.
 */
const look = () =>
  client.evaluate(async ({ BrowserWindow }) => {
    const window = BrowserWindow.getAllWindows()[0]!
    const page = await window.webContents.executeJavaScript(`({
      text: document.getElementById('toast-text').innerText,
      opacity: getComputedStyle(document.getElementById('toast')).opacity,
    })`)
    return { ...page, size: window.getSize(), isFocused: window.isFocused() }
  })

/** Long enough for a busy machine. */
const PATIENCE_MS = 60_000

test('the card shows its notice, takes the room it needs and tells what the user does', async () => {
  // The tags must appear as plain text, and the length makes the card take its full width of 400.
  await show('Report', `<b>${'all '.repeat(60)}</b>`)
  await vi.waitFor(async () => {
    const { text, ...rest } = await look()
    expect(text).toMatch(/^Report\n<b>all all/)
    expect(rest).toEqual({ opacity: '1', size: [400, 116], isFocused: false })
  }, PATIENCE_MS)
  // This point lies on the card. The next one, at 2, 2, is within the transparent 12-pixel margin,
  // so the window still has the pointer but the card has lost it.
  await mouse('mouseMove', 100, 60)
  await client.written('toast action=pause cid=Report')
  await mouse('mouseMove', 2, 2)
  await client.written('toast action=resume cid=Report')
  // Near the top right corner, 20 pixels from the window's edge and 8 from the card's, where a
  // click closes the card instead of viewing the task.
  await click(380, 20)
  await client.written('toast action=close cid=Report')
  expect(await look()).toMatchObject({ opacity: '0' })

  // The same page has to become opaque again after its fade, and shrink for the shorter text.
  await show('Short', 'ok')
  await vi.waitFor(async () => {
    const { opacity, size } = await look()
    expect([opacity, size[0] < 300, size[1]]).toEqual(['1', true, 95])
  }, PATIENCE_MS)
  await click(40, 40)
  await client.written('viewed Short')
})
