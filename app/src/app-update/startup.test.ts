import { afterEach, expect, test, vi } from 'vitest'
import { placePending, scratchChain } from './chain.fixture'
import { scheduleAutomaticChecks, settlePreviousInstall } from './startup'

afterEach(() => void vi.useRealTimers())

test('an install that cannot be settled ends the start, after the user has been told', async () => {
  const { chain } = scratchChain()
  placePending(chain)
  const steps: unknown[] = []
  const goesOn = await settlePreviousInstall({
    chains: { full: chain, shell: chain },
    coordinator: () => ({ reconcileStartup: () => Promise.reject(new Error('locked')) }),
    dialog: {
      showMessageBox: (async (box: { detail: string }) => steps.push(box.detail)) as never,
    },
    requestQuit: () => steps.push('quit'),
    timeline: { mark() {} },
  })
  expect([goesOn, steps]).toEqual([false, ['APP_UPDATE_RECONCILE_FAILED: locked', 'quit']])
})

test("checks repeat at the service's period, also after failures, until the quit", async () => {
  vi.useFakeTimers({ now: 0 })
  const times: number[] = []
  const checkForUpdates = () => Promise.reject(new Error(`offline ${times.push(Date.now())}`))
  scheduleAutomaticChecks({
    coordinator: () => ({ checkForUpdates }),
    resolveIntervalMs: async () => 1000,
    isQuitting: () => Date.now() >= 32_000,
    scheduleStartupTask: setTimeout,
  })
  await vi.runAllTimersAsync()
  expect(times).toEqual([30_000, 31_000, 32_000])
})
