/**
 * The client's own traffic with the local core. Connections are always tracked; frames are stored, redacted,
 * only while the inspector window has recording enabled.
 */
import { quietly } from '../../lib/quietly'
import type { CoreSocket } from '../socket/local-core-socket'
import type {
  ConnectionDetails,
  ConnectionRecord,
  Direction,
  MessageRecord,
  Snapshot,
  StoreLimits,
} from './records'
import { redactText, sanitize } from './redaction'

export const LIMITS: StoreLimits = { messages: 5000, connections: 256 }
/** The count alone would let large frames add up to gigabytes. */
const MAX_TOTAL_BYTES = 32 * 1024 * 1024
const MAX_REASON_LENGTH = 512

export type WsInspectorStore = ReturnType<typeof createStore>

export function createStore(limits = LIMITS) {
  const connections = new Map<string, ConnectionRecord>()
  // Ids of connections not yet closed; neither eviction nor clear removes these.
  const active = new Set<string>()
  let messages: MessageRecord[] = []
  let enabled = false
  // This counter and the next are never reset, so a reader's cursor and the connection ids in
  // messages stay unambiguous after a clear.
  let lastSequence = 0
  let lastConnection = 0
  // Raised by every change, so a reader that passes back the last one it saw learns whether
  // anything is new.
  let revision = 0
  let totalBytes = 0
  let dropped = 0

  return { track, state, record, snapshot, clear, setEnabled }

  /** Returns the connection's id, or null while the table is full of live connections. */
  function track(url: string): string | null {
    // The keys run from oldest to newest, so the oldest closed connections go first, and only
    // until one place is free.
    for (const id of connections.keys()) {
      if (connections.size < limits.connections) break
      if (!active.has(id)) connections.delete(id)
    }
    if (connections.size >= limits.connections) return null
    const id = String(++lastConnection)
    connections.set(id, { id, url, state: 'connecting', createdAt: Date.now() })
    active.add(id)
    revision++
    return id
  }

  function state(id: string, state: ConnectionRecord['state'], details: ConnectionDetails) {
    const connection = connections.get(id)
    if (!connection) return
    // Later details are merged over earlier ones, so an error text survives the closing.
    Object.assign(connection, details, { state })
    if (state === 'closed') {
      active.delete(id)
      // With recording off no stored frames refer to it, so a closed connection needn't be kept.
      if (!enabled) connections.delete(id)
    }
    revision++
  }

  function record(connection: string, direction: Direction, data: unknown) {
    if (!enabled) return
    // Wall time is for display; the monotonic time gives durations that a clock change can't
    // distort.
    const time = { at: Date.now(), monotonic: performance.now() }
    const message = { sequence: ++lastSequence, connection, direction, ...time, ...sanitize(data) }
    // Measured before storageBytes is added, so the figure doesn't include itself. The same amount
    // is subtracted again on eviction.
    const storageBytes = Buffer.byteLength(JSON.stringify(message))
    messages.push({ ...message, storageBytes })
    totalBytes += storageBytes
    while (messages.length > limits.messages || totalBytes > MAX_TOTAL_BYTES) {
      totalBytes -= messages.shift()?.storageBytes ?? 0
      dropped++
    }
    revision++
  }

  /** Null when nothing has changed since the given revision. */
  function snapshot(cursor = 0, previousRevision = -1): Snapshot | null {
    // Revisions start at 0, so the default of -1 always yields a snapshot.
    if (revision === previousRevision) return null
    // Connections are copied because state changes them in place. With no messages left,
    // firstSequence is the next number to be given out.
    return {
      revision,
      cursor: lastSequence,
      firstSequence: messages[0]?.sequence ?? lastSequence + 1,
      enabled,
      connections: [...connections.values()].map(connection => ({ ...connection })),
      messages: messages.filter(({ sequence }) => sequence > cursor).map(each => ({ ...each })),
      dropped,
      totalBytes,
      limits: { ...limits },
    }
  }

  function clear() {
    messages = []
    totalBytes = 0
    dropped = 0
    for (const id of connections.keys()) if (!active.has(id)) connections.delete(id)
    revision++
  }

  function setEnabled(value: boolean) {
    enabled = value
    // Turning recording off also drops the stored frames and the closed connections.
    if (!enabled) clear()
    revision++
  }
}

/** Taps a socket into the store. */
export function observeSocket(store: WsInspectorStore, socket: CoreSocket, url: string) {
  const id = store.track(url)
  // With the table full the socket is left as it was: it works on, but unobserved.
  if (!id) return
  socket.on('open', () => quietly(() => store.state(id, 'open', { openedAt: Date.now() })))
  socket.on('message', data => quietly(() => store.record(id, 'receive', data)))
  socket.on('error', () => quietly(() => store.state(id, 'error', { error: 'WebSocket 连接错误' })))
  // The reason is redacted before it is cut, so the cut can't remove text that a pattern needs to
  // match.
  socket.addEventListener('close', ({ code, reason, wasClean }) =>
    quietly(() =>
      store.state(id, 'closed', {
        closedAt: Date.now(),
        code,
        reason: redactText(reason).slice(0, MAX_REASON_LENGTH),
        wasClean,
      }),
    ),
  )

  const send = socket.send.bind(socket) as (...args: unknown[]) => void
  socket.send = (data: unknown, ...rest: unknown[]) => {
    // The real send goes first: if it throws, the caller gets the error and nothing is recorded.
    send(data, ...rest)
    quietly(() => store.record(id, 'send', data))
  }
}
