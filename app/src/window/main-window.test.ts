/** A main window in devshell, with pages of several hosts. */
import path from 'node:path'
import type { BrowserWindow } from 'electron'
import { build } from 'esbuild'
import { expect, test } from 'vitest'
import { createHome, startScript, startServer } from '../../../devshell/fixture'
import type { DevshellSession } from '../../../devshell/session/session'
import { PAGE_WORLD_FUNCTION } from '../../../scripts/page-world'

/**
 * Tests the window factory end to end: `openClient` bundles the real modules into a new home,
 * serves canned HTML for every host from one local server, and starts `MAIN_SCRIPT`, which leaves
 * a `factory` global behind. The callbacks given to `client.evaluate` run in that started process,
 * so they use its `factory` and take values of this module only as arguments. Each test opens a
 * client of its own, and waits for a load or navigation event before it looks at the pages.
 */
const DEVICE = `https://n${'0'.repeat(32)}.work.example`

/**
 * The factory is made only once the app is ready, because it registers permission handlers on the
 * default session at once. `isAllowedUrl` accepts exactly `work.example`, which leaves
 * `other.example` as the untrusted host; a missing or malformed address gives false instead of
 * throwing.
 */
const MAIN_SCRIPT = `
  const { createMainWindowFactory } = require('./src/window/main-window')
  const { createWindowStateKeeper } = require('./src/window/window-state')
  app.whenReady().then(() => {
    globalThis.factory = createMainWindowFactory({
      electron,
      resolvePath: file => file,
      userDataFolder: app.getPath('userData'),
      windowStates: createWindowStateKeeper(),
      isAllowedUrl: url => URL.parse(url ?? '')?.host === 'work.example',
      getDeviceId: () => 'mid',
      launcherHosts: ['work.example'],
    })
  })`

declare const factory: { createWindow(url: string): BrowserWindow }

/**
 * Keys are host plus path, without the query. The order of the frames in the chat page matters:
 * `framesInSubtree` gives the page itself as 0, the empty iframe as 1 and `other.example` as 2,
 * and the tests pick frames by these positions.
 */
const PAGES: Record<string, string> = {
  'work.example/launcher': `<iframe src="${DEVICE}/chat?a=1"></iframe>`,
  'work.example/chat': `
    <a href="https://other.example/link" target="_blank">link</a>
    <iframe></iframe>
    <iframe src="https://other.example/"></iframe>`,
}

/** Builds the window's modules as in the client, and starts the servers for its pages. */
async function openClient() {
  const home = createHome()
  // esbuild lays out its results from the common parent folder of the entry points. The preload
  // entry makes that the folder above this one, so the results land in `src/window` and
  // `src/preload`, where `MAIN_SCRIPT` and the factory's preload path look for them.
  await build({
    entryPoints: ['main-window.ts', 'window-state.ts', '../preload/main-window.preload.ts'],
    absWorkingDir: __dirname,
    outdir: path.join(home, 'src'),
    bundle: true,
    platform: 'node',
    external: ['electron', 'koffi'],
    plugins: [PAGE_WORLD_FUNCTION],
  })
  const { port, switches } = await startServer(({ headers, url = '' }, response) => {
    response.setHeader('content-type', 'text/html')
    response.end(PAGES[headers.host + url.replace(/\?.*/, '')] ?? '<p>')
  })
  // Only the resolving of names is redirected. The `Host` header keeps the name from the address,
  // which lets one server tell the hosts apart.
  const hostRules = `--host-resolver-rules=MAP * 127.0.0.1:${port}`
  return startScript(MAIN_SCRIPT, { home, args: [...switches, hostRules] })
}

test('a device’s page in the launcher becomes the window’s own page', async () => {
  const client = await openClient()
  const url = await client.evaluate(async () => {
    const { webContents } = factory.createWindow('https://work.example/launcher?vm_target=elec')
    // The launcher's own arrival also fires `did-navigate`, so one event isn't enough.
    while (!webContents.getURL().includes('/chat'))
      await new Promise(resolve => webContents.once('did-navigate', resolve))
    return webContents.getURL()
  })
  expect(url).toBe(`${DEVICE}/chat?a=1&vm_target=elec`)
})

const OWN_BLOB = `URL.createObjectURL(new Blob(['a file'], { type: 'text/html' }))`

test('pages go only where the window lets them', async () => {
  const client = await openClient()
  const seen = await client.evaluate(async (_electron, blob) => {
    const { webContents: page } = factory.createWindow('https://work.example/chat')
    await new Promise<void>(resolve => page.once('did-stop-loading', resolve))
    /** The window's own listeners have decided by then. */
    const mayGo = (frame: number, script: string) =>
      new Promise<boolean>(resolve => {
        page.once('will-frame-navigate', event => resolve(!event.defaultPrevented))
        void page.mainFrame.framesInSubtree[frame]!.executeJavaScript(`void (${script})`)
      })
    // The attempts run one after another, since each listener takes whichever navigation comes
    // next.
    return {
      'a blob of the page in its child frame': await mayGo(0, `frames[0].location = ${blob}`),
      'a blob of an untrusted frame': await mayGo(2, `location = ${blob}`),
      'a data address in a child frame': await mayGo(0, `frames[0].location = 'data:text/html,x'`),
      'a blob in place of the window’s page': await mayGo(0, `location = ${blob}`),
    }
  }, OWN_BLOB)
  expect(seen).toEqual({
    'a blob of the page in its child frame': true,
    'a blob of an untrusted frame': false,
    'a data address in a child frame': false,
    'a blob in place of the window’s page': false,
  })
})

test('a link to a new window reaches the page’s callback, and opens none', async () => {
  const client = await openClient()
  const seen = await client.evaluate(async ({ BrowserWindow }) => {
    const { webContents: page } = factory.createWindow('https://work.example/chat')
    await new Promise<void>(resolve => page.once('did-finish-load', resolve))
    // The last argument makes the click count as a user's gesture. The promise settles only when
    // the page's callback receives the address.
    const url = await page.executeJavaScript(
      `new Promise(resolve => {
        openUrlCallback = resolve
        document.querySelector('a').click()
      })`,
      true,
    )
    return [url, BrowserWindow.getAllWindows().length]
  })
  expect(seen).toEqual(['https://other.example/link', 1])
})

test('a page keeps its permissions when a later window has gone', async () => {
  const client = await openClient()
  const seen = await client.evaluate(async ({ session }) => {
    const { webContents: page } = factory.createWindow('https://work.example/chat')
    await new Promise<void>(resolve => page.once('did-stop-loading', resolve))
    factory.createWindow('https://work.example/').destroy()
    const { permissionRequest } = (session.defaultSession as DevshellSession).deciders
    const ask = (permission: 'media' | 'fullscreen', requestingUrl: string, isMainFrame: boolean) =>
      new Promise(resolve =>
        permissionRequest!(page, permission, resolve, { requestingUrl, isMainFrame }),
      )
    // Skips the empty iframe in the middle.
    const [top, , stranger] = page.mainFrame.framesInSubtree.map(({ url }) => url)
    return Promise.all([
      ask('media', top!, true),
      ask('media', '', true),
      ask('media', stranger!, false),
      ask('fullscreen', stranger!, false),
    ])
  })
  expect(seen).toEqual([true, true, false, true])
})

test('only a callback that throws is called again, and a page may replace the client’s object', async () => {
  const client = await openClient()
  const seen = await client.evaluate(async ({ ipcMain }) => {
    // Echoes the command's name, so that each recorded answer shows which call it belongs to.
    ipcMain.handle('bridge:app-cmd', (_event, { eventName }) => eventName)
    const { webContents: page } = factory.createWindow('https://work.orvodesk.test/')
    await new Promise<void>(resolve => page.once('did-stop-loading', resolve))
    return page.executeJavaScript(`(async () => {
      'use strict'
      const seen = []
      const call = (name, then) => new Promise(resolve =>
        external.AppCmd('', '', name, '', '', (status, text) => {
          seen.push(status + text)
          resolve()
          return then()
        }))
      await call('rejects', () => Promise.reject())
      await call('throws', () => { throw 0 })
      await call('last', () => {})
      window.external = 'its own'
      return [...seen, external]
    })()`)
  })
  // A rejected promise from the callback is ignored. A throw inside it lands in the bridge's
  // `catch`, which calls it again with -1 and empty text; its second throw is swallowed. Hence
  // `0throws` is followed by `-1`, while `rejects` appears once.
  expect(seen).toEqual(['0rejects', '0throws', '-1', '0last', 'its own'])
})
