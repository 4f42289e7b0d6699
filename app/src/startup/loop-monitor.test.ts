import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createStartupEventLoopMonitor, type LoopLag, reportLoopLag } from './loop-monitor'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('reports long delays of the main thread with their stage, each by itself', () => {
  const onLag = vi.fn<(lag: LoopLag) => void>()
  let now = 0
  const monitor = createStartupEventLoopMonitor({ now: () => now, onLag })
  const tick = (lateMs: number) => {
    now += 250 + lateMs
    vi.advanceTimersByTime(250)
  }
  monitor.start()
  monitor.start()
  tick(499)
  expect(monitor.snapshot()).toEqual({ stage: 'bootstrap', maxLagMs: 499 })
  monitor.setStage('renderer-load')
  for (const lateMs of [500, 0, 1999, 2000]) tick(lateMs)
  monitor.setStage('')
  expect(monitor.stop()).toEqual({ stage: 'unknown', maxLagMs: 2000 })
  tick(3000)

  const stage = 'renderer-load'
  expect(onLag.mock.calls.flat()).toEqual([
    { stage, lagMs: 500, severity: 'warning' },
    { stage, lagMs: 1999, severity: 'warning' },
    { stage, lagMs: 2000, severity: 'critical' },
  ])
})

test('a log client that is not ready yet costs only the diagnostic record', () => {
  const print = vi.spyOn(console, 'log').mockImplementation(() => {})
  const log = () => {
    throw new Error('not ready')
  }
  reportLoopLag({ log }, { stage: 'bootstrap', lagMs: 700, severity: 'warning' })
  expect(print.mock.calls).toEqual([
    ['[startup] stage=bootstrap event_loop_lag_ms=700 severity=warning'],
  ])
  print.mockRestore()
})
