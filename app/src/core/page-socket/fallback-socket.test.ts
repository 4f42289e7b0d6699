import vm from 'node:vm'
import { beforeEach, expect, test, vi } from 'vitest'
import { createVudeWsShimModule } from './fallback-socket.page'

const CLOUD = 'wss://cloud.example/api/vude/ws'
const VM = `n${'ab'.repeat(16)}`

beforeEach(() => {
  vi.useFakeTimers()
  return () => vi.useRealTimers()
})

/** Run from its text alone, as in a page. */
function loadShim(): ReturnType<typeof createVudeWsShimModule> {
  const page = { URL, performance, EventTarget, Event, MessageEvent, CloseEvent, DOMException }
  const scope = { ...page, setTimeout, clearTimeout }
  return vm.runInNewContext(`(${createVudeWsShimModule})`, scope)(['work.example'])
}

function openPage() {
  const shim = loadShim()
  const circuit = shim.createFallbackCircuit()
  const connections: Connection[] = []
  const log: string[] = []

  class Connection extends EventTarget {
    readyState = 0
    bufferedAmount = 0
    protocol = ''
    extensions = ''
    binaryType = 'blob'
    send = vi.fn()
    close = vi.fn()
    side: string
    constructor(url?: string) {
      super()
      this.side = url ? 'cloud' : 'local'
      connections.push(this)
    }
    open = () => this.dispatchEvent(new Event('open'))
    end = (code: number) => this.dispatchEvent(new CloseEvent('close', { code }))
    fail() {
      this.dispatchEvent(new Event('error'))
      this.end(1006)
    }
  }

  function connect(preferLocal: unknown = false) {
    const socket = shim.createVudeFallbackSocket({
      cloudUrl: CLOUD,
      protocols: ['gateway', 'ticket.secret'],
      localUrl: 'ws://core',
      CloudSocket: Connection,
      createLocalWebSocket: () => new Connection(),
      anchor: WebSocket,
      circuit,
      preferLocal: () => preferLocal,
      log: line => log.push(line),
    })
    const seen: string[] = []
    for (const type of ['open', 'message', 'error', 'close']) {
      socket.addEventListener(type, () => seen.push(type))
    }
    return Object.assign(socket, { seen })
  }

  const sides = () => connections.map(({ side }) => side)
  return { connect, circuit, connections, log, sides, last: () => connections.at(-1)! }
}

test.each([
  [CLOUD, true],
  ['wss://any.example/prefix/api/vude/v12/ws?vm_id=1', true],
  [`wss://${VM.toUpperCase()}.work.example`, true],
  [`${CLOUD}/`, false],
  ['ws://cloud.example/api/vude/ws', false],
  ['wss://localhost/api/vude/ws', false],
  ['wss://[::1]/api/vude/ws', false],
  ['wss://work.example/', false],
  [`wss://${VM}.work.example.other/`, false],
  [`wss://p${VM.slice(1)}.work.example/`, false],
  ['nonsense', false],
])('%s is a gateway: %s', (url, isGateway) => {
  expect(loadShim().isCloudVudeWs(url)).toBe(isGateway)
})

test.each([
  [false, ['cloud', 'local'], 'gateway'],
  ['truthy', ['cloud', 'local'], 'gateway'],
  [true, ['local', 'cloud'], 'negotiated'],
])('with preferLocal %s the page sees nothing of the first failure', (prefer, sides, protocol) => {
  const page = openPage()
  const socket = page.connect(prefer)
  socket.binaryType = 'arraybuffer'
  const first = page.last()
  first.fail()
  first.dispatchEvent(new MessageEvent('message'))
  Object.assign(page.last(), { protocol: 'negotiated' }).open()
  socket.send('hello')

  expect(page.sides()).toEqual(sides)
  expect(socket).toMatchObject({ seen: ['open'], readyState: 1, protocol })
  expect(page.last().binaryType).toBe('arraybuffer')
  expect(page.last().send).toHaveBeenCalledWith('hello')
  expect(page.log.join()).not.toContain('secret')
})

test('when both sides fail, each new socket of the page waits twice as long', () => {
  const page = openPage()
  for (const cooldown of [0, 1000, 2000, 4000, 8000, 16_000, 30_000, 30_000]) {
    page.connections.length = 0
    const socket = page.connect(cooldown > 0)
    if (cooldown) {
      vi.setSystemTime(0) // the clock is set back
      vi.advanceTimersByTime(cooldown - 1)
      expect(page.sides()).toEqual([])
      vi.advanceTimersByTime(1)
    }
    page.last().fail()
    page.last().fail()
    expect(page.sides()).toEqual(['cloud', 'local'])
    expect(socket.seen).toEqual(['error', 'close'])
  }
})

test('a socket does not fall back to a core that has just failed another one', () => {
  const page = openPage()
  const socket = page.connect()
  const cloud = page.last()
  page.connect(true)
  page.last().fail()
  cloud.fail()
  expect(socket.seen).toEqual(['error', 'close'])
  expect(page.sides()).toEqual(['cloud', 'local', 'cloud'])
})

test.each([
  { openMs: 4999, code: 1000, byPage: false, nextCooldown: 4000 },
  { openMs: 4999, code: 1000, byPage: true, nextCooldown: 2000 },
  { openMs: 5000, code: 1000, byPage: false, nextCooldown: 1000 },
  { openMs: 5000, code: 1011, byPage: false, nextCooldown: 2000 },
])('after one failure, a local connection that ends so: %o', example => {
  const page = openPage()
  vi.advanceTimersByTime(page.circuit.recordFailure())
  const socket = page.connect(true)
  page.last().open()
  vi.advanceTimersByTime(example.openMs)
  if (example.byPage) socket.close()
  page.last().end(example.code)
  vi.runAllTimers()
  expect(page.circuit.recordFailure()).toBe(example.nextCooldown)
})

test('a socket that is closed while it waits for the cooldown closes once and connects nowhere', () => {
  const page = openPage()
  page.circuit.recordFailure()
  const socket = page.connect()
  expect(() => socket.send('early')).toThrow('not open')
  socket.close()
  socket.close()
  vi.runAllTimers()
  expect(socket).toMatchObject({ seen: ['close'], readyState: 3 })
  expect(page.sides()).toEqual([])
})

test('a close with a code that the connection refuses still closes it, and is no cause to fall back', () => {
  const page = openPage()
  const socket = page.connect()
  page.last().close.mockImplementationOnce(() => {
    throw new Error('InvalidAccessError')
  })
  socket.close(1008, 'policy')
  expect(page.last().close.mock.calls).toEqual([[1008, 'policy'], []])
  page.last().fail()
  expect(page.sides()).toEqual(['cloud'])
})

test('a handler slot holds one function', () => {
  const page = openPage()
  const socket = page.connect() as unknown as WebSocket
  const [replaced, handler] = [vi.fn(), vi.fn()]
  socket.onopen = replaced
  socket.onopen = handler
  socket.onerror = 'text' as never
  page.last().open()
  expect([replaced.mock.calls.length, handler.mock.calls.length]).toEqual([0, 1])
  expect([socket.onopen, socket.onerror]).toEqual([handler, null])
})
