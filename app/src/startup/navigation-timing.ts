/** Adds the page's own part of a start to the timeline: its document, parsing and resources. */
import type { BrowserWindow } from 'electron'
import { allFrames, runInFrame } from '../lib/frames'
import { DOM_PROBE_TIMEOUT_MS, FRAME_CAP } from './recovery/content-probe'
import type { StartupTimeline } from './timeline'

/** When the frame's navigation began, and what came how many milliseconds later (0: not yet). */
interface FrameTiming {
  o: number
  qs: number
  re: number
  di: number
  le: number
}

const READ_TIMING = `(() => {
  const [entry] = performance.getEntriesByType('navigation')
  return entry && {
    o: performance.timeOrigin,
    qs: entry.requestStart,
    re: entry.responseEnd,
    di: entry.domInteractive,
    le: entry.loadEventEnd,
  }
})()`

/** A slow or failing frame loses only its own data. */
export async function collectNavigationTiming(
  window: BrowserWindow,
  timeline: Pick<StartupTimeline, 'mark'>,
) {
  if (window.isDestroyed()) return
  const timings = await Promise.all(
    allFrames(window.webContents)
      .slice(0, FRAME_CAP)
      .map(frame =>
        runInFrame<FrameTiming>(frame, READ_TIMING, { deadlineMs: DOM_PROBE_TIMEOUT_MS }),
      ),
  )
  // The top page is a thin shell; the application's own frame is the last to finish loading.
  const [last] = timings
    .flatMap(timing => (timing?.o ? timing : []))
    .sort((one, other) => loadedAt(other) - loadedAt(one))
  if (!last) return
  const { o, qs, re, di, le } = last
  markStage('文档获取', qs, re)
  markStage('DOM解析', re, di)
  markStage('资源加载', di, le)

  function markStage(key: string, from: number, to: number) {
    if (from > 0 && to >= from) timeline.mark(key, o + from, to - from)
  }
}

/** Each frame counts from its own start, so only the absolute moments compare. */
function loadedAt({ o, le }: FrameTiming) {
  return le > 0 ? o + le : 0
}
