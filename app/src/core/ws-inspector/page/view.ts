/** The inspector page's logic that needs no page: pairing requests with responses, filtering, and wording. */
import type { ConnectionRecord, MessageRecord, Snapshot } from '../records'

export interface Pair {
  /** The other message's sequence. */
  related: number
  /**
   * Milliseconds between the two on the monotonic clock, never below zero.
   */
  duration: number
  /** The request's method. */
  method?: string
}

/**
 * An empty string in a field lets every message pass that field.
 */
export interface MessageFilter {
  connection: string
  direction: string
  search: string
}

/**
 * Also fits a connection known by its id alone, so the record's other fields may be absent and
 * state can be 'expired'.
 */
export type KnownConnection = Partial<Omit<ConnectionRecord, 'state'>> & {
  id: string
  state: string
}

/** By sequence, for both messages of each pair. */
export function correlate(messages: MessageRecord[]): Map<number, Pair> {
  const pairs = new Map<number, Pair>()
  const pending = new Map<string, MessageRecord>()
  for (const message of messages) {
    // A frame without an id has an empty requestId and can't be paired.
    if (!message.requestId) continue
    const key = `${message.connection} ${message.requestId}`
    // A request that reuses an id takes the place of one still waiting, which then stays unpaired.
    if (message.type === 'req') pending.set(key, message)
    const request = pending.get(key)
    // A response from the requester's own side is passed over and leaves the request waiting.
    if (message.type !== 'res' || !request || request.direction === message.direction) continue

    const duration = Math.max(0, message.monotonic - request.monotonic)
    const { method } = request
    pairs.set(request.sequence, { related: message.sequence, duration, method })
    pairs.set(message.sequence, { related: request.sequence, duration, method })
    // Once answered, the request is gone, so a second response with that id finds nothing to pair
    // with.
    pending.delete(key)
  }
  return pairs
}

export function filterMessages(messages: MessageRecord[], filter: MessageFilter): MessageRecord[] {
  const search = filter.search.trim().toLowerCase()
  return messages.filter(
    ({ connection, direction, raw }) =>
      (!filter.connection || filter.connection === connection) &&
      (!filter.direction || filter.direction === direction) &&
      (!search || raw.toLowerCase().includes(search)),
  )
}

/** The store's connections, then those that only old messages still refer to. */
export function knownConnections(
  connections: ConnectionRecord[],
  messages: MessageRecord[],
): KnownConnection[] {
  // A Map keeps insertion order, so the store's connections come first, and the check below adds
  // each old id once.
  const known = new Map<string, KnownConnection>(connections.map(each => [each.id, each]))
  for (const { connection: id } of messages) {
    if (!known.has(id)) known.set(id, { id, state: 'expired', url: '历史连接' })
  }
  return [...known.values()]
}

export function describeStatistics(snapshot: Snapshot, messageCount: number): string {
  const megabytes = (snapshot.totalBytes / 1024 / 1024).toFixed(2)
  return [
    '采集中',
    `${snapshot.connections.length} 个连接`,
    `${messageCount}/${snapshot.limits.messages} 条`,
    `${megabytes} MB`,
    `已淘汰 ${snapshot.dropped} 条`,
  ].join(' · ')
}

export function describeMessage(message: MessageRecord, pair: Pair | undefined): string {
  const heading = `#${message.sequence} · 连接 ${message.connection} · ${message.bytes} B`
  if (pair) return `${heading} · ${pair.duration.toFixed(1)} ms`
  // Only a message with an id can expect a partner, so one without an id gets no notice.
  return message.requestId ? `${heading} · 暂无关联消息（可能尚未到达或已淘汰）` : heading
}

/** Local time as HH:MM:SS.mmm. */
export function formatTime(at: number | undefined): string {
  if (!at) return '—'
  const time = new Date(at)
  // toTimeString starts with HH:MM:SS; the padding turns 7 ms into 007.
  return `${time.toTimeString().slice(0, 8)}.${String(time.getMilliseconds()).padStart(3, '0')}`
}
