/**
 * The web service's remote settings, kept in named buckets. Whatever goes wrong on the way, the
 * caller gets a safe default within the time limit.
 */
import { randomUUID } from 'node:crypto'
import { timerDelay } from '../lib/clock'
import { errorMessage } from '../lib/coded-error'
import { type Fetch, request } from '../lib/timed-request'
import { deployment } from './deployment'
import { buildSignHeaders } from './identity/sign-headers'

const CLOUD_CONFIG_PATH = '/api/config/cloud'
const CLOUD_CONFIG_APP_SOURCE = 'bot'
const CLOUD_CONFIG_TIMEOUT_MS = 2500
const GATEWAY_UA = 'DizeVozoGateway/1.0'

const UPDATE_CONFIG_KEY = 'assistant_local_orvodesk_upgrade_config'
const WINDOWS_TARN_ENTRY_CONFIG_KEY = 'assistant_orvodesk_windows_tarn_entry'
const AGENT_COMMON_CONFIG_KEY = 'assistant_local_orvo_work_agent_common_config'
export const SYSTEM_SHARE_PROMPTS_CONFIG_KEY = 'assistant_orvodesk_wechat_share'

const APP_UPDATE_AUTO_CHECK_INTERVAL_DEFAULT_MS = 3_600_000

const FILE_EXTENSION = /^[a-z0-9][a-z0-9+_-]{0,15}$/
const USER_ID = /^[A-Za-z0-9_-]{1,64}$/
const MAX_QUICK_ISSUES = 20
const MAX_ISSUE_TITLE = 64
const MAX_ISSUE_QUERY = 2048

type Fields = Record<string, unknown>

type ShareEntryKey = 'send' | 'organize' | 'image'

interface CloudConfigOptions {
  /** Missing where the process has no network stack. */
  fetch?: Fetch
  /** The application's version, as the service shall see it. */
  version?: string
  platform?: NodeJS.Platform
  shareEntries: readonly { key: ShareEntryKey }[]
  /** Decides between an entry's built-in prompt and the cloud's, which is undefined when missing. */
  getSharePrompt: (key: ShareEntryKey, cloudValue: string | undefined) => string
}

export interface WindowsTarnEntryConfig {
  enabled: true
  allowedExtensions: string[]
  quickIssues: { title: string; query: string }[]
  speedBallTrigger: string
  smallWindowMode: string
}

export type InspectorPolicy = { restricted: false } | { restricted: true; allowedUids: string[] }

export function createCloudConfig({
  fetch,
  version = '',
  platform = process.platform,
  shareEntries,
  getSharePrompt,
}: CloudConfigOptions) {
  /** The answer's data, which holds the bucket under its key, or null. */
  async function fetchCloudConfig(key: string): Promise<Fields | null> {
    const fail = (what: string, detail = ''): null => {
      console.warn(`[cloud-config] ${what} key=${key}${detail}`)
      return null
    }
    if (!fetch) return fail('no network fetch')

    async function readData(response: Response): Promise<Fields | null> {
      if (!response.ok) return fail('http error', ` status=${response.status}`)
      const body = (await response.json().catch((error: unknown) => {
        fail('json parse failed', ` error=${errorMessage(error)}`)
      })) as { code?: unknown; data?: unknown } | null | undefined
      if (body === undefined) return null
      if (body?.code !== 0) return fail('bad envelope', ` code=${body?.code ?? null}`)
      if (!body.data || typeof body.data !== 'object') return fail('missing data')
      console.log(`[cloud-config] response ok key=${key}`)
      return body.data as Fields
    }

    const query = `appsource=${CLOUD_CONFIG_APP_SOURCE}&key=${encodeURIComponent(key)}`
    const url = `${deployment().apiBase}${CLOUD_CONFIG_PATH}?${query}`
    console.log(`[cloud-config] request key=${key} url=${url}`)
    const headers = requestHeaders(platform, version)
    const options = { headers, credentials: 'include', timeoutMs: CLOUD_CONFIG_TIMEOUT_MS } as const
    return request(fetch, url, options, readData).catch((error: unknown) =>
      fail('request failed', ` error=${errorMessage(error)}`),
    )
  }

  async function fetchMap(key: string): Promise<Fields | null> {
    const bucket = asRecord((await fetchCloudConfig(key))?.[key])
    return asRecord(bucket?.map)
  }

  return {
    fetchCloudConfig,

    /** How long to wait between two automatic update checks. */
    async resolveOrvodeskUpgradeIntervalMs(): Promise<number> {
      const map = await fetchMap(UPDATE_CONFIG_KEY)
      const seconds =
        positiveSeconds(map?.upgrade_timeout) ?? APP_UPDATE_AUTO_CHECK_INTERVAL_DEFAULT_MS / 1000
      const ms = timerDelay(seconds * 1000)
      console.log(`[cloud-config] interval key=${UPDATE_CONFIG_KEY} seconds=${seconds} ms=${ms}`)
      return ms
    },

    /** What the desktop's drop target accepts and where it leads; null keeps it off. */
    async resolveWindowsTarnEntryConfig(): Promise<WindowsTarnEntryConfig | null> {
      const map = await fetchMap(WINDOWS_TARN_ENTRY_CONFIG_KEY)
      const allowedExtensions = fileExtensions(jsonList(map?.file_parse_support_type))
      if (!map || !allowedExtensions.length) return null
      return {
        enabled: true,
        allowedExtensions,
        quickIssues: quickIssues(jsonList(map.file_parse_quick_issue)),
        speedBallTrigger: trimmedText(map.speed_ball_trigger),
        smallWindowMode: trimmedText(map.small_window_mode),
      }
    },

    /** Who may open the core's WebSocket inspector; null means nobody. */
    async resolveWsInspectorAllowlist(): Promise<InspectorPolicy | null> {
      return parseInspectorWhitelist(await fetchMap(AGENT_COMMON_CONFIG_KEY))
    },

    async resolveSystemSharePrompts(): Promise<Record<ShareEntryKey, string>> {
      const map = await fetchMap(SYSTEM_SHARE_PROMPTS_CONFIG_KEY)
      return Object.fromEntries(
        shareEntries.map(({ key }) => [key, getSharePrompt(key, textOf(map?.[key]))]),
      ) as Record<ShareEntryKey, string>
    },
  }
}

/** Signed like the account APIs, with a random id in the place of the device's. */
function requestHeaders(platform: NodeJS.Platform, version: string): Record<string, string> {
  const id = randomUUID()
  const signed = buildSignHeaders({ mid: id, userAgent: GATEWAY_UA, vmId: id })
  return {
    'device-platform': signed['device-platform'],
    timestamp: signed.timestamp,
    'qv-ver': signed['qv-ver'],
    'access-token': id,
    'qv-ua': signed['qv-ua'],
    'qv-token': signed['qv-token'],
    vm_id: id,
    'func-ver': String(signed['func-ver']),
    'User-Agent': GATEWAY_UA,
    Referer: `${deployment().apiBase}/`,
    vude_device_type: '1',
    vude_device_os: platform,
    vude_device_version: version,
  }
}

function positiveSeconds(value: unknown): number | null {
  const seconds = typeof value === 'string' ? Number.parseInt(value, 10) : value
  return Number.isInteger(seconds) && (seconds as number) > 0 ? (seconds as number) : null
}

function fileExtensions(list: unknown[]): string[] {
  const extensions = list
    .filter(item => typeof item === 'string')
    .map(item => item.trim().replace(/^\.+/, '').toLowerCase())
  return [...new Set(extensions.filter(extension => FILE_EXTENSION.test(extension)))]
}

function quickIssues(list: unknown[]) {
  return list.slice(0, MAX_QUICK_ISSUES).flatMap(item => {
    const issue = asRecord(item)
    if (typeof issue?.title !== 'string' || typeof issue.query !== 'string') return []
    const title = issue.title.trim()
    const query = issue.query.trim()
    const fits = title.length <= MAX_ISSUE_TITLE && query.length <= MAX_ISSUE_QUERY
    return title && query && fits ? [{ title, query }] : []
  })
}

function parseInspectorWhitelist(map: Fields | null): InspectorPolicy | null {
  const field = map?.inspector_whites
  const wrapper = asRecord(field)
  const value = wrapper && Object.hasOwn(wrapper, 'value') ? wrapper.value : field
  const whitelist = asRecord(typeof value === 'string' ? parseJson(value) : value)
  if (whitelist?.enable === false) return { restricted: false }
  if (whitelist?.enable !== true || !Array.isArray(whitelist.items)) return null

  const ids = whitelist.items
    // A number too large to be exact would name somebody else.
    .map(item => (Number.isSafeInteger(item) ? String(item) : item))
    .filter(item => typeof item === 'string')
    .map(item => item.trim())
    .filter(id => USER_ID.test(id))
  return ids.length ? { restricted: true, allowedUids: [...new Set(ids)] } : null
}

function asRecord(value: unknown): Fields | null {
  return value && typeof value === 'object' && !Array.isArray(value) ? (value as Fields) : null
}

/** A text field comes plain or inside the content system's wrapper. */
function textOf(field: unknown): string | undefined {
  const text = typeof field === 'string' ? field : asRecord(field)?.value
  return typeof text === 'string' ? text : undefined
}

const trimmedText = (field: unknown) => textOf(field)?.trim() ?? ''

function jsonList(field: unknown): unknown[] {
  const list = parseJson(trimmedText(field))
  return Array.isArray(list) ? list : []
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return null // An unreadable setting counts as a missing one.
  }
}
