/*
 * Checks redaction on its own, then a store fed by a real socket, then the store's limits with
 * frames recorded by hand. A store starts disabled, so the tests enable it before they expect
 * frames. Small limits let a few calls reach eviction, and snapshots show the outcome through
 * cursor, firstSequence and dropped.
 */
import { expect, onTestFinished, test } from 'vitest'
import { startGateway } from '../../../../sandbox/core/gateway-fixture'
import { exchangeWithCore } from '../socket/exchange'
import { connectRequest } from '../socket/gateway-frames'
import { createLocalCoreWebSocket } from '../socket/local-core-socket'
import { redactText, sanitize } from './redaction'
import { createStore, observeSocket } from './store'

// The word boundary before Bearer spares the second row. A Cookie header is hidden whole, up to
// the line's end or the closing quote, because it holds several values.
test.each([
  ['Authorization: bearer abc.def, next', 'Authorization: Bearer [REDACTED], next'],
  ['forbearer of news', 'forbearer of news'],
  ['?token=abc&x=1', '?token=[REDACTED]&x=1'],
  ["X-API_KEY : 'abc' rest", "X-API_KEY : '[REDACTED]' rest"],
  ['{"refresh_token":"abc","n":1}', '{"refresh_token":"[REDACTED]","n":1}'],
  ['{\\"password\\": \\"abc\\"}', '{\\"password\\": \\"[REDACTED]"}'],
  ['Cookie: Q=aa; x="y"; T=bb\nHost: a', 'Cookie: [REDACTED]\nHost: a'],
  ['{"Cookie":"Q=aa; T=bb","n":1}', '{"Cookie":"[REDACTED]","n":1}'],
  ["curl -H 'cookie: Q=aa; T=bb' url", "curl -H 'cookie: [REDACTED]' url"],
])('redacts the text %s', (text, redacted) => {
  expect(redactText(text)).toBe(redacted)
})

test('redacts members by their name, and hides what it cannot look through', () => {
  // The name author contains auth, so its whole object is replaced, and even a number or null is
  // hidden under a matching name. Without a type the frame counts as json, and event serves as the
  // method.
  const frame = {
    id: 7,
    event: 'e',
    list: [{ author: { a: 1 }, privateKey: 1, 'x-api-key': null }],
  }
  const hidden = '[REDACTED]'
  expect(sanitize(JSON.stringify(frame))).toEqual({
    bytes: JSON.stringify(frame).length,
    raw: JSON.stringify({
      ...frame,
      list: [{ author: hidden, privateKey: hidden, 'x-api-key': hidden }],
    }),
    type: 'json',
    method: 'e',
    requestId: '7',
  })

  // The string inside n brackets is reached at depth n: 24 is still looked through, 25 gives the
  // notice.
  const nested = (depth: number) => sanitize(`${'['.repeat(depth)}"x"${']'.repeat(depth)}`).raw
  expect(nested(24)).toContain('"x"')
  expect(nested(25)).toContain('[深层内容已省略]')
  // Two characters of three bytes each and four of one byte make 10.
  expect(sanitize('密码 abc')).toEqual({ bytes: 10, raw: '[非 JSON 消息内容已隐藏]', type: 'text' })
  expect(sanitize(JSON.stringify('x'.repeat(2 ** 21))).raw).toBe('[超大消息内容已隐藏]')
})

test('records a real exchange only while enabled, signed and without its secrets', async () => {
  const gateway = await startGateway()
  onTestFinished(gateway.close)
  const store = createStore()
  const talk = async () => {
    const socket = createLocalCoreWebSocket(gateway.address, {
      readToken: gateway.readToken,
      observeSocket: (socket, url) => observeSocket(store, socket, url),
    })
    await exchangeWithCore(socket, [connectRequest('a')], { timeoutMs: 30_000 })
    // The closed state expected below needs the socket's close event to have passed.
    await new Promise(resolve => socket.on('close', resolve))
  }

  // While disabled, the connection is dropped on closing and its frames take no sequence, hence
  // cursor 0. It did use up id 1, so the next one is 2.
  await talk()
  expect(store.snapshot()).toMatchObject({ cursor: 0, connections: [], messages: [] })

  store.setEnabled(true)
  await talk()
  const { connections, messages } = store.snapshot()!
  expect(connections).toMatchObject([{ id: '2', state: 'closed', wasClean: true }])
  expect(messages).toMatchObject([
    { direction: 'receive', raw: expect.stringContaining('"nonce":"[REDACTED]"') },
    { direction: 'send', method: 'connect', raw: expect.stringContaining('"auth":"[REDACTED]"') },
    { direction: 'receive', type: 'res', requestId: 'a' },
  ])

  store.setEnabled(false)
  // Three frames were recorded, so the emptied store names 4 as its first sequence.
  expect(store.snapshot()).toMatchObject({ firstSequence: 4, connections: [], totalBytes: 0 })
})

test('evicts the oldest frames by count, and gives a reader only what is new', () => {
  const store = createStore({ messages: 2, connections: 1 })
  store.setEnabled(true)
  for (const frame of ['1', '22', '333']) store.record('1', 'send', frame)

  const all = store.snapshot()!
  expect(all).toMatchObject({ cursor: 3, firstSequence: 2, dropped: 1 })
  expect(all.totalBytes).toBe(all.messages[0]!.storageBytes + all.messages[1]!.storageBytes)
  // The revision is unchanged, so there is nothing to report; the next frame raises it, and only
  // that frame lies above the cursor.
  expect(store.snapshot(all.cursor, all.revision)).toBeNull()
  store.record('1', 'send', '4')
  expect(store.snapshot(all.cursor, all.revision)?.messages).toMatchObject([{ raw: '4' }])
})

test('evicts by size long before the count is reached', () => {
  const store = createStore()
  store.setEnabled(true)
  const file = JSON.stringify('x'.repeat(1_000_000))
  // Each stored frame takes a little over 1,000,000 bytes, so 33 fit into 33,554,432 and 7 of the
  // 40 are evicted.
  for (let frame = 0; frame < 40; frame++) store.record('1', 'receive', file)
  const { totalBytes, dropped, firstSequence } = store.snapshot()!
  expect(totalBytes).toBeLessThanOrEqual(32 * 2 ** 20)
  expect([dropped, firstSequence]).toEqual([7, 8])
})

test('a full table of connections makes room only at the cost of closed ones', () => {
  const store = createStore({ messages: 1, connections: 2 })
  store.setEnabled(true)
  // Both places are held by live connections, so the third gets null. Once 2 is closed, its place
  // goes to the next.
  expect([store.track('a'), store.track('b'), store.track('c')]).toEqual(['1', '2', null])
  store.state('2', 'closed', {})
  store.track('d')
  expect(store.snapshot()?.connections.map(({ url }) => url)).toEqual(['a', 'd'])
})
