/** Helpers for tests of signing in and binding: what the service, the browser and the core hold, and outside calls. */
import fs from 'node:fs'
import path from 'node:path'
import { startClient } from '../devshell/driver.ts'
import { askGateway } from '../sandbox/core/gateway-fixture.ts'
import { encryptLogin } from '../sandbox/login-caller.ts'
import account from '../sandbox/services/account.ts'
import { BUILD_FOLDER } from '../scripts/build-folder.ts'
import { type Client, until, type Workspace } from './client.ts'

export const ENTRY = 'https://desktop.orvodesk.test'
/** The `binding` of a workspace, with the key that encrypts the credential of every test's client. */
export const BINDING = { credentialKey: '5a'.repeat(32) }

export const accountOf = (workspace: Workspace) => workspace.stateOf(account)

export async function loginAtCore({ ports, stateFolder }: Workspace) {
  const held = await askGateway({ port: ports.core, stateDir: stateFolder }, 'sample.received')
  return { cookie: held.headers?.Cookie as string, refreshToken: held.refresh_token as string }
}

/** What `loginAtCore` is while the core holds the service's latest credentials. */
export function boundLogin(workspace: Workspace) {
  const { server_q, server_t, refresh_token } = accountOf(workspace).bindings[0] ?? {}
  return { cookie: `Q=${server_q}; T=${server_t}`, refreshToken: refresh_token }
}

export function loginInBrowser(client: Client) {
  return client.evaluate(async ({ session }) => {
    const cookies = await session.defaultSession.cookies.get({ url: 'https://work.orvodesk.test/' })
    return Object.fromEntries(cookies.map(({ name, value }) => [name, value]))
  })
}

/** Sets the login's cookies, as a server's answer does. */
export function setLogin(client: Client, login: Record<string, string>) {
  return client.evaluate(async ({ session }, login) => {
    const place = { url: 'https://work.orvodesk.test', domain: '.orvodesk.test', path: '/' }
    for (const [name, value] of Object.entries(login))
      await session.defaultSession.cookies.set({
        ...place,
        name,
        value,
        secure: true,
        httpOnly: true,
      })
  }, login)
}

/** Returns once the core has heard of it, and the client shows the login. */
export async function signOut(workspace: Workspace, client: Client) {
  await (await client.page()).command('ClearOrvoDeskAuthCookies')
  await until('a core without a login', async () => !(await loginAtCore(workspace)).cookie)
  await client.show(ENTRY)
}

/** The device must have its identity by now. */
export function encryptFor({ stateFolder }: Workspace, login: object): string {
  const file = path.join(stateFolder, 'identity', 'device.json')
  return encryptLogin(login, JSON.parse(fs.readFileSync(file, 'utf8')).ORVO_SN)
}

/** The strict command accepts no Chromium switches, so the client that it starts gets them from the environment. */
export const strictEnvironment = ({ env, args }: Workspace) => ({
  ...env,
  DEVSHELL_SWITCHES: JSON.stringify(args),
})

export const runStrictImport = (workspace: Workspace, input: object | string) =>
  runCommand(workspace, ['--import-qt-strict'], input)

/** As another program does before it encrypts a login. That creates the identity. */
export function askForDeviceData(workspace: Workspace) {
  const request = JSON.stringify({ method: 'GetDeviceData', param1: '', params2: '' })
  return runCommand(workspace, [`--orvodesk-proxy=${request}`], '')
}

async function runCommand(workspace: Workspace, args: string[], input: object | string) {
  const { home, platform } = workspace
  const env = strictEnvironment(workspace)
  const command = startClient(path.join(BUILD_FOLDER, 'index.js'), { home, platform, env, args })
  let stdout = ''
  command.process.stdout!.on('data', text => {
    stdout += text
  })
  command.process.stdin!.end(typeof input === 'string' ? input : JSON.stringify(input))
  return { exitCode: await command.ended, stdout }
}

export const resultLine = (code: number | string, data: object) =>
  `${JSON.stringify({ code, data: JSON.stringify(data) })}\n`

/** The strict commands' sessions so far, each with the process that it started. */
export function strictSessions(workspace: Workspace) {
  return readLogs(workspace)
    .split('\n')
    .filter(line => line.includes('host_spawned'))
    .map(line => JSON.parse(line) as { sessionId: string; childPid: number })
}

/** Reads the log files, since a client that was started by a command prints nothing. */
export function readLogs({ stateFolder }: Workspace): string {
  const files = fs.globSync(path.join(stateFolder, 'logs', '*/*/*/*.log'))
  return files.map(file => fs.readFileSync(file, 'utf8')).join('')
}

/** The files, records, outputs and command lines that hold a login or one of these texts. The cookie store may. */
export function findLeaks(workspace: Workspace, output: string, more: string[] = []): string[] {
  const secrets = accountOf(workspace)
    .bindings.flatMap(({ server_q, server_t, refresh_token }) => [
      server_q,
      server_t,
      refresh_token,
    ])
    .concat('id%3Dsample-Q', 'sample-T-1', more)
  const written = fs
    .readdirSync(workspace.home, { recursive: true, withFileTypes: true })
    .filter(entry => entry.isFile() && !/^cookies/i.test(entry.name))
    .map(entry => path.join(entry.parentPath, entry.name))
  const places = [...written, ...fs.globSync('/proc/[0-9]*/cmdline')].map(file => [
    file,
    read(file),
  ])
  places.push(['records', JSON.stringify(workspace.records)], ['output', output])
  places.push(['addresses', workspace.requests.map(({ url }) => url).join()])
  return places.filter(([, text]) => secrets.some(each => text!.includes(each))).map(([at]) => at!)
}

function read(file: string): string {
  try {
    return fs.readFileSync(file, 'latin1')
  } catch {
    return '' // gone meanwhile
  }
}
