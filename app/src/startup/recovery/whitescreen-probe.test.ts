/*
 * Feeds the white-screen probe invented times and window states and reads its judgement from the
 * record that reaches the mocked telemetry log. Most tests follow the same path: a window is
 * created, paint, load, crash or heartbeat events are recorded, and emit judges them together with
 * a live state. Times are passed in or come from a fake clock, so no test has to wait. The
 * heartbeat's address rules are checked here too, because the probe matches heartbeats to pages by
 * the key they yield.
 */
import { expect, test, vi } from 'vitest'
import { isChildAliveMessage, parseVudeEmbedUrl } from './heartbeat-page'
import { createWhitescreenProbe, type LiveState, type WhitescreenProbe } from './whitescreen-probe'

const PAGE = 'https://orvodesk.test/vude?vm_id=abc'
const summary = { frames: 1, probed: 1, complete: true, topText: 9, contentFrames: 1 }
const healthy: LiveState = { isVisible: true, isLoading: false, domSummary: summary }
/**
 * Differs from the healthy state in its content alone, so a changed verdict can be traced to that.
 */
const blank = { ...healthy, domSummary: { ...summary, topText: 0, contentFrames: 0 } }
/**
 * As empty as the blank one, but the look at the page was cut short, which must not count as
 * proof.
 */
const undecided = { ...blank, domSummary: { ...blank.domSummary, complete: false } }

/**
 * The window is created at 0, so the times passed are also the milliseconds since creation. A 0
 * skips the event and leaves its time null, whereas undefined takes the default, which is within
 * the limits.
 */
function startProbe(firstPaintAt = 2500, finishLoadAt = 6000) {
  const log = vi.fn()
  const probe = createWhitescreenProbe({ sls: { log }, now: () => 0 })
  probe.onWindowCreated(0)
  if (firstPaintAt) probe.onFirstPaint(firstPaintAt)
  if (finishLoadAt) probe.onFinishLoad(finishLoadAt)
  return { probe, log }
}

function missHeartbeat(probe: WhitescreenProbe) {
  const generation = probe.onMainFrameNavigation(PAGE, { t: 100 })!
  // The wait began at 100: at 20,099 it has lasted 19,999 ms, one short of the timeout, and at
  // 20,100 exactly 20,000, which is enough.
  expect(probe.takeChildHandshakeTimeout(generation, 20_099)).toBeNull()
  expect(probe.takeChildHandshakeTimeout(generation, 20_100)).toMatchObject({ pageUrl: PAGE })
}

// Rows without a verdict expect no record at all. Some rows carry two symptoms to fix the order of
// severity: a page not yet loaded is also blank but reported as stuck, a missed heartbeat outranks
// missing paint and load, and a crash outranks the missed heartbeat.
test.each<[string, [number?, number?], (probe: WhitescreenProbe) => void, LiveState, string?]>([
  ['healthy', [], () => {}, healthy],
  ['reloaded and failed once', [], failAndReload, healthy],
  ['not fully looked at', [], () => {}, undecided],
  ['blank', [], () => {}, blank, 'blank'],
  ['late first paint', [3200], () => {}, healthy, 'slow'],
  ['late load', [2500, 8001], () => {}, healthy, 'slow'],
  ['no load yet', [2500, 0], () => {}, blank, 'stuck'],
  ['no heartbeat', [0, 0], missHeartbeat, blank, 'handshake_timeout'],
  ['crash and no heartbeat', [], crashAndMiss, healthy, 'crash'],
])('%s', (_name, times, prepare, live, verdict) => {
  const { probe, log } = startProbe(...times)
  prepare(probe)
  expect(probe.emit(live)).toBe(verdict !== undefined)
  expect(log.mock.calls.map(([record]) => record.attr)).toEqual(verdict ? [verdict] : [])
})

/**
 * Both facts go into a record, but neither is a symptom that causes one.
 */
function failAndReload(probe: WhitescreenProbe) {
  probe.recordFailLoad(-105)
  probe.recordColdStartReload()
}

function crashAndMiss(probe: WhitescreenProbe) {
  probe.recordRenderGone('oom')
  missHeartbeat(probe)
}

test('a clock that is set back does not save a silent page', () => {
  let now = 50_000
  const probe = createWhitescreenProbe({ sls: { log: () => {} }, now: () => now })
  const generation = probe.onMainFrameNavigation(PAGE)!
  now = 0
  // Called without a time, as after a timer, the check takes Infinity and does not ask the clock.
  // With the clock's 0 the wait would appear to have lasted -50,000 ms and never time out.
  expect(probe.takeChildHandshakeTimeout(generation)).toMatchObject({ status: 'timed-out' })
})

test('a healthy judgement leaves the one record to a later symptom', () => {
  const { probe, log } = startProbe()
  // The probe is already armed by startProbe, so a second window is refused and the creation time
  // stays at 0.
  expect(probe.onWindowCreated(9)).toBe(false)
  expect(probe.emit(healthy)).toBe(false)
  missHeartbeat(probe)
  // A missing summary does not matter here, since the heartbeat is judged before the content. The
  // next call has a symptom too, but the one record is spent.
  expect(probe.emit({ ...healthy, domSummary: null })).toBe(true)
  expect(probe.emit(blank)).toBe(false)
  expect(log).toHaveBeenCalledOnce()
})

test('the record tells everything that is known about the start', () => {
  const log = vi.fn()
  // Nine requests after the POST make ten. The record names the first eight, the POST and seven
  // others, while its count still says 10; a request without a method is shown as GET.
  const requests = Array.from({ length: 9 }, (_, index) => ({ url: `https://a.test/${index}` }))
  const getInFlightUrls = () => [{ method: 'POST', url: 'https://a.test/p' }, ...requests]
  const probe = createWhitescreenProbe({ sls: { log }, getInFlightUrls })
  probe.onWindowCreated(1000)
  probe.onFirstPaint(1200)
  // The first paint stays: 1200 - 1000 = 200 ms. In the same way the first failed load is kept
  // over the second.
  probe.onFirstPaint(1900)
  probe.recordRenderGone()
  probe.recordFailLoad(-105, 'https://b.test/')
  probe.recordFailLoad(-3, 'https://c.test/')
  probe.emit({ isVisible: true, isLoading: null, domSummary: null })

  const { ext, ...record } = log.mock.lastCall![0]
  expect(record).toEqual({
    action: 'startup_whitescreen',
    attr: 'crash',
    ext1: '200',
    ext2: 'null',
    ext3: 'visible=true loading=?',
    ext4: `inflight=10 POST https://a.test/p${requests
      .slice(0, 7)
      .map(({ url }) => ` | GET ${url}`)
      .join('')}`,
    ext5: 'gone=1(unknown) reload=false fail=-105@https://b.test/ handshake=idle',
  })
  expect(JSON.parse(ext)).toMatchObject({
    firstPaintMs: 200,
    finishLoadMs: null,
    isLoading: null,
    didFailLoad: { code: -105, url: 'https://b.test/' },
    childHandshake: { status: 'idle', generation: 0 },
    dom: null,
    inFlightCount: 10,
  })
})

test('a heartbeat counts once for its page, and every full load waits for a new one', () => {
  const { probe } = startProbe()
  const other = PAGE.replace('abc', 'other')
  // No navigation has started a wait yet, so the heartbeat is not awaited.
  expect(probe.recordChildHandshake(PAGE, 'https://child.test')).toBe(false)
  const first = probe.onMainFrameNavigation(PAGE)!
  expect(probe.recordChildHandshake(other, 'https://child.test')).toBe(false)
  // The fragment is not part of the key, so this is still the awaited page.
  expect(probe.recordChildHandshake(`${PAGE}#x`, 'https://child.test')).toBe(true)
  // Another query parameter leaves the key as it was, and an in-page change keeps the child frame,
  // so no new heartbeat is due and the state stays alive.
  expect(probe.onMainFrameNavigation(`${PAGE}&tab=2`, { inPage: true })).toBeNull()
  expect(probe.takeChildHandshakeTimeout(first, 99_000)).toBeNull()

  const second = probe.onMainFrameNavigation(PAGE)!
  // Even an in-page change starts a new wait when it leads to another vm_id. That raises the
  // generation and voids the second wait, however late its timer asks.
  const third = probe.onMainFrameNavigation(other, { inPage: true })!
  expect(probe.takeChildHandshakeTimeout(second, 99_000)).toBeNull()
  // An address that is no heartbeat page resets the wait, so the third timer finds nothing to
  // report.
  expect(probe.onMainFrameNavigation('', { inPage: true })).toBeNull()
  expect(probe.takeChildHandshakeTimeout(third, 99_000)).toBeNull()
})

// The id is trimmed and lower-cased for the key, and the host is part of it, so a subdomain gets a
// key of its own. The host notorvodesk.test fails because the ending is compared with its leading
// dot.
test.each([
  ['https://orvodesk.test/vude/?vm_id=%20ABC%20', 'orvodesk.test/abc'],
  ['https://work.orvodesk.test/vude?a=b&vm_id=abc', 'work.orvodesk.test/abc'],
  ['http://orvodesk.test/vude?vm_id=abc', undefined],
  ['https://orvodesk.test/vude/a?vm_id=abc', undefined],
  ['https://orvodesk.test/vude?vm_id=%20', undefined],
  ['https://velk.test/vude?vm_id=abc', undefined],
  ['https://notorvodesk.test/vude?vm_id=abc', undefined],
  ['', undefined],
])('the heartbeat page of %s is %s', (url, key) => {
  expect(parseVudeEmbedUrl(url)?.key).toBe(key)
  // An undefined action takes the default and counts as the heartbeat, so the address alone
  // decides; another action is refused even on a valid page.
  expect(isChildAliveMessage(url, undefined)).toBe(key !== undefined)
  expect(isChildAliveMessage(url, 'something_else')).toBe(false)
})
