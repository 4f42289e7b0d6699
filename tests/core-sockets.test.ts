/** What travels to the local core and to the programs beside it: the login, box headers, the inspector's view. */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { askGateway } from '../sandbox/core/gateway-fixture.ts'
import { buildLanLibrary, canBuildLanLibrary } from '../sandbox/lan-library.ts'
import { quit, shareClient } from './client.ts'
import { withSampleCore } from './core.ts'

const INSPECTOR_PAGE = /inspector\.html$/
const CONNECT = { method: 'connect', params: { minProtocol: 3, maxProtocol: 3 } }

const { workspace, client } = await shareClient({
  platform: 'win32',
  signedIn: true,
  env: { ORVO_OVBOT_BIN: path.join(import.meta.dirname, '..', 'sandbox', 'bot-helper.ts') },
  prepare(workspace) {
    const { executable } = withSampleCore(workspace)
    if (canBuildLanLibrary()) buildLanLibrary(path.dirname(executable))
  },
})
await client.written('notify headers.set ok')
const page = await client.devicePage()

const core = { port: workspace.ports.core, stateDir: workspace.stateFolder }
const cookieAtCore = async () => (await askGateway(core, 'sample.received')).headers?.Cookie
const sendToCore = (...messages: object[]) =>
  page.command('TarnPylon', {
    function_name: 'set_headers',
    callback: 'onGatewayAnswer',
    data: { websocket_url: `ws://localhost:${core.port}`, messages: [CONNECT, ...messages] },
  })
const echo = (text: string) => ({ method: 'sample.echo', params: { text } })

test("the login reaches the core and the maker's account domains", async () => {
  await expect.poll(cookieAtCore).toBe('Q=sample-Q; T=sample-T')
  const copies = () =>
    client.evaluate(async ({ session }) => {
      const cookies = await session.defaultSession.cookies.get({ domain: 'velk-account.test' })
      return cookies.map(({ value }) => value).sort()
    })
  await expect.poll(copies).toEqual(['sample-Q', 'sample-T'])
})

test("a page's messages for this computer's core come back to its callback as plain text", async () => {
  const text = '");alert(1)//</script>\u2028'
  await page.run('void (window.onGatewayAnswer = text => { window.gatewayAnswer = text })')
  expect(await sendToCore(echo(text))).toEqual({ succ: true, rc: 0 })
  const answer = JSON.parse(await page.waitFor<string>('window.gatewayAnswer'))
  expect(answer.payload).toMatchObject({ text, signedIn: true })
})

test.skipIf(!canBuildLanLibrary())(
  'a page finds boxes through the library (needs gcc)',
  async () => {
    await page.click('#devices-discover')
    await expect.poll(() => page.text('#devices-boxes')).toBe('客厅的盒子、书房的盒子')
    const diagnostics = path.join(workspace.stateFolder, 'lan-discovery.log')
    await expect
      .poll(() => fs.readFileSync(diagnostics, 'utf8'))
      .toContain('③ 原生回调 callback=present')
  },
)

async function openInspector() {
  await client.evaluate(({ mainWindow }) =>
    mainWindow().webContents.sendInputEvent({
      type: 'keyDown',
      keyCode: 'J',
      modifiers: ['control', 'alt', 'shift'],
    }),
  )
  const inspector = await client.page(INSPECTOR_PAGE)
  await expect.poll(() => inspector.text('#statistics')).toContain('采集中')
  return inspector
}

test('the inspector shows, pairs, filters, copies and exports live traffic, all without secrets', async () => {
  const inspector = await openInspector()
  expect(await inspector.text('#empty')).toContain('等待本地消息')
  await sendToCore(echo('<b>curl -H "Cookie: Q=secret; T=secret"</b>'))
  await expect.poll(() => inspector.text('#statistics')).toContain('1 个连接 · 5/5000 条')

  await inspector.run(() => {
    const search = document.querySelector<HTMLInputElement>('#search')!
    search.value = 'SAMPLE.ECHO'
    search.dispatchEvent(new Event('input'))
  })
  await inspector.click('#rows tr:only-child')
  expect(await inspector.text('#payload')).toContain('"<b>curl -H \\"Cookie: [REDACTED]\\"</b>"')
  await inspector.click('#related')
  expect(await inspector.text('#detail-heading')).toMatch(/^#5 · 连接 \d+ · \d+ B · [\d.]+ ms$/)

  await inspector.click('#copy')
  await expect.poll(() => inspector.text('#notice')).toBe('已复制脱敏消息')
  expect(await client.evaluate(({ clipboard }) => clipboard.readText())).toContain('"type":"res"')

  const file = path.join(workspace.home, 'export.json')
  await client.evaluate(({ user }, file) => user.answerDialog({ paths: [file] }), file)
  await inspector.click('#export')
  await expect.poll(() => inspector.text('#notice')).toBe('已导出全部保留的脱敏记录')
  const exported = fs.readFileSync(file, 'utf8')
  expect(JSON.parse(exported).messages).toHaveLength(5)
  expect(exported).not.toMatch(/secret|[0-9a-f]{32}/)
  expect(fs.statSync(file).mode & 0o777).toBe(0o600)
})

test('the inspector follows new traffic only at the end of its list, and closing it forgets all', async () => {
  const inspector = await openInspector()
  const burst = async (total: number) => {
    await sendToCore(...Array.from({ length: 20 }, (_, index) => echo(`第 ${index} 条`)))
    await expect.poll(() => inspector.text('#statistics')).toContain(` ${total}/5000`)
    return inspector.run<number>('document.querySelector("#table-scroll").scrollTop')
  }
  await inspector.click('#clear')
  await expect.poll(() => inspector.text('#notice')).toBe('已清空消息，继续采集')
  expect(await burst(43)).toBeGreaterThan(100)
  await inspector.run('document.querySelector("#table-scroll").scrollTop = 50')
  expect(await burst(86)).toBe(50)

  await client.evaluate(async ({ findFrame, user }, address) => {
    const divider = await user.find(findFrame(address)!, '#divider')
    await user.press(divider)
    await user.moveTo({ ...divider, y: divider.y + 160 })
    await user.release()
  }, INSPECTOR_PAGE)
  await inspector.waitFor('document.querySelector("#detail").offsetHeight === 150')

  await inspector.run('void setTimeout(close)')
  await expect
    .poll(() => client.evaluate(({ findFrame }, url) => !findFrame(url), INSPECTOR_PAGE))
    .toBe(true)
  await sendToCore()
  expect(await (await openInspector()).text('#statistics')).toContain(' 0/5000')
})

test('a sign-out reaches the core, also when another cookie stays', async () => {
  await client.evaluate(
    async ({
      session: {
        defaultSession: { cookies },
      },
    }) => {
      const url = 'https://work.orvodesk.test/'
      await cookies.set({ url, name: 'visits', value: '3' })
      for (const name of ['T', 'Q']) await cookies.remove(url, name)
    },
  )
  await expect.poll(cookieAtCore).toBe('visits=3')
  await client.written('[cookie-bridge] onLogout triggered')
  expect(client.output()).not.toMatch(/sample-[QT]/)
})

test('a page starts and stops the bot helper, and a quit ends it', async () => {
  const isRunning = (pid: number) => fs.existsSync(`/proc/${pid}/cwd`)
  const start = async (times: number) => {
    const { pid } = await page.command('ovbotControl', { cmd: 'start', data: 'mid:10001' })
    await client.written('[ovbot] [stdout] ovbot started', times)
    expect(isRunning(pid)).toBe(true)
    return pid
  }
  const first = await start(1)
  await page.click('#devices-stop-bot')
  await expect.poll(() => isRunning(first)).toBe(false)

  const second = await start(2)
  expect(await quit(client)).toBe(0)
  await expect.poll(() => isRunning(second)).toBe(false)
})
