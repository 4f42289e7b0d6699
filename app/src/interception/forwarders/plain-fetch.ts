/** Sends a page's request unchanged, with the session's cookies. */
import { type Forwarder, withoutHeaders } from '../forwarder'
import type { RequestClient } from './request-client'

export function createPlainFetch(send: RequestClient): Forwarder {
  return async request => {
    const answer = await send(request)
    return { ...answer, headers: withoutHeaders(answer.headers, ['set-cookie']) }
  }
}
