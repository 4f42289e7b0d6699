import type { WebRequest } from 'electron'
import { expect, test } from 'vitest'
import { createRequestHooks } from './request-hooks'

/** As in Electron, only the last listener of each hook is kept. */
function setUp() {
  type Listener = (details: object, done: (answer: object) => void) => void
  const installed: Record<string, { urls: string[]; listener: Listener }> = {}
  const webRequest = new Proxy({} as WebRequest, {
    get: (_target, name: string) => (filter: { urls: string[] }, listener: Listener) => {
      installed[name] = { ...filter, listener }
    },
  })
  const ask = (name: string, details: object) =>
    new Promise(done => installed[name]!.listener(details, done))
  return { hooks: createRequestHooks(webRequest), installed, ask }
}

test.each([
  ['https://gate.test/a', true],
  ['https://a.b.gate.test.:8443/', true],
  ['http://gate.test/', false],
  ['https://notgate.test/', false],
  ['https://a.test/.gate.test/', false],
  ['ws://127.0.0.1:80/broken', true],
  ['ws://127.0.0.1:81/broken', false],
])('every listener decides about its own addresses only: %s', async (url, cancel) => {
  const { hooks, installed, ask } = setUp()
  hooks.onBeforeRequest(['https://*.gate.test/*'], () => ({ cancel: true }))
  hooks.onBeforeRequest(['ws://127.0.0.1:80/*'], () => {
    throw new Error('broken')
  })
  hooks.onBeforeRequest(['*://*/*'], () => ({ cancel: false }))
  expect(installed.onBeforeRequest!.urls).toHaveLength(3)
  expect(await ask('onBeforeRequest', { url })).toEqual({ cancel })
})

test('changes of headers add up', async () => {
  const { hooks, ask } = setUp()
  for (const name of ['A', 'B'])
    hooks.onBeforeSendHeaders(['ws://*/*'], ({ requestHeaders }) => ({
      ...requestHeaders,
      [name]: '1',
    }))
  hooks.onBeforeSendHeaders(['ws://*/*'], () => undefined)
  expect(
    await ask('onBeforeSendHeaders', { url: 'ws://a.test/', requestHeaders: { Own: '1' } }),
  ).toEqual({
    requestHeaders: { Own: '1', A: '1', B: '1' },
  })
})
