import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { lazy } from '../../lib/lazy'
import { createSmallWindowLaunchController } from './launch-controller'
import { createQuickChatRequests } from './launch-requests'

const FILES = { forFileAttach: true }
const settle = (ms = 0) => vi.advanceTimersByTimeAsync(ms)

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

function setUp() {
  const done: string[] = []
  const signals: AbortSignal[] = []
  const world = {
    state: 'signed_out',
    hasContext: false,
    running: undefined as PromiseWithResolvers<void> | undefined,
    whileProbing() {},
    openEntry: (): object => ({ ok: true }),
    openLogin() {},
  }
  const controller = createSmallWindowLaunchController({
    async probeAuthState() {
      world.whileProbing()
      return world
    },
    async openLogin({ signal }) {
      done.push('login')
      signals.push(signal)
      world.openLogin()
    },
    isImportPending: () => !!world.running,
    waitForImport: () => world.running!.promise,
    isContextReady: () => world.hasContext,
    isAnonymousEntryAvailable: () => true,
    openEntry({ forFileAttach }) {
      done.push(forFileAttach ? 'work' : 'entry')
      return world.openEntry() as never
    },
    cancelEntry: () => done.push('withdrawn'),
    log() {},
  })
  return { controller, done, signals, world }
}

test('an import that arrives during the check is waited for, and the window then opens by itself', async () => {
  const { controller, done, world } = setUp()
  const running = Promise.withResolvers<void>()
  world.whileProbing = () => Object.assign(world, { running, whileProbing() {} })
  expect(await controller.request()).toEqual({ ok: true, value: 'pending' })
  await settle(29_000)
  expect(done).toEqual([])
  world.running = undefined
  running.reject()
  await settle(60_000)
  expect(done).toEqual(['entry'])
})

test('files ask a signed-out user for the login, again with each launch, and open once the context is there', async () => {
  const { controller, done, signals, world } = setUp()
  await controller.request(FILES)
  await controller.refresh()
  await controller.request()
  expect(done).toEqual(['login', 'login'])
  Object.assign(world, { state: 'candidate', hasContext: true })
  await Promise.all([controller.refresh(), controller.refresh()])
  await settle()
  expect([done.slice(2), signals[0]!.aborted]).toEqual([['work'], true])
})

test('cookies without a context bring up the login only after 30 s, and again when that prompt has failed', async () => {
  const { controller, done, world } = setUp()
  Object.assign(world, { state: 'candidate', openLogin: () => expect.unreachable() })
  await controller.request(FILES)
  await settle(29_999)
  expect(done).toEqual([])
  await settle(1)
  await controller.refresh()
  expect(done).toEqual(['login', 'login'])
})

test('files that come while the plain window opens get the work surface too', async () => {
  const { controller, done, world } = setUp()
  Object.assign(world, { state: 'candidate', hasContext: true })
  world.openEntry = () => {
    if (done.length === 1) void controller.request(FILES)
    return { ok: true }
  }
  await controller.request()
  await settle()
  expect(done).toEqual(['entry', 'work'])
})

test.each([
  ['queues', () => ({ ok: true, value: 'pending' })],
  ['refuses', () => ({ ok: false, code: 'DISABLED' })],
  ['throws at', () => expect.unreachable()],
])('when the ball %s the request, only the controller keeps it', async (_name, openEntry) => {
  const { controller, done, signals, world } = setUp()
  world.openEntry = openEntry
  await controller.request()
  expect([done, signals[0]!.aborted]).toEqual([['entry', 'withdrawn', 'login'], false])
  world.openEntry = () => ({ ok: true })
  await controller.refresh()
  expect(done.at(-1)).toBe('entry')
})

test('a check that is cancelled shows nothing, and nothing is taken after the disposal', async () => {
  const { controller, done } = setUp()
  void controller.request(FILES)
  controller.dispose()
  await settle(60_000)
  expect([done, await controller.request()]).toEqual([[], { ok: false, code: 'UNAVAILABLE' }])
})

test.each([
  [{}, false, []],
  [{}, true, ['login']],
  [{ preserveSmallWindowLaunch: true }, false, ['login']],
])(
  'an early launch, then the main window with %o (files wait: %s), leads to %o',
  async (request, hasFiles, expected) => {
    const { controller, done } = setUp()
    const requests = createQuickChatRequests({
      platform: 'win32',
      hasQuickChatFiles: () => hasFiles,
    })
    requests.requestSmallWindowLaunch(FILES)
    requests.requestSmallWindowLaunch()
    requests.onMainWindowRequested(request)
    requests.initializeSmallWindowLaunch({
      coordinator: lazy(() => controller),
      cancelPendingEntry() {},
    })
    await settle()
    expect(done).toEqual(expected)
  },
)
