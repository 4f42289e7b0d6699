/*
 * Runs one fixed list of six messages through pairing, filtering, connection listing and wording.
 * Sequences count up from 1 and monotonic times rise by 10 per message, so each expected number
 * follows from a message's place in the list.
 */
import { expect, test } from 'vitest'
import type { MessageRecord } from '../records'
import { correlate, describeMessage, filterMessages, knownConnections } from './view'

const MESSAGES = [
  ['1', 'send', 'req'], // replaced by the next request with its id
  ['1', 'send', 'req'],
  ['2', 'receive', 'res'], // of another connection
  ['1', 'send', 'res'], // in the request's own direction
  ['1', 'receive', 'res'],
  ['1', 'receive', 'res'], // one too many
].map(([connection, direction, type], index) => {
  const time = { sequence: index + 1, monotonic: index * 10 }
  return { ...time, connection, direction, type, requestId: 'a', method: 'm', raw: `"${type}"` }
}) as MessageRecord[]

test('pairs a response with the latest request of its connection from the other side', () => {
  const pairs = correlate(MESSAGES)
  // Sequence 2 is sent at 10 and answered by sequence 5 at 40, so both entries carry 30 and point
  // at each other.
  expect([...pairs]).toEqual([
    [2, { related: 5, duration: 30, method: 'm' }],
    [5, { related: 2, duration: 30, method: 'm' }],
  ])
  expect(describeMessage(MESSAGES[0]!, undefined)).toContain('暂无关联消息')
})

test('the three filters work together', () => {
  // The search is trimmed and lowercased first, so it matches the raw text "res".
  const filter = { connection: '1', direction: 'send', search: ' RES ' }
  expect(filterMessages(MESSAGES, filter)).toEqual([MESSAGES[3]])
})

test('a connection that only old messages know is listed as history', () => {
  const live = { id: '2', url: 'ws://core', state: 'open', createdAt: 1 } as const
  // Five messages name connection 1, yet it is listed once, after the live one.
  expect(knownConnections([live], MESSAGES)).toEqual([
    live,
    { id: '1', state: 'expired', url: '历史连接' },
  ])
})
