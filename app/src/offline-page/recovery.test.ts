import type { BrowserWindow, Session } from 'electron'
import { beforeEach, expect, test } from 'vitest'
import { reconnectApplication, restartApplication, showRecoveryPage } from './recovery'

const ADDRESS = 'https://work.orvodesk.test/?vm_target=elec'

let steps: string[]
let isDestroyed: boolean
let page: string
let cleanUp: () => Promise<void>
let loadURL: (url: string) => Promise<void>

beforeEach(() => {
  steps = []
  isDestroyed = false
  page = ADDRESS
  cleanUp = async () => {}
  loadURL = async () => {}
})

/** Says in which order things were asked of it. */
const window = {
  isDestroyed: () => isDestroyed,
  loadURL(url: string) {
    steps.push(`load ${URL.parse(url)!.pathname.split('/').at(-1)}${URL.parse(url)!.search}`)
    return loadURL(url)
  },
  webContents: {
    getURL: () => page,
    session: {
      closeAllConnections() {
        steps.push('close connections')
        return cleanUp()
      },
      clearHostResolverCache() {
        steps.push('forget hosts')
        throw new Error('not offered')
      },
    } as unknown as Session,
  },
} as unknown as BrowserWindow

test('a reconnect begins once the old connections are gone', async () => {
  const cleaned = Promise.withResolvers<void>()
  cleanUp = () => cleaned.promise
  const answer = reconnectApplication(window, ADDRESS)
  expect(steps).toEqual(['close connections', 'forget hosts'])
  cleaned.reject(new Error('no network service'))
  expect(await answer).toEqual({ succ: true })
  expect(steps.slice(2)).toEqual(['load ?vm_target=elec'])
})

test('the recovery page waits for no clean-up', async () => {
  cleanUp = () => new Promise(() => {})
  expect(await showRecoveryPage(window, ADDRESS)).toEqual({ succ: true })
  const query = new URLSearchParams({ url: ADDRESS, reason: 'child-handshake-timeout' })
  expect(steps).toEqual([`load recovery.html?${query}`, 'close connections', 'forget hosts'])
})

test.each([
  ['closes', () => (isDestroyed = true)],
  ['goes elsewhere', () => (page = 'https://elsewhere.test/')],
])('a window that %s meanwhile loads nothing', async (_, change) => {
  cleanUp = async () => void change()
  expect(await reconnectApplication(window, ADDRESS)).toEqual({ succ: false })
  expect(steps).toEqual(['close connections', 'forget hosts'])
})

test.each([showRecoveryPage, reconnectApplication])('%o answers every failure', async run => {
  expect(await run(null, ADDRESS)).toEqual({ succ: false })
  expect(await run(window, 'file:///etc/passwd')).toEqual({ succ: false })
  isDestroyed = true
  expect(await run(window, ADDRESS)).toEqual({ succ: false })
  expect(steps).toEqual([])

  isDestroyed = false
  loadURL = () => Promise.reject(new Error('ERR_NAME_NOT_RESOLVED'))
  expect(await run(window, ADDRESS)).toEqual({ succ: false })
})

test('a restart that cannot be asked for is no success', () => {
  expect(restartApplication(() => {})).toEqual({ succ: true })
  expect(restartApplication()).toEqual({ succ: false })
  const fail = () => {
    throw new Error('quitting already')
  }
  expect(restartApplication(fail)).toEqual({ succ: false })
})
