/** The workspace without a network, across restarts, and what the interception tells the core and whom it trusts. */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import deployment from '../app/deployment.json' with { type: 'json' }
import { askGateway } from '../sandbox/core/gateway-fixture.ts'
import { signedInEnvironment } from '../sandbox/sample-login.ts'
import { loginOf, OTHER_USER, SAMPLE_USER } from '../sandbox/samples.ts'
import { openWorkspace, quit, until, type Workspace } from './client.ts'
import { withSampleCore } from './core.ts'
import { BINDING } from './login.ts'

const ASK_USER = `fetch('/api/user/info').then(answer => answer.json(), error => error.name)`

const cacheOf = ({ userData }: Workspace) => path.join(userData, 'offline-cache')

/** The addresses in the cache. */
function storedBy(workspace: Workspace): string[] {
  return fs
    .globSync('*.json', { cwd: cacheOf(workspace) })
    .map(name => fs.readFileSync(path.join(cacheOf(workspace), name), 'utf8').split('\n')[0]!)
    .map(head => JSON.parse(head).url)
}

test('after one visit the workspace opens without a network and the core learns its user, until the logout', async () => {
  const workspace = await openWorkspace({ platform: 'win32' })
  const stored = () => storedBy(workspace)
  const first = await workspace.start({ signedIn: true })
  expect(await (await first.devicePage()).run(ASK_USER)).toMatchObject({ data: SAMPLE_USER })
  await until('the stored user', () => stored().some(url => url.endsWith('/api/user/info')))
  // Quick chat has the same document, and the client stores it only once.
  await first.evaluate(async ({ BrowserWindow, mainWindow }) => {
    const device = mainWindow().webContents.mainFrame.framesInSubtree.at(-1)!.url
    const chat = new BrowserWindow({ show: false })
    await chat.loadURL(`${new URL(device).origin}/?orvodesk_surface=floating_qa`)
  })
  await quit(first)

  workspace.behaviour.offline = true
  withSampleCore(workspace)
  const second = await workspace.start({ signedIn: true })
  await second.written('event=child-ready')
  const page = await second.devicePage()
  expect(await page.waitFor(`document.querySelector('h1')?.textContent`)).toBe('示例工作区')
  expect(await page.waitFor(ASK_USER)).toMatchObject({ data: SAMPLE_USER })
  await second.written('user.info.set notify ok')
  const core = { port: workspace.ports.core, stateDir: workspace.stateFolder }
  expect(await askGateway(core, 'sample.received')).toMatchObject({ userInfo: SAMPLE_USER })

  await until('the login in the core', async () => (await askGateway(core, 'sample.echo')).signedIn)
  await second.evaluate(async ({ session }, url) => {
    for (const name of ['Q', 'T']) await session.defaultSession.cookies.remove(url, name)
  }, `https://${deployment.workHost}`)
  await second.written('[offline-cache] cleared')
  expect(stored()).toEqual([])
  expect(await page.waitFor(ASK_USER)).toBe('TypeError')
})

test('the first sign-in starts a core that has failed before, and is enough to open the workspace without a network', async () => {
  const workspace = await openWorkspace({ platform: 'darwin', binding: BINDING })
  const { executable } = withSampleCore(workspace)
  const core = fs.readFileSync(executable)
  fs.writeFileSync(executable, '#!/bin/sh\nexit 1\n')
  const first = await workspace.start()
  await first.written('boot failed')
  fs.writeFileSync(executable, core)
  await (await first.page()).click(`#login-${SAMPLE_USER.uid}`)
  await until('the stored devices', () => storedBy(workspace).some(url => url.includes('/vude/my')))
  await first.devicePage()
  expect(await quit(first)).toBe(0)

  workspace.behaviour.offline = true
  const page = await (await workspace.start()).devicePage()
  expect(await page.waitFor(`document.querySelector('h1')?.textContent`)).toBe('示例工作区')
})

test('who signs in while the client is closed gets nothing that the last user has left, nor does the core', async () => {
  const workspace = await openWorkspace({ platform: 'darwin' })
  const first = await workspace.start({ env: signedInEnvironment(loginOf(SAMPLE_USER)) })
  expect(await (await first.devicePage()).run(ASK_USER)).toMatchObject({ data: SAMPLE_USER })
  const isAboutUser = (url: string) => url.endsWith('/api/user/info')
  const address = await until('the stored user', () => storedBy(workspace).find(isAboutUser))
  await quit(first)

  workspace.behaviour.offline = true
  withSampleCore(workspace)
  const ask = async (login: { Q: string; T: string }) => {
    const client = workspace.open({ env: signedInEnvironment(login) })
    await client.written('event=child-ready')
    const answer = await client.evaluate(
      ({ net }, address) => net.fetch(address).then(answer => answer.json(), String),
      address,
    )
    expect(await quit(client)).toBe(0)
    return [answer, client.output().includes('seed user identity')]
  }
  expect(await ask(loginOf(OTHER_USER))).toEqual([expect.stringContaining('Error'), false])
  const renewed = loginOf({ uid: `${SAMPLE_USER.uid}&renewed=1` })
  expect(await ask(renewed)).toEqual([expect.objectContaining({ data: SAMPLE_USER }), true])
})

test('with a file where its folder belongs, the cache is off and pages load and log in all the same', async () => {
  const workspace = await openWorkspace({ platform: 'darwin' })
  fs.mkdirSync(workspace.userData, { recursive: true })
  fs.writeFileSync(cacheOf(workspace), '')
  const client = await workspace.start({ signedIn: true })
  expect(await (await client.devicePage()).run(ASK_USER)).toMatchObject({ data: SAMPLE_USER })
})

test('the stored workspace opens also when the network swallows every request', async () => {
  const workspace = await openWorkspace({ platform: 'win32' })
  const first = await workspace.start({ signedIn: true })
  await (await first.devicePage()).run(ASK_USER)
  await quit(first)
  workspace.behaviour.answers = new Proxy({}, { get: () => ({ hang: true }) })
  const second = await workspace.start({ signedIn: true })
  const page = await second.devicePage()
  expect(await page.waitFor(`document.querySelector('h1')?.textContent`)).toBe('示例工作区')
})

test("a notice in the workspace's place goes when the user asks for the window, and is never stored", async () => {
  const workspace = await openWorkspace({ platform: 'win32' })
  const client = await workspace.start({ signedIn: true })
  const heading = `document.querySelector('h1')?.textContent`
  const startAgain = () =>
    client.evaluate(({ app }) => void app.emit('second-instance', {}, ['app'], ''))
  async function showNotice(more = '') {
    const body = `<!doctype html><meta charset=utf-8><h1>维护中</h1>${more}`
    workspace.behaviour.answers = { '/': { body } }
    await client.evaluate(({ mainWindow }) => mainWindow().webContents.reload())
    await (await client.page()).waitFor(`${heading} === '维护中' && (window.isOld = true)`)
  }
  /** The page that is shown is another one than `showNotice` has left, or than this has seen. */
  const isNew = async () =>
    (await client.devicePage()).waitFor(
      `${heading} === '示例工作区' && !window.isOld && (window.isOld = true)`,
    )

  await isNew()
  await showNotice()
  await startAgain() // too early
  await (await client.page()).waitFor(`${heading} === '维护中' && !window.isOld`)
  workspace.behaviour.answers = {}
  await startAgain()
  await isNew()
  await startAgain()
  const stayed = `fetch('/api/user/info').then(() => window.isOld)`
  expect(await (await client.devicePage()).run(stayed)).toBe(true)

  const signIn = `<script>document.body.append(document.createElement('input'))</script>`
  await showNotice(signIn)
  await startAgain()
  expect(await (await client.page()).run(stayed)).toBe(true)
  await showNotice()
  await quit(client)
  workspace.behaviour.offline = true
  const page = await (await workspace.start({ signedIn: true })).devicePage()
  expect(await page.waitFor(heading)).toBe('示例工作区')
})

test("an error's page goes too, in the window and in the launcher's frame", async () => {
  const workspace = await openWorkspace({ platform: 'win32' })
  const client = await workspace.start({ signedIn: true })
  const showsWorkspace = `document.querySelector('h1')?.textContent === '示例工作区'`
  const recover = async () => {
    Object.assign(workspace.behaviour, { answers: {}, offline: false })
    await client.evaluate(({ app }) => void app.emit('second-instance', {}, ['app'], ''))
    const page = await client.devicePage()
    await page.waitFor(showsWorkspace)
    return page
  }
  const reload = 'void setTimeout(() => location.reload())'

  await (await client.devicePage()).waitFor(showsWorkspace)
  workspace.behaviour.answers = { '/': { status: 500, body: 'Internal Server Error' } }
  await client.evaluate(({ mainWindow }) => mainWindow().webContents.reload())
  await (await client.page()).waitFor(`document.body.textContent.startsWith('Internal')`)
  const page = await recover()

  workspace.behaviour.answers = { '/': { status: 502, body: 'Bad Gateway' } }
  await page.run(reload)
  await (await client.devicePage()).waitFor(`document.body.textContent === 'Bad Gateway'`)
  const pageAgain = await recover()

  const cache = cacheOf(workspace)
  fs.renameSync(cache, `${cache}-before`)
  fs.writeFileSync(cache, '') // what the client is still storing finds no folder
  workspace.behaviour.offline = true
  await pageAgain.run(reload)
  const isOfChromium = () =>
    client.evaluate(({ mainWindow }) =>
      mainWindow().webContents.mainFrame.frames.some(({ url }) => url.startsWith('chrome-error:')),
    )
  await until("Chromium's error page", isOfChromium)
  await recover()
})

test.each([
  { packaged: false, shown: `https://${deployment.bootstrapEntryHost}/` },
  { packaged: true, shown: 'neterror.html' },
])('a failing certificate of the entry site, packaged=$packaged', async ({ packaged, shown }) => {
  const workspace = await openWorkspace({ platform: 'darwin', packaged })
  const client = workspace.open({ args: ['--ignore-certificate-errors-spki-list='] })
  await client.written('createWindow')
  const page = await client.page()
  await page.waitFor(shown => location.href.split('?')[0]!.endsWith(shown), shown)
  expect(client.output().includes('[dev-cert] bypass: ')).toBe(!packaged)
  expect(workspace.requests.length > 0).toBe(!packaged)
})
