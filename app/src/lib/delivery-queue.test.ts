/*
 * Runs a queue without an in-flight limit on fake timers; the string of sent letters shows which
 * delivery went out, and in what order.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { createDeliveryQueue } from './delivery-queue'

test('with all in flight, none holds back another, and each ends with its acknowledgement or its lifetime', () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  let sent = ''
  const queue = createDeliveryQueue<{ letter: string }>({
    name: 'drop',
    retryIntervalMs: 250,
    lifetimeMs: 600,
    maxInFlight: Infinity,
    isReachable: () => true,
    send({ letter }) {
      sent += letter
    },
  })
  const [, second] = [...'ab'].map(letter => queue.enqueue({ letter }))
  vi.advanceTimersByTime(250)
  expect(queue.acknowledge(second)?.letter).toBe('b')
  expect(queue.acknowledge(second)).toBeUndefined()
  vi.advanceTimersByTime(1000)
  // Both go out at 0 and 250 ms, then only 'a' at 500. At 750 it has outlived its 600 ms, so
  // nothing is sent and no timer is set again.
  expect(sent).toBe('ababa')
  expect([queue.pending(), vi.getTimerCount()]).toEqual([[], 0])
})
