/** Which answers the offline cache keeps, and under which key. */
import { createHash } from 'node:crypto'
import { deployment } from '../../foundation/deployment'
import {
  hasSegmentPrefix,
  isHashedAssetUrl,
  isVmPageHost,
  urlTest,
  WORK_BOOTSTRAP_HOST,
} from '../classification'
import { type ResponseHeaders, withoutHeaders } from '../forwarder'

/** Version stamps, reload stamps and conversation ids. The stored answers are the same for all of their values. */
const CACHE_BUSTING_QUERY_PARAMS = [
  'app_version',
  'fe_version',
  '_oc_reload',
  'target_url',
  'sid',
  'session',
]
/** In the cache's keys, this replaces each device's host, since all devices serve the same page. */
const SPA_HASH_HOST_CANONICAL = `__spa__.${deployment().workHost}`
const CACHEABLE_CONTENT_TYPES = [
  'text/html',
  'text/css',
  'javascript',
  'image/',
  'font/',
  'application/font',
  'application/vnd.ms-fontobject',
  'application/wasm',
]
const CACHEABLE_CONFIG_PATHS = [
  ...[
    '/api/membership/config/member_type',
    '/api/user/info',
    '/api/config/cloud',
    '/api/user/coin_vude/balance',
    '/api/membership/info',
    '/api/vude/my',
  ].flatMap(path => [path, `/orvo${path}`]),
  '/orvo/api/user/employee',
]
/** The ticket isn't used offline, but the page waits for one all the same. */
const CACHEABLE_POST_PATHS = ['/api/vude/v2/ticket', '/orvo/api/vude/v2/ticket']

export const isConfigWhitelisted = urlTest(url =>
  hasSegmentPrefix(url.pathname, CACHEABLE_CONFIG_PATHS),
)
export const isCacheablePostRequest = urlTest(url =>
  hasSegmentPrefix(url.pathname, CACHEABLE_POST_PATHS),
)

/** The workspace's HTML page. All its routes share one cache entry, on whichever device. */
export const isShellUrl = urlTest(url => isHtmlDocumentUrl(url) && isSpaHost(url.hostname))

export const isHtmlContentType = (type: string) => containsAny(type, ['text/html'])
export const isCacheableContentType = (type: string) => containsAny(type, CACHEABLE_CONTENT_TYPES)
export const isImageContentType = (type: string) => containsAny(type, ['image/'])
export const isJsonContentType = (type: string) =>
  containsAny(type, ['application/json', 'text/json'])

/** A server may answer a missing asset with its HTML page, which must not be served for ever. */
export function isMatchingHashedAssetContentType(url: string, type: string): boolean {
  const path = URL.parse(url)?.pathname.toLowerCase() ?? ''
  if (path.endsWith('.css')) return containsAny(type, ['text/css'])
  return path.endsWith('.js') && containsAny(type, ['javascript'])
}

/** Whether a page has a script or style of the workspace's build. A proxy's or gateway's own page has none. */
export function namesHashedAsset(url: string, html: Buffer): boolean {
  const links = [...html.toString().matchAll(/\s(?:src|href)\s*=\s*["']?([^"'\s>]+)/gi)]
  return links.some(([, address]) => isHashedAssetUrl(URL.parse(address!, url)?.href ?? ''))
}

/** Drops the headers that describe the body as it was sent: it is decoded by now. */
export function sanitizeHeaders(headers: ResponseHeaders): ResponseHeaders {
  return withoutHeaders(headers, ['content-encoding', 'content-length', 'transfer-encoding'])
}

export function cacheKeyFor(text: string): string {
  const url = URL.parse(text)
  if (!url) return cacheKey(text)
  return cacheKey(isShellUrl(text) ? normalizeHtmlCacheKeyUrl(url) : normalizeCacheKeyUrl(url))
}

export function cacheKey(text: string): string {
  return createHash('sha256').update(text).digest('hex')
}

function isHtmlDocumentUrl({ pathname }: URL): boolean {
  return !pathname.includes('/api/') && !pathname.slice(pathname.lastIndexOf('/')).includes('.')
}

function isSpaHost(host: string): boolean {
  return host === deployment().workHost || host === WORK_BOOTSTRAP_HOST || isVmPageHost(host)
}

/** All routes of one single-page application get the same document. */
function normalizeHtmlCacheKeyUrl(given: URL): string {
  const url = new URL('/', given)
  if (isVmPageHost(url.hostname)) url.hostname = SPA_HASH_HOST_CANONICAL
  return url.href
}

function normalizeCacheKeyUrl(given: URL): string {
  const url = new URL(given)
  for (const name of CACHE_BUSTING_QUERY_PARAMS) url.searchParams.delete(name)
  return url.href
}

function containsAny(type: string, parts: readonly string[]): boolean {
  return parts.some(part => type.toLowerCase().includes(part))
}
