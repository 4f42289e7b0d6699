import { expect, onTestFinished, test, vi } from 'vitest'
import { startIdleTimer } from './idle-timer'

const MINUTE = 60_000

test('what is used, busy or was asleep with the computer is not idle', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.restoreAllMocks().useRealTimers())
  let isBusy = false
  const onIdle = vi.fn()
  const timer = startIdleTimer({ idleMs: MINUTE, isBusy: () => isBusy, onIdle })

  vi.advanceTimersByTime(0.9 * MINUTE)
  timer.touch()
  vi.advanceTimersByTime(MINUTE)
  const { now } = performance
  vi.spyOn(performance, 'now').mockImplementation(() => now.call(performance) + 60 * MINUTE)
  vi.advanceTimersByTime(MINUTE)
  isBusy = true
  vi.advanceTimersByTime(10 * MINUTE)
  expect(onIdle).not.toHaveBeenCalled()
  isBusy = false
  vi.advanceTimersByTime(MINUTE / 2)
  expect(onIdle).toHaveBeenCalledOnce()
})
