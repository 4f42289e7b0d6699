/** The hooks through which the client sees and changes requests: one listener for each, and the last one wins. */
import type { WebRequest, WebRequestFilter } from 'electron'
import { gap, shellObject } from '../shell-object.ts'
import { wildcard } from './wildcard.ts'

interface RequestDetails {
  url: string
  method: string
  resourceType: string
  [name: string]: unknown
}

interface AnswerDetails extends RequestDetails {
  /** Names in lower case. */
  responseHeaders: Record<string, string[]>
}

interface HookAnswer {
  cancel?: boolean
  redirectURL?: string
  requestHeaders?: Record<string, string>
  responseHeaders?: Record<string, string | string[]>
}

type Listener = (details: object, answer: (answer: HookAnswer) => void) => void
type HookName =
  | 'onBeforeRequest'
  | 'onBeforeSendHeaders'
  | 'onHeadersReceived'
  | 'onResponseStarted'
  | 'onErrorOccurred'

let lastId = 0
export const newRequestId = () => ++lastId

export function createWebRequest() {
  const hooks = new Map<HookName, { applies: (url: string) => boolean; listener: Listener }>()

  const setter =
    (name: HookName) =>
    (...given: unknown[]) => {
      const listener = given.pop() as Listener | null
      const filter = given.pop() as WebRequestFilter | undefined
      if (listener) hooks.set(name, { applies: createFilter(filter), listener })
      else hooks.delete(name)
    }

  /** What the listener answers; nothing when none is meant for this request. */
  function ask(name: HookName, details: RequestDetails): Promise<HookAnswer> {
    const hook = hooks.get(name)
    if (!hook?.applies(details.url)) return Promise.resolve({})
    return new Promise(resolve => hook.listener(details, answer => resolve(answer ?? {})))
  }

  return {
    /** Of WebSocket handshakes only plain `ws:` ones come here, see socket-proxy.ts. */
    webRequest: shellObject<WebRequest>('session.webRequest', {
      onBeforeRequest: setter('onBeforeRequest'),
      onBeforeSendHeaders: setter('onBeforeSendHeaders'),
      // These two hear only of the requests of `net`.
      onHeadersReceived: setter('onHeadersReceived'),
      onResponseStarted: setter('onResponseStarted'),
      // This one hears only of pages' requests, also when a page gives one up.
      onErrorOccurred: setter('onErrorOccurred'),
    }),

    tellOfError: (details: RequestDetails) => void ask('onErrorOccurred', details),

    /** The second hook is not asked about a request that the first ends, nor without headers to send. */
    async askHooks(known: RequestDetails, requestHeaders?: Record<string, string>) {
      const details = {
        id: newRequestId(),
        referrer: '',
        timestamp: Date.now(),
        uploadData: [],
        ...known,
      }
      const answer = await ask('onBeforeRequest', details)
      if (answer.cancel || answer.redirectURL || !requestHeaders) return answer
      return ask('onBeforeSendHeaders', { ...details, requestHeaders })
    },

    /** Returns the headers, all of which a listener may replace. A redirect has some, but starts no response. */
    async tellOfAnswer(details: AnswerDetails, isRedirect: boolean) {
      const { responseHeaders: given, ...others } = await ask('onHeadersReceived', details)
      if (Object.keys(others).length)
        throw gap('other changes than of headers in onHeadersReceived')
      const responseHeaders = given
        ? Object.fromEntries(Object.entries(given).map(([name, values]) => [name, [values].flat()]))
        : details.responseHeaders
      if (!isRedirect) void ask('onResponseStarted', { ...details, responseHeaders })
      return responseHeaders
    },
  }
}

function createFilter({ urls, excludeUrls, types }: WebRequestFilter = { urls: [] }) {
  if (excludeUrls || types) throw gap('session.webRequest with excludeUrls or types')
  const wanted = urls.map(toExpression)
  return (url: string) => !wanted.length || wanted.some(pattern => pattern.test(url))
}

/** `*://*.host.example/path*`, as browser extensions write it. */
function toExpression(pattern: string): RegExp {
  if (pattern === '<all_urls>') return /^/
  const [, scheme, host, port, path] =
    /^(\*|[\w+.-]+):\/\/([^/:]*)(?::(\d+|\*))?(\/.*)$/.exec(pattern) ?? []
  if (!scheme || host === undefined || !path) throw new TypeError(`Invalid url pattern ${pattern}`)
  return RegExp(
    [
      scheme === '*' ? '^(https?|wss?)://' : `^${wildcard(scheme)}://`,
      host.startsWith('*.') ? `([^/]+\\.)?${wildcard(host.slice(2))}` : wildcard(host, '[^/:]*'),
      port && port !== '*' ? `:${port}` : '(:\\d+)?',
      `${wildcard(path)}$`,
    ].join(''),
  )
}
