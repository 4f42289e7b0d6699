/*
 * Feeds the store the untyped values a page could send, and checks what it keeps, what it falls
 * back to and when it forgets the user. Logging is silenced, and `onChange` is counted where it
 * matters.
 */
import { expect, test, vi } from 'vitest'
import { createRecentTasksStore } from './recent-tasks'

const tasks = (count: number) => Array.from({ length: count }, (_, i) => ({ title: `Task ${i}` }))

test('keeps the first twenty tasks that can be opened, in the order of the page', () => {
  const onChange = vi.fn()
  const store = createRecentTasksStore({ onChange, log: () => {} })
  // The first three have neither title nor session and are dropped. The last stays for its
  // sessionId, its numeric title read as empty.
  const strangers = [null, 'text', { agentId: 'a' }, { title: 5, sessionId: 's' }]
  expect(store.set([...strangers, ...tasks(24)], { loggedIn: true })).toBe(20)
  expect(store.getTop(2)).toEqual([
    { title: '', sessionId: 's', sessionKey: '', agentId: '', projectId: '' },
    { title: 'Task 0', sessionId: '', sessionKey: '', agentId: '', projectId: '' },
  ])
  // Zero and fractions are no usable count and give the default of 4.
  expect([store.getTop().length, store.getTop(0).length, store.getTop(1.5).length]).toEqual([
    4, 4, 4,
  ])
  // Anything but an array empties the list, yet leaves the login state alone.
  expect(store.set('no list')).toBe(0)
  expect([store.isLoggedIn(), onChange.mock.calls.length]).toEqual([true, 2])
})

test('events belong to a personal account, and to nobody after a logout', () => {
  const nobody = { personal: false, userId: '' }
  const store = createRecentTasksStore({ log: () => {} })
  // 602 characters: trimming leaves 600, and the limit cuts them to 512.
  const account = { personal: true, userId: ` ${'u'.repeat(600)} ` }

  store.set([], { loggedIn: false, ...account })
  expect(store.getAnalyticsContext()).toEqual(nobody)
  store.set([], { loggedIn: true, ...account })
  expect(store.getAnalyticsContext()).toEqual({ personal: true, userId: 'u'.repeat(512) })
  // An update without account fields clears the context, although the user is still logged in.
  store.set(tasks(1))
  expect(store.getAnalyticsContext()).toEqual(nobody)

  store.setAnalyticsContext({ personal: true, userId: 'u' })
  expect(store.getAnalyticsContext()).toEqual({ personal: true, userId: 'u' })
  store.setLoggedIn(false)
  expect(store.getAnalyticsContext()).toEqual(nobody)
  store.setAnalyticsContext({ personal: 'true', userId: 'u' })
  expect(store.getAnalyticsContext()).toEqual(nobody)
})
