/** Chromium has at most six connections to a server; of the requests that wait for one, the most urgent goes first. */
import type { ClientRequestConstructorOptions } from 'electron'

export type Priority = NonNullable<ClientRequestConstructorOptions['priority']>

const MOST_CONNECTIONS = 6
const RANKS: Priority[] = ['throttled', 'idle', 'lowest', 'low', 'medium', 'highest']

interface Server {
  busy: number
  waiting: { rank: number; start: () => void }[]
}

export function createTurns() {
  const servers = new Map<string, Server>()

  /** Resolves with how to end the turn. */
  return async (origin: string, priority: Priority, signal: AbortSignal): Promise<() => void> => {
    const server = servers.get(origin) ?? { busy: 0, waiting: [] }
    servers.set(origin, server)
    if (server.busy < MOST_CONNECTIONS) server.busy++
    else await waitAt(server, RANKS.indexOf(priority), signal)

    return () => {
      const next = server.waiting.shift()
      if (next) next.start()
      else server.busy--
    }
  }
}

function waitAt({ waiting }: Server, rank: number, signal: AbortSignal): Promise<void> {
  return new Promise((resolve, reject) => {
    const entry = { rank, start: resolve }
    const place = waiting.findIndex(other => other.rank < rank)
    waiting.splice(place < 0 ? waiting.length : place, 0, entry)
    signal.addEventListener('abort', () => {
      const place = waiting.indexOf(entry)
      if (place < 0) return // its turn has come
      waiting.splice(place, 1)
      reject(signal.reason)
    })
  })
}
