/** What a workspace page can have the desktop do: with files, addresses, its window and the logs. */
import fs from 'node:fs'
import path from 'node:path'
import { describe, expect, test } from 'vitest'
import { SAMPLE_DEVICES } from '../sandbox/samples.ts'
import { type Page, quit, shareClient } from './client.ts'
import { openProbePage, serveProbePage } from './harness/probe-page.ts'

const ENTRY = 'https://desktop.orvodesk.test'
const DESKTOP = SAMPLE_DEVICES[1]!.url
const DEVICE_PAGE = /\w+\.work\.orvodesk\.test/
const refusal = (code: string) => ({ succ: false, error: { code } })

/** The text that the page gets for each path, or null. */
const readAll = (page: Page, paths: unknown[]) =>
  page.run(`Promise.all(${JSON.stringify(paths)}.map(async path => {
    const bytes = await external.ReadLocalFileBlob(path)
    return bytes && new TextDecoder().decode(bytes)
  }))`)

describe.each(['win32', 'darwin'] as const)('as %s', async platform => {
  const { workspace, client } = await shareClient({
    platform,
    signedIn: true,
    prepare: serveProbePage,
  })
  const at = (name: string) => path.join(workspace.home, 'files', name)
  const probe = (site: string, parent?: Page) => openProbePage(client, site, parent)
  const takeOpened = () => client.evaluate(({ shell }) => shell.opened.splice(0))
  const grantedFolders = () =>
    JSON.parse(
      fs.readFileSync(path.join(workspace.stateFolder, 'desktop/local-file-grants.json'), 'utf8'),
    ).directories

  fs.mkdirSync(at('elsewhere/deep'), { recursive: true })
  fs.symlinkSync('elsewhere/deep', at('link'))
  for (const name of ['dropped.txt', 'picked.svg', 'beside.txt', 'elsewhere/dropped.txt'])
    fs.writeFileSync(at(name), name)

  test('the page reads and opens the files that the user dropped or picked, and nothing beside them', async () => {
    const page = await client.devicePage()
    await page.run(`document.querySelector('#files').scrollIntoView()`)
    await client.evaluate(
      async ({ findFrame, user }, { address, file }) =>
        user.dropFiles(await user.find(findFrame(address)!, '#files-path'), [file]),
      { address: DEVICE_PAGE, file: at('dropped.txt') },
    )
    await expect.poll(() => page.text('#files-size')).toBe('11 字节')
    await client.evaluate(
      ({ findFrame, user }, { address, file }) =>
        user.pickFiles(findFrame(address)!, '#files-pick', [file]),
      { address: DEVICE_PAGE, file: at('picked.svg') },
    )
    await expect.poll(() => page.text('#files-path')).toBe(at('picked.svg'))
    const forged = `Object.assign(new File([], 'beside.txt'), { path: '${at('beside.txt')}', localPath: '${at('beside.txt')}' })`
    expect(await page.run(`external.GetLocalFilePath(${forged})`)).toBe('')

    // The system would read the file in "elsewhere" for this path.
    const throughLink = ` ${at('link')}/../dropped.txt `
    const others = [
      at('beside.txt'),
      `${at('dropped.txt')}/../beside.txt`,
      'dropped.txt',
      at(''),
      {},
    ]
    expect(await readAll(page, [throughLink, at('DROPPED.txt'), ...others])).toEqual([
      'dropped.txt',
      platform === 'win32' ? 'dropped.txt' : null,
      ...others.map(() => null),
    ])
    expect(await page.run(`external.ReadLocalFileDataUrl('${at('picked.svg')}')`)).toBe(
      `data:image/svg+xml;base64,${btoa('picked.svg')}`,
    )
    const opening = `Promise.all(['${throughLink}', '${at('beside.txt')}'].map(external.OpenLocalFile))`
    expect(await page.run(opening)).toEqual([true, false])
    expect(await takeOpened()).toEqual([at('dropped.txt')])
  })

  test("the window follows the page's title bar, but not a click on it", async () => {
    const moves = await client.evaluate(async ({ mainWindow, user }) => {
      const window = mainWindow()
      window.unmaximize()
      window.setBounds({ x: 100, y: 100, width: 900, height: 700 })
      const grip = await user.find(window.webContents.mainFrame, 'header b')
      await user.click(grip)
      const afterClick = window.getBounds()
      // The drag ends if the cursor stays still, which can happen on a busy machine. Then it is repeated.
      for (let attempt = 0; attempt < 10 && window.getBounds().x === 100; attempt++) {
        await user.press(grip)
        for (let step = 10; step < 60 && window.getBounds().x === 100; step++)
          await user.moveTo({ x: grip.x + step, y: grip.y + step })
        await user.release()
      }
      return [afterClick, window.getBounds()] as const
    })
    expect(moves[0]).toEqual({ x: 100, y: 100, width: 900, height: 700 })
    expect(moves[1]).toEqual({ x: moves[1].y, y: moves[1].x, width: 900, height: 700 })
    expect(moves[1].x).toBeGreaterThan(100)
  })

  test('a folder is recorded only for the top page that is still there, and lets it read nothing', async () => {
    const choose = async (page: Page, folder: string) => {
      await client.evaluate(({ user }, folder) => user.answerDialog({ paths: [folder] }), folder)
      return page.command('ChooseDirectory')
    }
    const top = await probe(DESKTOP)
    expect(await top.command('ChooseDirectory')).toEqual({ succ: false, cancelled: true })
    expect(await choose(top, '/')).toEqual(refusal('DIRECTORY_GRANT_FAILED'))
    expect(await choose(await probe(DESKTOP, top), at('link'))).toEqual({
      succ: true,
      path: at('link'),
    })

    await client.evaluate(({ mainWindow, user }, folder) => {
      const hasLeft = new Promise(resolve => mainWindow().webContents.once('did-navigate', resolve))
      user.answerDialog(hasLeft.then(() => ({ paths: [folder] })))
    }, at('elsewhere/deep'))
    await top.run(`external.AppCmd('', '', 'ChooseDirectory')`)
    await expect.poll(() => client.evaluate(({ user }) => user.dialogs.length)).toBe(4)

    const next = await probe(DESKTOP)
    expect(await choose(next, at('elsewhere'))).toEqual({ succ: true, path: at('elsewhere') })
    expect(grantedFolders()).toEqual([at('elsewhere')])
    expect(await readAll(next, [at('elsewhere/dropped.txt')])).toEqual([null])
  })

  test('web and mail addresses, folders and files go to the system, and nothing else', async () => {
    const page = await probe(DESKTOP)
    const cases = [
      ['open_orvo_url', 'http://a.test/', { succ: true }],
      ['open_orvo_url', 'MAILTO:a@a.test', { succ: true }],
      ['NativeBrowserControl', { cmd: 'open_url', url: 'https://a.test/' }, { succ: true }],
      [
        'NativeBrowserControl',
        { cmd: 'open_url', url: `file://${at('beside.txt')}` },
        { succ: false },
      ],
      ['open_orvo_url', 'orvodesk://router/vude', { succ: false }],
      ['open_orvo_url', '', { succ: false }],
      ['openUrlByNewWindow', '', { succ: false }],
      ['RetryNetworkError', { url: `file://${at('beside.txt')}` }, { succ: false }],
      ['OpenDirectory', { path: at('elsewhere') }, { succ: true }],
      ['OpenFile', { path: at('beside.txt') }, { succ: true }],
      ['OpenFile', { path: at('elsewhere') }, refusal('FILE_UNAVAILABLE')],
      ['OpenDirectory', { path: at('missing') }, refusal('DIRECTORY_UNAVAILABLE')],
      ['OpenFile', { path: 'beside.txt' }, refusal('INVALID_ARGUMENT')],
    ] as const
    for (const [name, input, answer] of cases)
      expect(await page.command(name, input), `${name} ${JSON.stringify(input)}`).toEqual(answer)
    const addresses = ['http://a.test/', 'MAILTO:a@a.test', 'https://a.test/']
    expect(await takeOpened()).toEqual([...addresses, at('elsewhere'), at('beside.txt')])
  })

  test("the entry page's first message reaches the device page of the same window, once", async () => {
    const [SAVE, TAKE] = ['SaveDesktopBootstrapPendingSend', 'ConsumeDesktopBootstrapPendingSend']
    const message = '好'.repeat(32_768)
    const entry = await probe(ENTRY)
    expect(await entry.command(SAVE, { message, more: 1 })).toEqual({ succ: true })
    for (const input of [{ message: `${message}!` }, { message: ' \n' }, 'null'])
      expect(await entry.command(SAVE, input)).toEqual(refusal('INVALID_ARGUMENT'))
    const denied = [
      await entry.command(TAKE),
      await (await probe(ENTRY, entry)).command(SAVE, { message: 'from a frame' }),
      await (await probe(DESKTOP, entry)).command(TAKE),
    ]
    expect(denied).toEqual(Array(3).fill(refusal('PERMISSION_DENIED')))

    expect(await entry.command('openUrlByNewWindow', `${DESKTOP}/probe?second`)).toEqual({
      succ: true,
    })
    const second = await client.page(/probe\?second/)
    expect(await second.command(TAKE)).toEqual({ succ: true, data: null })
    await second.run(`external.AppCmd('', '', 'NativeBrowserControl', '{"cmd":"window_close"}')`)

    await entry.run(
      `external.AppCmd('', '', 'RetryNetworkError', '{"url":"${DESKTOP}/probe?next"}')`,
    )
    const device = await client.page(/probe\?next/)
    expect(await device.command(TAKE)).toEqual({ succ: true, data: { message } })
    expect(await device.command(TAKE)).toEqual({ succ: true, data: null })
  })

  test("the feedback logs are the client's own log of today", async () => {
    const { size, dataBase64 } = await (await probe(DESKTOP)).command('CollectFeedbackLogs')
    const log = Buffer.from(dataBase64, 'base64')
    expect([log.length, log.includes('[bridge] register ready')]).toEqual([size, true])
  })

  test('a service that throws fails that one command', async () => {
    const page = await probe(DESKTOP)
    await client.evaluate(({ mainWindow }) => {
      mainWindow().minimize = () => {
        throw new Error('a fault of the client')
      }
    })
    const minimizing = page.command('NativeBrowserControl', { cmd: 'window_minimize' })
    await expect(minimizing).rejects.toThrow('status -1')
    expect(await page.command('hasLocateVude')).toBe(0)
  })

  test('a page that sends on the channels itself gets no more, and a foreign one nothing', async () => {
    const preload = path.join(workspace.home, 'channels.js')
    fs.writeFileSync(
      preload,
      `const { contextBridge, ipcRenderer: { invoke, send, sendSync } } = require('electron')
      contextBridge.exposeInMainWorld('channels', { invoke, send, sendSync })`,
    )
    const script = `Promise.all([
      channels.send('bridge:vm-map-update', [{ id: 'vm', box_sn: location.origin }]),
      channels.invoke('bridge:box-serial', 'vm'),
      channels.sendSync('bridge:box-serial-now', 1),
      channels.sendSync('bridge:grant-file', { no: 'path' }),
      channels.invoke('bridge:open-granted-file', { path: '${at('beside.txt')}' }),
      channels.invoke('bridge:open-granted-file', { path: '${at('link')}/../dropped.txt' }),
      channels.invoke('orvo-global-overlay:layout:relay', 7),
    ]).then(answers => answers.slice(1))`
    const answers = await client.evaluate(
      async ({ BrowserWindow }, { preload, script, sites }) => {
        const window = new BrowserWindow({ show: false, webPreferences: { preload } })
        const answers = []
        for (const site of sites) {
          await window.loadURL(`${site}/probe`)
          answers.push(await window.webContents.executeJavaScript(script))
        }
        window.destroy()
        return answers
      },
      { preload, script, sites: [DESKTOP, 'https://elsewhere.test'] },
    )
    expect(answers).toEqual([
      [DESKTOP, null, false, false, true, { active: false }],
      [null, null, false, false, false, { active: false }],
    ])
    expect(await takeOpened()).toEqual([at('dropped.txt')])
    const vmMap = fs.readFileSync(path.join(workspace.stateFolder, 'identity/vm-map.json'), 'utf8')
    expect(JSON.parse(vmMap).vm).toBe(DESKTOP)
  })

  test('the granted files are still granted after a restart', async () => {
    expect(await quit(client)).toBe(0)
    const page = await (await workspace.start({ signedIn: true })).devicePage()
    expect(await readAll(page, [at('dropped.txt'), at('beside.txt')])).toEqual([
      'dropped.txt',
      null,
    ])
  })
})
