/**
 * The one owner of a session's `webRequest` hooks. Electron keeps a single listener for each hook, and the last one
 * silently replaces the others; so every subsystem registers here, and none calls `session.webRequest` itself.
 */
import type {
  OnBeforeRequestListenerDetails,
  OnBeforeSendHeadersListenerDetails,
  OnErrorOccurredListenerDetails,
  OnHeadersReceivedListenerDetails,
  OnResponseStartedListenerDetails,
  WebRequest,
  WebRequestFilter,
} from 'electron'
import { errorMessage } from '../lib/coded-error'

export const WEB_URLS = ['http://*/*', 'https://*/*']

const DEFAULT_PORTS: Record<string, string> = { http: '80', ws: '80', https: '443', wss: '443' }

export type RequestHooks = ReturnType<typeof createRequestHooks>

/**
 * Each operation takes Electron's URL patterns ("https://*.host.example/path*") and a synchronous listener that sees
 * only the requests that fit them. Listeners run in the order of registration and stay for the life of the session.
 */
export function createRequestHooks(webRequest: WebRequest) {
  return {
    /** Also sees the requests that `protocol.handle` answers. A listener that throws cancels the request. */
    onBeforeRequest: createHook<OnBeforeRequestListenerDetails, { cancel: boolean }>(
      (filter, listenersFor) =>
        webRequest.onBeforeRequest(filter, (details, done) => {
          const cancels = (listener: Listener<typeof details, { cancel: boolean }>) =>
            attempt(() => listener(details)?.cancel, true)
          done({ cancel: listenersFor(details.url).some(cancels) })
        }),
    ),

    /** A listener returns the headers to send, or nothing to leave them; the next one sees its change. */
    onBeforeSendHeaders: createHook<OnBeforeSendHeadersListenerDetails, Record<string, string>>(
      (filter, listenersFor) =>
        webRequest.onBeforeSendHeaders(filter, (details, done) => {
          for (const listener of listenersFor(details.url))
            details.requestHeaders = attempt(() => listener(details)) ?? details.requestHeaders
          done({ requestHeaders: details.requestHeaders })
        }),
    ),

    /** Only watches. It is the one place where the Set-Cookie lines of a redirect can be seen. */
    onHeadersReceived: createHook<OnHeadersReceivedListenerDetails>((filter, listenersFor) =>
      webRequest.onHeadersReceived(filter, (details, done) => {
        for (const listener of listenersFor(details.url)) attempt(() => listener(details))
        done({})
      }),
    ),

    onResponseStarted: createHook<OnResponseStartedListenerDetails>((filter, listenersFor) =>
      webRequest.onResponseStarted(filter, details => {
        for (const listener of listenersFor(details.url)) attempt(() => listener(details))
      }),
    ),

    /** Also tells, before an answer, that a page no longer wants it: no `protocol.handle` handler hears of that. */
    onErrorOccurred: createHook<OnErrorOccurredListenerDetails>((filter, listenersFor) =>
      webRequest.onErrorOccurred(filter, details => {
        for (const listener of listenersFor(details.url)) attempt(() => listener(details))
      }),
    ),
  }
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

/** Matches as Chromium does: any port unless one is named, and a final dot does not make another host. */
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

/** Electron waits for ever for a listener that throws before it has called back. */
function attempt<Result>(run: () => Result, onError?: Result): Result | undefined {
  try {
    return run()
  } catch (error) {
    console.error(`[request-hooks] listener failed: ${errorMessage(error)}`)
    return onError
  }
}
