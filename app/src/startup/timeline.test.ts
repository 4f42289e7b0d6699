import { expect, test, vi } from 'vitest'
import { createStartupTimeline, reportTimeline, type TimelineRecord } from './timeline'

function startTimeline() {
  const emit = vi.fn<(record: TimelineRecord) => void>()
  const log = vi.fn()
  const clock = { now: 1000 }
  const timeline = createStartupTimeline({ timeOrigin: 1000, now: () => clock.now, emit, log })
  return { timeline, emit, log, clock }
}

test('one record, once the window is usable and the core has settled', () => {
  const { timeline, emit, clock } = startTimeline()
  timeline.setContext({ 打包态: true, 运行模式: 'none' })
  const endWindow = timeline.markSpan('窗口创建')
  clock.now = 1300
  endWindow()
  timeline.mark('页面加载', 1300, 700.4)
  timeline.mark('页面加载', 9000, 5000) // the window was opened again
  timeline.mark('模块加载', 990, 100)
  timeline.mark('托盘创建', 2600)
  timeline.setContext({ 运行模式: 'child' })
  timeline.markUsable(2000)
  expect(emit).not.toHaveBeenCalled()
  clock.now = 60_000
  timeline.markCoreDone('degraded')
  timeline.markUsable()
  timeline.onCapReached()

  expect(emit.mock.calls).toEqual([
    [
      {
        attr: 'complete',
        ts: 1000,
        durationMs: 1600,
        ext: { 窗口创建: [0, 300], 模块加载: [0, 100], 页面加载: [300, 700], 可用: [1000, 0] },
        ext1: { 打包态: true, 运行模式: 'child', core总计: 'degraded' },
      },
    ],
  ])
  expect(Object.keys(emit.mock.calls[0]![0].ext)).toEqual([
    '窗口创建',
    '模块加载',
    '页面加载',
    '可用',
  ])
})

test('a failed core closes the start too, whichever comes first', () => {
  const { timeline, emit } = startTimeline()
  timeline.mark('core总计', 1000, 50, 'error')
  timeline.markCoreDone('error')
  timeline.markUsable(1100)
  expect(emit.mock.lastCall![0]).toMatchObject({ attr: 'complete', ext1: { core总计: 'error' } })
})

test('a start that never ends is reported as partial, and a failed report is not repeated', () => {
  const { timeline, emit, log } = startTimeline()
  emit.mockImplementation(() => {
    throw new Error('no log client')
  })
  timeline.markCoreDone('running')
  timeline.onCapReached()
  timeline.markUsable()
  expect(emit).toHaveBeenCalledOnce()
  expect(emit.mock.lastCall![0]).toMatchObject({ attr: 'partial', durationMs: 0, ext1: {} })
  expect(log.mock.calls).toEqual([['startup timeline emit failed: no log client']])
})

test('the diagnostic record carries its numbers as text', () => {
  const log = vi.fn()
  const print = vi.spyOn(console, 'log').mockImplementation(() => {})
  const ext: TimelineRecord['ext'] = { 可用: [5, 0] }
  reportTimeline({ log }, { attr: 'partial', ts: 1000, durationMs: 5, ext, ext1: { a: 1 } })
  expect(print.mock.lastCall).toEqual([
    '[startup] timeline attr=partial duration_ms=5 waterfall={"可用":[5,0]} context={"a":1}',
  ])
  expect(log.mock.lastCall![0]).toMatchObject({ ts: '1000', durationMs: '5', ext, ext1: { a: 1 } })
  print.mockRestore()
})
