/**
 * Every http and https request of the workspace's session passes here. The first rule that holds decides whether it is
 * answered locally, by a dedicated forwarder, or by the network with the offline cache behind it.
 */
import { codedError, errorMessage } from '../lib/coded-error'
import { withTimeLimit } from '../lib/time-limit'
import { isLocalPreviewRequestUrl } from '../local-preview/preview-urls'
import { isCacheablePostRequest } from './cache/cache-rules'
import { createOfflineCache, type OfflineCacheOptions } from './cache/offline-cache'
import {
  isDownloadRequest,
  isFaqApiRequest,
  isImageAttachmentUrl,
  isMediaUrl,
  isNoCacheHost,
  isPushPlatformRequest,
  isUploadRequest,
  isVkpassPspJumpRequest,
  isWebOfficeRequest,
  isWorkspaceSubdomain,
  shouldAttachInstallChannelHeader,
} from './classification'
import {
  discard,
  type Forwarder,
  type InterceptedRequest,
  type InterceptedResponse,
  isReadOnly,
  safeUrl,
} from './forwarder'
import { failOnGatewayError } from './gateway-errors'
import { trackInFlight } from './in-flight'
import { isLocalVmApiRequest, type ProxyConfig, resolveLocalProxyTarget } from './local-proxy'

/** Some networks lose requests without an error. After this time a page opens from the cache, if it is there. */
const PAGE_PATIENCE_MS = 3000
/** How long the network may then pause in its answer: the request holds one of Chromium's six connections to a host. */
const LATE_PAUSE_MS = 10_000
const MAX_BUFFERED_UPLOAD_BYTES = 4 * 1024 ** 3
const PREVIEW_FAILURE_HEADERS = { 'Cache-Control': 'no-store', 'Referrer-Policy': 'no-referrer' }
const REPLAY_LINES = {
  post: 'offline replay (post): ',
  workspace: 'offline replay (workspace): ',
  fetch: 'offline replay: ',
}

/** If a forwarder is absent, its rule is off. */
export interface RouterOptions extends OfflineCacheOptions {
  /** Its own requests must not come back into the router. */
  fetchImpl: Forwarder
  faithfulForwarder?: Forwarder
  uploadForwarder?: Forwarder
  workspaceForwarder?: Forwarder
  localVmApiForwarder?: Forwarder
  downloadForwarder?: Forwarder
  faqForwarder?: Forwarder
  webOfficeForwarder?: Forwarder
  vkpassPspJumpForwarder?: Forwarder
  mediaForwarder?: Forwarder
  imageForwarder?: Forwarder
  pushPlatformForwarder?: Forwarder
  localPreviewHandler?: Forwarder
  staticLocalProxy?: ProxyConfig
  /** Set on requests to the business APIs. */
  requestHeaders?: Record<string, string>
}

/** Returns false or nothing if the rule doesn't apply. */
type Rule = (request: InterceptedRequest) => Promise<InterceptedResponse> | false | undefined

export function createRequestRouter(options: RouterOptions) {
  const { log, slsLogger, staticLocalProxy, localPreviewHandler } = options
  // These two stay out of the register of requests in flight: their addresses carry signatures or login parameters.
  const { webOfficeForwarder, vkpassPspJumpForwarder } = options
  const track = (forward: Forwarder) => trackInFlight(failOnGatewayError(forward), log)
  const tracked = (forward?: Forwarder) => forward && track(forward)
  const fetchImpl = track(options.fetchImpl)
  const faithfulForwarder = tracked(options.faithfulForwarder)
  const uploadForwarder = tracked(options.uploadForwarder)
  const workspaceForwarder = tracked(options.workspaceForwarder)
  const downloadForwarder = tracked(options.downloadForwarder)
  const mediaForwarder = tracked(options.mediaForwarder)
  const imageForwarder = tracked(options.imageForwarder)
  const cache = createOfflineCache(options)
  const channelHeaders = Object.fromEntries(new Headers(options.requestHeaders))

  const rules: Rule[] = [
    when(
      ({ url }) => isLocalVmApiRequest(url, staticLocalProxy),
      tracked(options.localVmApiForwarder),
    ),
    // Comes before the cache, which would wait for the whole body, though the login system may never end it.
    when(({ url, method }) => isVkpassPspJumpRequest(url, method), vkpassPspJumpForwarder),
    proxyLocally,
    when(({ url }) => isPushPlatformRequest(url), tracked(options.pushPlatformForwarder)),
    when(({ url }) => isNoCacheHost(url), faithfulForwarder),
    when(({ url, method }) => isReadOnly(method) && isWebOfficeRequest(url), webOfficeForwarder),
    // Before the downloads, whose forwarder buffers whole files and drops their length.
    forwardMediaRange,
    when(({ url }) => isDownloadRequest(url), downloadForwarder),
    forwardImageAttachment,
    when(({ url }) => isFaqApiRequest(url), tracked(options.faqForwarder)),
    forwardUpload,
    when(
      ({ url, method }) => method === 'POST' && isCacheablePostRequest(url),
      cached('post', fetchImpl),
    ),
    when(({ method, headers }) => method !== 'GET' || Boolean(headers.range), fetchImpl),
    when(
      ({ url }) => isWorkspaceSubdomain(url),
      workspaceForwarder && cached('workspace', workspaceForwarder),
    ),
  ]
  const fetchWithCache = cached('fetch', fetchImpl)

  const handler: Forwarder = async given => {
    if (isLocalPreviewRequestUrl(given.url)) return answerLocalPreview(given)
    const request =
      !given.isForeign && shouldAttachInstallChannelHeader(given.url)
        ? { ...given, headers: { ...given.headers, ...channelHeaders } }
        : given
    for (const rule of rules) {
      const answer = rule(request)
      if (answer) return answer
    }
    return fetchWithCache(request)
  }

  return Object.assign(handler, { drain: cache.drain })

  async function answerLocalPreview(request: InterceptedRequest): Promise<InterceptedResponse> {
    const failure = (status: number) => ({ status, headers: PREVIEW_FAILURE_HEADERS, body: null })
    try {
      return localPreviewHandler ? await localPreviewHandler(request) : failure(404)
    } catch {
      return failure(500)
    }
  }

  function proxyLocally(request: InterceptedRequest) {
    const target = resolveLocalProxyTarget(request.url, request.method, staticLocalProxy)
    if (!target) return false
    log(`${target.kind}-local-proxy: ${safeUrl(request.url)} -> ${safeUrl(target.url)}`)
    return fetchImpl({ ...request, url: target.url })
  }

  function forwardMediaRange(request: InterceptedRequest) {
    const { url, method, headers } = request
    const isDownload = isDownloadRequest(url)
    if (!isDownload && !isMediaUrl(url)) return false
    const isRange = method === 'GET' && Boolean(headers.range)
    const target = isRange ? 'mediaForwarder' : isDownload ? 'downloadForwarder' : 'fetchImpl'
    log(`media routing ${method} ${safeUrl(url)} range=${headers.range || '(none)'} → ${target}`)
    return isRange && mediaForwarder?.(request)
  }

  function forwardImageAttachment(request: InterceptedRequest) {
    const { url, method, headers } = request
    if (method !== 'GET' || !isImageAttachmentUrl(url)) return false
    const [forward, target] =
      imageForwarder && headers['sec-fetch-dest'] === 'image'
        ? [imageForwarder, 'imageForwarder (inline)']
        : [downloadForwarder, 'downloadForwarder (attachment/download)']
    if (forward) log(`image routing GET ${safeUrl(url)} → ${target}`)
    return forward?.(request)
  }

  function forwardUpload(request: InterceptedRequest) {
    if (request.method !== 'POST' || !isUploadRequest(request.url)) return false
    if (uploadForwarder || !faithfulForwarder) return uploadForwarder?.(request)
    const length = Number(request.headers['content-length'] ?? 0)
    const details = `${safeUrl(request.url)} content-length=${length}`
    if (length <= MAX_BUFFERED_UPLOAD_BYTES) {
      log(`upload route=faithfulForwarder ${details}`)
      return faithfulForwarder(request)
    }
    log(`upload route=fallback(fetchImpl) ${details} reason=over-4GB`)
    return false
  }

  /** An error status is a normal answer. The cache is used only if there was no answer. */
  function cached(route: keyof typeof REPLAY_LINES, forward: Forwarder): Forwarder {
    return async request => {
      // An untrusted page's request carries no login. Its answer must not replace one that was meant for the user.
      if (request.isForeign) return forward(request)
      const owner = cache.readOwner()
      const stored = route !== 'post' && (await cache.tryCacheFirst(request, route))
      if (stored) return stored
      const late = new AbortController()
      const signal = AbortSignal.any([late.signal, request.signal ?? []].flat())
      let pieces = 0
      const upstream = forward({ ...request, signal })
      const answer = upstream
        .then(response =>
          route === 'fetch' && isNoCacheHost(request.url)
            ? response
            : cache.finalizeCacheable(request, response, owner, () => pieces++),
        )
        // The connection may also break while the answer arrives.
        .catch(async error => {
          if (signal.aborted) throw error // nobody waits for it any more
          const replayed = await cache.replay(request).catch(() => Promise.reject(error))
          log(REPLAY_LINES[route] + safeUrl(request.url))
          logOfflineReplay(request.url, error, route)
          return replayed
        })
      if (route === 'post') return answer
      return inTime(request, answer, route, () => endWhenSilent(answer, () => pieces, late))
    }
  }

  /** Answers from the cache when the network takes too long. The late answer still renews the stored one. */
  async function inTime(
    request: InterceptedRequest,
    answer: Promise<InterceptedResponse>,
    route: string,
    onReplaced: () => void,
  ) {
    const { url } = request
    const timely = await withTimeLimit(answer, PAGE_PATIENCE_MS, () => undefined)
    const stored = timely ? undefined : await cache.replayPagePart(request).catch(() => undefined)
    if (!stored) return answer
    answer.then(({ body }) => discard(body)).catch(() => {}) // nobody waits for it any more
    onReplaced()
    log(`no answer in time, offline replay: ${safeUrl(url)}`)
    logOfflineReplay(url, codedError('ERR_TIMED_OUT', 'no answer in time'), route)
    return stored
  }

  function logOfflineReplay(url: string, error: Error | undefined, route: string) {
    slsLogger.log({
      action: 'offline_replay',
      attr: safeUrl(url),
      ext: errorMessage(error),
      ext1: error?.name ?? '',
      ext2: networkErrorCode(error),
      ext3: route,
    })
  }
}

/** Aborts the request when no further piece of its answer has arrived for a while. */
function endWhenSilent(
  answer: Promise<unknown>,
  countPieces: () => number,
  request: AbortController,
) {
  let known = countPieces()
  const timer = setInterval(() => {
    const count = countPieces()
    if (count === known) request.abort()
    known = count
  }, LATE_PAUSE_MS).unref()
  const stop = () => clearInterval(timer)
  answer.then(stop, stop)
}

function when(holds: (request: InterceptedRequest) => boolean, forward?: Forwarder): Rule {
  return request => forward && holds(request) && forward(request)
}

function networkErrorCode(error: NodeJS.ErrnoException | undefined): string {
  const cause = error?.cause as NodeJS.ErrnoException | undefined
  const code = error?.code ?? error?.errno ?? cause?.code ?? cause?.errno
  return String(code ?? /ERR_[A-Z\d_]+/.exec(errorMessage(error))?.[0] ?? '')
}
