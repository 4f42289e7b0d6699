/** The service over real sockets, with tools that do next to nothing. */
import { once } from 'node:events'
import http from 'node:http'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { createEditorService, type EditorServiceOptions } from './server'
import { type EditorTool, EditorToolError } from './tool'

/**
 * `inputSchema` stays empty because it is only advertised, so a handler gets whatever arguments
 * the caller sent.
 */
const tool = (name: string, handler: EditorTool['handler']) => ({
  name,
  description: '',
  inputSchema: {},
  handler,
})
/**
 * One tool for each way a call can end: a result, a refusal whose code and message reach the
 * caller, a foreign error whose path and code must not reach him, and a result that
 * `JSON.stringify` throws on, since it cannot write a bigint.
 */
const TOOLS = [
  tool('echo', async args => args),
  tool('refuse', () => Promise.reject(new EditorToolError('FILE_NOT_OPEN', 'closed'))),
  tool('crash', () => Promise.reject(Object.assign(new Error('/secret'), { code: 'ENOENT' }))),
  tool('unwritable', async () => ({ size: 1n })),
]

/**
 * Port 0 lets the system pick a free port. The options are spread last, so that even an explicit
 * `ports: undefined` replaces it and brings back the service's own default.
 */
const create = (options?: Partial<EditorServiceOptions>) =>
  createEditorService({ loadTools: () => TOOLS, version: '1.2', log() {}, ports: [0], ...options })
const rpc = (method: string, params?: object) => ({ jsonrpc: '2.0', id: 7, method, params })

const service = create()
/**
 * Known only once `beforeAll` has run. The tables of `test.for` are built before that and cannot
 * use it.
 */
let port: number
beforeAll(async () => {
  port = (await service.start()).port
})
afterAll(service.close)

/**
 * A string is sent as it stands, which allows broken or oversized JSON; anything else is
 * serialized. Headers are taken out of the options so that they add to the content type instead of
 * replacing the whole set.
 */
async function send(body: unknown, { headers, ...options }: http.RequestOptions = {}) {
  const request = http.request({
    ...{ host: '127.0.0.1', port, path: '/mcp', method: 'POST', agent: false, ...options },
    headers: { 'content-type': 'application/json', ...headers },
  })
  request.end(typeof body === 'string' ? body : JSON.stringify(body))
  const [response] = (await once(request, 'response')) as [http.IncomingMessage]
  const text = Buffer.concat(await response.toArray()).toString()
  // An empty body stays an empty string, as parsing it would throw.
  return { status: response.statusCode, headers: response.headers, body: text && JSON.parse(text) }
}

test.for<[string, http.RequestOptions, number]>([
  ['an empty Origin', { headers: { origin: '' } }, 403],
  ['a Host without a port', { headers: { host: '127.0.0.1' } }, 403],
  ['a Host with another port', { headers: { host: 'localhost:1' } }, 403],
  ['a query', { path: '/mcp?a' }, 404],
  ['PUT', { method: 'PUT' }, 405],
  ['plain text, which any page may send', { headers: { 'content-type': 'text/plain' } }, 415],
  ['a type that only begins alike', { headers: { 'content-type': 'application/jsonp' } }, 415],
])('%s is refused with an empty answer', async ([, options, status]) => {
  // The body is a valid ping, so only the options can be the reason for the refusal.
  const answer = await send(rpc('ping'), options)
  expect(answer).toMatchObject({ status, body: '', headers: { 'cache-control': 'no-store' } })
  expect(answer.headers.allow).toBe(status === 405 ? 'POST' : undefined)
})

test('a body may have 1 MiB', async () => {
  const headers = { host: `localhost:${port}`, 'content-type': 'Application/JSON; charset=utf-8' }
  // JSON allows blanks at its end, so the padded ping still parses. It is pure ASCII, which makes
  // its length in characters its length in bytes: exactly 1048576.
  const full = JSON.stringify(rpc('ping')).padEnd(1024 * 1024)
  expect((await send(full, { headers })).body).toEqual({ jsonrpc: '2.0', id: 7, result: {} })
  expect((await send(`${full} `)).status).toBe(413)
  expect((await send(full.repeat(20))).status).toBe(413) // while the caller is still sending
})

// The codes are those of JSON-RPC: -32700 for broken JSON, -32600 for an invalid request, -32601
// for an unknown method and -32602 for invalid parameters. `toString` and `constructor` are names
// that every plain object inherits, so a careless lookup would find them.
test.for<[string, unknown, number, number | null]>([
  ['no body', '', -32700, null],
  ['a batch', [rpc('ping')], -32600, null],
  ['another version', { ...rpc('ping'), jsonrpc: '1.0' }, -32600, 7],
  ['an unknown method, with the id null', { ...rpc('toString'), id: null }, -32601, null],
  ['a call without a name', rpc('tools/call'), -32602, 7],
  ['an unknown tool', rpc('tools/call', { name: 'constructor' }), -32602, 7],
])('%s is a protocol error', async ([, body, code, id]) => {
  expect(await send(body)).toMatchObject({ status: 200, body: { id, error: { code } } })
})

test('a notification is accepted and never run', async () => {
  const handler = vi.spyOn(TOOLS[0]!, 'handler')
  // `JSON.stringify` drops an undefined `id`, and a message without one is a notification.
  const answer = await send({ ...rpc('tools/call', { name: 'echo' }), id: undefined })
  expect(answer).toMatchObject({ status: 202, body: '' })
  expect(handler).not.toHaveBeenCalled()
})

test.for([
  ['2025-03-26', '2025-03-26'],
  ['2099-01-01', '2025-06-18'],
])('asked for the protocol %s, it speaks %s', async ([protocolVersion, spoken]) => {
  const { body } = await send(rpc('initialize', { protocolVersion }))
  expect(body.result).toMatchObject({ protocolVersion: spoken, serverInfo: { version: '1.2' } })
})

const INTERNAL = { error: { code: 'INTERNAL_ERROR', message: '编辑器服务内部错误' } }

test.for([
  ['echo', {}, undefined],
  ['refuse', { error: { code: 'FILE_NOT_OPEN', message: 'closed' } }, true],
  ['crash', INTERNAL, true],
  ['unwritable', INTERNAL, true],
] as const)('the result of the tool %s', async ([name, payload, isError]) => {
  // The echo shows that a handler gets an empty object when the arguments are null.
  const { body } = await send(rpc('tools/call', { name, arguments: null }))
  const content = [{ type: 'text', text: JSON.stringify(payload) }]
  // `toEqual` ignores undefined properties, so for `echo` this also holds when `isError` is
  // absent.
  expect(body.result).toEqual({ content, structuredContent: payload, isError })
})

test('a taken port is passed over, and without a free one the start fails', async () => {
  // The first port is held by the shared service, so the second one has to be taken.
  const second = create({ ports: [port, 0] })
  onTestFinished(second.close)
  const bound = await second.start()
  expect(await second.start()).toEqual(bound)
  expect(second.address()).toEqual({ ...bound, path: '/mcp' })

  const third = create({ ports: [port, bound.port] })
  await expect(third.start()).rejects.toMatchObject({ code: 'EADDRINUSE' })
  expect(third.address()).toBeNull()

  // Set before `create` is called, since the default ports are read from the environment when the
  // service is created.
  vi.stubEnv('ORVO_EDITOR_SERVICE_PORT', 'many')
  onTestFinished(() => void vi.unstubAllEnvs())
  await expect(create({ ports: undefined }).start()).rejects.toThrow('service ports: NaN')
})

test('closing cancels a waiting call, and also frees a port that is still being bound', async () => {
  // Resolves when the handler is running, so that the service is closed in the middle of a call
  // and not before it.
  const called = Promise.withResolvers<AbortSignal>()
  const waiting = tool('wait', (_args, { signal }) => new Promise(() => called.resolve(signal)))
  const other = create({ loadTools: () => [waiting] })
  const bound = await other.start()
  const answer = send(rpc('tools/call', { name: 'wait' }), bound).catch(error => error.code)
  // Listens before `close` is called, or the event could be missed.
  const cancelled = once(await called.promise, 'abort')
  const closed = other.close()
  expect(other.address()).toBeNull()
  await Promise.all([cancelled, closed])
  expect(await answer).toBe('ECONNRESET')

  // `close` is called while the port is still being bound. The start succeeds all the same, but
  // nobody listens on its port afterwards.
  const [again] = await Promise.all([other.start(), other.close()])
  await expect(send('', again)).rejects.toMatchObject({ code: 'ECONNREFUSED' })
})
