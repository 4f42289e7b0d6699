import { expect, test, vi } from 'vitest'
import { type LoginList, runLoginSteps, WAIT } from './login-steps'

test('a step that hangs, as a write may, does not leave the last user the later ones', async () => {
  vi.useFakeTimers()
  const clear = vi.fn()
  const hang = () => new Promise(() => {})
  const list: LoginList = [
    { name: 'edits', signedOut: hang },
    WAIT,
    { name: 'cache', signedOut: clear },
  ]
  const done = runLoginSteps(list, 'signedOut')
  await vi.advanceTimersByTimeAsync(29_000)
  expect(clear).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(1000)
  expect(clear).toHaveBeenCalledOnce()
  await done
  vi.useRealTimers()
})
