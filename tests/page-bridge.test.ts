/** Which frames get the client's functions, and what all other frames get. */
import fs from 'node:fs'
import path from 'node:path'
import { describe, expect, onTestFinished, test } from 'vitest'
import manifest from '../app/package.json' with { type: 'json' }
import { SAMPLE_DEVICES } from '../sandbox/samples.ts'
import { BUILD_FOLDER } from '../scripts/build-folder.ts'
import { type Page, shareClient } from './client.ts'
import { openProbePage, serveProbePage } from './harness/probe-page.ts'

const BRIDGE_SCRIPT = path.join(BUILD_FOLDER, 'src', 'preload', 'main-window.preload.js')
const VERSION = `${manifest.version}.0`
const DEVICE = SAMPLE_DEVICES[0]!.url
const OTHER_DEVICE = SAMPLE_DEVICES[1]!.url
const FOREIGN = 'https://elsewhere.test'

const EVERYTHING = {
  objects: expect.arrayContaining(['orvoDesktopBridge', 'orvoDesktopOverlay']),
  external: expect.arrayContaining([
    ...['GetSID', 'GetVersion', 'GetMID', 'IsTarn', 'AppCmd', 'SupportsAppCmd', 'GetLocalFilePath'],
    ...['ReadLocalFileDataUrl', 'ReadLocalFileBlob', 'GetLocalFileSize', 'OpenLocalFile'],
    'onAppUpdateStatus',
  ]),
  hasOwnSocket: false,
  version: VERSION,
}
/** As a workspace page shows what an agent has made. */
const SANDBOXED = { sandbox: 'allow-scripts' }
const NOTHING = { objects: [], external: [], hasOwnSocket: true }

describe.each(['win32', 'darwin'] as const)('as %s', async platform => {
  const { workspace, client } = await shareClient({
    platform,
    signedIn: true,
    prepare: serveProbePage,
  })
  const probe = (site: string, parent?: Page, how?: Parameters<typeof openProbePage>[3]) =>
    openProbePage(client, site, parent, how)

  /** Opens a window beside the main one, which the client's request hooks don't reach. */
  async function openWindow(address: string, preload: string) {
    const id = await client.evaluate(
      async ({ BrowserWindow }, { address, preload }) => {
        const inFrames = { sandbox: false, nodeIntegrationInSubFrames: true }
        const webPreferences = { preload, partition: 'apart', ...inFrames }
        const window = new BrowserWindow({ show: false, webPreferences })
        await window.loadURL(`${address}/probe?apart`)
        return window.id
      },
      { address, preload },
    )
    onTestFinished(() =>
      client.evaluate(({ BrowserWindow }, id) => BrowserWindow.fromId(id)!.destroy(), id),
    )
    return client.page(/probe\?apart/)
  }

  test("the sample device page shows the client's version and gets its links back", async () => {
    const page = await client.devicePage()
    expect(await page.text('#device-version')).toBe(VERSION)
    await page.click('#links-open')
    await expect.poll(() => page.text('#links-received')).toMatch(/\/help$/)
  })

  test('a trusted page and its cross-origin frame have the bridge before their first script', async () => {
    const top = await probe(DEVICE)
    const child = await probe(OTHER_DEVICE, top)
    const sids = new Set()
    for (const page of [top, child]) {
      expect(await page.run('found')).toMatchObject(EVERYTHING)
      expect(await page.run('external.GetMID()')).toMatch(/^\w+$/)
      sids.add(await page.run('external.GetSID()')).add(await page.run('external.GetSID(window)'))
    }
    expect(sids.size).toBe(2)
  })

  test('foreign pages, look-alike hosts and frames that have left get nothing and ask nothing', async () => {
    const top = await probe(DEVICE)
    const leaving = await probe(OTHER_DEVICE, top)
    await client.evaluate(({ ipcMain }) => {
      ipcMain.once('bridge:identity', () => console.log('the next frame asked'))
    })
    await leaving.run(`location = '${FOREIGN}/probe?left'`)
    const found = [await (await client.page(/probe\?left/)).run('found')]
    for (const site of [FOREIGN, 'https://notorvodesk.test', `${DEVICE}.elsewhere.test`])
      found.push(await (await probe(site, top)).run('found'))
    found.push(await (await probe(OTHER_DEVICE, top, SANDBOXED)).run('found'))
    found.push(await (await probe(FOREIGN)).run('found'))
    expect(found).toMatchObject(Array(6).fill(NOTHING))
    expect(client.output()).not.toContain('the next frame asked')
  })

  test('a foreign or sandboxed frame that sends on the channels itself gets only refusals', async () => {
    const preload = path.join(workspace.home, 'open-channels.js')
    fs.writeFileSync(
      preload,
      `const { contextBridge, ipcRenderer: { invoke, sendSync } } = require('electron')
      contextBridge.exposeInMainWorld('channels', { invoke, sendSync })`,
    )
    const tryChannels = `Promise.all([
      channels.sendSync('bridge:identity').version ?? null,
      channels.sendSync('bridge:grant-file', ${JSON.stringify(preload)}),
      channels.sendSync('bridge:grant-list').length,
      channels.invoke('bridge:open-granted-file', { path: ${JSON.stringify(preload)} }),
      channels.invoke('bridge:app-cmd', { eventName: 'GetUserConfig' }).then(answer => answer !== ''),
      channels.invoke('bridge:window-open', { url: 'https://link.test/' }).then(({ succ }) => succ),
    ])`
    const top = await openWindow(DEVICE, preload)
    expect(await top.run(tryChannels)).toEqual([VERSION, true, 1, true, true, true])
    for (const stranger of [await probe(FOREIGN, top), await probe(OTHER_DEVICE, top, SANDBOXED)])
      expect(await stranger.run(tryChannels)).toEqual([null, false, 0, false, false, false])
  })

  test('a preview and what it frames itself get no bridge and no peer-to-peer connections', async () => {
    const preview = await openWindow('https://a.orvo-local-preview.invalid.', BRIDGE_SCRIPT)
    expect(await preview.run('found')).toMatchObject({ ...NOTHING, peerConnection: 'undefined' })
    await preview.run(`{
      const policy = trustedTypes.createPolicy('own', { createHTML: text => text })
      const frame = document.createElement('iframe')
      frame.sandbox = 'allow-scripts'
      frame.srcdoc = policy.createHTML('<script src="/probe.js"></' + 'script>')
      document.body.append(frame)
    }`)
    const own = await client.page(/^about:srcdoc$/)
    expect(await own.waitFor('window.found')).toMatchObject({
      ...NOTHING,
      peerConnection: 'undefined',
    })
  })

  test('window.open opens nothing and tells every frame, foreign ones too', async () => {
    const top = await probe(DEVICE)
    const pages = [top, await probe(OTHER_DEVICE, top), await probe(FOREIGN, top)]
    const countPages = () =>
      client.evaluate(({ webContents }) => webContents.getAllWebContents().length)
    const before = await countPages()
    const opened = await pages[1]!.run(`[
      open(), open('https://'), orvoDesktopOverlay.open('not an id'), open('/a b', 'name', 'width=9'),
    ]`)
    expect(opened).toEqual([null, null, null, null])
    for (const page of pages)
      expect(await page.waitFor('links.length && links')).toEqual([`${OTHER_DEVICE}/a%20b`])
    expect(await countPages()).toBe(before)
  })

  test('a command calls back once, and a second time with -1 when the callback throws', async () => {
    const page = await probe(DEVICE)
    const calls = await page.run(`new Promise(resolve => {
      const calls = []
      external.AppCmd('', '', 'Unknown', '', '', 'no function')
      external.AppCmd('', '', 'Unknown', '', '', (...given) => {
        if (calls.push(given) === 2) resolve(calls)
        throw new Error('a fault of the page')
      })
    })`)
    expect(calls).toEqual([
      [0, ''],
      [-1, ''],
    ])
  })

  test("the client's own gateway is stored before the page runs, and a stranger's is not", async () => {
    const own = 'wss://cloud.orvodesk.test/api/vude/ws'
    for (const gateway of [own, 'wss://elsewhere.test/']) {
      const page = await probe(DEVICE, undefined, { query: `gatewayUrl=${gateway}` })
      expect(await page.run('found.settings')).toBe(JSON.stringify({ gatewayUrl: own }))
    }
    await (await client.page()).run('localStorage["dizevozo.control.settings.v1"] = "damaged"')
    const page = await probe(DEVICE, undefined, { query: `gatewayUrl=${own}` })
    expect(await page.run('found')).toMatchObject({ ...EVERYTHING, settings: 'damaged' })
  })
})
