/**
 * The diagnostic log: flat records of text that the client posts to the log service without ever
 * waiting for it. What a process must not lose when it ends goes through the outbox instead.
 */
import fs from 'node:fs'
import path from 'node:path'
import type { App } from 'electron'
import type { Fetch } from '../../lib/timed-request'
import { type PackageData, readPackageData } from '../application'
import { buildEnv } from '../build-env'
import { resolveBuildMetadata } from '../build-metadata'
import { resolveOrvodeskStateDir } from '../core/core-paths'
import { deployment } from '../deployment'
import { CLIENT_VERSION } from '../version'
import { createSlsOutbox, type FlushResult, type SlsRecord } from './outbox'
import { telemetryRequest } from './request'

export const SLS_ENDPOINT = `${deployment().logEndpoint}?APIVersion=0.6.0`

/** Long enough for a big record on a slow line. */
const POST_TIMEOUT_MS = 30_000
/** Far more than a start sends at once; reached only when the service takes nothing. */
const MAX_IN_FLIGHT = 100
const MAX_LOGGED_ANSWER = 200

type Fields = Record<string, unknown>

export interface SlsOptions {
  /** Missing, like `fetch`, where Electron doesn't run: then nothing is sent. */
  app?: Pick<App, 'hasSingleInstanceLock' | 'isReady' | 'whenReady' | 'userAgentFallback'>
  fetch?: Fetch
  endpoint?: string
  timeoutMs?: number
}

export type Sls = ReturnType<typeof createSls>

export function createSls({
  app,
  fetch,
  endpoint = SLS_ENDPOINT,
  timeoutMs = POST_TIMEOUT_MS,
}: SlsOptions = {}) {
  const base = buildBaseData(app)
  let inFlight = 0
  let openedOutbox: ReturnType<typeof createSlsOutbox> | undefined

  return {
    /** What every record carries; other services read the account's `uid` here. */
    baseData: (): Readonly<Fields> => base,

    setBaseData(data: Fields) {
      Object.assign(base, data)
    },

    setData(name: string, value: unknown) {
      base[name] = value
    },

    log,

    logWhenDebug(fields: Fields) {
      if (process.env.DIZEVOZO_LOG_LEVEL === 'debug') log(fields)
    },

    /** For records that must outlive the process. Returns the entry's id, '' if not kept. */
    logPending(fields: Fields): string {
      const id = outbox().enqueue(buildRecord(fields))
      if (id && app?.isReady()) void flushPending()
      return id
    },

    flushPending,

    async flushPendingWhenReady(): Promise<FlushResult> {
      if (!app || !fetch) return { sent: 0, remaining: 0 }
      if (app.isReady() || !app.hasSingleInstanceLock()) return flushPending()
      try {
        await app.whenReady()
        return await flushPending()
      } catch {
        return { sent: 0, remaining: outbox().readEntries().length }
      }
    },

    postRecord,
  }

  function log(fields: Fields) {
    void postRecord(buildRecord(fields))
  }

  function buildRecord(fields: Fields): SlsRecord {
    const record = { ...base, ...fields, _ts: Date.now() }
    return Object.fromEntries(
      Object.entries(record).map(([name, value]) => [name, toText(name, value)]),
    )
  }

  /**
   * Only the running client sends, or the service would get a record twice. What other processes write goes out with
   * its next record, or with the next client.
   */
  async function flushPending(): Promise<FlushResult> {
    if (!app?.hasSingleInstanceLock()) return { sent: 0, remaining: outbox().readEntries().length }
    return outbox().flush(record => postRecord(record))
  }

  function outbox() {
    openedOutbox ??= createSlsOutbox({
      filePath: path.join(resolveOrvodeskStateDir(), 'desktop', 'pending-sls.jsonl'),
    })
    return openedOutbox
  }

  /** True only when the service has taken the record; never rejects. */
  async function postRecord(
    record: SlsRecord,
    { signal }: { signal?: AbortSignal } = {},
  ): Promise<boolean> {
    const captureFile = process.env.ORVODESK_DESKTOP_SLS_CAPTURE_FILE
    if (captureFile) return capture(captureFile, record)
    if (!app || !fetch || inFlight >= MAX_IN_FLIGHT) return false

    inFlight++
    try {
      const body = JSON.stringify({
        __logs__: [record],
        __tags__: { tags: 'tags' },
        __topic__: 'topic',
        __source__: 'source',
      })
      const headers = { 'content-type': 'text/plain;charset=UTF-8' }
      const post = { method: 'POST', headers, body, timeoutMs, signal }
      return await telemetryRequest(fetch, endpoint, post, isDelivered)
    } catch {
      return false // Only this record is lost; the caller's work goes on.
    } finally {
      inFlight--
    }
  }
}

function buildBaseData(app: SlsOptions['app']): Fields {
  return {
    url: '',
    key: 'orvodesk-desktop',
    ua: defaultUserAgent(app),
    platform: 'orvo_desktop',
    version: CLIENT_VERSION,
    mode: buildEnv(),
    ...resolveBuildProvenance(readPackageData()),
  }
}

export function resolveBuildProvenance(packageData: PackageData) {
  const { buildEnv: branch, kilnBuildId: version_code } = resolveBuildMetadata(packageData)
  return { branch, version_code }
}

function defaultUserAgent(app: SlsOptions['app']): string {
  try {
    return app?.userAgentFallback ?? ''
  } catch {
    return ''
  }
}

function toText(name: string, value: unknown): string {
  if (typeof value === 'string') return value
  if (value === undefined || value === null) return ''
  const text: string | undefined = JSON.stringify(value)
  if (text === undefined) throw new TypeError(`The field ${name} has no JSON text`)
  return text
}

/** For tests and development: the records go to a file in place of the service. */
function capture(file: string, record: SlsRecord): boolean {
  try {
    fs.appendFileSync(file, `${JSON.stringify(record)}\n`)
    return true
  } catch {
    return false
  }
}

async function isDelivered(response: Response): Promise<boolean> {
  if (response.ok) return true
  const answer = await readStart(response, MAX_LOGGED_ANSWER)
  console.warn(`[sls] post failed status=${response.status} body=${answer}`)
  return false
}

/** The first characters of an answer, however long it is; less when it breaks off. */
async function readStart(response: Response, length: number): Promise<string> {
  const decoder = new TextDecoder()
  let text = ''
  try {
    for await (const chunk of response.body ?? []) {
      text += decoder.decode(chunk, { stream: true })
      if (text.length >= length) break
    }
  } catch {
    // What arrived is all there is to show.
  }
  return text.slice(0, length)
}
