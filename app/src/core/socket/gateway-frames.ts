/** The messages of the core's gateway: each is one WebSocket text message holding one JSON object. */
import type { Fields } from '../../lib/values'

export interface GatewayRequest {
  type: 'req'
  id: string
  method: string
  params: Fields
}

/** The first request on every connection. The socket adds the signature. */
export function connectRequest(id: string): GatewayRequest {
  return { type: 'req', id, method: 'connect', params: { minProtocol: 3, maxProtocol: 3 } }
}

export const CHALLENGE_EVENT = 'connect.challenge'

export function isChallenge(frame: Fields): boolean {
  return frame.type === 'event' && frame.event === CHALLENGE_EVENT
}
