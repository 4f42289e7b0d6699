/** Sends a page's request unchanged, with the session's cookies. */
import { type Forwarder, withoutHeaders } from '../forwarder'
import type { RequestClient } from './request-client'

export function createPlainFetch(send: RequestClient): Forwarder {
  return async request => {
    const { status, statusText, headers, body } = await send(request)
    return { status, statusText, headers: withoutHeaders(headers, ['set-cookie']), body }
  }
}
