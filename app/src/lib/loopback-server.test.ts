/*
 * Sends real requests to a loopback server that applies all three checks and a body limit, and
 * reads the outcome from the status: 403 for a failed check, 413 for a body over the limit, 200
 * otherwise.
 */
import { once } from 'node:events'
import http from 'node:http'
import net from 'node:net'
import { expect, onTestFinished, test } from 'vitest'
import { createLoopbackServer, passesChecks, readBody, sendJson } from './loopback-server'

function createServer(headersMs = 20_000) {
  const server = createLoopbackServer({
    async onRequest(request, response) {
      // Refuses whatever Origin header is there, even an empty one; a request without the header
      // passes.
      const checks = { host: true, origin: () => false, token: 'secret' } as const
      if (!passesChecks(request, checks)) return sendJson(response, 403, {})
      // An empty body is still a Buffer and counts as true, so only null leads to 413.
      const body = await readBody(request, 100_000).catch(() => null)
      sendJson(response, body ? 200 : 413, {})
    },
    onError: () => {},
    timeLimits: { headersMs, requestMs: 20_000 },
  })
  onTestFinished(server.close)
  return server
}

// The last token has 6 characters but 7 bytes in UTF-8. `timingSafeEqual` throws on unequal
// lengths, so the lengths must be compared in bytes first.
test.each([
  ['a body at the limit', {}, 100_000, 200],
  ['a body far over it, without a reset', {}, 5_000_000, 413],
  ['a rebound name', { host: 'evil.test' }, 0, 403],
  ['another port', { host: 'localhost:1' }, 0, 403],
  ['an empty origin', { origin: '' }, 0, 403],
  ['a wrong token', { authorization: 'Bearer secreT' }, 0, 403],
  ['a token with as many characters but more bytes', { authorization: 'Bearer secreé' }, 0, 403],
])('%s', async (_name, more, size, status) => {
  const port = await createServer().listen()
  const headers = { authorization: 'Bearer secret', ...more }
  const request = http.request({ host: '127.0.0.1', port, method: 'POST', headers })
  request.on('error', () => {}).end(Buffer.alloc(size))
  const [response] = await once(request, 'response')
  expect(response.resume().statusCode).toBe(status)
})

test('a caller that never finishes its headers is dropped', async () => {
  const socket = net.connect(await createServer(50).listen(), '127.0.0.1')
  // No blank line follows, so the headers never end. With a limit of 50 ms the server looks for
  // late callers every 13 ms.
  socket.write('POST / HTTP/1.1\r\n')
  expect(String(await once(socket, 'data'))).toContain('408')
})
