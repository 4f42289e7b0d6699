/** Signing in and binding this computer on the entry site, with the sample service and the sample core. */
import fs from 'node:fs'
import path from 'node:path'
import { beforeEach, expect, onTestFinished, test } from 'vitest'
import { loginOf, OTHER_USER, SAMPLE_USER } from '../sandbox/samples.ts'
import { hurry, type Page, quit, shareClient, until } from './client.ts'
import { withSampleCore } from './core.ts'
import {
  accountOf,
  BINDING,
  boundLogin,
  ENTRY,
  findLeaks,
  loginAtCore,
  loginInBrowser,
  setLogin,
  signOut,
} from './login.ts'

const { workspace, client } = await shareClient({
  platform: 'darwin',
  binding: BINDING,
  prepare: withSampleCore,
})
const account = accountOf(workspace)
const descriptor = path.join(workspace.stateFolder, 'runtime', 'desktop-qt-recovery.json')
await client.settled()
const page = await client.page()

beforeEach(async () => {
  await signOut(workspace, client)
  Object.assign(account, { bindings: [], listsBound: true })
  workspace.requests.length = 0
})

const binds = () => workspace.requests.filter(({ url }) => url.pathname === '/api/pylon/bind')
const reach = (wanted: string, on: Page = page) =>
  on.waitFor(wanted => {
    const { state, phase, operationId } = document.getElementById('binding')?.dataset ?? {}
    return (state === wanted || phase === wanted) && operationId
  }, wanted)
const reachDevicePage = (on: Page = page) =>
  on.waitFor(() => /^n\w{32}\./.test(location.host) && document.readyState === 'complete')

async function signInAndWaitForDevice() {
  account.listsBound = false
  await page.click(`#login-${SAMPLE_USER.uid}`)
  return reach('waiting_device')
}

test('after a sign-in the core gets its own credentials, and the page goes on when the device is listed', async () => {
  const operationId = await signInAndWaitForDevice()
  expect(await page.run(() => document.querySelector('progress')!.value)).toBe(82)
  expect(await loginAtCore(workspace)).toEqual(boundLogin(workspace))

  await page.run(() => {
    document.getElementById('binding')!.remove()
    location.reload()
  })
  expect(await reach('waiting_device')).toBe(operationId)
  account.listsBound = true
  await reachDevicePage()

  const { mid } = account.bindings[0]!
  expect(await page.run(() => location.href)).toBe(
    `https://n${mid}.work.orvodesk.test/?vm_target=elec&status=online`,
  )
  const { Q, T } = loginOf(SAMPLE_USER)
  expect(await loginInBrowser(client)).toEqual({ Q, T })
  expect(await loginAtCore(workspace)).toEqual(boundLogin(workspace))
  expect(binds().map(({ headers }) => headers)).toMatchObject([
    {
      cookie: `Q=${Q}; T=${T}`,
      origin: 'https://work.orvodesk.test',
      referer: 'https://work.orvodesk.test/',
      'user-agent': await client.evaluate(({ app }) => app.userAgentFallback),
      vude_device_os: 'darwin',
      vm_id: mid,
    },
  ])
  expect([
    await page.command('StartCurrentDeviceBindV2'),
    await page.command('EnsureCurrentDeviceBound'),
  ]).toMatchObject([{ code: 'PERMISSION_DENIED', progress: 15 }, { code: 'PERMISSION_DENIED' }])
  await expect.poll(() => workspace.records.logs.map(({ phase }) => phase)).toContain('newly_bound')
  expect(findLeaks(workspace, client.output())).toEqual([])
})

test('a login that the service renews meanwhile is the one that is bound', async () => {
  const operationId = await signInAndWaitForDevice()
  const renewed = { ...loginOf(SAMPLE_USER), T: 'renewed' }
  await setLogin(client, renewed)
  const lists = () => workspace.requests.filter(({ url }) => url.pathname === '/api/vude/my')
  await until('a look with the new login', () =>
    lists().at(-1)!.headers.cookie?.includes('T=renewed'),
  )
  expect(await reach('waiting_device')).toBe(operationId)
  account.listsBound = true
  await reachDevicePage()
  expect(await loginInBrowser(client)).toEqual(renewed)
})

test('a session that ends while the device is awaited ends the binding, and the page says so', async () => {
  await signInAndWaitForDevice()
  await setLogin(client, { T: '' })
  await reach('failed')
  expect(await page.text('#code')).toBe('ABORTED')
})

test('a task that is chosen meanwhile is shown once the workspace is there', async () => {
  await signInAndWaitForDevice()
  await client.evaluate(({ mainWindow }) => mainWindow().close()) // to the tray, or no notification comes
  await page.command('NotifyTaskDone', { title: 'done', sessionId: 'quick-chat' })
  await client.evaluate(({ Notification }) => {
    for (const notification of Notification.shown) notification.emit('click')
  })
  account.listsBound = true
  await page.waitFor(
    () => /^n\w{32}\./.test(location.host) && /sid=quick-chat/.test(location.search),
  )
})

test('a cancel leaves the core its credentials; a device that is late is found by a retry', async () => {
  await signInAndWaitForDevice()
  await page.click('#cancel')
  await reach('cancelled')
  expect(await loginAtCore(workspace)).toEqual(boundLogin(workspace))

  await hurry(client, { FOREGROUND_DELAYS_MS: [0, 1], BACKGROUND_DELAY_MS: 600_000 })
  await page.click('#retry')
  await reach('recoverable_timeout')
  account.listsBound = true
  await page.click('#retry')
  await reachDevicePage()
  expect(binds()).toHaveLength(2)
})

test('a sign-out, or a link that leads nowhere, drops the task; the page can start again', async () => {
  workspace.route('GET www.orvodesk.test/nothing', () => ({ status: 204 }))
  await signInAndWaitForDevice()
  await page.run(() => location.assign('https://www.orvodesk.test/nothing'))
  await reach('failed')
  expect(await page.text('#code')).toBe('OPERATION_NOT_FOUND')

  await page.click('#retry')
  const operationId = await reach('waiting_device')
  await page.click('#sign-out')
  await page.waitFor(() => !!document.querySelector('form[method=post]'))
  account.listsBound = true
  await expect
    .poll(() => page.command('GetCurrentDeviceBindProgress', { operationId }))
    .toMatchObject({ code: 'OPERATION_NOT_FOUND' })
  await expect.poll(() => loginAtCore(workspace)).toEqual({ cookie: '' })
  expect(await loginInBrowser(client)).toEqual({})
})

test("a second window's binding waits for the first, and then takes the main window along", async () => {
  await signInAndWaitForDevice()
  await page.command('openUrlByNewWindow', `${ENTRY}/second`)
  const second = await client.page(/\/second/)
  onTestFinished(() =>
    client.evaluate(({ BrowserWindow, mainWindow }) => {
      for (const window of BrowserWindow.getAllWindows())
        if (window !== mainWindow()) window.destroy()
    }),
  )
  await reach('waiting_auth_cookie', second)
  expect(await page.command('EnsureCurrentDeviceBound')).toMatchObject({
    code: 'BIND_VERIFY_FAILED', // this call hasn't waited for the others
  })
  expect(binds()).toHaveLength(2)

  await page.click('#cancel')
  await reach('waiting_device', second)
  account.listsBound = true
  await reachDevicePage()
})

test('a computer that belongs to another user is refused', async () => {
  await page.click(`#login-${OTHER_USER.uid}`)
  await reachDevicePage()
  await signOut(workspace, client)
  await page.click(`#login-${SAMPLE_USER.uid}`)
  await reach('account_conflict')
  expect(client.output()).toContain('phase=binding stage=device_binding code=332003 error=none')
  expect(account.bindings).toMatchObject([{ uid: OTHER_USER.uid }])
})

test("the service's answers are bounded, are not followed, and set no cookie", async () => {
  const MAX = 4 * 1024 * 1024
  workspace.route('GET work.orvodesk.test/api/sized', ({ url }) => ({
    headers: { 'set-cookie': 'planted=1; Domain=orvodesk.test; Path=/; Secure' },
    body: Buffer.alloc(Number(url.search.slice(1))),
  }))
  workspace.route('GET work.orvodesk.test/api/moved', () => ({
    status: 302,
    headers: { location: '/api/sized?1' },
  }))
  const answers = await client.evaluate(
    async ({ load, net }, paths) => {
      const request = load<typeof import('../app/src/auth/account/isolated-request.ts')>(
        'src/auth/account/isolated-request',
      ).createIsolatedRequest(net)
      const sizes = []
      for (const path of paths) {
        const init = { headers: {}, signal: new AbortController().signal }
        const answer = request(`https://work.orvodesk.test/api/${path}`, init)
        sizes.push(
          await answer.then(({ text }) => text.length).catch(({ code }) => code ?? 'failed'),
        )
      }
      return sizes
    },
    [`sized?${MAX}`, `sized?${MAX + 1}`, 'moved'],
  )
  expect(answers).toEqual([MAX, 'SERVICE_RESPONSE_INVALID', 'failed'])
  expect(await loginInBrowser(client)).toEqual({})
  expect(workspace.requests.find(({ url }) => url.pathname === '/api/moved')).not.toHaveProperty(
    'headers.cookie',
  )
})

test('a core whose login and refresh token have expired gets new ones through the client, and nobody else does', async () => {
  account.issuesExpired = 1
  await page.click(`#login-${SAMPLE_USER.uid}`)
  await client.written('[qt-recovery] browser refresh succeeded')
  await reachDevicePage()
  const { refreshToken } = boundLogin(workspace)
  await expect.poll(() => loginAtCore(workspace)).toMatchObject({ refreshToken })

  const { port, token } = JSON.parse(fs.readFileSync(descriptor, 'utf8'))
  const authorization = `Bearer ${token}`
  for (const [status, init] of [
    [403, { headers: { authorization: 'Bearer guess' } }],
    [403, { headers: { authorization, origin: ENTRY } }],
    [503, { headers: { authorization }, body: ' '.repeat(16_385) }],
  ] as const) {
    const answer = await fetch(`http://127.0.0.1:${port}/refresh`, { method: 'POST', ...init })
    expect(answer.status).toBe(status)
  }

  const calls = workspace.requests.filter(({ url }) => url.pathname.startsWith('/api/pylon/'))
  expect(calls.map(({ url }) => path.basename(url.pathname)).join()).toBe(
    'bind,refresh_token,bind,refresh_token',
  )
  expect(calls.at(-1)!.headers['user-agent']).toBe('Orvodesk Desktop')
  expect(findLeaks(workspace, client.output())).toEqual([])
})

test('the quit removes the endpoint, and the next start goes straight to the device page', async () => {
  await page.click(`#login-${SAMPLE_USER.uid}`)
  await reachDevicePage()
  const address = await page.run(() => location.href)
  expect(fs.existsSync(descriptor)).toBe(true)
  expect(await quit(client)).toBe(0)
  expect(fs.existsSync(descriptor)).toBe(false)

  workspace.requests.length = 0
  const next = await (await workspace.start()).page()
  expect(await next.run(() => location.href)).toBe(address)
  expect(workspace.requests.filter(({ url }) => url.origin === ENTRY)).toEqual([])
})
