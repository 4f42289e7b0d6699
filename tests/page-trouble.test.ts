/** Pages that don't load, stay blank or die: each trouble ends somewhere, and never in an endless reload. */
import { expect, test } from 'vitest'
import { type Client, hurry, openWorkspace, quit } from './client.ts'
import { attachArguments, DRAFT, devices, shareLink } from './launch-content.ts'

const WORKSPACE = '欧沃Desk 示例工作区'

/** Waits until the main window shows the page with this title. */
async function shown(client: Client, title: string) {
  const page = await client.page()
  await page.waitFor(title => document.title === title && document.readyState === 'complete', title)
  return page
}

test('a start without network waits on the network-error page until the network is back', async () => {
  const workspace = await openWorkspace({ platform: 'win32', offline: true })
  const client = workspace.open()
  await client.written('createWindow')
  const page = await shown(client, '网络连接异常')
  workspace.behaviour.offline = false
  await page.click('button')
  await shown(client, WORKSPACE)
  // The time of an outage must not count as start-up time.
  expect(client.output()).not.toContain('stage=window-ready')

  await workspace.launch() // the next record takes along what the outage held back
  const launches = () => workspace.records.logs.filter(({ action }) => action === 'desktop_cli')
  // A record is sent again if its confirmation was lost with the network.
  await expect
    .poll(() => [...new Set(launches().map(({ ext1 }) => ext1))])
    .toEqual(['initial', 'second-instance'])
})

test('a gateway without its server counts as no network, while a notice of maintenance is shown', async () => {
  const workspace = await openWorkspace({
    platform: 'darwin',
    answers: { '/': { status: 502, body: '<title>502</title>Bad Gateway' } },
  })
  const client = workspace.open()
  await client.written('createWindow')
  const page = await shown(client, '网络连接异常')
  const notice = `<title>维护</title>${'系统维护中。'.repeat(100)}`
  workspace.behaviour.answers = { '/': { status: 503, body: notice } }
  await page.click('button')
  await shown(client, '维护')
})

test('a first page that never arrives gives way to the recovery page', async () => {
  const workspace = await openWorkspace({ platform: 'darwin', answers: { '/': { hang: true } } })
  const client = workspace.open({ hurry: { CONTENT_FIRST_CHECK_MS: 100, CONTENT_RECHECK_MS: 100 } })
  await client.written('showing recovery page')
  await shown(client, '页面加载失败')
})

test('a blank page is loaded once more, then gives way to the recovery page, which can restart the client', async () => {
  const workspace = await openWorkspace({ platform: 'win32', pages: 'blank' })
  const client = await workspace.start({
    args: ['--background', shareLink('周报')],
    // Only one trouble is reported, and on a busy machine that would be the slow start.
    hurry: { 'whitescreen-probe:WATCHDOG_MS': 600_000 },
  })
  await hurry(client, { CONTENT_FIRST_CHECK_MS: 100 })
  const loads = client.evaluate(async ({ mainWindow }) => {
    const { webContents } = mainWindow()
    const loads: string[] = []
    webContents.on('did-navigate', (_event, url) => loads.push(new URL(url).protocol))
    webContents.reload()
    while (loads.at(-1) !== 'file:')
      await new Promise<void>(resolve => webContents.once('did-stop-loading', resolve))
    return loads
  })
  expect(await loads).toEqual(['https:', 'https:', 'file:'])
  const records = workspace.records.logs.filter(({ action }) => action === 'startup_whitescreen')
  expect(records.map(({ attr }) => attr)).toEqual(['blank'])

  workspace.behaviour.pages = 'normal'
  await (await client.page()).click('#button_restart')
  await client.written('stage=window-ready', 2)
  await shown(client, WORKSPACE)
  expect(client.output().match(/queued source=initial/g)).toHaveLength(1)
})

test('a page whose process dies again and again is loaded three times more, then gives way to the recovery page', async () => {
  const workspace = await openWorkspace({ platform: 'darwin' })
  // On a busy machine four loads may take longer than the minute in which the crashes count.
  const client = await workspace.start({ hurry: { RELOAD_WINDOW_MS: 600_000 } })
  await client.evaluate(async ({ mainWindow }) => {
    const { webContents } = mainWindow()
    for (let reloads = 0; reloads < 3; reloads++) {
      const loaded = new Promise<void>(resolve => webContents.once('did-finish-load', resolve))
      webContents.forcefullyCrashRenderer()
      await loaded
    }
    webContents.forcefullyCrashRenderer()
  })
  await client.written('giving up after repeated crashes')
  await shown(client, '页面加载失败')
  expect(await quit(client)).toBe(0)
})

test('an attachment that crashes the page is given up after two crashes, and the page comes back', async () => {
  const workspace = await openWorkspace({ platform: 'win32', devices })
  const client = await workspace.start({ signedIn: true })
  await client.evaluate(
    ({ app, ipcMain }, args) => {
      ipcMain.on('file-attach:diagnostic', ({ sender }, { stage }) => {
        if (stage === 'received') sender.forcefullyCrashRenderer()
      })
      // The process dies a little later, when the page has already said that it is done.
      ipcMain.removeAllListeners('file-attach:completed')
      app.emit('second-instance', {}, ['app', ...args], '')
    },
    attachArguments({ ...DRAFT, query: 'poison' }),
  )
  await client.written('[file-attach] given up')
  const page = await client.devicePage()
  expect(await page.waitFor(`document.querySelector('h1')?.textContent`)).toBe('示例工作区')
  const titles = await client.evaluate(({ user }) => user.dialogs.map(({ title }) => title))
  expect(titles).toEqual(['附件接收失败'])
})
