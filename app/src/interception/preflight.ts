/**
 * Sends the CORS preflight, which Electron omits for requests that a protocol handler answers. As in Chromium, it comes
 * before an untrusted page's request to another site, unless a form or link could make the same request.
 */
import {
  discard,
  headerOf,
  type InterceptedRequest,
  type RequestHeaders,
  type ResponseHeaders,
} from './forwarder'
import type { RequestClient } from './forwarders/request-client'

const SIMPLE_METHODS = ['GET', 'HEAD', 'POST']
const SIMPLE_CONTENT =
  /^(application\/x-www-form-urlencoded|multipart\/form-data|text\/(plain|ping))\s*(;|$)/i
/** Headers that any page may send, that Chromium adds itself, or that only affect how a server answers. */
const SIMPLE_HEADERS =
  /^(accept(-language|-encoding)?|content-(language|length)|cache-control|pragma|range|last-event-id|ping-(from|to)|user-agent|origin|referer|cookie|purpose|dnt|save-data|dpr|width|viewport-width|device-memory|rtt|downlink|ect|upgrade-insecure-requests|sec-.*)$/

export type Preflight = (request: InterceptedRequest) => Promise<boolean>

/** `send` must add no cookies. Resolves with whether the server lets the origin send such a request. */
export function createPreflight(send: RequestClient): Preflight {
  return async ({ url, method, headers, signal }) => {
    const names = unusualHeaders(headers)
    if (SIMPLE_METHODS.includes(method) && !names.length) return true
    const { origin = 'null', referer } = headers
    const question = {
      accept: '*/*',
      origin,
      ...(referer && { referer }),
      'access-control-request-method': method,
      ...(names.length && { 'access-control-request-headers': names.join() }),
    }
    const answer = await send({ url, method: 'OPTIONS', headers: question, signal })
    discard(answer.body)
    const isAllowed = (kind: string, name: string) => {
      const allowed = listOf(answer.headers, `access-control-allow-${kind}`)
      return (
        allowed.includes(name.toLowerCase()) || (allowed.includes('*') && name !== 'authorization')
      )
    }
    return (
      answer.status >= 200 &&
      answer.status < 300 &&
      allowsOrigin(answer.headers, origin) &&
      (SIMPLE_METHODS.includes(method) || isAllowed('methods', method)) &&
      names.every(name => isAllowed('headers', name))
    )
  }
}

export function allowsOrigin(headers: ResponseHeaders, origin: string): boolean {
  return ['*', origin].includes(headerOf(headers, 'access-control-allow-origin').trim())
}

/** The headers that need a preflight, in the order in which Chromium names them. */
function unusualHeaders(headers: RequestHeaders): string[] {
  return Object.entries(headers)
    .filter(([name, value]) =>
      name === 'content-type' ? !SIMPLE_CONTENT.test(value) : !SIMPLE_HEADERS.test(name),
    )
    .map(([name]) => name)
    .sort()
}

function listOf(headers: ResponseHeaders, name: string): string[] {
  return headerOf(headers, name)
    .split(',')
    .map(item => item.trim().toLowerCase())
}
