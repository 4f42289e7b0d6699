/** The one request by which the client learns of newer components and installers, and the envelope of its answer. */
import type { IncomingMessage } from 'node:http'
import { buildEnv as currentBuildEnv } from '../../../foundation/build-env'
import { deployment } from '../../../foundation/deployment'
import { type Fields, fieldsOf } from '../../../lib/values'
import { RESOURCE_REQUESTS } from '../components'
import { type GetOptions, httpGet } from './http-get'
import { ResourceUpdateError } from './update-error'

export const UPDATE_PATH = '/api/upgrade/check'
export const UPDATE_BASES = deployment().updateBases
/** The components, then the full installer and the installer of the desktop shell alone. */
export const APP_NAMES = [...RESOURCE_REQUESTS.map(row => row.appName), 'orvodesk', 'ovdesktop']

const DEFAULT_REQUEST_TIMEOUT_MS = 15_000
const MAX_RESPONSE_BYTES = 1024 * 1024

export interface EndpointOptions {
  baseUrl?: string
  buildEnv?: string
  env?: NodeJS.ProcessEnv
}

export interface UpgradeCheckRequest {
  currentVersion: string
  clientVersion: string
  platform: string
  arch: string
  appName: string
  mid?: string | null
}

/** Throws for a base that is no absolute URL. */
export function resolveUpgradeEndpoint({
  baseUrl,
  buildEnv = currentBuildEnv(),
  env = process.env,
}: EndpointOptions = {}): string {
  const configured = normalizeBaseUrl(baseUrl || env.ORVODESK_UPDATE_URL || '')
  const url = new URL(configured || UPDATE_BASES[buildEnv === 'test' ? 'test' : 'prod'])
  const prefix = url.pathname.replace(/\/$/, '')
  if (prefix === UPDATE_PATH) return url.href
  return Object.assign(url, { pathname: prefix + UPDATE_PATH, search: '', hash: '' }).href
}

/** `set NAME="value"` keeps the quotes in the value on Windows. */
function normalizeBaseUrl(value: string): string {
  return value
    .trim()
    .replace(/^(["'])(.*)\1$/, '$2')
    .trim()
}

export function buildUpgradeCheckUrl(endpoint: string, request: UpgradeCheckRequest): string {
  const { currentVersion, clientVersion, platform, arch, appName, mid } = request
  if (!APP_NAMES.includes(appName))
    throw new ResourceUpdateError('UPDATE_APP_NAME_INVALID', `unsupported app_name: ${appName}`)
  const query = { currentVersion, clientVersion, platform, arch, app_name: appName }
  const search = new URLSearchParams({ ...query, ...(mid && { mid }) }).toString()
  return Object.assign(new URL(endpoint), { search }).href
}

type RequestOptions = Partial<Pick<GetOptions, 'headers' | 'timeoutMs' | 'maxRedirects'>>

/** No retry and no cache. Network failures keep the system's error. */
export async function requestJson(url: string, options: RequestOptions = {}): Promise<unknown> {
  const request: GetOptions = {
    ...options,
    timeoutMs: options.timeoutMs || DEFAULT_REQUEST_TIMEOUT_MS,
    timeoutError: () =>
      new ResourceUpdateError('UPDATE_REQUEST_TIMEOUT', 'update request timed out'),
    redirectLimitMessage: 'too many update redirects',
  }
  const body = await httpGet(new URL(url), request, readBody)
  try {
    return JSON.parse(body.toString().replace(/^\uFEFF/, ''))
  } catch (cause) {
    const message = 'update response is not valid JSON'
    throw new ResourceUpdateError('UPDATE_RESPONSE_INVALID', message, { cause })
  }
}

async function readBody(response: IncomingMessage, url: URL): Promise<Buffer> {
  const { statusCode } = response
  if (statusCode !== 200) {
    const message = `update request failed with HTTP ${statusCode}`
    const detail = { statusCode, url: url.href }
    throw new ResourceUpdateError('UPDATE_HTTP_FAILED', message, { detail })
  }
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of response) {
    size += chunk.length
    if (size > MAX_RESPONSE_BYTES) {
      const message = 'update response exceeds size limit'
      throw new ResourceUpdateError('UPDATE_RESPONSE_TOO_LARGE', message)
    }
    chunks.push(chunk)
  }
  return Buffer.concat(chunks)
}

/** Takes an answer apart, and judges none of its entries. */
export function readEnvelope(payload: unknown) {
  const envelope = fieldsOf(payload)
  const body = fieldsOf(envelope.data ?? payload)
  const catalog: unknown[] | undefined = [body.resources, envelope.resources].find(Array.isArray)
  const hasFailed = (envelope.code ?? 0) !== 0
  return {
    /** The service's own refusal, as a message. */
    failure: hasFailed && String(envelope.msg || `update server returned code ${envelope.code}`),
    exists: body.exists !== false,
    isCatalog: catalog !== undefined,
    schemaVersion: body.schemaVersion ?? envelope.schemaVersion,
    entries: catalog?.map(fieldsOf) ?? [body],
  }
}

/** An entry's fields, each under whichever of its names the service used; unchecked. */
export function readEntry(entry: Fields) {
  const size = /^\d+$/.test(asText(entry.size)) ? Number(entry.size) : 0
  return {
    version: asText(entry.vude_version ?? entry.version),
    md5: asText(entry.md5 || entry.hash).toLowerCase(),
    size: Number.isSafeInteger(size) && size > 0 ? size : null,
    url: asText(entry.url || entry.pkg || entry.downloadUrl || entry.download_url),
  }
}

/** An entry for the log, without its address. */
export function describeEntry(entry: Fields) {
  const { vude_version, version, size, platform, arch } = entry
  const [artifact, md5] = [entry.artifact || entry.component, entry.md5 || entry.hash]
  return { artifact, vude_version, version, md5, size, platform, arch }
}

function asText(value: unknown): string {
  return typeof value === 'string' || typeof value === 'number' ? String(value) : ''
}
