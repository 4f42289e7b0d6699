import { expect, test } from 'vitest'
import { createMessageHandlers } from '../lib/message-handlers'
import { notifyCommands } from '../notify/notify-commands'
import { startOnBootCommands } from '../startup/start-on-boot-commands'
import { answerAppCommands } from './app-commands'
import { clientCommands } from './client-commands'

const TRUSTED = 'https://work.orvodesk.test/'

/** Asks as a page at this address would. */
function ask(eventName: string, p1?: unknown, url = TRUSTED, services = {}) {
  let handle: (event: object, command: object) => unknown = () => {}
  const ipcMain = {
    handle: (_channel: string, handler: typeof handle) => {
      handle = handler
    },
  }
  const all = {
    clientVersion: '3.35.0.0',
    startOnBoot: {
      getStatus: () => ({ supported: false, enabled: false, platform: 'linux', reason: 'X' }),
    },
    ...services,
  }
  answerAppCommands(createMessageHandlers(ipcMain as never), { fromWebContents: () => null }, [
    clientCommands(all as never),
    notifyCommands(all as never),
    startOnBootCommands(all.startOnBoot as never),
  ])
  const senderFrame = { url, isDestroyed: () => false }
  const text = typeof p1 === 'string' ? p1 : JSON.stringify(p1)
  return handle({ senderFrame, sender: {} }, { eventName, p1: text })
}

test.each([
  ['a page of the workspace', TRUSTED, '3.35.0.0'],
  ['a page of somebody else', 'https://elsewhere.test/', ''],
  ['a local file', 'file:///neterror.html', ''],
])('%s gets its answer or finds no commands at all', (_, url, answer) => {
  expect(ask('GetVersion', undefined, url)).toBe(answer)
})

test.each([
  ['SetStartOnBoot', 'null'],
  ['SetStartOnBoot', { enabled: 'true' }],
  ['SetUserConfig', '{'],
  ['NotifyTaskDone', 'no JSON'],
  ['NotifyUserInputRequired', []],
  ['SetTaskDoneNotifyEnabled', {}],
  ['UpdateTrayAnalyticsContext', { personal: true }],
  ['UpdateRecentTasks', '"text"'],
])('%s refuses %j', (name, argument) => {
  expect(ask(name, argument)).toEqual({ succ: false, error: { code: 'INVALID_ARGUMENT' } })
})

test('a failure tells its code and the real state, a bare list of tasks counts as signed in', async () => {
  const error = Object.assign(new Error('kept off'), {
    code: 'START_ON_BOOT_UPDATE_FAILED',
    status: { supported: true, enabled: false },
  })
  const startOnBoot = { setEnabled: async () => Promise.reject(error) }
  expect(await ask('SetStartOnBoot', { enabled: true }, TRUSTED, { startOnBoot })).toEqual({
    succ: false,
    supported: true,
    enabled: false,
    error: { code: 'START_ON_BOOT_UPDATE_FAILED' },
  })
  expect(await ask('GetStartOnBootStatus')).toMatchObject({ succ: false, error: { code: 'X' } })

  const taken: unknown[] = []
  const recentTasks = {
    set: (...update: unknown[]) => taken.push(update),
    isLoggedIn: () => true,
  }
  ask('UpdateRecentTasks', [{ title: 'a' }], TRUSTED, { recentTasks })
  ask('UpdateRecentTasks', { list: [], loggedIn: false }, TRUSTED, { recentTasks })
  expect(taken).toMatchObject([
    [[{ title: 'a' }], { loggedIn: true }],
    [[], { loggedIn: false }],
  ])
})

test('a command that two subsystems define is refused at the start', () => {
  const commands = { GetVersion: () => '' }
  expect(() => answerAppCommands({} as never, {} as never, [commands, commands])).toThrow(
    'GetVersion',
  )
})
