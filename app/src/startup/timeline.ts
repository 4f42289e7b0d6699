/** Collects how long every stage of a start took, and reports all of them once, as a waterfall. */
import type { Sls } from '../foundation/telemetry/sls'
import { steadyNow } from '../lib/clock'
import { errorMessage } from '../lib/coded-error'

/** Counted from the ready event. A start that still runs then is reported as far as it got. */
export const TIMELINE_CAP_MS = 180_000

/** A moment, not a stage: it belongs in the waterfall although it takes no time. */
const USABLE = '可用'
const CORE_TOTAL = 'core总计'

/** Milliseconds since the process started, and how many the stage took. */
type Span = [offset: number, duration: number]

export interface TimelineRecord {
  attr: 'complete' | 'partial'
  ts: number
  durationMs: number
  ext: Record<string, Span>
  ext1: Record<string, unknown>
}

export interface StartupTimelineOptions {
  /** When the process started. */
  timeOrigin?: number
  now?: () => number
  emit: (record: TimelineRecord) => void
  log?: (message: string) => void
}

export type StartupTimeline = ReturnType<typeof createStartupTimeline>

export function createStartupTimeline({
  timeOrigin = 0,
  now = steadyNow,
  emit,
  log = () => {},
}: StartupTimelineOptions) {
  const spans = new Map<string, Span>()
  const outcomes = new Map<string, string>()
  const context: Record<string, unknown> = {}
  let usableAt: number | null = null
  let coreDone = false
  let flushed = false

  return {
    mark,

    markSpan(key: string, startedAtMs = now()) {
      return (outcome?: string) => mark(key, startedAtMs, now() - startedAtMs, outcome)
    },

    setContext(fields: Record<string, unknown>) {
      Object.assign(context, fields)
    },

    markUsable(atMs = now()) {
      usableAt ??= atMs
      flush()
    },

    /** A core that failed to start is done as well. */
    markCoreDone(outcome?: string) {
      coreDone = true
      if (outcome && outcome !== 'running' && outcome !== 'success')
        outcomes.set(CORE_TOTAL, outcome)
      flush()
    },

    flush,

    onCapReached: () => send('partial'),

    snapshot: () => ({
      spans: Object.fromEntries(spans),
      outcomes: Object.fromEntries(outcomes),
      usableAt,
      coreDone,
      flushed,
    }),
  }

  /** The first mark of a key wins: a window opened again later is no part of the start. */
  function mark(key: string, startedAtMs: number, durationMs = 0, outcome?: string) {
    if (!key || spans.has(key)) return
    spans.set(key, [wholeMs(startedAtMs - timeOrigin), wholeMs(durationMs)])
    if (outcome && outcome !== 'success') outcomes.set(key, outcome)
  }

  function flush() {
    if (usableAt !== null && coreDone) send('complete')
  }

  function send(attr: TimelineRecord['attr']) {
    if (flushed) return
    flushed = true
    try {
      emit(buildRecord(attr))
    } catch (error) {
      log(`startup timeline emit failed: ${errorMessage(error)}`)
    }
  }

  function buildRecord(attr: TimelineRecord['attr']): TimelineRecord {
    const entries = [...spans]
    if (usableAt !== null) entries.push([USABLE, [wholeMs(usableAt - timeOrigin), 0]])
    const waterfall = entries
      .filter(([key, [, duration]]) => duration > 0 || key === USABLE)
      .sort(([, [one]], [, [other]]) => one - other)
    return {
      attr,
      ts: timeOrigin,
      // The end of the last stage: waiting for the core or a probe is no part of the start.
      durationMs: Math.max(0, ...entries.map(([, [offset, duration]]) => offset + duration)),
      ext: Object.fromEntries(waterfall),
      ext1: { ...context, ...Object.fromEntries(outcomes) },
    }
  }
}

/** What the timeline's `emit` does in the client: one console line and one diagnostic record. */
export function reportTimeline(sls: Pick<Sls, 'log'>, record: TimelineRecord) {
  const { attr, ts, durationMs, ext, ext1 } = record
  console.log(
    `[startup] timeline attr=${attr} duration_ms=${durationMs}` +
      ` waterfall=${JSON.stringify(ext)} context=${JSON.stringify(ext1)}`,
  )
  sls.log({
    action: 'desktop_startup_obs',
    event: 'desktop.startup.timeline',
    feature: 'desktop-startup',
    attr,
    ts: String(ts),
    durationMs: String(durationMs),
    ext,
    ext1,
  })
}

function wholeMs(ms: number) {
  return Math.max(0, Math.round(ms))
}
