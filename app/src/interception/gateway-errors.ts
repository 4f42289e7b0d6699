/** What a gateway says when it can't reach the server behind it: in place of a page it is no better than no answer. */
import { codedError } from '../lib/coded-error'
import { type Forwarder, readWithin } from './forwarder'

const GATEWAY_ERRORS = [502, 503, 504]
/** A gateway's own text is shorter. A longer one is a page that is meant to be read, such as a notice of maintenance. */
const SHORTEST_PAGE_BYTES = 1024

/** For a window's page, such an answer becomes a network error. Frames and scripts handle it themselves. */
export function failOnGatewayError(forward: Forwarder): Forwarder {
  return async request => {
    const answer = await forward(request)
    const isPage = request.headers['sec-fetch-dest'] === 'document'
    if (!isPage || !GATEWAY_ERRORS.includes(answer.status)) return answer
    const body = await readWithin(SHORTEST_PAGE_BYTES, answer.body)
    if (body instanceof Uint8Array && body.length < SHORTEST_PAGE_BYTES)
      throw codedError(`HTTP_${answer.status}`)
    return { ...answer, body }
  }
}
