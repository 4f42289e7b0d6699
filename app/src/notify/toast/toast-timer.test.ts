/*
 * Takes one timer of 100 ms through its states on a fake clock. Resuming while idle does nothing,
 * a pause after 70 ms freezes 30 ms, and resuming grants the full 100 again before the single
 * timeout.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createToastTimer } from './toast-timer'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('tells the time that is left, and forgets it at the end', () => {
  const onTimeout = vi.fn()
  const timer = createToastTimer({ durationMs: 100, onTimeout })
  const state = () => [timer.isActive(), timer.isPaused(), timer.getRemaining()]
  timer.resume()
  expect(state()).toEqual([false, false, 0])
  timer.start()
  vi.advanceTimersByTime(70)
  timer.pause()
  vi.advanceTimersByTime(70)
  expect(state()).toEqual([true, true, 30])
  timer.resume()
  expect(state()).toEqual([true, false, 100])
  vi.advanceTimersByTime(100)
  expect(state()).toEqual([false, false, 0])
  expect(onTimeout).toHaveBeenCalledOnce()
})
