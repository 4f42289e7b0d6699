/** Another program passes a login to the client, on the command line in Windows or by the strict command. */
import fs from 'node:fs'
import path from 'node:path'
import { describe, expect, onTestFinished, test } from 'vitest'
import { isRunning } from '../sandbox/core/behaviour.ts'
import { encryptLogin, strictRequest } from '../sandbox/login-caller.ts'
import { loginOf, OTHER_USER, SAMPLE_USER } from '../sandbox/samples.ts'
import { BUILD_FOLDER } from '../scripts/build-folder.ts'
import { openWorkspace, shareClient, until, type Workspace } from './client.ts'
import { withSampleCore } from './core.ts'
import {
  accountOf,
  askForDeviceData,
  BINDING,
  boundLogin,
  encryptFor,
  findLeaks,
  loginAtCore,
  loginInBrowser,
  readLogs,
  resultLine,
  runStrictImport,
  signOut,
  strictSessions,
} from './login.ts'

const LOGIN = loginOf(SAMPLE_USER)
const OTHER_LOGIN = loginOf(OTHER_USER)
const CONFLICT = { error: 332003, message: '该设备已被绑定' }

const importStrictly = (workspace: Workspace, encrypted: string) =>
  runStrictImport(workspace, strictRequest(encrypted))

function strictSuccess(workspace: Workspace) {
  const { mid } = accountOf(workspace).bindings[0] ?? {}
  const targetUrl = `https://n${mid}.work.orvodesk.test/?src=tarnnav`
  return { exitCode: 0, stdout: resultLine(0, { targetUrl }) }
}

/** Creates an installation with its identity, but without a running client. */
async function install(platform: Workspace['platform']) {
  const workspace = await openWorkspace({ platform, binding: BINDING })
  const core = withSampleCore(workspace)
  await askForDeviceData(workspace)
  return { workspace, core }
}

describe('a running client on Windows', async () => {
  const { workspace, client } = await shareClient({
    platform: 'win32',
    binding: BINDING,
    prepare: withSampleCore,
  })
  await client.settled()
  const page = await client.page()
  const payload = encryptFor(workspace, LOGIN)
  const otherPayload = encryptFor(workspace, OTHER_LOGIN)

  test('takes no cookie from bad input, and asks the user to sign in', async () => {
    const foreign = encryptLogin(LOGIN, 'another device')
    expect(
      await Promise.all([
        runStrictImport(workspace, '{'),
        importStrictly(workspace, encryptFor(workspace, { ...LOGIN, T: 'a;b' })),
      ]),
    ).toEqual([
      { exitCode: 2, stdout: resultLine('INVALID_JSON', { error: 'INVALID_JSON' }) },
      { exitCode: 0, stdout: resultLine('INVALID_ARGUMENT', { error: 'INVALID_ARGUMENT' }) },
    ])
    expect(await page.text('#notice')).toBe('')
    await workspace.launch(`--import-qt=${foreign}`)
    await page.waitFor(() => document.getElementById('notice')!.textContent)
    expect(await loginInBrowser(client)).toEqual({})
  })

  test("binds an imported login, and then skips or refuses another user's", async () => {
    expect((await workspace.launch('--import-qt', payload)).code).toBe(0)
    await client.written('completed bind_state=newly_bound login_sync=refreshed')
    await client.devicePage()

    await workspace.launch(`--import-qt=${otherPayload}`)
    await client.written('completed bind_state=unknown login_sync=none')
    expect(await importStrictly(workspace, otherPayload)).toEqual({
      exitCode: 0,
      stdout: resultLine(332003, {
        ...CONFLICT,
        conflictSource: 'desktop_account_mismatch',
        conflictUi: { owner: 'caller', state: 'fallback_required' },
      }),
    })
    expect(await loginInBrowser(client)).toEqual(LOGIN)
    expect(await loginAtCore(workspace)).toEqual(boundLogin(workspace))
    expect(await importStrictly(workspace, payload)).toEqual(strictSuccess(workspace))
  })

  test('takes a finished import again only after a sign-out', async () => {
    await workspace.launch(`--import-qt=${otherPayload}`)
    await client.devicePage()
    await signOut(workspace, client)
    await workspace.launch(`--import-qt=${otherPayload}`)
    await page.waitFor(() => document.querySelector('dialog')!.open)
    expect(client.output().match(/\[external-login\] accepted/g)).toHaveLength(3)
    await signOut(workspace, client)
  })

  test('shows the conflict when the computer belongs to another user, whose login the core never gets', async () => {
    expect(await importStrictly(workspace, otherPayload)).toEqual({
      exitCode: 0,
      stdout: resultLine(332003, {
        ...CONFLICT,
        conflictSource: 'bind',
        conflictUi: { owner: 'desktop', state: 'shown' },
      }),
    })
    expect(await page.run(() => document.querySelector('dialog')!.open)).toBe(true)
    expect(await loginInBrowser(client)).toEqual(OTHER_LOGIN)
    // This first delivers the browser's cookies to the core, as far as they may go there.
    expect(await page.command('EnsureCurrentDeviceBound')).toMatchObject({ code: 332003 })
    expect(await loginAtCore(workspace)).toEqual({ cookie: '' })
  })

  test('the strict command loads none of the desktop', async () => {
    const probe = path.join(workspace.home, 'loaded.cjs')
    fs.writeFileSync(
      probe,
      `process.on('exit', () => console.log(Object.keys(require.cache).join('\\n')))`,
    )
    const env = { ...workspace.env, NODE_OPTIONS: `--require ${JSON.stringify(probe)}` }
    const { stdout } = await runStrictImport({ ...workspace, env }, '')
    const loaded = stdout.split('\n').filter(file => file.startsWith(BUILD_FOLDER))
    const inRoot = loaded.filter(file => file.startsWith(`${BUILD_FOLDER}/root/`))
    expect([...new Set(inRoot)].sort()).toEqual([
      `${BUILD_FOLDER}/root/command-line.js`,
      `${BUILD_FOLDER}/root/end-process.js`,
    ])
    expect(loaded.filter(file => /\/src\/(window|bridge|core|startup)\//.test(file))).toEqual([])
  })

  test('has written no login anywhere, and no command has left a process', async () => {
    const hosts = strictSessions(workspace).map(({ childPid }) => childPid)
    expect(hosts).not.toEqual([])
    await expect.poll(() => hosts.filter(isRunning)).toEqual([])
    expect(findLeaks(workspace, client.output(), [payload, otherPayload])).toEqual([])
  })
})

test('on Windows a plain import starts a client only with --background, and shows no window', async () => {
  const { workspace } = await install('win32')
  const payload = encryptFor(workspace, LOGIN)
  expect((await workspace.launch('--import-qt', payload)).code).toBe(0)
  expect(accountOf(workspace).bindings).toEqual([])

  const client = workspace.open({ args: ['--import-qt', payload, '--background'] })
  await client.written('accepted waiting_core')
  await client.written('completed bind_state=newly_bound login_sync=refreshed')
  await client.devicePage()
  expect(await loginAtCore(workspace)).toEqual(boundLogin(workspace))
  expect(await client.evaluate(({ mainWindow }) => mainWindow().isVisible())).toBe(false)
  expect(findLeaks(workspace, client.output(), [payload])).toEqual([
    `/proc/${client.process.pid}/cmdline`, // where the caller has put it
  ])
})

test.for(['darwin', 'win32'] as const)(
  'as %s the strict command starts the client, which stays and serves the next command too',
  async platform => {
    const { workspace, core } = await install(platform)
    const payload = encryptFor(workspace, LOGIN)
    const hosts = () => strictSessions(workspace).map(({ childPid }) => childPid)
    onTestFinished(async ({ task }) => {
      if (task.result?.state === 'fail') console.log(readLogs(workspace))
      for (const pid of hosts().filter(isRunning)) process.kill(pid)
      await until('the end of the client', () => !hosts().some(isRunning))
    })
    if (platform === 'darwin') {
      await workspace.launch(`--import-qt=${payload}`, '--background')
      expect(accountOf(workspace).bindings).toEqual([])
    }

    expect(await importStrictly(workspace, payload)).toEqual(strictSuccess(workspace))
    // The entry page now binds too, and of two bindings at once only the later one's credentials count.
    await until('the device page', () => workspace.requests.some(({ url }) => url.host[0] === 'n'))
    expect(await importStrictly(workspace, payload)).toEqual(strictSuccess(workspace))
    await expect.poll(() => hosts().map(isRunning)).toEqual([true, false])
    for (const { sessionId } of strictSessions(workspace)) {
      expect(fs.existsSync(`/tmp/orvodesk-strict-${sessionId}.sock`)).toBe(false)
    }
    const { pid } = (await core.health())!
    expect(fs.readFileSync(`/proc/${pid}/environ`, 'utf8')).not.toContain('STRICT_IMPORT_SESSION')
    expect(findLeaks(workspace, '', [payload])).toEqual([])
  },
)
