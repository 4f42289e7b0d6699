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
  [{ status: 'running', actualMode: 'child' }, 'running'],
  [{ status: 'running', actualMode: 'service' }, 'running'],
  [{ status: 'error', actualMode: 'none' }, 'error'],
  [new Error('broken'), 'error'],
] as const)('the cookies are watched after any start: %j', async ([result, outcome]) => {
  const { core, ensureCookieBridge, settled, timeline, scheduleStartupTask } = setUp(result)
  await core.start()
  expect(ensureCookieBridge).toHaveBeenCalled()
  expect(timeline.markCoreDone.mock.calls).toEqual([[outcome]])
  expect(settled.mock.calls).toEqual([[{ repairAwaitingUser: false }]])
  expect(scheduleStartupTask).toHaveBeenCalledWith(expect.any(Function), 60_000)
})

test('a repair that fails waits for the user', async () => {
  const failed = setUp({ status: 'error' })
  await failed.core.start(async () => ({ state: 'repair-failed' }))
  expect(failed.settled).toHaveBeenCalledWith({ repairAwaitingUser: true })
})

test('a core that the client has not started gets the login at each of its starts', async () => {
  const { core, deliver, notifyPage } = setUp({})
  core.handleOutsideCore()
  core.handleOutsideCore()
  expect([deliver, notifyPage].map(spy => spy.mock.calls.length)).toEqual([2, 0])
})

test('a start that ends during the quit makes nothing any more', async () => {
  const { core, ensureCookieBridge, settled } = setUp({ status: 'running' }, { isQuitting: true })
  await core.start()
  core.handleCoreReady()
  core.handleOutsideCore()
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
