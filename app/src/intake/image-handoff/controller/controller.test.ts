/** Launches, takeover, controller and store together, over real folders; only the work window and the cookies are played. */
import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import { expect, onTestFinished, test, vi } from 'vitest'
import { writeHandoffRequest } from '../../../../../sandbox/image-viewer'
import type { HandoffCallbacks } from '../../../floating-ball/contracts'
import { scratchFolder } from '../../../lib/scratch-folder.fixture'
import type { AuthProbeResult } from '../auth-state'
import { createEarlyImageHandoffTakeover, createImageHandoffLaunchGate } from '../early-takeover'
import { createImageHandoffLaunches } from '../launches'
import { createImageHandoffStore } from '../store/store'
import { createHandoffTelemetry } from '../telemetry'
import { createImageHandoffController } from './controller'

const USABLE = { imageHandoffAvailable: true }
const SIGNED_OUT: AuthProbeResult = { state: 'signed_out', authFingerprint: '' }
const CANCELLED = 'failed CANCELLED'
const NO_WINDOW = 'failed WINDOW_UNAVAILABLE retryable'
const NOT_ATTACHED = 'failed ATTACHMENT_FAILED retryable'
const signedIn = (authFingerprint: string): AuthProbeResult => ({
  state: 'candidate',
  authFingerprint,
})
const binding = (key: string) => ({ key, getUrl: () => 'https://work.test/', isValid: () => true })

function setUp({ isAttached = true } = {}) {
  const tempDir = scratchFolder()
  const store = createImageHandoffStore({ tempDir })
  onTestFinished(store.dispose)
  const records: Record<string, string>[] = []
  const telemetry = createHandoffTelemetry({ send: record => records.push(record) })
  const window = { requestId: '', callbacks: {} as Required<HandoffCallbacks> }
  const options = {
    windowHost: {
      open: vi.fn((context: { requestId: string }, _entry: unknown, callbacks: object) => {
        Object.assign(window, { requestId: context.requestId, callbacks })
        return { ok: true, value: '' } as const
      }),
      clearContext: vi.fn(),
      revokeBinding: vi.fn(),
      dispose: vi.fn(),
      getWindow: () => null,
    },
    probeAuthState: vi.fn(async () => signedIn('a')),
    onContextPending: vi.fn(),
    onLoginRequired: vi.fn(async (_request: { signal: AbortSignal }) => ({ ok: true })),
    telemetry,
    log() {},
  }
  const controller = createImageHandoffController({ ...options, platform: 'win32', store })
  controller.start()
  const takeover = createEarlyImageHandoffTakeover({ store, telemetry })
  const gate = createImageHandoffLaunchGate(takeover)
  const launches = createImageHandoffLaunches({ takeover, gate, log() {} })
  if (isAttached) launches.attachController(controller)
  const write = () => writeHandoffRequest(tempDir)

  return {
    ...options,
    store,
    controller,
    takeover,
    launches,
    window,
    records,
    write,
    lastReason: () => records.at(-1)!.ext5,
    establish: (key = 'one') =>
      controller.updateHostState(USABLE, { contextEstablished: true, entryBinding: binding(key) }),
    prepare: (isCurrent = () => true, entryKey = 'one') =>
      window.callbacks.onPrepareImageHandoff({ requestId: window.requestId, entryKey, isCurrent }),
    async launch() {
      const request = write()
      await launches.requestImageHandoff(request.id)
      return request
    },
  }
}

type Scene = ReturnType<typeof setUp>

test('signed out, a request waits for the login and the page, is taken once, and reports nothing private', async () => {
  const scene = setUp()
  const { controller, launches, window, records, onLoginRequired, windowHost } = scene
  scene.probeAuthState.mockResolvedValueOnce(SIGNED_OUT)
  const { id: requestId, status } = await scene.launch()
  await controller.refreshAuthState()
  await launches.requestImageHandoff(requestId)
  expect([status(), onLoginRequired.mock.calls.length]).toEqual(['awaiting_login', 2])

  await scene.establish()
  expect(onLoginRequired.mock.calls[0]![0].signal.aborted).toBe(true)
  expect(await scene.prepare(undefined, 'other')).toMatchObject({ code: 'SOURCE_GONE' })
  const fileToken = (await scene.prepare())!.context!.fileToken!
  expect(await scene.prepare()).toMatchObject({ code: 'SOURCE_GONE' })
  await launches.requestImageHandoff(requestId)
  expect(status()).toBe('accepted')
  await window.callbacks.onConsumeImageHandoff({ requestId, fileToken })
  const report = (stage: string) => controller.reportReceipt({ requestId, stage })
  expect([
    await report('accepted'),
    await report('attachment_ready'),
    await report('failed'),
  ]).toEqual([
    { ok: false, code: 'INVALID_RECEIPT' },
    { ok: true },
    { ok: true, duplicate: true, stage: 'attachment_ready' },
  ])
  await launches.cancelImageHandoff(requestId)

  expect(status()).toBe('attachment_ready')
  expect(windowHost.open).toHaveBeenCalledOnce()
  expect(windowHost.clearContext.mock.calls).toEqual([[requestId, undefined]])
  expect(records.map(({ attr }) => attr).join(' ')).toBe(
    'awaiting_login queued window_opened context_requested accepted login_resumed image_consumed attachment_ready',
  )
  expect(JSON.stringify(records)).not.toMatch(new RegExp(`${requestId}|${fileToken}|海边`))
})

const pageFails = (code: string) => (scene: Scene, requestId: string) =>
  scene.controller.reportReceipt({ requestId, stage: 'failed', code })

test.each<[string, string, (scene: Scene, id: string) => unknown]>([
  ['superseded', CANCELLED, scene => scene.launch()],
  ['superseded', CANCELLED, ({ launches }, id) => launches.cancelImageHandoff(id)],
  ['open_main', CANCELLED, ({ window }) => window.callbacks.onCancelImageHandoffs('open_main')],
  ['WINDOW_LOAD_FAILED', NO_WINDOW, ({ window }, id) => window.callbacks.onWindowFailed(id, -105)],
  [
    'CONTEXT_INVALIDATED',
    NOT_ATTACHED,
    ({ window }, id) => window.callbacks.onContextInvalidated(id, 'SOURCE_GONE'),
  ],
  [
    'CONTEXT_INVALIDATED',
    NO_WINDOW,
    scene => scene.prepare(vi.fn().mockReturnValueOnce(true).mockReturnValue(false)),
  ],
  ['ENTRY_URL_UNAVAILABLE', NOT_ATTACHED, scene => scene.establish('two')],
  ['CONTEXT_CLEARED', NOT_ATTACHED, ({ controller }) => controller.clearHostContext()],
  [
    'HIDDEN_UNTIL_RESTART',
    NOT_ATTACHED,
    ({ controller }) => controller.updateHostState({ ...USABLE, hiddenUntilRestart: true }),
  ],
  ['DISPOSED', NO_WINDOW, ({ controller }) => controller.dispose()],
  ['WEB_RECEIPT', 'failed SOURCE_GONE', pageFails('consume_failed')],
  ['WEB_RECEIPT', 'failed ATTACHMENT_FAILED', pageFails('constructor')],
  ['WEB_ATTACHMENT_TIMEOUT', 'failed ATTACHMENT_FAILED', pageFails('attachment_injection_timeout')],
])('an open request ends for the reason %s with "%s"', async (reason, status, act) => {
  const scene = setUp()
  await scene.establish()
  const request = await scene.launch()
  await scene.establish() // the same entry again changes nothing
  await act(scene, request.id)
  expect(request.status()).toBe(status)
  expect(scene.records.filter(({ attr }) => attr === 'failed')).toMatchObject([{ ext5: reason }])
  expect(scene.windowHost.clearContext.mock.calls).toEqual([
    [request.id, { reason: status === CANCELLED ? reason : 'failed' }],
  ])
})

test.each<[string, (scene: Scene, id: string) => Promise<unknown>]>([
  ['the opening', scene => scene.establish()],
  ['a change of the cookies', ({ controller }) => controller.refreshAuthState()],
  ['a cleared context', ({ controller }) => controller.clearHostContext()],
])("an image never reaches another account's page: found at %s", async (_name, act) => {
  const scene = setUp()
  const request = await scene.launch()
  await scene.controller.clearHostContext()
  expect(request.status()).toBe('awaiting_context')
  scene.probeAuthState.mockResolvedValue(signedIn('b'))
  await act(scene, request.id)
  expect([request.status(), scene.lastReason()]).toEqual([NO_WINDOW, 'AUTH_CONTEXT_CHANGED'])
  expect(scene.windowHost.open).not.toHaveBeenCalled()
})

test.each<[string, (scene: Scene) => unknown]>([
  [
    'LOGIN_OPEN_FAILED',
    scene => {
      scene.probeAuthState.mockResolvedValue(SIGNED_OUT)
      scene.onLoginRequired.mockRejectedValue(new Error('no window'))
    },
  ],
  [
    'WINDOW_OPEN_FAILED',
    scene => {
      scene.windowHost.open.mockReturnValue({ ok: false } as never)
      return scene.establish()
    },
  ],
  [
    'ENTRY_URL_UNAVAILABLE',
    scene => scene.controller.updateHostState(USABLE, { contextEstablished: true }),
  ],
])('a request that can get no window fails for the reason %s', async (reason, arrange) => {
  const scene = setUp()
  await arrange(scene)
  const request = await scene.launch()
  await vi.waitFor(() =>
    expect([request.status(), scene.lastReason()]).toEqual([NO_WINDOW, reason]),
  )
})

test('a request whose folder has gone is finished all the same', async () => {
  const scene = setUp()
  await scene.establish()
  fs.rmSync((await scene.launch()).folder, { recursive: true })
  expect(await scene.prepare()).toEqual({ ok: false, code: 'SOURCE_GONE' })
  expect(scene.lastReason()).toBe('RECEIPT_WRITE_FAILED')
  expect(scene.controller.getState().activeRequestId).toBeNull()
})

test('of two images kept during the start, the overtaken one gets a final receipt too', async () => {
  const scene = setUp({ isAttached: false })
  const [first, second] = [await scene.launch(), await scene.launch()]
  scene.launches.attachController(scene.controller)
  await vi.waitFor(() => expect(first.status()).toBe(CANCELLED))
  await scene.establish()
  await vi.waitFor(() => expect(scene.window.requestId).toBe(second.id))
})

test('a quit ends a request that the controller has not taken over yet', async () => {
  const { launches, controller, takeover, write, probeAuthState } = setUp()
  const probing = Promise.withResolvers<AuthProbeResult>()
  probeAuthState.mockReturnValueOnce(probing.promise)
  const { id, status } = write()
  const launch = launches.requestImageHandoff(id)
  await vi.waitFor(() => expect(probeAuthState).toHaveBeenCalled())
  await Promise.all([takeover.dispose(), controller.dispose()])
  expect(status()).toBe(NO_WINDOW)
  probing.resolve(signedIn('a'))
  await launch
  expect(status()).toBe(NO_WINDOW)
})

test.each<[string, (scene: Scene, id: string, sourceId: string) => Promise<unknown>]>([
  ['its withdrawal', ({ launches }, id) => launches.cancelImageHandoff(id)],
  ['the user', ({ launches }) => launches.cancelUnfinishedImageHandoffs('user_close')],
  [
    'a higher sequence',
    ({ launches }, _id, sourceId) =>
      launches.requestImageHandoff(randomUUID(), { sourceId, sequence: 5 }),
  ],
])('a request stopped by %s while it is checked gets one receipt', async (_name, stop) => {
  const scene = setUp()
  const [accept, report] = [vi.spyOn(scene.store, 'accept'), vi.spyOn(scene.store, 'report')]
  await scene.establish()
  const { id, status } = scene.write()
  const order = { sourceId: randomUUID(), sequence: 4 }
  const twice = [1, 2].map(() => scene.launches.requestImageHandoff(id, order))
  await Promise.all([...twice, stop(scene, id, order.sourceId)])

  expect(status()).toBe(CANCELLED)
  expect(accept.mock.calls.filter(([each]) => each === id)).toHaveLength(1)
  expect(report.mock.settledResults.filter(({ value }) => value.receipt)).toHaveLength(1)
  expect(scene.windowHost.open).not.toHaveBeenCalled()
})

test('a request that was withdrawn or overtaken before its launch is never taken', async () => {
  const { launches, write } = setUp()
  const [withdrawn, newer, older] = [write(), write(), write()]
  const sourceId = randomUUID()
  await launches.cancelImageHandoff(withdrawn.id)
  await launches.requestImageHandoff(newer.id, { sourceId, sequence: 5 })
  await launches.requestImageHandoff(older.id, { sourceId, sequence: 3 })
  await launches.requestImageHandoff(withdrawn.id)
  expect([withdrawn, older, newer].map(each => each.status())).toEqual(['', '', 'awaiting_context'])
})

test('a diagnostic record admits only known words', () => {
  const send = vi.fn().mockRejectedValue(new Error('offline'))
  const context = { sourceAction: 'C:/a.png', createdAt: Date.now() + 9000 }
  const fields = { requestId: 'C:/a.png', code: 'ENOENT', reason: 'a.png', nativeErrorCode: 10_000 }
  createHandoffTelemetry({ send })('failed', { ...fields, context })
  const { ext, ...record } = send.mock.calls[0]![0]
  expect(record).toMatchObject({
    ext1: '',
    ext3: '',
    ext4: 'INTERNAL',
    ext5: 'INTERNAL',
    durationMs: '0',
  })
  expect(ext).toMatch(/"fullscreen":false,"autoHideFullscreen":true}$/)
})
