/** The local core as a real process, beside the running client. */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import fs from 'node:fs'
import http from 'node:http'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { isRunning } from '../sandbox/core/behaviour.ts'
import { askGateway } from '../sandbox/core/gateway-fixture.ts'
import { openWorkspace, quit, type Workspace } from './client.ts'
import { withSampleCore } from './core.ts'

const READY = 'event=child-ready'
const STATUS = 'GetOvcoreLifecycleStatus'
const SWITCH = 'SetOvcorePersistentService'

test('macOS: the core starts, gets the login, is replaced when killed, and outlasts a failed switch', async () => {
  const workspace = await openWorkspace({ platform: 'darwin' })
  const core = withSampleCore(workspace)
  onTestFinished(core.stopService)
  const hurry = { 'browser-profile:DELAY_MS': 100, RESTART_BASE_DELAY_MS: 50 }
  const client = await workspace.start({ signedIn: true, hurry })
  const page = await client.devicePage()
  await page.waitFor(() => document.querySelector('#core-status')?.textContent === '运行中')
  await client.written('stdout: /desktop/browser-profile/prepare 200')
  await expect.poll(() => isSignedIn(workspace)).toBe(true)

  process.kill((await core.health())!.pid, 'SIGKILL')
  await client.written(READY, 2)
  await expect.poll(() => isSignedIn(workspace)).toBe(true)

  expect((await page.command(SWITCH, { enabled: 'yes' })).error.code).toBe('INVALID_ARGUMENT')
  core.behave({ refuse: ['start'] })
  const rolledBack = {
    succ: false,
    actualMode: 'child',
    serviceInstalled: false,
    error: { code: 1 },
  }
  expect(await page.command(SWITCH, { enabled: true })).toMatchObject(rolledBack)
})

test('macOS: a service has the login after each of its starts, stays when the client quits, and is given up', async () => {
  const workspace = await openWorkspace({ platform: 'darwin' })
  const core = withSampleCore(workspace)
  onTestFinished(core.stopService)
  const client = await workspace.start({ signedIn: true, hurry: { LOOK_INTERVAL_MS: 500 } })
  const page = await client.devicePage()
  await client.written(READY)
  expect(await page.command(SWITCH, { enabled: true })).toMatchObject({ succ: true })
  await expect.poll(() => isSignedIn(workspace)).toBe(true)

  process.kill((await core.health())!.pid, 'SIGKILL')
  const isHealthy = async () => (await page.command(STATUS)).healthOk
  await expect.poll(isHealthy).toBe(false)
  core.startService() // as the system would
  await expect.poll(isHealthy).toBe(true)
  await expect.poll(() => isSignedIn(workspace)).toBe(true)
  const service = await core.health()
  expect(service?.runMode).toBe('service')
  expect(await quit(client)).toBe(0)

  const second = await workspace.start({ signedIn: true })
  await second.written('outcome=running mode=service')
  expect(await core.health()).toEqual(service)
  await expect.poll(() => isSignedIn(workspace)).toBe(true)
  const off = await (await second.devicePage()).command(SWITCH, { enabled: false })
  expect(off).toMatchObject({ succ: true, actualMode: 'child', serviceInstalled: false })
  const { pid } = (await core.health())!
  expect(await quit(second)).toBe(0)
  expect(isRunning(pid)).toBe(false)
})

test('Windows: a stranger is waited for and gets no login, and the service is installed with elevation', async () => {
  const workspace = await openWorkspace({ platform: 'win32', packaged: true })
  const core = withSampleCore(workspace)
  onTestFinished(core.stopService)
  const bystander = spawn('sleep', ['600'])
  onTestFinished(() => void bystander.kill())
  const stranger = await pretendToBeCore(workspace, bystander.pid!)
  const hurry = { UNKNOWN_PORT_WAIT_ATTEMPTS: 1, STOP_GRACE_MS: 100 }
  const client = await workspace.start({ signedIn: true, hurry })
  const page = await client.devicePage()
  await client.written('outcome=degraded mode=none')
  expect(await page.command(STATUS)).toMatchObject({
    portBlocked: true,
    error: { code: 'PORT_IN_USE' },
  })
  await client.written('notify connect failed')
  expect([bystander.signalCode, stranger.visits()]).toEqual([null, 0])
  stranger.close()
  await client.written(READY)
  expect(await page.command(STATUS)).toMatchObject({ status: 'running', error: null })

  core.behave({ needElevation: ['install', 'start'] })
  workspace.machine.write('elevation', { declines: true })
  const declined = { actualMode: 'child', error: { code: 'USER_CANCELLED', retryable: false } }
  expect(await page.command(SWITCH, { enabled: true })).toMatchObject(declined)
  workspace.machine.write('elevation', { declines: false })
  expect(await page.command(SWITCH, { enabled: true })).toMatchObject({ succ: true })
  const script = fs.readFileSync(path.join(workspace.stateFolder, 'ovcore-daemon.cmd'), 'utf8')
  expect(script).toMatch(/^@echo off\r\nrem ORVODESK_PORTABLE_RUNTIME_BEGIN.*core-runtime/s)
})

test('an older core is replaced, and a quit while the new one starts leaves none', async () => {
  const workspace = await openWorkspace({ platform: 'darwin' })
  const core = withSampleCore(workspace, { version: '0.9.0' })
  const older = await leaveCoreBehind(workspace, core.executable)

  core.behave({ startDelayMs: 100_000 })
  const client = await workspace.start()
  await client.written('event=child-spawned')
  expect(older.signalCode).toBe('SIGTERM')
  const pid = Number(/event=child-spawned.* child_pid=(\d+)/.exec(client.output())![1])
  expect(await quit(client)).toBe(0)
  expect(isRunning(pid)).toBe(false)
})

test('a core that hangs or dies is replaced, and after too many crashes a page can start it again', async () => {
  const workspace = await openWorkspace({ platform: 'darwin' })
  const core = withSampleCore(workspace)
  const earlier = await leaveCoreBehind(workspace, core.executable)
  const hurry = {
    'supervision:HEALTH_INTERVAL_MS': 100,
    RUNTIME_HEALTH_TIMEOUT_MS: 1000,
    RESTART_BASE_DELAY_MS: 50,
    STOP_GRACE_MS: 100,
  }
  const client = await workspace.start({ signedIn: true, hurry })
  await client.written('event=child-adopted')

  await client.evaluate(() => {
    const { prototype } = process.getBuiltinModule('node:worker_threads').Worker
    const { postMessage } = prototype
    prototype.postMessage = function (message) {
      if (message.type === 'spawn') Object.assign(globalThis, { hostThread: this })
      postMessage.call(this, message)
    }
  })
  earlier.kill('SIGSTOP')
  await client.written(READY)
  expect(earlier.signalCode).toBe('SIGKILL')

  await client.evaluate(() => Reflect.get(globalThis, 'hostThread').terminate())
  await client.written('error_code=PROCESS_HOST_EXITED')
  process.kill((await core.health())!.pid, 'SIGKILL')
  await client.written(READY, 2)

  core.behave({ health: 'cut', crashAtStart: true })
  await client.written('event=restart-limit')
  expect(client.output()).toContain('stderr: crashing at the start')
  const page = await client.devicePage()
  expect(await page.command(STATUS)).toMatchObject({ status: 'running', healthOk: false })
  core.behave({})
  expect(await page.command('RetryOvcoreLifecycle')).toMatchObject({ succ: true, healthOk: true })
})

async function isSignedIn({ ports, stateFolder }: Workspace): Promise<boolean> {
  return (await askGateway({ port: ports.core, stateDir: stateFolder }, 'sample.echo')).signedIn
}

/**
 * Another program answers on the core's port. It claims to be an older core, with the id of a process that is no core.
 */
async function pretendToBeCore({ ports }: Workspace, pid: number) {
  const identity = { ok: true, status: 'live', version: '0.9.0', runMode: 'child', pid }
  let visits = 0
  const server = http
    .createServer((_request, response) => response.end(JSON.stringify(identity)))
    .on('upgrade', (_request, socket) => {
      visits++
      socket.destroy()
    })
  await once(server.listen(ports.core, '127.0.0.1'), 'listening')
  return { visits: () => visits, close: () => server.close().closeAllConnections() }
}

/** The child core of a client that has crashed. */
async function leaveCoreBehind({ home, ports }: Workspace, executable: string) {
  const args = ['daemon', '--port', String(ports.core), '--run-mode', 'child']
  const core = spawn(executable, args, { env: { HOME: home } })
  onTestFinished(() => void core.kill('SIGKILL'))
  await once(core.stdout, 'data')
  return core
}
