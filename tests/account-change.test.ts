/** Two accounts use the client one after the other: nothing of the first is seen, read or done under the second. */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import deployment from '../app/deployment.json' with { type: 'json' }
import { isRunning } from '../sandbox/core/behaviour.ts'
import { findBroker } from '../sandbox/core/desktop-task.ts'
import { installSampleDriver } from '../sandbox/driver/install.ts'
import { SAMPLE_PNG } from '../sandbox/image-viewer.ts'
import { loginOf, OTHER_USER, SAMPLE_USER } from '../sandbox/samples.ts'
import { shareClient, until } from './client.ts'
import { withSampleCore } from './core.ts'
import { attachArguments, DRAFT, devices, sampleFile, takeReceived } from './launch-content.ts'
import { ENTRY, loginAtCore, loginInBrowser, setLogin, signOut } from './login.ts'

const BALL = /ball\.html$/
const ANONYMOUS_CHAT = /^https:\/\/desktop\..*floating_work/

let core!: ReturnType<typeof withSampleCore>
const { workspace, client } = await shareClient({
  platform: 'win32',
  signedIn: true,
  devices,
  env: { ORVO_OVBOT_BIN: path.join(import.meta.dirname, '..', 'sandbox', 'bot-helper.ts') },
  prepare(workspace) {
    core = withSampleCore(workspace)
    installSampleDriver(core.resources, 'win32')
  },
})
const { ask } = findBroker(workspace.stateFolder)
await client.settled()
await until('the login at the core', async () => (await loginAtCore(workspace)).cookie)

/** Returns once the core has heard of it. */
async function signIn(user: { uid: string }) {
  const login = loginOf(user)
  await setLogin(client, login)
  await until('the login at the core', async () =>
    (await loginAtCore(workspace)).cookie?.includes(login.Q),
  )
}

async function openDevice() {
  await client.show(devices[0]!.url)
  return client.devicePage()
}

const arrive = (...args: string[]) =>
  client.evaluate(
    ({ app }, args) => void app.emit('second-instance', {}, ['app', ...args], ''),
    args,
  )

/** As after a flight or an empty battery. */
const setClockBack = () =>
  client.evaluate(() => {
    const { now } = Date
    Date.now = () => now() - 3_600_000
  })

const chatWindow = () =>
  client.evaluate(
    ({ BrowserWindow }, address) =>
      BrowserWindow.getAllWindows().find(({ webContents }) => address.test(webContents.getURL()))
        ?.id ?? null,
    ANONYMOUS_CHAT,
  )

async function openChat() {
  await (await client.page(BALL)).waitFor('!!window.floatingBall')
  await client.evaluate(
    async ({ user, findFrame }, ball) => user.click(await user.find(findFrame(ball)!, '#ball')),
    BALL,
  )
  return until('quick chat', chatWindow)
}

test('what arrives while nobody is signed in waits, and what arrives under a login goes with it', async () => {
  await signOut(workspace, client)
  await arrive(...attachArguments({ ...DRAFT, query: 'for whoever comes', autoSend: true }))
  await signIn(SAMPLE_USER)
  const page = await openDevice()
  expect(await takeReceived(page, 1)).toMatchObject([{ query: 'for whoever comes' }])

  await page.run(`window.onDesktopFilesDrop = () => new Promise(() => {}); 0`)
  await arrive(...attachArguments({ ...DRAFT, query: 'private', autoSend: true }))
  await arrive(...attachArguments({ ...DRAFT, query: 'private too' }))
  await setClockBack()
  await signOut(workspace, client)
  await signIn(OTHER_USER)
  const next = await openDevice()
  await arrive(...attachArguments({ ...DRAFT, query: 'for the second' }))
  const received = await takeReceived(next, 1)
  expect(received.map(({ query }) => query)).toEqual(['for the second'])
  expect(await client.evaluate(({ user }) => user.dialogs.map(({ title }) => title))).toEqual([
    '内容未送达',
  ])
})

test('quick chat and opened documents survive a sign-in, and go when another account comes', async () => {
  await signIn(OTHER_USER)
  await signOut(workspace, client)
  const chat = await openChat()
  const { path: file } = sampleFile(path.join(workspace.home, 'notes.txt'), 'private')
  await client.evaluate(({ app }, file) => {
    app.emit('open-file', { preventDefault() {} }, file)
  }, file)
  const address = () => client.evaluate(({ mainWindow }) => mainWindow().webContents.getURL())
  await expect.poll(address).toContain('/chat') // where a signed-out user's documents are shown
  const files = async () =>
    (await openDevice()).run<{ files: object[] }>(`orvoDocumentOpen.state()`)
  await expect.poll(async () => (await files()).files).toHaveLength(1)

  await signIn(OTHER_USER)
  expect([await chatWindow(), (await files()).files.length]).toEqual([chat, 1])
  await signIn({ uid: `${OTHER_USER.uid}&renewed=1` })
  expect([await chatWindow(), (await files()).files.length]).toEqual([chat, 1])
  await setClockBack()
  await signOut(workspace, client)
  await signIn(SAMPLE_USER)
  expect([await chatWindow(), (await files()).files.length]).toEqual([null, 0])
})

test('tasks in the tray, the bot helper, an unsent message and an image for the editor go with their account', async () => {
  await signIn(OTHER_USER)
  const page = await openDevice()
  const tasks = [{ title: 'private task', sessionId: 'private' }]
  await page.command('UpdateRecentTasks', { tasks, loggedIn: true })
  const { pid } = await page.command('ovbotControl', { cmd: 'start', data: 'mid:10002' })
  const menu = () =>
    client.evaluate(({ Tray }) =>
      [...Tray.all].flatMap(({ menu }) => menu!.items.map(item => Reflect.get(item, 'label'))),
    )
  expect(await menu()).toContain('private task')
  const entry = await client.show(ENTRY)
  const message = { message: 'private' }
  expect(await entry.command('SaveDesktopBootstrapPendingSend', message)).toEqual({ succ: true })
  await client.show('about:blank') // a page that can't receive the image
  const image = path.join(workspace.home, 'private.png')
  fs.writeFileSync(image, SAMPLE_PNG)
  await arrive('--launch-intent', 'image-edit', '--', image)
  await setClockBack()

  await client.evaluate(async ({ session }) => {
    for (const name of ['Q', 'T'])
      await session.defaultSession.cookies.remove('https://work.orvodesk.test/', name)
  })
  await expect.poll(menu).not.toContain('private task')
  await expect.poll(() => isRunning(pid)).toBe(false)
  await signIn(SAMPLE_USER)
  const next = await openDevice()
  expect(await next.command('ConsumeDesktopBootstrapPendingSend')).toEqual({
    succ: true,
    data: null,
  })
  expect(await next.run('orvoImageEdit.state()')).toEqual({ succ: true, deliveries: [] })
  expect(await next.text('#image-edit-images')).toBe('')
})

/** Long, so that these routes win over the workspace's own pages. */
const LATE = '/account-change/tests/late'

test.each([
  ['the work site', `https://${deployment.workHost}${LATE}/answer`],
  ['a redirect', `https://${deployment.workHost}${LATE}/redirect`],
  ['a device', `${devices[0]!.url}${LATE}/answer`],
])(
  'an answer of %s renews a login and signs the next user in, but nobody once the account has left',
  async (_, url) => {
    const renewed = loginOf({ uid: `${SAMPLE_USER.uid}&renewed=1` })
    const place = `; Domain=${deployment.webDomain}; Path=/; Secure; HttpOnly`
    const waiting: ((login: typeof renewed) => void)[] = []
    workspace.route(`* *${new URL(url).pathname}`, async () => {
      const login = await new Promise<typeof renewed>(resolve => waiting.push(resolve))
      const cookies = Object.entries(login).map(([name, value]) => `${name}=${value}${place}`)
      const headers = { 'set-cookie': cookies, location: '/api/user/info' }
      return { status: url.endsWith('redirect') ? 302 : 200, headers }
    })

    await signIn(SAMPLE_USER)
    const page = await openDevice()
    /** Returns once the request has reached the service, with how to let the answer come. */
    async function ask() {
      const answer = page.run(url => fetch(url).then(({ status }) => status, String), url)
      const answerNow = await until('the request', () => waiting.shift())
      return async (login = renewed) => {
        answerNow(login)
        await answer
      }
    }

    await (await ask())()
    expect(await loginInBrowser(client)).toEqual(renewed)

    const afterSignOut = await ask()
    const ofTheNextUser = await ask()
    await page.command('ClearOrvoDeskAuthCookies')
    await afterSignOut()
    expect(await loginInBrowser(client)).toEqual({})
    await ofTheNextUser(loginOf(OTHER_USER))
    expect(await loginInBrowser(client)).toEqual(loginOf(OTHER_USER))

    await setLogin(client, loginOf(SAMPLE_USER))
    const underTheNext = await ask()
    await setLogin(client, loginOf(OTHER_USER))
    await underTheNext()
    expect(await loginInBrowser(client)).toEqual(loginOf(OTHER_USER))
  },
)

test('a sign-out, a locked screen and the end of the core take the desktop from the agent', async () => {
  const begin = async () => (await ask('begin')) as { result?: object; error?: string }
  const emit = (event: string) =>
    client.evaluate(({ powerMonitor }, event) => void powerMonitor.emit(event), event)
  const endedLease = { error: 'CUA_LEASE_EXPIRED' }

  await signIn(OTHER_USER)
  const first = await until('a lease', async () => (await begin()).result)
  await signOut(workspace, client)
  await expect.poll(() => ask('renew', first)).toEqual(endedLease)
  await expect.poll(begin).toEqual({ error: 'CUA_USER_TAKEOVER' })
  await signIn(OTHER_USER)

  const second = await until('a new lease', async () => (await begin()).result)
  await emit('lock-screen')
  await expect.poll(() => ask('renew', second)).toEqual(endedLease)
  await expect.poll(begin).toEqual({ error: 'CUA_USER_TAKEOVER' })
  await emit('unlock-screen')

  const third = await until('a new lease', async () => (await begin()).result)
  const { pid } = await until('the core', core.health)
  process.kill(pid, 'SIGKILL')
  await expect.poll(() => ask('renew', third)).toEqual(endedLease)
})
