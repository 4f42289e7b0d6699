import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import type { CommandCall } from '../../bridge/app-commands'
import { createOvbotManager } from './manager'
import { ovbotCommands } from './ovbot-commands'
import { resolveOvbotBin } from './paths'

const SAMPLE = path.resolve(__dirname, '../../../../sandbox/bot-helper.ts')
const START = { cmd: 'start', data: 'mid:qid' }

function createFolder() {
  const folder = fs.mkdtempSync(path.join(os.tmpdir(), 'ovbot-'))
  onTestFinished(() => fs.rmSync(folder, { recursive: true }))
  return folder
}

function setUp(executable = SAMPLE, home = createFolder()) {
  const printed = vi.spyOn(console, 'log').mockImplementation(() => {})
  const sealCredential = vi.fn(() => 'sealed-secret')
  const env = { PATH: process.env.PATH, HOME: home, ORVO_OVBOT_BIN: executable }
  const manager = createOvbotManager({ sealCredential, env })
  onTestFinished(() => {
    manager.shutdownOvbot()
    printed.mockRestore()
  })
  const control = (request: object | string) => {
    const text = typeof request === 'string' ? request : JSON.stringify(request)
    return ovbotCommands(() => manager).ovbotControl!({ text } as CommandCall)
  }
  return { manager, control, sealCredential, home, log: () => printed.mock.calls.join('\n') }
}

test.each<readonly [object | string, string]>([
  ['{', 'bad-json'],
  ['null', 'unknown-cmd:'],
  [{ cmd: 'restart' }, 'unknown-cmd:restart'],
  ...['none', ':qid:more', 'mid:', 7].map(data => [{ cmd: 'start', data }, 'bad-data'] as const),
  [START, 'binary-missing'],
  [{ cmd: 'stop' }, 'binary-missing'],
])('%j is refused as %s', (request, reason) => {
  expect(setUp(path.resolve('missing')).control(request)).toEqual({ succ: false, reason })
})

describe.skipIf(process.platform === 'win32')(
  'with a script as the helper (not on Windows)',
  () => {
    test('runs once, keeps its credential out of the log, and ends with the client', async () => {
      const { manager, control, sealCredential, log } = setUp()
      const started = control({ cmd: 'start', data: 'mid:q:id', extra: ['', '--dev', 7] })
      const { pid } = manager.getOvbotStatus()
      expect(started).toEqual({ succ: true, pid })
      expect(sealCredential).toHaveBeenCalledWith('mid', 'q:id', 'prod')
      expect(control(START)).toEqual({ succ: true, reason: 'already-running', pid })
      await expect.poll(log).toContain('[stdout] ovbot started with ["--dev"]')
      expect(log()).not.toContain('secret')

      manager.shutdownOvbot()
      await expect.poll(log).toContain('ovbot exited')
      expect(control(START)).toMatchObject({ succ: false })
    })

    test('the late exit of a stopped helper does not drop its successor', async () => {
      const { manager, control, log } = setUp()
      control(START)
      expect(control({ cmd: 'stop' })).toEqual({ succ: true, reason: 'killed-managed' })
      const { pid } = control(START) as { pid: number }
      await expect.poll(log).toContain('ovbot exited')
      expect(manager.getOvbotStatus()).toEqual({ managed: true, pid })
    })

    test("an earlier run's helper keeps its place and is ended by its own stop command", async () => {
      const earlier = setUp()
      earlier.control(START)
      await expect.poll(earlier.log).toContain('ovbot started')

      const { manager, control } = setUp(SAMPLE, earlier.home)
      control(START)
      await expect.poll(manager.getOvbotStatus).toEqual({ managed: false, pid: null })
      expect(control({ cmd: 'stop' })).toEqual({ succ: true, reason: 'cli-stop' })
      await expect.poll(earlier.manager.getOvbotStatus).toEqual({ managed: false, pid: null })
    })

    test('a file that cannot be executed is a failure, not a running helper', async () => {
      const { control, log } = setUp(__filename)
      expect(control(START)).toEqual({ succ: false, reason: 'spawn-failed' })
      expect(control({ cmd: 'stop' })).toEqual({ succ: false, reason: 'stop-spawn-failed' })
      await expect.poll(log).toContain('spawn error: ')
    })
  },
)

test('the installed helper comes first, and a missing override hides all others', () => {
  const root = createFolder()
  const places = {
    platform: 'win32',
    resourcesFolder: path.join(root, 'resources'),
    applicationFolder: path.join(root, 'app'),
  } as const
  for (const folder of ['ovbot', 'ovbot/dist', 'app/build/ovbot/win', 'resources/vude_ovbot']) {
    const file = path.join(root, folder, 'ovbot.exe')
    fs.mkdirSync(path.dirname(file), { recursive: true })
    fs.writeFileSync(file, '')
    expect(resolveOvbotBin({ ...places, env: {} })).toBe(file)
  }
  expect(resolveOvbotBin({ ...places, env: { ORVO_OVBOT_BIN: path.join(root, 'no') } })).toBeNull()
})
