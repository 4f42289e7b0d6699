/*
 * Drives a real controller through sign-ins, sign-outs, settings and openings, while vitest mocks
 * take the place of the windows, the clipboard monitor and the main window. Each test gets its
 * controller from `startController` and steers it through the mocks' return values and through the
 * callbacks and hooks captured in `given`. Settings go to a real path in a scratch folder, so
 * failures to read or save are produced by putting a folder where the file belongs. Several tests
 * rely on the transition queue: calls made without awaiting take their turns in call order, and
 * preconditions are tested again when the turn comes.
 */
import fs from 'node:fs'
import path from 'node:path'
import { describe, expect, onTestFinished, test, vi } from 'vitest'
import { scratchFolder } from '../../lib/scratch-folder.fixture'
import type { NativeHooks, NativeSide, WindowCallbacks, WindowManager } from '../contracts'
import { OK, type Result, refusal } from '../records'
import { sampleAction, sampleContext } from '../settings/samples.fixture'
import { createFloatingBallController } from './controller'

/**
 * The page id that `openMainAction` returns here, and so the owner of a main-window action. Tests
 * use 8 for a page that does not own it.
 */
const MAIN_PAGE = 7
const PENDING = { ok: true, value: 'pending' }

type Controller = ReturnType<typeof createFloatingBallController>

/** A started controller whose windows and native helpers only record what they are told. */
async function startController({
  platform = 'win32',
  deviceId = 'device',
  settingsPath = path.join(scratchFolder(), 'floating-ball.json'),
} = {}) {
  // The defaults describe a closed quick chat that opens successfully. With `isQuickChatOpen`
  // false, an opening replaces the launch context, so a test of the kept context has to override
  // it.
  const windows = {
    start: vi.fn(),
    showBall: vi.fn(),
    openQuickChat: vi.fn((): Result => OK),
    isQuickChatOpen: vi.fn(() => false),
    hideQuickChat: vi.fn(),
    dismissQuickChat: vi.fn(),
    hidePrompt: vi.fn(),
    enqueueFiles: vi.fn(),
    destroyBallWindows: vi.fn(),
    destroyWindows: vi.fn(),
    broadcastState: vi.fn(),
    dispose: vi.fn(),
  }
  const monitor = { start: vi.fn(async (): Promise<Result> => OK), stop: vi.fn() }
  const services = { monitor, poller: { start: vi.fn(), stop: vi.fn() } }
  const native = {
    images: {
      claim: vi.fn((imageHandle, type) => ({ ok: true, value: { type, imageHandle } })),
      // Succeeds for whatever handle it gets, so a refusal from `consumeMainImage` can come only
      // from the controller's own check of page and handle.
      consume: () => OK,
      clear: vi.fn(),
      clearOffered: vi.fn(),
      drop: vi.fn(),
      isClaimed: vi.fn(() => false),
    },
    ensureNativeServices: vi.fn((): Result<object> => ({ ok: true, value: services })),
    // Hands out the same object as `ensureNativeServices`, so a stop reaches the very monitor
    // whose calls the tests inspect.
    services: () => services,
    applySuppression: vi.fn(),
    stopPowerListeners: vi.fn(),
    dispose: vi.fn(),
  }
  // Empty until the controller calls the two factories below, which fill it in. Tests then use it
  // to act as the window manager or the native side.
  const given = {} as { callbacks: WindowCallbacks; hooks: NativeHooks }
  const openMainAction = vi.fn(() => MAIN_PAGE)
  const clearMainFiles = vi.fn()
  const lines: string[] = []
  const controller = createFloatingBallController({
    platform,
    deviceId,
    installChannel: '',
    settingsPath,
    createWindowManager(callbacks) {
      given.callbacks = callbacks
      return windows as unknown as WindowManager
    },
    createNativeSide(hooks) {
      given.hooks = hooks
      return native as unknown as NativeSide
    },
    createShortcut: () => ({ start() {}, dispose() {} }),
    onShortcutUnavailable() {},
    // The `sid` query is there to be lost: the quick-chat address expected further down keeps the
    // origin and path but carries only the surface parameter.
    getEntryUrl: () => 'https://work.orvodesk.test/?sid=1',
    openMainAction,
    openMain: async () => OK,
    clearMainFiles,
    // `expect.unreachable` throws, as does the observer below. An operation that reports or
    // publishes can succeed here only if the controller catches what these two throw.
    reportProductEvent: () => expect.unreachable('a reporter may fail'),
    onStateChanged: () => expect.unreachable('an observer may fail'),
    log: line => lines.push(line),
  })
  // Registered before the start, so a controller whose start fails is disposed as well. Some tests
  // dispose it themselves, so a second disposal must do no harm.
  onTestFinished(controller.dispose)
  await controller.start()
  // Forgets the calls made during the start, so counts in the tests begin at zero. The
  // implementations passed to `vi.fn` stay. It clears every mock, including those of a controller
  // made earlier in the same test.
  vi.clearAllMocks()
  const signIn = (fields?: object) => controller.setContext(sampleContext(fields))
  return {
    controller,
    signIn,
    windows,
    native,
    monitor,
    given,
    lines,
    settingsPath,
    openMainAction,
    clearMainFiles,
  }
}

describe('the account', () => {
  test('quick chats go with their account, and a finished anonymous one survives only the first sign-in', async () => {
    const { controller, signIn, windows, native, clearMainFiles } = await startController()
    await controller.clearContext()
    // The blanks are trimmed when the context is stored, so the next sign-in, with the sample's
    // own user, counts as the same account and stops nothing.
    await signIn({ userId: ' ann ' })
    await signIn()
    await signIn({ userId: 'bob' })
    await controller.clearContext()
    await controller.clearContext({ signedOut: true })
    await controller.dispose()
    // `Object.values` follows the key order of the flags object, so the pairs below depend on that
    // order as well as on the values.
    const kept = windows.destroyWindows.mock.calls.map(([flags]) => Object.values(flags))
    expect(kept.slice(0, 4)).toEqual([
      [true, true],
      [true, false],
      [true, false],
      [true, false],
    ])
    expect(kept[4]?.[0]).toBe(false)
    // One entry for each stop. The first `clearContext` adds none, because the anonymous ball is
    // available and the user has not signed out; nor does the repeated sign-in under the same user
    // id.
    expect(native.images.clear.mock.calls.flat()).toEqual([
      'CONTEXT_CHANGED',
      'CONTEXT_CHANGED',
      'CONTEXT_CLEARED',
      'CONTEXT_CLEARED',
      'DISPOSED',
    ])
    // Two changes of account and two real clearings make four. Disposal does not go through
    // `forgetLaunch`.
    expect(clearMainFiles).toHaveBeenCalledTimes(4)
  })

  test('an account gets its choices from a settings file that was held at the start', async () => {
    const { controller, signIn, settingsPath } = await startController()
    await signIn()
    await controller.setSettings({ screenshotPrompt: false })
    fs.renameSync(settingsPath, `${settingsPath}.held`)
    // A folder at the settings path makes the read fail at the start, so the store stays unloaded
    // and `enterContext` has to read again once the file is back.
    fs.mkdirSync(settingsPath)
    const next = await startController({ settingsPath })
    fs.rmdirSync(settingsPath)
    fs.renameSync(`${settingsPath}.held`, settingsPath)
    // The device id and the user are the same as before, so the profile key is too, and the saved
    // `false` wins over the sample's default of `true`.
    expect(await next.signIn()).toMatchObject({ value: { screenshotPrompt: false } })
  })

  test('a clipboard monitor that fails to stop does not keep the last account', async () => {
    const { controller, signIn, monitor } = await startController()
    await signIn()
    // The stop runs before the new context is stored. If the rejection got through, `enterContext`
    // would end there and the controller would still hold the previous user.
    monitor.stop.mockRejectedValueOnce(new Error('stuck'))
    expect(await signIn({ userId: 'bob' })).toMatchObject({ ok: true })
    expect(controller.getUserId()).toBe('bob')
  })

  // Each row holds the context fields, the expected view state and the shortcut's answer. In the
  // second row the ball is not allowed, yet the shortcut still opens quick chat; only the lack of
  // the cloud disables both.
  test.each([
    [{}, { available: true, screenshotPrompt: true, imageHandoffAvailable: true }, OK],
    [
      { defaultEnabled: false },
      { available: false, screenshotPrompt: false, screenshotPromptEnabled: true },
      OK,
    ],
    [
      { cloudAvailable: false },
      { available: false, imageHandoffAvailable: false },
      refusal('DISABLED'),
    ],
  ])('the context %j decides on the ball and on the shortcut', async (fields, value, shortcut) => {
    const { controller, signIn } = await startController()
    expect(await signIn(fields)).toMatchObject({ ok: true, value })
    expect(await controller.toggleEntryFromShortcut()).toEqual(shortcut)
  })

  test.each([{ platform: 'linux' }, { deviceId: ' ' }])(
    'with %j there is no ball, and no context',
    async options => {
      const { controller, signIn } = await startController(options)
      expect(controller.getViewState()).toMatchObject({ available: false, runtimeStatus: 'idle' })
      expect(await signIn()).toEqual(refusal('INVALID_ARGUMENT'))
      expect(await controller.setSettings({ enabled: true })).toEqual(refusal('INVALID_ARGUMENT'))
    },
  )

  test('what was asked for one account is dropped when another comes first', async () => {
    const { controller, signIn, windows } = await startController()
    await signIn()
    // All four calls are made in one go while the first account is still current. The sign-in is
    // queued first, so the other three get their turn under another user and must be refused.
    const [, ...answers] = await Promise.all([
      signIn({ userId: 'bob' }),
      controller.setSettings({ enabled: false }),
      controller.toggleEntryFromShortcut(),
      controller.openEntryWithFiles({ paths: ['a'] }),
    ])
    expect(answers).toEqual(Array(3).fill(refusal('DISABLED')))
    expect(windows.openQuickChat).not.toHaveBeenCalled()
  })

  test('the quit waits for the running step, and refuses the waiting ones', async () => {
    const { controller, signIn, monitor, windows } = await startController()
    // Keeps the first sign-in inside its queued step until the test resolves it, which leaves the
    // second one waiting behind it.
    const listening = Promise.withResolvers<Result>()
    monitor.start.mockReturnValueOnce(listening.promise)
    const [, second] = [signIn(), signIn({ userId: 'bob' })]
    // Without this wait the disposal could come before the first step has reached the monitor, and
    // there would be no running step to wait for.
    await vi.waitUntil(() => monitor.start.mock.calls.length)
    const disposal = controller.dispose()
    expect(windows.dispose).not.toHaveBeenCalled()
    listening.resolve(OK)
    await disposal
    // It passed the first check when it was called, but `isUsable` is asked again in its turn, and
    // by then the controller is disposed.
    expect(await second).toEqual(refusal('INVALID_ARGUMENT'))
    expect(monitor.stop).toHaveBeenLastCalledWith('DISPOSED')
    await expect(controller.start()).rejects.toThrow('Floating ball controller is disposed')
  })
})

describe('the runtime', () => {
  test('a window that fails while the clipboard monitor starts fails the reconcile, and the next one starts over', async () => {
    const { controller, signIn, monitor, given } = await startController()
    // The window fails while the monitor's start is under way, and that start still reports
    // success. The reconcile must therefore look at the failure again after waiting, not just at
    // the monitor's answer.
    monitor.start.mockImplementationOnce(async () => {
      given.callbacks.onWindowUnavailable('UNAVAILABLE')
      return OK
    })
    expect(await signIn()).toEqual(refusal('UNAVAILABLE'))
    expect(controller.getViewState()).toMatchObject({
      runtimeStatus: 'failed',
      errorCode: 'UNAVAILABLE',
    })
    // With the same user and the cloud available, `enterContext` skips `stopRuntime`, so the
    // recovery has to come from `reconcile` itself.
    expect(await signIn()).toMatchObject({ value: { runtimeStatus: 'ready', errorCode: null } })
  })

  test('the auto-hide switch alone touches no window, and a ball that stops forgets the full screen', async () => {
    const { controller, windows, native, given } = await startController()
    // Written directly, as the native callbacks do, without passing through the queue.
    given.hooks.state.fullscreen = true
    expect(await controller.openEntry()).toEqual(refusal('DISABLED'))
    await controller.setSettings({ autoHideFullscreen: false })
    expect(native.applySuppression).toHaveBeenCalledOnce()
    expect(windows.showBall).not.toHaveBeenCalled()
    // The full screen is still on, but it no longer suppresses the ball once auto-hide is off.
    expect(await controller.openEntry()).toEqual(OK)
    expect(await controller.setSettings({ enabled: false })).toMatchObject({
      saved: true,
      value: { ballEnabled: false, fullscreen: false },
    })
  })

  test('a setting that cannot be saved changes nothing', async () => {
    const { controller, settingsPath } = await startController()
    // A folder that is not empty cannot be replaced by a file, so the save fails. Creating it
    // works only because nothing has been saved at this path yet.
    fs.mkdirSync(path.join(settingsPath, 'in-the-way'), { recursive: true })
    expect(await controller.setSettings({ enabled: false })).toMatchObject({
      ...refusal('INTERNAL'),
      saved: false,
      stage: 'persist',
      value: { ballEnabled: true },
    })
  })

  test('hiding until restart refuses an image handoff at once, spares the shortcut, and ends with the switch', async () => {
    const { controller, signIn } = await startController()
    await signIn()
    // Deliberately not awaited: the handoff below must be refused from the moment of the call, not
    // only after the queued step has run.
    void controller.hideUntilRestart()
    const open = controller.getImageHandoffHost().open as () => unknown
    expect(open()).toEqual(refusal('UNAVAILABLE'))
    expect(await controller.toggleEntryFromShortcut()).toEqual(OK)
    expect(await controller.setSettings({ enabled: true })).toMatchObject({
      value: { hiddenUntilRestart: false },
    })
  })
})

describe('openings', () => {
  // The second number is how often the main action opens. A launch is spent by the first sign-in
  // whether or not the ball comes up.
  test.each([
    [true, 1],
    [false, 0],
  ])('a large-window launch waits for the sign-in (ball ready: %s)', async (isReady, times) => {
    const { controller, signIn, native, windows, openMainAction } = await startController()
    expect(await controller.requestOpenMainAction()).toEqual(PENDING)
    // Must not cancel the launch: with the anonymous ball available, `leaveContext` returns before
    // it reaches `cancelPendingEntry`.
    await controller.clearContext()
    if (!isReady) native.ensureNativeServices.mockReturnValueOnce(refusal('UNAVAILABLE'))
    await signIn()
    expect(windows.destroyBallWindows).toHaveBeenCalledTimes(isReady ? 1 : 2)
    // This time the ball can start, yet the count stays at 1 or 0: a launch is neither repeated
    // nor revived.
    await signIn()
    expect(openMainAction).toHaveBeenCalledTimes(times)
  })

  test('launches for quick chat fold into one, which a failed ball does not stop, and files choose the work surface', async () => {
    const { controller, signIn, native, windows, given } = await startController()
    native.ensureNativeServices.mockReturnValueOnce(refusal('UNAVAILABLE'))
    await Promise.all([
      signIn({ importActions: [sampleAction('invoke_client_small')] }),
      controller.requestOpenEntry({ forFileAttach: true }),
      controller.requestOpenEntry(),
    ])
    // Two requests give one opening. The work surface asked for by the first survives the second,
    // which asked for nothing special.
    expect(windows.openQuickChat.mock.calls).toEqual([
      [{ fromClientLaunch: true, surfaceOverride: 'work' }],
    ])
    // The small action is configured in this context, but a launch for attaching files opens
    // without it.
    expect(given.callbacks.onGetLaunchContext()).not.toHaveProperty('action')
  })

  test('an action for the main window belongs to its page alone, until it is acknowledged', async () => {
    const { controller, signIn } = await startController()
    const action = sampleAction('translate_image_content', { windowMode: 'large' })
    await signIn({ importActions: [action] })
    expect(await controller.handlePromptAction('translate', 'picture')).toEqual(OK)
    const { value } = controller.getMainAction(MAIN_PAGE) as { value: { requestId: string } }
    expect(value).toMatchObject({ type: 'translate', imageHandle: 'picture', action })
    // Only the page id returned by `openMainAction` may read the action or take its picture; the
    // handle has to match too.
    expect(controller.getMainAction(8)).toEqual(refusal('SOURCE_GONE'))
    expect(controller.consumeMainImage(8, 'picture')).toEqual(refusal('PERMISSION_DENIED'))
    expect(controller.consumeMainImage(MAIN_PAGE, 'other')).toEqual(refusal('PERMISSION_DENIED'))
    expect(controller.consumeMainImage(MAIN_PAGE, 'picture')).toEqual(OK)
    expect(controller.acknowledgeMainAction(MAIN_PAGE, 'stale')).toEqual(refusal('SOURCE_GONE'))
    expect(controller.acknowledgeMainAction(MAIN_PAGE, value.requestId)).toEqual(OK)
    expect(controller.getMainAction(MAIN_PAGE)).toEqual({ ok: true, value: { type: 'open' } })
    // A change of account clears `mainActionOwner`, so even the page that owned the last action is
    // now refused.
    await signIn({ userId: 'bob' })
    expect(controller.getMainAction(MAIN_PAGE)).toEqual(refusal('SOURCE_GONE'))
  })

  test('an action that is not configured claims no picture, and one that cannot open drops it', async () => {
    const { controller, signIn, native, windows } = await startController()
    await signIn({ importActions: [sampleAction('image_zento_work_query')] })
    // `constructor` is a name that plain objects inherit, so looking up an intent without checking
    // for own keys would find something and not refuse it.
    for (const intent of ['translate', 'constructor'])
      expect(await controller.handlePromptAction(intent, 'picture')).toEqual(
        refusal('INVALID_CONFIG'),
      )
    // The configured list lacks `invoke_client_small`, so `findAction` refuses. An absent list
    // would have let every key through.
    expect(await controller.openEntry()).toEqual(refusal('INVALID_CONFIG'))
    expect(native.images.claim).not.toHaveBeenCalled()
    windows.openQuickChat.mockReturnValueOnce(refusal('UNAVAILABLE'))
    expect(await controller.handlePromptAction('ask', 'picture')).toEqual(refusal('UNAVAILABLE'))
    // The picture was claimed before the window refused to open, and no page will come to fetch
    // it, so the controller has to release it.
    expect(native.images.drop).toHaveBeenLastCalledWith('picture')
  })

  test.each<[string, (controller: Controller) => Promise<unknown>]>([
    ['dropped files', controller => controller.openEntryWithFiles({ paths: ['a'] })],
    ['a choice in the menu', controller => controller.openEntry()],
    ['a launch', controller => controller.requestOpenEntry()],
  ])('%s: the picture stays that the open quick chat has yet to take', async (_name, open) => {
    const { controller, signIn, native, given, windows } = await startController()
    await signIn()
    await controller.handlePromptAction('ask', 'picture')
    const context = given.callbacks.onGetLaunchContext()
    // Stays true for the rest of the test, while the open window on the next line is reported only
    // once. The second opening thus differs from the first in that one condition.
    native.images.isClaimed.mockReturnValue(true)
    windows.isQuickChatOpen.mockReturnValueOnce(true)
    await open(controller)
    // The comparison includes `requestId`, which is random for each new context, so it also shows
    // that the context was not rebuilt.
    expect(given.callbacks.onGetLaunchContext()).toEqual(context)
    expect(windows.openQuickChat).toHaveBeenLastCalledWith(
      expect.objectContaining({ keepsContext: true }),
    )
    // Its page has failed to load, and nobody will fetch the picture.
    await open(controller)
    expect(given.callbacks.onGetLaunchContext()).toMatchObject({ type: 'open' })
  })

  // Without a mode the files go to the question surface, and only this case is logged as a
  // fallback.
  test.each([
    ['work_mode', 'floating_work', false],
    ['quick_qa', 'floating_qa', false],
    [undefined, 'floating_qa', true],
  ])('files dropped in the mode %s open %s', async (smallWindowMode, surface, isFallback) => {
    const { controller, signIn, windows, given, lines } = await startController()
    await signIn()
    expect(await controller.openEntryWithFiles({ paths: ['a'], smallWindowMode })).toEqual(OK)
    expect(given.callbacks.quickChatUrl()).toBe(
      `https://work.orvodesk.test/?orvodesk_surface=${surface}`,
    )
    expect(windows.enqueueFiles).toHaveBeenCalledWith({
      paths: ['a'],
      action: given.callbacks.onGetLaunchContext().action,
    })
    expect(lines.at(-1)).toContain(`fallback=${isFallback} outcome=opened`)
  })
})
