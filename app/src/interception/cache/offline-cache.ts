/** Stores the answers that the workspace needs to open, and replays them when there is no network. */
import type { Sls } from '../../foundation/telemetry/sls'
import { errorMessage } from '../../lib/coded-error'
import { fieldsOf, isRecord, parseJson } from '../../lib/values'
import { isHashedAssetUrl, isJsonDataRequest, isUserInfoUrl } from '../classification'
import {
  headerOf,
  type InterceptedRequest,
  type InterceptedResponse,
  type ResponseHeaders,
  readWithin,
  safeUrl,
} from '../forwarder'
import {
  isCacheableContentType,
  isCacheablePostRequest,
  isConfigWhitelisted,
  isHtmlContentType,
  isImageContentType,
  isJsonContentType,
  isMatchingHashedAssetContentType,
  isShellUrl,
  namesHashedAsset,
  sanitizeHeaders,
} from './cache-rules'
import { type CacheStoreOptions, createCacheStore, type Owner } from './cache-store'
import { type SeedOptions, trySeedUserIdentity } from './user-identity'

export const MAX_ENTRY_BYTES = 20 * 1024 * 1024
const IN_PLACE_OF_TICKET = 'offline'

export interface OfflineCacheOptions extends CacheStoreOptions, SeedOptions {
  slsLogger: Pick<Sls, 'log' | 'setBaseData'>
  /** The server's IP address by request URL. */
  ipMap?: ReadonlyMap<string, string>
  /** If false, nothing is stored or replayed. */
  cacheEnabled?: boolean
  /** If true, the page gets its answer before it is written to the disk. */
  persistAsync?: boolean
}

export function createOfflineCache(options: OfflineCacheOptions) {
  const { log, slsLogger, ipMap, cacheEnabled = true, persistAsync = false } = options
  const store = createCacheStore(options)

  return {
    finalizeCacheable,
    replay,
    replayPagePart,
    tryCacheFirst,
    readOwner: store.readOwner,
    drain: store.drain,
  }

  /** Returns the page's answer and stores it if it qualifies. `owner` is whose login the request was sent with. */
  async function finalizeCacheable(
    request: InterceptedRequest,
    response: InterceptedResponse,
    owner: Promise<Owner>,
    onPiece?: () => void,
  ): Promise<InterceptedResponse> {
    const { url } = request
    // Only a document's: what a script asks for may be a stream that stays open.
    if (response.status >= 400 && isShellUrl(url) && isForDocument(request))
      return judgeErrorPage(url, response, onPiece)
    const type = headerOf(response.headers, 'content-type')
    if (response.status !== 200 || !cacheEnabled || !isCacheable(url, type)) return response
    const headers = sanitizeHeaders(response.headers)
    const address = ipMap?.get(url)
    const forPage = address ? { ...headers, 'X-Remote-Address': address } : headers
    // An image must not be buffered, so that it is drawn while it arrives.
    if (isImageContentType(type)) return { ...response, headers: forPage }

    const body = await readWithin(MAX_ENTRY_BYTES, response.body, { onPiece })
    if (body instanceof ReadableStream) return { ...response, headers: forPage, body }
    // If the login has changed since the request, the answer says nothing about the present user.
    if (isUserInfoUrl(url) && (await store.isOwner(await owner)))
      trySeedUserIdentity(url, body, options)
    const answer = { ...response, headers: forPage, body }
    if (await isPoorerThanStored(url, type, body)) return { ...answer, isNotice: !!(await owner) }
    // Neither a script at a path without a dot nor a login page behind a redirect may replace the workspace's page.
    const isFalseShell = isShellUrl(url) && (!isHtmlContentType(type) || response.redirectedTo)
    const written = isFalseShell ? undefined : persist(url, headers, body, await owner)
    if (!persistAsync) await written
    return answer
  }

  /** The workspace itself may come with an error's status, for an address that its server doesn't know. */
  async function judgeErrorPage(url: string, response: InterceptedResponse, onPiece?: () => void) {
    const body = await readWithin(MAX_ENTRY_BYTES, response.body, { onPiece })
    return { ...response, body, isNotice: Buffer.isBuffer(body) && !namesHashedAsset(url, body) }
  }

  /** A busy service, a notice of maintenance and a company's proxy can answer with the status of a success. */
  async function isPoorerThanStored(url: string, type: string, body: Buffer): Promise<boolean> {
    if (!isData(url) && !isHtmlContentType(type)) return false
    const isWhole = (answer: Buffer) =>
      isData(url) ? bringsData(answer) : namesHashedAsset(url, answer)
    if (isWhole(body)) return false
    const stored = await store.read(url).catch(() => undefined)
    return !!stored && isWhole(stored.body)
  }

  async function persist(url: string, given: ResponseHeaders, answer: Buffer, owner: Owner) {
    if (answer.length > MAX_ENTRY_BYTES) return
    try {
      const body = isCacheablePostRequest(url) ? withoutTicket(answer) : answer
      const headers = Object.fromEntries(
        Object.entries(given).map(([name, value]) => [
          name.toLowerCase(),
          [value].flat().join(', '),
        ]),
      )
      if (body) await store.persist({ url, status: 200, headers, body }, owner)
    } catch (error) {
      log(`persist failed (${safeUrl(url)}): ${errorMessage(error)}`)
      slsLogger.log({ action: 'persist_failed', attr: safeUrl(url), ext: errorMessage(error) })
    }
  }

  /**
   * Rejects when nothing is stored for the address. The data that a script asks for may have an address like the
   * workspace's pages, which all have one entry: that page must not pass for the data.
   */
  async function replay(
    request: InterceptedRequest,
    { seedIdentity = true } = {},
  ): Promise<InterceptedResponse> {
    const { url } = request
    if (!cacheEnabled) throw new Error('the offline cache is off')
    if (isShellUrl(url) && !isForDocument(request)) throw new Error('not asked for as a page')
    const entry = await store.read(url)
    if (seedIdentity) trySeedUserIdentity(url, entry.body, options)
    return entry
  }

  /** Like `replay`, but without data: an old answer could mislead, so the page waits for the network's. */
  async function replayPagePart(request: InterceptedRequest): Promise<InterceptedResponse> {
    if (isJsonDataRequest(request.url)) throw new Error('not a part of a page')
    return replay(request, { seedIdentity: false })
  }

  /** Only a hashed asset never changes its content, and so may skip the network. */
  async function tryCacheFirst(request: InterceptedRequest, route: 'workspace' | 'fetch') {
    const { url } = request
    if (!cacheEnabled || !isHashedAssetUrl(url)) return undefined
    const stored = await replayHashedAsset(request).catch(() => undefined) // the network answers instead
    if (stored) log(`cache-first replay (${route}): ${safeUrl(url)}`)
    return stored
  }

  async function replayHashedAsset(request: InterceptedRequest) {
    const stored = await replay(request, { seedIdentity: false })
    if (isMatchingHashedAssetContentType(request.url, headerOf(stored.headers, 'content-type')))
      return stored
    throw new Error('cache entry is not a matching hashed asset')
  }
}

const isForDocument = ({ headers }: InterceptedRequest) => headers.accept?.startsWith('text/html')

function isCacheable(url: string, type: string): boolean {
  if (isCacheableContentType(type)) return true
  return isJsonContentType(type) && isData(url)
}

const isData = (url: string) => isConfigWhitelisted(url) || isCacheablePostRequest(url)

/** A success without data counts too: a membership may have ended. */
function bringsData(answer: Buffer): boolean {
  const { code, data } = fieldsOf(parseJson(answer.toString()))
  return code === 0 || (data !== undefined && data !== null)
}

/** A ticket opens the cloud gateway, so only the answer's structure is stored, and nothing if it isn't JSON. */
function withoutTicket(body: Buffer): Buffer | undefined {
  const answer = parseJson(body.toString())
  if (!isRecord(answer)) return undefined
  const masked = JSON.stringify({ data: answer.data }, (_name, value) =>
    typeof value === 'string' ? IN_PLACE_OF_TICKET : value,
  )
  return Buffer.from(JSON.stringify({ ...answer, ...JSON.parse(masked) }))
}
