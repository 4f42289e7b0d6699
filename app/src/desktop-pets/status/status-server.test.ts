/*
 * Runs the pet status server on real loopback sockets and checks what a calling program gets back.
 * `setUp` starts one server per call in its own scratch folder, reads the address and token from
 * `bridge.json` as an outside program would, and closes the server when the test ends. Plain
 * exchanges go through `fetch` in one table. The tests about unfinished requests write raw HTTP to
 * a socket instead, because they must stop in the middle of a request and watch how the connection
 * ends.
 */
import { once } from 'node:events'
import fs from 'node:fs'
import net from 'node:net'
import path from 'node:path'
import { text } from 'node:stream/consumers'
import { expect, onTestFinished, test, vi } from 'vitest'
import { scratchFolder } from '../../lib/scratch-folder.fixture'
import { fieldsOf } from '../../lib/values'
import type { SettingsReply } from '../records'
import { writeError } from '../replies'
import { createPetStatusServer } from './status-server'

const ORIGIN = 'https://a.work.orvodesk.test'

async function setUp() {
  const directory = path.join(scratchFolder(), 'desktop-pets')
  const file = path.join(directory, 'bridge.json')
  // The size decides the outcome: the four bytes `PK..` register a pet, while the single byte `x`
  // takes the error path, for which the table expects `NOT_AVAILABLE`.
  const onRegisterPet = vi.fn(async (archive: Buffer) =>
    archive.length > 2
      ? ({ succ: true, pet: { id: 'cat' } } as SettingsReply)
      : writeError('ENOENT'),
  )
  // A posted body carries its own `result`, so each table row picks the outcome that the server
  // has to translate into a status code.
  const onStatus = (status: unknown) => fieldsOf(status).result as never
  // Port 0 lets the system choose a free port, so two servers can run in one test.
  const server = await createPetStatusServer({ onStatus, onRegisterPet, directory, port: 0 })
  onTestFinished(server.close)
  // Read afresh on each call, because `rotate()` puts a new token in the file.
  const credential = () => JSON.parse(fs.readFileSync(file, 'utf8'))
  const connect = (head = '') => {
    // The server cuts some of these connections on purpose. Without a listener, a socket's `error`
    // event would be thrown and fail the run.
    const socket = net.connect(server.port, '127.0.0.1').on('error', () => {})
    socket.write(head)
    return socket
  }
  // The text ends with the blank line that completes the headers, so whatever a test writes next
  // counts as body.
  const beginPost = (route: string, type: string, more: string) =>
    connect(
      `POST ${route} HTTP/1.1\r\nHost: a\r\nAuthorization: Bearer ${credential().token}\r\nContent-Type: ${type}\r\n${more}\r\n\r\n`,
    )
  return { server, file, credential, connect, beginPost, onRegisterPet }
}

const refuse = (code: string) => JSON.stringify({ result: { ok: false, code } })
const ZIP = { 'content-type': 'application/zip' }

// Columns are route, extra headers, body, status and part of the reply. A row without a body is
// sent as GET, and an empty reply object checks the status alone.
test.each<[string, Record<string, string>, string | undefined, number, object]>([
  ['/health', {}, undefined, 200, { ok: true }],
  ['/health', { authorization: 'Bearer x' }, undefined, 401, { code: 'UNAUTHORIZED' }],
  ['/health?a', {}, undefined, 404, { code: 'NOT_FOUND' }],
  ['/health', { origin: `${ORIGIN}:443` }, undefined, 403, { code: 'ORIGIN_DENIED' }],
  ['/health', { origin: `${ORIGIN}:8443` }, undefined, 403, {}],
  ['/health', { origin: 'http://work.orvodesk.test' }, undefined, 403, {}],
  ['/health', { origin: 'https://notwork.orvodesk.test' }, undefined, 403, {}],
  ['/health', { origin: 'null' }, undefined, 403, {}],
  ['/status', { origin: ORIGIN }, '{"result":{"ok":true}}', 200, { ok: true }],
  ['/status', {}, refuse('ACTIVE_PUBLISHER'), 409, { code: 'ACTIVE_PUBLISHER' }],
  ['/status', {}, refuse('STALE'), 400, { code: 'STALE' }],
  ['/status', {}, '{', 400, { code: 'INVALID_STATUS' }],
  ['/status', { 'content-type': 'Application/JSON' }, '{}', 415, { code: 'INVALID_CONTENT_TYPE' }],
  ['/pets/register', ZIP, 'PK..', 200, { ok: true, petId: 'cat' }],
  ['/pets/register', ZIP, 'x', 400, { code: 'NOT_AVAILABLE' }],
])('%s with %j and body %s answers %i', async (route, more, body, status, reply) => {
  const { url, token } = (await setUp()).credential()
  const usual = {
    authorization: `Bearer ${token}`,
    'content-type': 'application/json; charset=utf-8',
  }
  const method = body ? 'POST' : 'GET'
  const response = await fetch(url + route, { method, body, headers: { ...usual, ...more } })
  expect([response.status, await response.json()]).toMatchObject([status, reply])
})

test('a preflight needs no token', async () => {
  const { url } = (await setUp()).credential()
  const response = await fetch(`${url}/status`, { method: 'OPTIONS', headers: { origin: ORIGIN } })
  expect(response.status).toBe(204)
  expect(Object.fromEntries(response.headers)).toMatchObject({
    'access-control-allow-origin': ORIGIN,
    'access-control-allow-headers': 'Authorization, Content-Type',
  })
})

// Both bodies are one byte over the limit of 8192. The first is refused for its declared length,
// with no body sent. The second declares none: its chunk of hexadecimal 2001, or 8193, bytes has
// to be counted while it is read, and the closing chunk never comes.
test.each([
  ['Content-Length: 8193', ''],
  ['Transfer-Encoding: chunked', `2001\r\n${'x'.repeat(8193)}\r\n`],
])('refuses an endless body with %s, and hangs up', async (header, body) => {
  const socket = (await setUp()).beginPost('/status', 'application/json', header)
  socket.write(body)
  // `text` resolves when the stream ends, so this line also proves that the server hung up.
  expect(await text(socket)).toMatch(/^HTTP\/1.1 413.*TOO_LARGE/s)
})

test('an upload that outlives its token is refused', async () => {
  const { server, beginPost, onRegisterPet } = await setUp()
  const more = 'Content-Length: 4\r\nExpect: 100-continue\r\nConnection: close'
  const socket = beginPost('/pets/register', 'application/zip', more)
  // Node.js answers the `Expect` header with an interim response as it takes up the request, so by
  // now the old token has been accepted. Consuming that response here leaves the final status line
  // as the start of the text below.
  await once(socket, 'data')
  await server.rotate()
  socket.write('PK..')
  expect(await text(socket)).toMatch(/^HTTP\/1.1 401/)
  expect(onRegisterPet).not.toHaveBeenCalled()
})

test('drops a ninth connection at once, and those that never finish their headers', async () => {
  const { connect } = await setUp()
  const slow = Array.from({ length: 8 }, () => connect('GET /health HTTP/1.1\r\n'))
  // The eight must be connected before the ninth tries, or it might take one of their places.
  await Promise.all(slow.map(socket => once(socket, 'connect')))
  expect(await text(connect())).toBe('')
  // Their headers lack the closing blank line, so the server's two-second header limit ends them.
  for (const socket of slow) expect(await text(socket)).toMatch(/^HTTP\/1.1 408/)
})

test('closing removes the private credential file, unless another run has replaced it', async () => {
  const [own, replaced] = [await setUp(), await setUp()]
  if (process.platform !== 'win32') expect(fs.statSync(own.file).mode & 0o777).toBe(0o600)
  fs.writeFileSync(replaced.file, '{"token":"other"}')
  // Rotating first shows that `close()` recognises its file by the current token, not by the one
  // it started with.
  await own.server.rotate()
  await Promise.all([own.server.close(), replaced.server.close()])
  // A rotation after closing must not bring the file back.
  await own.server.rotate()
  expect([own.file, replaced.file].map(file => fs.existsSync(file))).toEqual([false, true])
})
