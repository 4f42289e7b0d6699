import { expect, test } from 'vitest'
import { createStore } from './store'

test('effects see whole steps, run in order, and are undone newest first', () => {
  const store = createStore({ a: 1, b: 1, sum: 0 })
  const log: string[] = []
  store.effect(
    ({ a, b }) => [a, b],
    () => {
      store.set({ sum: store.now.a + store.now.b })
      return () => log.push('undo sum')
    },
  )
  store.effect(
    ({ sum }) => [sum],
    () => {
      log.push(`sum ${store.now.sum}`)
      return () => log.push(`undo ${store.now.sum}`)
    },
  )
  store.batch(() => {
    store.set({ a: 2 })
    store.set({ b: 3 })
  })
  store.set({ a: 2 })
  expect(log).toEqual(['sum 2', 'undo sum', 'undo 5', 'sum 5'])
  log.length = 0
  store.end()
  store.set({ a: 9 })
  expect(log).toEqual(['undo 5', 'undo sum'])
})
