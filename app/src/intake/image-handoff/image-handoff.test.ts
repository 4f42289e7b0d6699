/*
 * Exercises the intake from page context to entry binding against event emitters that play
 * Electron's window and its contents, and checks the address, cookie and timer helpers on their
 * own. Host tests send a context through the real host and binding, fire navigation events, then
 * compare the entry address with an ordered log of what the controller was told. The ball's answer
 * and the main window can be swapped in mid-test, because the host asks for them anew. Steps that
 * end a binding queue their revocation, so tests await the host's disposal before reading the
 * log's end.
 */
import { EventEmitter } from 'node:events'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createStableAuthRefresh, probeImageHandoffAuthState } from './auth-state'
import { createImageHandoffHost } from './host'
import { inspectTrustedWorkSource, sameUnderlyingFrame } from './work-source'

/**
 * Thirty-two characters. The first "ab" in WORK lies in this part, so replacing it with "cd" gives
 * an address of the same form but with another source key.
 */
const VM = 'ab'.repeat(16)
const WORK = `https://n${VM}.work.orvodesk.test`
const ANN = { userId: 'ann' }

// An accepted address yields its lower-case origin, a bar and the device part, whatever the path.
// The local address counts only if it matches the configured one, port included: 5173 passes and
// 5174 doesn't. Plain http, another prefix letter, an extra label and unparsable text are refused.
test.each([
  [`${WORK.toUpperCase()}/chat`, `${WORK}|${VM}`],
  [`https://c${VM}.vm.orvodesk.test`, `https://c${VM}.vm.orvodesk.test|${VM}`],
  ['http://[::1]:5173/chat', 'local|http://[::1]:5173'],
  ['http://[::1]:5174/', undefined],
  [WORK.replace('https', 'http'), undefined],
  [`https://p${VM}.work.orvodesk.test`, undefined],
  [`https://n${VM}.other.work.orvodesk.test`, undefined],
  ['no address', undefined],
])('%s is the work source %s', (url, sourceKey) => {
  // The spaces and the final slash show that the setting is normalised before it is compared.
  const env = { ORVO_CLOUD_ENTRY_URL: ' http://[::1]:5173/ ' }
  expect(inspectTrustedWorkSource(url, env)?.sourceKey).toBe(sourceKey)
})

// Equal tree node ids decide even when the process differs. If one side lacks that id, process and
// routing ids must both match; a process id alone proves nothing, and a destroyed frame matches no
// other.
test.each([
  [{ frameTreeNodeId: 1, processId: 1 }, { frameTreeNodeId: 1, processId: 2 }, true],
  [{ processId: 1, routingId: 2 }, { frameTreeNodeId: 1, processId: 1, routingId: 2 }, true],
  [{ processId: 1 }, { processId: 1 }, false],
  [{ frameTreeNodeId: 1, isDestroyed: () => true }, { frameTreeNodeId: 1 }, false],
])('%o and %o are one frame: %s', (left, right, isSame) => {
  expect(sameUnderlyingFrame(left, right)).toBe(isSame)
})

/** A main window whose work frame lies in the top frame, beside another one. */
function setUp() {
  // The index serves as both tree node and process id, so top is 0, work is 1 and other is 2. The
  // shared routing id therefore never identifies a frame by itself.
  const [top, work, other] = ['https://work.orvodesk.test/', `${WORK}/`, 'https://velk.test/'].map(
    (url, id) => ({
      url,
      frameTreeNodeId: id,
      processId: id,
      routingId: 1,
      isDestroyed: () => false,
    }),
  )
  const frames = { top: top!, work: work!, other: other! }
  const mainFrame = { framesInSubtree: Object.values(frames) }
  const contents = Object.assign(new EventEmitter(), { mainFrame, isDestroyed: () => false })
  const win = Object.assign(new EventEmitter(), { webContents: contents, isDestroyed: () => false })
  // Calls to the controller in order: "revoked" for a null binding, the entry's key or "no entry"
  // for a host state, and "cleared".
  const told: unknown[] = []
  const world = { win, ballAnswer: (): object => ({ ok: true }) }
  const ball = async () => world.ballAnswer() as never
  const host = createImageHandoffHost({
    getMainWindow: () => world.win as never,
    getFloatingBallController: () => ({
      setContext: ball,
      clearContext: ball,
      getViewState: () => ({}) as never,
    }),
    getImageHandoffController: () => ({
      updateEntryBinding: () => told.push('revoked'),
      updateHostState: (_state, { entryBinding }) => told.push(entryBinding?.key ?? 'no entry'),
      clearHostContext: () => told.push('cleared'),
    }),
  })
  // Only the start of a navigation. Without one of the commit events that reload adds, the binding
  // must survive it.
  const start = (frame: typeof frames.top) =>
    contents.emit('did-start-navigation', { url: frame.url, isMainFrame: frame === top, frame })

  return {
    ...frames,
    contents,
    host,
    start,
    told,
    world,
    // The spread copies the address as it is at this moment, while the frame in the window's tree
    // stays live. The binding compares the two.
    setContext: (context = ANN, frame = frames.work) =>
      host.setContext(context, { ...frame, frame, contents } as never),
    /** The frame keeps its ids, which it may: only the event tells of the new document. */
    reload(frame: typeof frames.top) {
      start(frame)
      // The start event goes first because it alone carries the frame object; the commit events
      // name a subframe only by its process and routing ids.
      if (frame === top) contents.emit('did-navigate', {}, frame.url)
      else contents.emit('did-frame-navigate', {}, frame.url, 200, '', false, frame.processId, 1)
    },
    moveInPage(url: string) {
      // Changed before the event, since the binding reads the frame's current address while
      // handling it.
      frames.work.url = url
      contents.emit('did-navigate-in-page', {}, url, false)
    },
  }
}

type Scene = ReturnType<typeof setUp>

test('the same frame and user keep their binding; another user or an untrusted frame ends it', async () => {
  const { setContext, host, other, told } = setUp()
  await setContext()
  const first = host.getEntryBinding()!
  await setContext({ userId: ' ann ' })
  await setContext({ userId: 'bob' })
  expect(first.isValid()).toBe(false)
  expect(await setContext(ANN, other)).toEqual({ ok: true })
  // The padded " ann " is trimmed to the same user, so entry-1 is reported again without a
  // revocation. Bob gets entry-2 after one. The untrusted frame yields no candidate, yet the ball
  // still takes the context.
  expect(told).toEqual([
    'revoked',
    'entry-1',
    'entry-1',
    'revoked',
    'entry-2',
    'revoked',
    'no entry',
  ])
  expect(host.getEntryUrl()).toBeNull()
})

test.each<[string, (scene: Scene) => unknown, string | null]>([
  [
    'a download link',
    ({ start, top, contents }) => start(top) && contents.emit('did-stop-loading'),
    `${WORK}/`,
  ],
  ['a move within the page', ({ moveInPage }) => moveInPage(`${WORK}/chat`), `${WORK}/chat`],
  ["another frame's reload", ({ reload, other }) => reload(other), `${WORK}/`],
  ['a move to another device', ({ moveInPage }) => moveInPage(WORK.replace('ab', 'cd')), null],
  ["the work frame's reload", ({ reload, work }) => reload(work), null],
  ["the top frame's reload", ({ reload, top }) => reload(top), null],
  ['a crash', ({ contents }) => contents.emit('render-process-gone'), null],
  ['closing the window', ({ world }) => world.win.emit('closed'), null],
  ['a new main window', ({ world }) => Object.assign(world, { win: {} }), null],
])('after %s the entry is at $2', async (_name, happen, url) => {
  const scene = setUp()
  await scene.setContext()
  happen(scene)
  // When the main window is swapped no event fires. This very read finds the binding dead and ends
  // it, which queues the revocation that dispose then waits for.
  expect(scene.host.getEntryUrl()).toBe(url)
  await scene.host.dispose()
  // The first two entries, "revoked" and "entry-1", come from the setup's own context.
  expect(scene.told.slice(2)).toEqual(url ? [] : ['revoked'])
  expect(scene.contents.listenerCount('destroyed')).toBe(0)
})

test("the account's last address outlasts its page, until it signs out or another account comes", async () => {
  const { setContext, host, reload, top, other } = setUp()
  await setContext()
  reload(top)
  expect([host.getEntryUrl(), host.getLastEntryUrl()]).toEqual([null, `${WORK}/`])
  await host.clearContext()
  // An untrusted frame supplies no new address but doesn't erase the old one while the user is the
  // same. Bob's context, from the same frame, does.
  await setContext(ANN, other)
  expect(host.getLastEntryUrl()).toBe(`${WORK}/`)
  await setContext({ userId: 'bob' }, other)
  expect(host.getLastEntryUrl()).toBeNull()
  await setContext()
  await host.clearContext({ signedOut: true })
  expect(host.getLastEntryUrl()).toBeNull()
})

// The first code means the ball holds the context, so the address is kept for quick chat although
// nothing is bound. With NOT_READY the context wasn't taken. The single "revoked" is sent before
// the ball is asked.
test.each([
  ['CLIPBOARD_UNAVAILABLE', `${WORK}/`],
  ['NOT_READY', null],
])('a ball that answers %s leaves quick chat the address %s', async (code, address) => {
  const { setContext, host, world, told } = setUp()
  world.ballAnswer = () => ({ ok: false, code })
  await setContext()
  expect([host.getLastEntryUrl(), host.getEntryBinding(), told]).toEqual([
    address,
    null,
    ['revoked'],
  ])
})

test('a frame is the entry while the ball takes its context, and is not bound if it has navigated by then', async () => {
  const { setContext, host, world, reload, work, told } = setUp()
  world.ballAnswer = () => {
    // No binding is active yet, so this address can only come from the pending candidate. The
    // reload that follows invalidates it before the commit.
    told.push(host.getEntryUrl())
    reload(work)
    return { ok: true }
  }
  await setContext()
  expect(told).toEqual(['revoked', `${WORK}/`, 'no entry'])
})

test('the end of the old binding does not revoke the one that was queued before it', async () => {
  const { setContext, host, told, work, other, reload } = setUp()
  await setContext()
  // Now trusted and with the same source key as the work frame, but a different frame, so it needs
  // a binding of its own.
  other.url = `${WORK}/second`
  const second = setContext(ANN, other)
  reload(work)
  await second
  await host.dispose()
  expect(told.at(-1)).toBe('entry-2')
})

test('what the ball refuses binds nothing and clears nothing', async () => {
  const { setContext, host, world, told } = setUp()
  await setContext()
  world.ballAnswer = () => ({ ok: false, code: 'UNAVAILABLE' })
  expect(await host.clearContext()).toEqual(await setContext())
  // clearContext ends the binding before it asks the ball, hence the null address; the refusal
  // only stops "cleared" from being sent. The last "revoked" belongs to the refused setContext.
  expect([host.getEntryUrl(), told]).toEqual([null, ['revoked', 'entry-1', 'revoked']])
  await host.dispose()
  expect(await setContext()).toEqual({ ok: false, code: 'NOT_READY' })
})

test('a login is both cookies on our own domains, in any order', async () => {
  const probe = (...cookies: object[]) =>
    probeImageHandoffAuthState({ get: async () => cookies as never })
  const Q = { name: 'Q', domain: '.Orvodesk.test', path: '/', value: 'q' }
  const T = { ...Q, name: 'T', domain: 'work.orvodesk.test' }
  const login = await probe(Q, T)
  expect(login).toEqual({
    state: 'candidate',
    authFingerprint: expect.stringMatching(/^[0-9a-f]{64}$/),
  })
  // Order and unrelated cookies leave the fingerprint alone, but a second T on the parent domain
  // changes it.
  expect(await probe(T, Q, { ...Q, name: 'theme' })).toEqual(login)
  expect(await probe(Q, T, { ...Q, name: 'T' })).not.toEqual(login)
  for (const change of [{ value: '' }, { domain: '.velk.test' }])
    expect(await probe(T, { ...Q, ...change })).toEqual({
      state: 'signed_out',
      authFingerprint: '',
    })
  // A failed read is "unknown", not "signed_out", so an error isn't mistaken for a logout.
  expect((await probeImageHandoffAuthState({ get: () => Promise.reject() })).state).toBe('unknown')
})

test('a burst of cookie changes causes one refresh, after the last', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const refresh = vi.fn(() => Promise.reject(new Error('ignored')))
  const { schedule, dispose } = createStableAuthRefresh(refresh)
  // Each call restarts the 350 ms wait: three rounds of 349 ms pass without a refresh, and one
  // more millisecond after the last brings it.
  for (let change = 0; change < 3; change++) {
    schedule()
    vi.advanceTimersByTime(349)
  }
  expect(refresh).not.toHaveBeenCalled()
  vi.advanceTimersByTime(1)
  // Scheduling after disposal must do nothing, so the count stays at one even when all timers are
  // run.
  dispose()
  schedule()
  vi.runAllTimers()
  expect(refresh).toHaveBeenCalledOnce()
})
