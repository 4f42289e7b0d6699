/** The push platform speaks plain http and sends no CORS header; an https page reaches it only through here. */
import { type Forwarder, headerOf, isBodyless, type Log, readWhole, safeUrl } from '../forwarder'
import { type RequestClient, sendFollowing } from './request-client'

export function createPushPlatformForwarder(send: RequestClient, { log }: { log: Log }): Forwarder {
  return async ({ url, method, askedAt, isUntrusted, isForeign }) => {
    const upstream = new URL(url)
    upstream.protocol = 'http:'
    const answer = await sendFollowing(send, {
      url: upstream.href,
      method,
      headers: {},
      askedAt,
      isUntrusted,
      isForeign,
    })
    const { status } = answer
    const body = await readWhole(answer.body)
    log(`push-platform forward ${method} ${safeUrl(upstream.href)} → ${status} body=${body.length}`)
    const headers = {
      'content-type': headerOf(answer.headers, 'content-type') || 'application/json; charset=utf-8',
      'access-control-allow-origin': '*',
      ...(answer.next && { location: answer.next.url }),
    }
    return { status, headers, body: isBodyless(status) ? null : body }
  }
}
