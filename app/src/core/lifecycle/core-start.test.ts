import { expect, test, vi } from 'vitest'
import { createCoreStart } from './core-start'
import type { CoreLifecycleSnapshot } from './lifecycle-manager'

function setUp(result: Partial<CoreLifecycleSnapshot> | Error, { isQuitting = false } = {}) {
  const deliver = vi.fn(async () => true)
  const ensureCookieBridge = vi.fn(() => ({ onCoreReady: deliver }))
  const [install, settled, notifyPage, scheduleStartupTask] = [vi.fn(), vi.fn(), vi.fn(), vi.fn()]
  const timeline = { mark: vi.fn(), markCoreDone: vi.fn(), setContext: vi.fn() }
  const core = createCoreStart({
    ...{ ensureCookieBridge, notifyPage, scheduleStartupTask, timeline },
    async startLifecycle() {
      expect(ensureCookieBridge).not.toHaveBeenCalled()
      if (result instanceof Error) throw result
      return result as CoreLifecycleSnapshot
    },
    isSupportedTarget: () => true,
    isQuitting: () => isQuitting,
  })
  core.onLoginRuntime(install)
  core.onSettled(settled)
  return {
    core,
    deliver,
    ensureCookieBridge,
    install,
    settled,
    notifyPage,
    scheduleStartupTask,
    timeline,
  }
}

test.for([
  [{ status: 'running', actualMode: 'child' }, 'running', 0],
  [{ status: 'running', actualMode: 'service' }, 'running', 1],
  [{ status: 'error', actualMode: 'none' }, 'error', 0],
  [new Error('broken'), 'error', 0],
] as const)(
  'the cookies are watched after any start: %j',
  async ([result, outcome, deliveries]) => {
    const { core, deliver, ensureCookieBridge, settled, timeline, scheduleStartupTask } =
      setUp(result)
    await core.start()
    expect(ensureCookieBridge).toHaveBeenCalled()
    expect(deliver).toHaveBeenCalledTimes(deliveries)
    expect(timeline.markCoreDone.mock.calls).toEqual([[outcome]])
    expect(settled.mock.calls).toEqual([[{ repairAwaitingUser: false }]])
    expect(scheduleStartupTask).toHaveBeenCalledWith(expect.any(Function), 60_000)
  },
)

test('a repair that fails waits for the user, and a repaired service gets the login', async () => {
  const failed = setUp({ status: 'error' })
  await failed.core.start(async () => ({ state: 'repair-failed' }))
  expect(failed.settled).toHaveBeenCalledWith({ repairAwaitingUser: true })

  const repaired = setUp({ status: 'error' })
  const lifecycle = { status: 'running', actualMode: 'service' } as const
  await repaired.core.start(async () => ({ state: 'repaired', lifecycle }))
  expect(repaired.deliver).toHaveBeenCalledOnce()
})

test('a start that ends during the quit makes nothing any more', async () => {
  const { core, ensureCookieBridge, settled } = setUp({ status: 'running' }, { isQuitting: true })
  await core.start()
  core.handleCoreReady()
  expect([ensureCookieBridge.mock.calls, settled.mock.calls]).toEqual([[], []])
})

test('only a forced activation goes on after a failed delivery, and installs once', async () => {
  const { core, deliver, install, notifyPage } = setUp({})
  deliver.mockResolvedValue(false)
  expect(await core.activateExternalLoginRuntime()).toBe(false)
  expect(install).not.toHaveBeenCalled()

  core.handleCoreReady()
  expect(await core.activateExternalLoginRuntime({ forceCoreSync: true })).toBe(true)
  expect(await core.activateExternalLoginRuntime()).toBe(true)
  expect([notifyPage, install, deliver].map(spy => spy.mock.calls.length)).toEqual([1, 1, 3])
})
