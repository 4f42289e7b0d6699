/*
 * Drives the card's two buttons through a fake message registry, with a window whose identity and
 * destruction the test controls. The steps build on each other: strangers are refused, a first
 * repair fails, a second one succeeds and opens the main window, and then the window is destroyed.
 */
import { expect, test, vi } from 'vitest'
import { createLoadingCard, type Repair } from './loading-card'
import { STARTUP_CONTINUE_CHANNEL, STARTUP_REPAIR_CHANNEL } from './startup-loading-messages'

test('only the living card may ask for a repair or go on', async () => {
  const window = { webContents: {}, isDestroyed: vi.fn(() => false) }
  const [openMainWindow, repair] = [vi.fn(), vi.fn<Repair>()]
  const createWindow = () => window as never
  const card = createLoadingCard({ createWindow, sendStartupProgress() {}, openMainWindow })
  const answer = vi.fn()
  // The handlers are registered before a window exists, so they have to look up the card when a
  // message arrives.
  card.answerButtons({ answer } as never, repair)
  card.open()
  // Plays the registry's part: the check decides between the handler and the prepared refusal.
  const ask = (channel: object, contents = window.webContents) => {
    const [, check, refused, handler] = answer.mock.calls.find(([known]) => known === channel)!
    return check({ contents }) ? handler() : refused
  }

  expect(ask(STARTUP_REPAIR_CHANNEL, {}).error.code).toBe('FORBIDDEN')
  expect(ask(STARTUP_CONTINUE_CHANNEL, {})).toEqual({ succ: false })
  const failed = { state: 'repair-failed', error: { code: 'UPDATE_HTTP_ERROR' } }
  repair.mockResolvedValueOnce(failed).mockResolvedValueOnce({ state: 'repaired' })
  expect(await ask(STARTUP_REPAIR_CHANNEL)).toEqual({ succ: false, ...failed })
  expect(openMainWindow).not.toHaveBeenCalled()
  expect(await ask(STARTUP_REPAIR_CHANNEL)).toEqual({ succ: true, state: 'repaired' })

  window.isDestroyed.mockReturnValue(true)
  expect(ask(STARTUP_REPAIR_CHANNEL).error.code).toBe('NOT_READY')
  expect(ask(STARTUP_CONTINUE_CHANNEL)).toEqual({ succ: false })
  // Refused questions have reached neither the repair nor the main window.
  expect([repair.mock.calls.length, openMainWindow.mock.calls.length]).toEqual([2, 1])
})
