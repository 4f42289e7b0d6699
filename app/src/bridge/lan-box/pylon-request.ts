/** What a page asks of the LAN box relay, and the view of it that may reach a log. */
import type { CoreAddress } from '../../foundation/core/core-paths'
import { isLoopbackHost } from '../../lib/addresses'
import { type Fields, fieldsOf, textOf } from '../../lib/values'

const KNOWN_FUNCTION_NAMES = ['start_discovery', 'stop_discovery', 'set_headers'] as const
const KNOWN_MESSAGE_METHODS = ['connect', 'system.mcporter.headers.set'] as const
const AUTHORIZATION_HEADERS = ['authorization', 'proxy-authorization']

/** Unlike other commands' answers, `error` is a text. */
export type PylonAnswer =
  { succ: true; rc: number } | { succ: false; error: string; code?: string; retryable?: true }

/** One request on its way. */
export interface PylonCall {
  request: Fields
  /** The function's name if it is a known one; only this form is logged. */
  fn: ReturnType<typeof functionName>
  hasCallback: boolean
  /** Hands a result to the page's callback, if it named one. */
  post(result: string): void
}

export function retryLater(code: string, error: string): PylonAnswer {
  return { succ: false, code, error, retryable: true }
}

export function functionName(request: Fields) {
  return knownOrOther(KNOWN_FUNCTION_NAMES, request.function_name)
}

export function callbackState({ hasCallback }: PylonCall) {
  return hasCallback ? 'callback-present' : 'callback-absent'
}

export function messagesOf(request: Fields): Fields[] {
  const { messages } = fieldsOf(request.data)
  return Array.isArray(messages) ? messages.map(fieldsOf) : []
}

export function gatewayAddress(request: Fields): string {
  return textOf(fieldsOf(request.data).websocket_url)
}

export function targetsLocalCore(request: Fields, core: Pick<CoreAddress, 'host' | 'port'>) {
  const url = URL.parse(gatewayAddress(request))
  if (request.function_name !== 'set_headers' || !url) return false
  const hosts = [url.hostname, core.host].map(host => host.replace(/^\[|\]$/g, '').toLowerCase())
  const isSameHost = hosts[0] === hosts[1] || hosts.every(isLoopbackHost)
  return isSameHost && portOf(url) === String(core.port)
}

/** Holds no host, query, callback name or header value. */
export function summarize({ request, fn, hasCallback }: PylonCall) {
  const url = URL.parse(gatewayAddress(request))
  if (!url) return { fn, hasCallback }
  const messages = messagesOf(request)
  const methods = messages.map(({ method }) => knownOrOther(KNOWN_MESSAGE_METHODS, method))
  const headers = messages
    .flatMap(({ params }) => Object.keys(fieldsOf(fieldsOf(params).headers)))
    .map(name => name.toLowerCase())
  return {
    fn,
    hasCallback,
    websocketProtocol: url.protocol,
    websocketPort: portOf(url),
    messageCount: messages.length,
    methods: [...new Set(methods)],
    headerCount: headers.length,
    hasCookie: headers.includes('cookie'),
    hasAuthorization: headers.some(name => AUTHORIZATION_HEADERS.includes(name)),
    hasOtherHeaders: headers.some(name => !['cookie', ...AUTHORIZATION_HEADERS].includes(name)),
  }
}

function portOf(url: URL): string {
  return url.port || (url.protocol === 'wss:' ? '443' : '80')
}

function knownOrOther<Name>(known: readonly Name[], value: unknown): Name | 'other' {
  return known.find(name => name === value) ?? 'other'
}
