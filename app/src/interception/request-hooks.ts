/**
 * The only code that uses a session's `webRequest` hooks. Electron keeps one listener for each hook, and a new one
 * silently replaces it. So all subsystems register here, and none calls `session.webRequest` itself.
 */
import type {
  HeadersReceivedResponse,
  OnBeforeRequestListenerDetails,
  OnBeforeSendHeadersListenerDetails,
  OnErrorOccurredListenerDetails,
  OnHeadersReceivedListenerDetails,
  OnResponseStartedListenerDetails,
  WebRequest,
  WebRequestFilter,
} from 'electron'
import { errorMessage } from '../lib/coded-error'
import { headerOf, withoutHeaders } from './forwarder'

export const WEB_URLS = ['http://*/*', 'https://*/*']

const EMBEDDING_POLICY = 'cross-origin-resource-policy'
const DEFAULT_PORTS: Record<string, string> = { http: '80', ws: '80', https: '443', wss: '443' }

export type RequestHooks = ReturnType<typeof createRequestHooks>

/**
 * Each operation takes Electron's URL patterns ("https://*.host.example/path*") and a synchronous listener, which is
 * called only for matching requests. Listeners run in the order of registration and are never removed.
 */
export function createRequestHooks(webRequest: WebRequest) {
  return {
    /** Also called for the requests that `protocol.handle` answers. If a listener throws, the request is cancelled. */
    onBeforeRequest: createHook<OnBeforeRequestListenerDetails, { cancel: boolean }>(
      (filter, listenersFor) =>
        webRequest.onBeforeRequest(filter, (details, done) => {
          const cancels = (listener: Listener<typeof details, { cancel: boolean }>) =>
            attempt(() => listener(details)?.cancel, true)
          done({ cancel: listenersFor(details.url).some(cancels) })
        }),
    ),

    /** A listener returns the headers to send, or nothing to keep them. The next one gets the changed headers. */
    onBeforeSendHeaders: createHook<OnBeforeSendHeadersListenerDetails, Record<string, string>>(
      (filter, listenersFor) =>
        webRequest.onBeforeSendHeaders(filter, (details, done) => {
          for (const listener of listenersFor(details.url))
            details.requestHeaders = attempt(() => listener(details)) ?? details.requestHeaders
          done({ requestHeaders: details.requestHeaders })
        }),
    ),

    /** Only here can the Set-Cookie lines of a redirect be seen. */
    onHeadersReceived: createHook<OnHeadersReceivedListenerDetails>((filter, listenersFor) =>
      webRequest.onHeadersReceived(filter, (details, done) => {
        for (const listener of listenersFor(details.url)) attempt(() => listener(details))
        done(withoutEmbeddingPolicy(details))
      }),
    ),

    onResponseStarted: createHook<OnResponseStartedListenerDetails>((filter, listenersFor) =>
      webRequest.onResponseStarted(filter, details => {
        for (const listener of listenersFor(details.url)) attempt(() => listener(details))
      }),
    ),

    /** Also called when a page gives up a request before the answer. A `protocol.handle` handler isn't told that. */
    onErrorOccurred: createHook<OnErrorOccurredListenerDetails>((filter, listenersFor) =>
      webRequest.onErrorOccurred(filter, details => {
        for (const listener of listenersFor(details.url)) attempt(() => listener(details))
      }),
    ),
  }
}

/**
 * Electron takes the Origin header of `net.request` for the page that embeds the answer, and would refuse what this
 * policy keeps from other sites, although CORS lets the page read it. The returned headers replace all of the answer's.
 */
function withoutEmbeddingPolicy({
  webContentsId,
  responseHeaders = {},
}: OnHeadersReceivedListenerDetails): HeadersReceivedResponse {
  if (webContentsId !== undefined || !headerOf(responseHeaders, EMBEDDING_POLICY)) return {}
  return { responseHeaders: withoutHeaders(responseHeaders, [EMBEDDING_POLICY]) }
}

// biome-ignore lint/suspicious/noConfusingVoidType: a listener may decide or only watch
type Listener<Details, Result> = (details: Details) => Result | undefined | void

function createHook<Details, Result = never>(
  install: (
    filter: WebRequestFilter,
    listenersFor: (url: string) => Listener<Details, Result>[],
  ) => void,
) {
  const patterns = new Set<string>()
  const entries: { tests: ((url: URL) => boolean)[]; listener: Listener<Details, Result> }[] = []

  function listenersFor(text: string) {
    const url = URL.parse(text)
    return entries
      .filter(({ tests }) => url && tests.some(fits => fits(url)))
      .map(({ listener }) => listener)
  }

  return (urls: readonly string[], listener: Listener<Details, Result>): void => {
    entries.push({ tests: urls.map(compilePattern), listener })
    for (const url of urls) patterns.add(url)
    install({ urls: [...patterns] }, listenersFor)
  }
}

/** Matches as Chromium does: without a port any port matches, and a final dot in the host makes no difference. */
function compilePattern(pattern: string): (url: URL) => boolean {
  const [, scheme, host, port = '*', path] =
    /^(\*|[a-z][\w+.-]*):\/\/(\[[^\]]+\]|[^/:]+)(?::(\d+|\*))?(\/.*)$/.exec(pattern) ?? []
  if (!scheme || !host || !path) throw new TypeError(`Invalid url pattern ${pattern}`)
  const hostSource = host.startsWith('*.') ? `(.+\\.)?${wildcard(host.slice(2))}` : wildcard(host)
  const source = `^${wildcard(scheme)} ${hostSource}\\.* ${wildcard(port)} `
  const [authority, rest] = [RegExp(source, 'i'), RegExp(`^${wildcard(path)}$`)]
  return url => {
    const actual = url.protocol.slice(0, -1)
    return (
      authority.test(`${actual} ${url.hostname} ${url.port || DEFAULT_PORTS[actual]} `) &&
      rest.test(url.pathname + url.search)
    )
  }
}

function wildcard(text: string): string {
  return text.replace(/[.+?^${}()|[\]\\]/g, '\\$&').replaceAll('*', '.*')
}

/** If a listener threw before calling back, Electron would wait for ever. */
function attempt<Result>(run: () => Result, onError?: Result): Result | undefined {
  try {
    return run()
  } catch (error) {
    console.error(`[request-hooks] listener failed: ${errorMessage(error)}`)
    return onError
  }
}
