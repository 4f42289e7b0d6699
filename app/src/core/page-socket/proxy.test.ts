/** The proxy between played frames and a real gateway. */
import { EventEmitter } from 'node:events'
import { afterAll, expect, onTestFinished, test, vi } from 'vitest'
import { startGateway } from '../../../../sandbox/core/gateway-fixture'
import { createMessageHandlers } from '../../lib/message-handlers'
import { createLocalCoreWebSocket } from '../socket/local-core-socket'
import type { SocketRecord } from './channels'
import { registerLocalCoreWsProxy } from './proxy'

const started = startGateway()
afterAll(async () => (await started).close())

const CLOSED = { type: 'close', code: 1000, reason: '', wasClean: true }
const REFUSED = [{ type: 'error' }, { type: 'close', code: 1006, wasClean: false }]

async function openPage(host = '127.0.0.1') {
  const gateway = await started
  const ipcMain = new EventEmitter()
  const sockets: ReturnType<typeof createLocalCoreWebSocket>[] = []
  onTestFinished(
    registerLocalCoreWsProxy(createMessageHandlers(ipcMain as never), {
      address: { ...gateway.address, host },
      createSocket(address) {
        sockets.push(createLocalCoreWebSocket(address, { readToken: gateway.readToken }))
        return sockets.at(-1)!
      },
    }),
  )
  const frames: object[] = []
  const contents = Object.assign(new EventEmitter(), {
    isDestroyed: () => false,
    mainFrame: { framesInSubtree: frames },
    send: vi.fn(),
  })

  function addFrame(url = 'https://work.orvodesk.test/') {
    const got: SocketRecord[] = []
    const place = frames.length + 1
    const frame = {
      url,
      processId: 7,
      routingId: place,
      frameTreeNodeId: place,
      detached: false,
      isDestroyed: (): boolean => false,
      send: (_channel: string, record: SocketRecord) => void got.push(record),
      got,
      post(action: string, id = 'a', data?: unknown): void {
        const event = { sender: contents, senderFrame: frame }
        ipcMain.emit('local-core-ws:command', event, { id, action, data })
      },
      /** Resolves once the core's challenge has arrived. */
      async connect() {
        frame.post('open')
        await expect.poll(() => got.map(({ type }) => type)).toEqual(['open', 'message'])
        got.length = 0
      },
    }
    frames.push(frame)
    return frame
  }

  const areOpen = () => sockets.map(socket => socket.readyState <= socket.OPEN)
  return { contents, addFrame, sockets, areOpen }
}

test('a connection belongs to the frame that opened it, and that one sees one close', async () => {
  const page = await openPage()
  const [owner, other] = [page.addFrame(), page.addFrame()]
  await owner.connect()
  owner.post('open')
  other.post('send', 'a', 'rubbish')
  other.post('close')
  const params = { minProtocol: 3, maxProtocol: 3 }
  owner.post('send', 'a', JSON.stringify({ type: 'req', id: 1, method: 'connect', params }))
  await expect.poll(() => owner.got).toMatchObject([{ data: expect.stringContaining('"ok":true') }])

  await other.connect()
  owner.post('close')
  await expect.poll(() => page.sockets[0]!.readyState).toBe(3)
  expect(owner.got.slice(1)).toEqual([{ id: 'a', ...CLOSED }])
  other.post('send', 'a', 'rubbish')
  await expect.poll(() => other.got).toMatchObject([{ code: 1008, reason: 'invalid frame' }])
})

test.each([
  ['a foreign frame', 'https://elsewhere.test/', 'a'],
  ['an id with a colon', undefined, '1:a'],
  ['an id of 81 characters', undefined, 'a'.repeat(81)],
])('%s gets no socket and no answer', async (_what, url, id) => {
  const page = await openPage()
  const frame = page.addFrame(url)
  frame.post('open', id)
  expect([page.sockets, frame.got]).toEqual([[], []])
})

test.each([
  ['bytes', new Uint8Array(1)],
  ['a frame before the socket is open', 'text'],
])('sending %s closes the connection', async (_what, data) => {
  const page = await openPage()
  const frame = page.addFrame()
  frame.post('open')
  frame.post('send', 'a', data)
  expect(frame.got).toMatchObject([CLOSED])
  expect(page.areOpen()).toEqual([false])
})

test('a core on another computer is refused', async () => {
  const frame = (await openPage('192.0.2.1')).addFrame()
  frame.post('open')
  expect(frame.got).toMatchObject(REFUSED)
})

test('a page has 32 connections, and those of a removed frame do not count', async () => {
  const page = await openPage()
  const [top, child] = [page.addFrame(), page.addFrame()]
  for (let id = 0; id < 32; id++) child.post('open', String(id))
  top.post('open')
  expect(top.got.splice(0)).toMatchObject(REFUSED)
  child.isDestroyed = () => true
  await top.connect()
  expect(page.areOpen().filter(Boolean)).toHaveLength(1)
})

test.each([
  { who: 'top', how: 'commits', open: [false, false], told: [0, 0] },
  { who: 'top', how: 'is cancelled', open: [false, false], told: [1, 1] },
  { who: 'top', how: 'stays in its document', open: [true, true], told: [0, 0] },
  { who: 'child', how: 'commits', open: [true, false], told: [0, 0] },
  { who: 'child', how: 'is cancelled', open: [true, false], told: [0, 1] },
])('when a navigation of the $who frame $how', async ({ who, how, open, told }) => {
  const { contents, addFrame, areOpen } = await openPage()
  const frames = [addFrame(), addFrame()]
  for (const frame of frames) await frame.connect()
  const isMainFrame = who === 'top'
  const frame = frames[isMainFrame ? 0 : 1]!
  const isSameDocument = how === 'stays in its document'
  contents.emit('did-start-navigation', { url: frame.url, frame, isMainFrame, isSameDocument })
  // The frames keep their ids here, as they may over a reload.
  if (how === 'commits' && isMainFrame) contents.emit('did-navigate', {}, frame.url)
  if (how === 'commits')
    contents.emit('did-frame-navigate', {}, frame.url, 200, '', isMainFrame, 7, frame.routingId)
  contents.emit('did-stop-loading')
  expect(areOpen()).toEqual(open)
  expect(frames.map(({ got }) => got)).toMatchObject(told.map(count => Array(count).fill(CLOSED)))
})

test('a frame that a crash left detached is served through its page, until that is destroyed', async () => {
  const { contents, addFrame, areOpen } = await openPage()
  const frame = Object.assign(addFrame(), { detached: true })
  frame.post('open')
  await expect.poll(() => contents.send.mock.calls[0]?.[1]).toEqual({ id: 'a', type: 'open' })
  contents.emit('destroyed')
  expect([areOpen(), frame.got]).toEqual([[false], []])
})
