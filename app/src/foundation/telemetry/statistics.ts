/** Product statistics: one compressed event a request, sent once or lost. */
import { createHash } from 'node:crypto'
import os from 'node:os'
import { gzipSync } from 'node:zlib'
import type { Screen } from 'electron'
import type { Fetch } from '../../lib/timed-request'
import { buildEnv } from '../build-env'
import { deployment } from '../deployment'
import { PACKAGE_VERSION } from '../version'
import { telemetryRequest } from './request'

export const STAT_ENDPOINT = `https://${deployment().statisticsHost}/pstat/plog.php`
/** How the statistics service knows this client. */
export const APP_NAME = '欧沃desk本地版客户端'
export const PACKAGE_ID = deployment().statisticsPackageId
export const APP_KEY = deployment().statisticsAppKey
/** Other platforms send no statistics. */
export const EVENT_KEYS: Partial<Record<NodeJS.Platform, string>> = {
  win32: 'orvodesk_windows',
  darwin: 'orvodesk_mac',
}

const TIMEOUT_MS = 2000
const MAX_IN_FLIGHT = 8

interface StatisticState {
  /** The device mid. */
  m2: string
  user_id: string
  mode: string
  channel: string
  platform: NodeJS.Platform
  version: string
  osVersion: string
  /** Width "x" height; read at each report while empty. */
  screenSize: string
}

export type StatisticPayload = NonNullable<ReturnType<typeof buildPayload>>

export interface StatisticClientOptions extends Partial<StatisticState> {
  /** Missing where the process has no network stack. */
  fetch?: Fetch
  screen?: Pick<Screen, 'getPrimaryDisplay'>
  endpoint?: string
  timeoutMs?: number
}

export type Statistic = ReturnType<typeof createStatisticClient>

export function createStatisticClient({
  fetch,
  screen,
  endpoint = STAT_ENDPOINT,
  timeoutMs = TIMEOUT_MS,
  m2 = '',
  user_id = '',
  mode = buildEnv(),
  channel = 'official',
  platform = process.platform,
  version = PACKAGE_VERSION,
  osVersion = os.release(),
  screenSize = '',
}: StatisticClientOptions = {}) {
  const state = { m2, user_id, mode, channel, platform, version, osVersion, screenSize }
  let inFlight = 0

  return {
    setBaseData(data: Partial<Pick<StatisticState, 'm2' | 'user_id' | 'mode' | 'channel'>>) {
      for (const name of ['m2', 'user_id', 'mode', 'channel'] as const) {
        if (Object.hasOwn(data, name)) state[name] = data[name] ?? ''
      }
    },

    /** True when a request was started, which says nothing about its arrival. */
    report(action: string, segment: Record<string, unknown> = {}): boolean {
      if (!fetch || inFlight >= MAX_IN_FLIGHT) return false
      try {
        const size = screenSize || readScreenSize(screen)
        const payload = buildPayload({ ...state, screenSize: size }, action, segment)
        if (!payload) return false
        void send(fetch, encodePayload(payload))
        return true
      } catch {
        return false // An event that has no JSON text is lost like one that does not arrive.
      }
    },
  }

  async function send(fetch: Fetch, body: string) {
    inFlight++
    try {
      await new Promise(setImmediate) // The caller goes on before the request costs any time.
      const headers = { 'content-type': 'application/x-www-form-urlencoded' }
      await telemetryRequest(
        fetch,
        endpoint,
        { method: 'POST', headers, body, timeoutMs },
        () => {},
      )
    } catch {
      // Statistics are never repeated.
    } finally {
      inFlight--
    }
  }
}

/** Null when there is nothing to report to, nobody to report about or no action. */
export function buildPayload(
  state: StatisticState,
  action: string,
  segment: Record<string, unknown>,
) {
  const key = resolveEventKey(state.platform)
  const m2 = normalizeMid(state.m2)
  if (!key || !m2 || typeof action !== 'string' || !action.trim()) return null

  const now = new Date()
  return {
    header: {
      vc: 1,
      ext: { tz: Math.trunc(-now.getTimezoneOffset() / 60) },
      os: state.platform === 'win32' ? 'windows' : 'mac',
      ov: state.osVersion,
      m2,
      ch: state.channel || 'official',
      n: APP_NAME,
      sc: state.screenSize,
      ct: now.getTime(),
      pa: PACKAGE_ID,
      la: 'zh',
      vn: state.version,
      k: APP_KEY,
      co: 'CN',
    },
    event: [
      {
        time: now.getTime(),
        key,
        acc: 1,
        seg: {
          mode: state.mode,
          ...segment,
          process: 'desktop',
          action: action.trim(),
          user_id: state.user_id.trim(),
        },
      },
    ],
  }
}

/** The service takes the base64 text as it is, not percent-encoded like other form fields. */
export function encodePayload(payload: StatisticPayload): string {
  return `p=cssdk&content=${gzipSync(JSON.stringify(payload)).toString('base64')}`
}

export function normalizeMid(mid: string): string {
  const plain = mid.replaceAll('-', '').trim().toLowerCase()
  const isUsable = plain === '' || plain.length === 32
  return isUsable ? plain : createHash('md5').update(plain).digest('hex')
}

export function resolveEventKey(platform: NodeJS.Platform): string | undefined {
  return EVENT_KEYS[platform]
}

function readScreenSize(screen: StatisticClientOptions['screen']): string {
  try {
    const size = screen?.getPrimaryDisplay().size
    return size ? `${size.width}x${size.height}` : ''
  } catch {
    return '' // Before the application is ready there is no screen to ask.
  }
}
