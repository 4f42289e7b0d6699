/*
 * Runs both prepare requests against a real HTTP server on the loopback address, with the token in
 * a temporary state folder. `serve` sets up both, records what arrives and hands back a delay that
 * resolves at once, so the retry pauses can be counted without waiting for them. It has to come
 * before the request, which finds the token through the environment.
 */
import { once } from 'node:events'
import fs from 'node:fs'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, onTestFinished, test, vi } from 'vitest'
import { requestBrowserProfilePrepare, requestBuiltinAssetsPrepare } from './prepare-requests'

const HOST = '127.0.0.1'

/** A core that gives these answers in turn. */
async function serve(answers: readonly (number | 'mute' | 'reset')[], token = ' secret\n') {
  const stateDir = fs.mkdtempSync(path.join(os.tmpdir(), 'prepare-'))
  const folder = path.join(stateDir, 'runtime', 'browser-use')
  fs.mkdirSync(folder, { recursive: true })
  fs.writeFileSync(path.join(folder, 'desktop-prepare-token'), token)
  // This variable is looked at first, so the token in the home folder stays out of the test.
  vi.stubEnv('DIZEVOZO_STATE_DIR', stateDir)
  const requests: unknown[] = []
  const server = http.createServer(async (request, response) => {
    const { method, url, headers } = request
    // Chosen before the push below, so the first request gets answer 0.
    const answer = answers[requests.length]!
    requests.push([
      method,
      url,
      headers['x-orvo-desktop-token'],
      headers['content-type'],
      await text(request),
    ])
    // A reset reaches the client as a connection error. A mute answer leaves the request open
    // until the client's own timeout.
    if (answer === 'reset') response.destroy()
    else if (answer !== 'mute') response.writeHead(answer).end()
  })
  await once(server.listen(0, HOST), 'listening')
  onTestFinished(() => {
    // A mute request is still open at this point, and close alone would wait for it.
    server.close().closeAllConnections()
    vi.unstubAllEnvs()
    fs.rmSync(stateDir, { recursive: true })
  })
  const delay = vi.fn(async (_ms: number) => {})
  return { port: (server.address() as AddressInfo).port, requests, delay }
}

// The default token has white space around it and must arrive trimmed. The status text depends on
// the request and not on the code: 202 gives "accepted" here, 200 "completed".
test('both requests carry the token', async () => {
  const { port, requests } = await serve([202, 200])
  expect((await requestBrowserProfilePrepare(HOST, port, 'launch')).requestStatus).toBe('accepted')
  expect((await requestBuiltinAssetsPrepare(HOST, port)).requestStatus).toBe('completed')
  expect(requests).toEqual([
    [
      'POST',
      '/desktop/browser-profile/prepare',
      'secret',
      'application/json',
      '{"launchId":"launch"}',
    ],
    ['POST', '/desktop/builtin-assets/prepare', 'secret', undefined, ''],
  ])
})

// Five pauses mean six attempts. In the last row the token file is blank, so nothing is sent, yet
// the series still runs to its end.
test.for([
  [[503, 503, 'reset', 503, 503, 200], 5, undefined],
  [[503, 503, 503, 503, 503, 503], 5, 'DESKTOP_CAPABILITY_NOT_READY'],
  [[401], 0, 'BROWSER_PROFILE_PREPARE_HTTP_REJECTED'],
  [['mute'], 0, 'BROWSER_PROFILE_PREPARE_REQUEST_TIMEOUT'],
  [[], 5, 'BROWSER_PROFILE_PREPARE_TOKEN_UNAVAILABLE'],
] as const)('the answers %j take %i pauses', async ([answers, pauses, errorCode]) => {
  const { port, requests, delay } = await serve(answers, answers.length ? 'secret' : '\n')
  const result = await requestBrowserProfilePrepare(HOST, port, 'launch', { delay })
  expect(result.errorCode).toBe(errorCode)
  expect(delay.mock.calls.flat()).toEqual([250, 500, 1000, 2000, 4000].slice(0, pauses))
  expect(requests).toHaveLength(answers.length)
})

test('a stop during a pause ends the series', async () => {
  const { port, requests, delay } = await serve([503])
  // False until the first pause begins, so it is the check after the pause that ends the series.
  const isCancelled = () => delay.mock.calls.length > 0
  const result = await requestBuiltinAssetsPrepare(HOST, port, { delay, isCancelled })
  expect([result.errorCode, requests.length]).toEqual(['PREPARE_CANCELLED', 1])
})
