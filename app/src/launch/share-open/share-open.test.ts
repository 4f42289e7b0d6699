/*
 * Follows a shared card from the launch arguments to the page's callback. The first half feeds
 * links to the parser and expects the card, a refusal code or nothing. The second half sends cards
 * through a fake port on a fake clock and reads what the receiver told back, or how often it
 * called the page. Both halves build their input from one valid card and override single fields.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { createPagePort } from '../delivery/page-port.fixture'
import { parseShareOpenLaunchIntent } from './share-link'
import { installDesktopShareOpenPageBridge } from './share-open-receiver'

const shareId = `t${'a1'.repeat(10)}`
const ORIGIN = `https://${shareId}.work.orvodesk.test`
const CARD = { shareId, title: '周报 1+1', url: `${ORIGIN}/`, source: 'share_file' }
/**
 * Later spreads win, so `fields` can replace `v` or a card field, and a key unknown to the card is
 * appended to the query.
 */
const link = (fields = {}, start = 'orvodesk://router/vude/share') =>
  `${start}?${new URLSearchParams({ v: '1', ...CARD, ...fields })}`

test.each([
  ['as it is', link()],
  [
    'in capitals, with blanks and an empty fragment',
    ` ${link({}, 'ORVODESK://Router/VUDE/Share')}# `,
  ],
  ['with another form of its address', link({ url: `${ORIGIN.toUpperCase()}.:443` })],
  ['with a padded title', link({ title: ` ${CARD.title}\n` })],
])('a share link %s gives the card', (_, text) => {
  expect(parseShareOpenLaunchIntent(['app', text])).toEqual({ ok: true, payload: CARD })
})

// Several links carry two faults, and the expected code pins which check comes first: version '2'
// with an empty shareId is UNSUPPORTED_VERSION. The scheme and its colon take 9 characters, so
// 4088 more make 4097, one above the limit.
test.each<[string | undefined, ...string[]]>([
  [undefined, link({}, 'orvodesk://router/vude/history')],
  [undefined, 'orvodesk://[/vude/share'],
  ['DEEPLINK_TOO_LONG', `orvodesk:${'x'.repeat(4088)}`],
  ['INVALID_DEEPLINK', `${link({ more: '' })}#x`],
  ['UNSUPPORTED_QUERY_FIELD', link({ Title: 'x', v: '2' })],
  ['INVALID_QUERY_FIELD', `${link({ v: '2' })}&title=x`],
  ['UNSUPPORTED_VERSION', link({ v: '2', shareId: '' })],
  ['INVALID_SHARE_ID', link({ shareId: shareId.toUpperCase(), title: '' })],
  ['INVALID_TITLE', link({ title: ' ', source: '' })],
  ['INVALID_TITLE', link({ title: 'a\tb' })],
  ['INVALID_TITLE', link({ title: 'x'.repeat(201) })],
  ['INVALID_SOURCE', link({ title: 'x'.repeat(200), source: 'other', url: '' })],
  ['INVALID_SHARE_URL', link({ url: 'nowhere' })],
  ['INVALID_SHARE_URL', link({ url: `${ORIGIN}:8443/` })],
  ['INVALID_SHARE_URL', link({ url: ORIGIN.replace('https', 'http') })],
  ['INVALID_SHARE_URL', link({ url: ORIGIN.replace('//', '//user@') })],
  ['SHARE_ID_MISMATCH', link({ url: `${ORIGIN}./x` })],
  ['SHARE_ID_MISMATCH', link({ url: `${ORIGIN}.other.test/` })],
  ['MULTIPLE_SHARE_DEEPLINKS', link(), `orvodesk:${'x'.repeat(4088)}`],
])('link %$ is refused with %s', (error, ...argv) => {
  expect(parseShareOpenLaunchIntent(argv)).toEqual(error && { ok: false, error })
})

function startReceiver() {
  vi.useFakeTimers()
  // Registered before the receiver exists, so real timers return even when the test fails.
  onTestFinished(() => void vi.useRealTimers())
  const { port, told, send } = createPagePort()
  const page = { isReady: vi.fn(() => true), deliver: vi.fn(async (_card: object) => {}) }
  installDesktopShareOpenPageBridge({ port, getDelivery: () => page })
  return {
    page,
    told,
    send: (deliveryId: string, fields = {}) => send({ ...CARD, deliveryId, ...fields }),
  }
}

test('a card waits for the callback, is offered until it is placed, and is then only acknowledged again', async () => {
  const { page, told, send } = startReceiver()
  // Three attempts are needed for a: the page is not ready, then the callback rejects, then it
  // succeeds. The two retries of 250 ms fit into the 500 ms below.
  page.isReady.mockReturnValueOnce(false)
  page.deliver.mockRejectedValueOnce(new Error())
  for (const id of 'aab') send(id)
  await vi.advanceTimersByTimeAsync(500)
  send('a')
  expect(told).toEqual([
    ...['received a', 'received b', 'callback-start a', 'callback-failed a CALLBACK_REJECTED'],
    ...['callback-start a', 'ACK a', 'callback-finished a', 'ACK a'],
  ])
  await vi.advanceTimersByTimeAsync(250)
  expect(page.deliver).toHaveBeenLastCalledWith({ ...CARD, deliveryId: 'b' })
})

test('the last 256 cards are remembered', async () => {
  const { page, send } = startReceiver()
  // Ids 0 to 256 make 257 deliveries, and the last pushes 0 out of memory. Sending 1 again
  // delivers nothing, sending 0 again does, hence 258.
  for (const id of [...Array(257).keys(), 1, 0]) {
    send(`${id}`)
    await vi.advanceTimersByTimeAsync(0)
  }
  expect(page.deliver).toHaveBeenCalledTimes(258)
})

// The first id is one character over the limit of 160, yet it is still acknowledged in full.
test.each([
  ['x'.repeat(161), {}],
  ['a', { shareId: ` ${shareId}` }],
  ['a', { url: 'https://other.test/' }],
  ['', {}],
])('invalid card %$ never reaches the page, and is acknowledged if it has an id', (id, fields) => {
  const { told, send } = startReceiver()
  send(id, fields)
  expect(told).toEqual(
    id
      ? [`invalid-payload ${id} INVALID_PAYLOAD`, `ACK ${id}`]
      : ['invalid-payload INVALID_PAYLOAD'],
  )
})
