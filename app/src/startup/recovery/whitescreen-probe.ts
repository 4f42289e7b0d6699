/**
 * Judges whether the first main window of a launch stayed white, from what the composition root
 * tells it, and sends at most one diagnostic record, only when something was wrong.
 */
import type { BrowserWindow } from 'electron'
import type { Sls } from '../../foundation/telemetry/sls'
import { withoutQuery } from '../../lib/addresses'
import { steadyNow } from '../../lib/clock'
import { errorMessage } from '../../lib/coded-error'
import { collectStartupDom, isDomBlank, type StartupDomSummary } from './content-probe'
import { parseVudeEmbedUrl } from './heartbeat-page'

const FIRST_PAINT_SLOW_MS = 3000
const FINISH_LOAD_SLOW_MS = 8000
/** From the window's creation to the first judgement. */
export const WATCHDOG_MS = 12_000
/** The page itself acts after 8 s without heartbeat; this leaves it one more round. */
export const CHILD_HANDSHAKE_TIMEOUT_MS = 20_000
const INFLIGHT_SAMPLE = 8

export type WhitescreenVerdict = 'crash' | 'handshake_timeout' | 'stuck' | 'blank' | 'slow'

export interface ChildHandshake {
  /** Counts every restart and reset, which voids the timers of older ones. */
  generation: number
  status: 'idle' | 'waiting' | 'alive' | 'timed-out'
  key: string
  pageUrl: string
  startedAt: number | null
  aliveAt: number | null
  origin: string
}

export interface WhitescreenProbeState {
  winCreatedAt: number | null
  firstPaintMs: number | null
  finishLoadMs: number | null
  renderGone: { count: number; lastReason: string | null }
  coldStartReload: boolean
  didFailLoad: { code: number; url: string } | null
  childHandshake: ChildHandshake
  armed: boolean
  emitted: boolean
}

/** The window as it is at the moment of a judgement; null for what nobody knows. */
export interface LiveState {
  isVisible: boolean | null
  isLoading: boolean | null
  domSummary: StartupDomSummary | null
}

export interface WhitescreenProbeOptions {
  sls: Pick<Sls, 'log'>
  getInFlightUrls?: () => readonly { url: string; method?: string }[]
  now?: () => number
  log?: (message: string) => void
}

export type WhitescreenProbe = ReturnType<typeof createWhitescreenProbe>

export function createWhitescreenProbe({
  sls,
  getInFlightUrls = () => [],
  now = steadyNow,
  log = () => {},
}: WhitescreenProbeOptions) {
  const state: WhitescreenProbeState = {
    winCreatedAt: null,
    firstPaintMs: null,
    finishLoadMs: null,
    renderGone: { count: 0, lastReason: null },
    coldStartReload: false,
    didFailLoad: null,
    childHandshake: idleHandshake(0),
    armed: false,
    emitted: false,
  }

  return {
    /** True for the first window only; a later one is not observed. */
    onWindowCreated(t = now()): boolean {
      if (state.armed) return false
      state.armed = true
      state.winCreatedAt = t
      return true
    },

    onFirstPaint(t = now()) {
      state.firstPaintMs ??= sinceCreation(t)
    },

    onFinishLoad(t = now()) {
      state.finishLoadMs ??= sinceCreation(t)
    },

    recordRenderGone(reason?: string) {
      state.renderGone = { count: state.renderGone.count + 1, lastReason: reason || 'unknown' }
    },

    recordColdStartReload() {
      state.coldStartReload = true
    },

    recordFailLoad(code: number, url = '') {
      state.didFailLoad ??= { code, url }
    },

    onMainFrameNavigation,
    recordChildHandshake,
    takeChildHandshakeTimeout,
    isDomBlank,
    shouldEmit,
    verdict,
    buildRecord,

    /** Without a symptom nothing is sent, and a later judgement can still send the record. */
    emit(live: LiveState): boolean {
      if (state.emitted || !shouldEmit(live)) return false
      state.emitted = true
      const record = buildRecord(live)
      try {
        sls.log(record)
      } catch (error) {
        log(`whitescreen emit failed: ${errorMessage(error)}`)
      }
      log(`whitescreen report attr=${record.attr} ${record.ext5}`)
      return true
    },
  }

  function sinceCreation(t: number): number | null {
    return state.winCreatedAt === null ? null : Math.max(0, t - state.winCreatedAt)
  }

  /** Returns the generation to wait for, when the page has to send its first heartbeat now. */
  function onMainFrameNavigation(
    url: string,
    { inPage = false, t = now() }: { inPage?: boolean; t?: number } = {},
  ): number | null {
    const { generation, status, key } = state.childHandshake
    const page = parseVudeEmbedUrl(url)
    if (!page) {
      if (status !== 'idle') state.childHandshake = idleHandshake(generation + 1)
      return null
    }
    // A history change inside the page: its child frame lives on, and sends its first heartbeat only once.
    if (inPage && status !== 'idle' && page.key === key) return null
    state.childHandshake = {
      ...idleHandshake(generation + 1),
      status: 'waiting',
      key: page.key,
      pageUrl: page.pageUrl,
      startedAt: t,
    }
    return generation + 1
  }

  function recordChildHandshake(pageUrl: string, origin: string, t = now()): boolean {
    const handshake = state.childHandshake
    if (handshake.status !== 'waiting') return false
    if (parseVudeEmbedUrl(pageUrl)?.key !== handshake.key) return false
    state.childHandshake = { ...handshake, status: 'alive', aliveAt: t, origin }
    return true
  }

  /**
   * Undefined when the heartbeat came, the page is gone or a newer wait has begun. Whoever has waited by a timer gives
   * no time: the clock may have been set back, or still show the last millisecond before.
   */
  function takeChildHandshakeTimeout(generation: number, t = Infinity): ChildHandshake | null {
    const handshake = state.childHandshake
    if (handshake.generation !== generation || handshake.status !== 'waiting') return null
    if (t - handshake.startedAt! < CHILD_HANDSHAKE_TIMEOUT_MS) return null
    state.childHandshake = { ...handshake, status: 'timed-out' }
    return { ...state.childHandshake }
  }

  function shouldEmit(live: LiveState): boolean {
    return findSymptom(live) !== null
  }

  function verdict(live: LiveState): WhitescreenVerdict {
    return findSymptom(live) ?? 'slow'
  }

  /**
   * The most severe one. Neither a cold-start reload, which most launches have, nor a failed load,
   * which shows the offline page, is a symptom by itself.
   */
  function findSymptom({ domSummary }: LiveState): WhitescreenVerdict | null {
    const { renderGone, childHandshake, firstPaintMs, finishLoadMs } = state
    if (renderGone.count > 0) return 'crash'
    if (childHandshake.status === 'timed-out') return 'handshake_timeout'
    if (finishLoadMs === null || firstPaintMs === null) return 'stuck'
    if (isDomBlank(domSummary)) return 'blank'
    const isSlow = firstPaintMs > FIRST_PAINT_SLOW_MS || finishLoadMs > FINISH_LOAD_SLOW_MS
    return isSlow ? 'slow' : null
  }

  function buildRecord(live: LiveState) {
    const { firstPaintMs, finishLoadMs, renderGone, coldStartReload, didFailLoad } = state
    const { childHandshake } = state
    const { isVisible, isLoading, domSummary } = live
    const requests = getInFlightUrls()
    const inFlight = requests
      .slice(0, INFLIGHT_SAMPLE)
      .map(({ method, url }) => `${method || 'GET'} ${url}`)
    const failure = didFailLoad ? `${didFailLoad.code}@${didFailLoad.url}` : '-'
    return {
      action: 'startup_whitescreen',
      attr: verdict(live),
      ext: JSON.stringify({
        firstPaintMs,
        finishLoadMs,
        isVisible,
        isLoading,
        renderGone,
        coldStartReload,
        didFailLoad,
        childHandshake: {
          ...childHandshake,
          pageUrl: withoutQuery(childHandshake.pageUrl),
        },
        dom: domSummary,
        inFlightCount: requests.length,
        inFlight,
      }),
      ext1: String(firstPaintMs),
      ext2: String(finishLoadMs),
      ext3: `visible=${isVisible ?? '?'} loading=${isLoading ?? '?'}`,
      ext4: `inflight=${requests.length} ${inFlight.join(' | ')}`,
      ext5:
        `gone=${renderGone.count}(${renderGone.lastReason ?? '-'}) reload=${coldStartReload}` +
        ` fail=${failure} handshake=${childHandshake.status}`,
    }
  }
}

/** Hands the white-screen probe the window's content and live state; never throws. */
export async function probeWhiteScreen(
  window: BrowserWindow,
  whitescreenProbe: Pick<WhitescreenProbe, 'emit'>,
) {
  let domSummary: StartupDomSummary | null = null
  try {
    domSummary = await collectStartupDom(window.webContents)
  } catch (error) {
    console.log(`[main] whitescreen dom probe failed: ${errorMessage(error)}`)
  }
  const isGone = window.isDestroyed()
  whitescreenProbe.emit({
    isVisible: !isGone && window.isVisible(),
    isLoading: isGone ? null : window.webContents.isLoading(),
    domSummary,
  })
}

function idleHandshake(generation: number): ChildHandshake {
  return {
    generation,
    status: 'idle',
    key: '',
    pageUrl: '',
    startedAt: null,
    aliveAt: null,
    origin: '',
  }
}
