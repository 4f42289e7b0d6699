/**
 * Lets a document load while calls hang. Chromium opens six connections to a server in each session. Hanging calls can
 * hold all of them until their page leaves, and the next document would wait behind them. So it is sent through another
 * session.
 */
import { DOCUMENTS, type RequestClient } from './request-client'

const MOST_CONNECTIONS = 6

export function keepWayForDocuments(usual: RequestClient, spare: RequestClient): RequestClient {
  const held = new Map<string, Set<symbol>>()

  return request => {
    const { origin } = new URL(request.url)
    const connections = held.get(origin) ?? new Set()
    const isDocument = DOCUMENTS.includes(request.headers['sec-fetch-dest'] ?? '')
    if (isDocument && connections.size >= MOST_CONNECTIONS) return spare(request)

    const connection = Symbol()
    const onEnd = () => {
      connections.delete(connection)
      if (!connections.size) held.delete(origin)
    }
    const answer = usual({ ...request, onEnd })
    held.set(origin, connections.add(connection))
    return answer
  }
}
