/*
 * Runs the permission gate on fake timers against a stub app, trust check and SDK that share one
 * mutable status object, and logs each prompt raised.
 */
import { EventEmitter } from 'node:events'
import { afterEach, expect, test, vi } from 'vitest'
import { createMacPermissionGate } from './mac-permissions'

afterEach(() => void vi.useRealTimers())

test.each([
  ['grants after 30 s', 'grant', ['accessibility', 'recording']],
  ['never answers', 'nothing', ['accessibility']],
  ['quits', 'quit', ['accessibility']],
])(
  'a user who %s sees each prompt once, and one after the other',
  async (_case, answer, expected) => {
    vi.useFakeTimers()
    const app = new EventEmitter()
    const status = { accessibility: false, screenRecording: false }
    const prompts: string[] = []
    const ensure = createMacPermissionGate({
      app: app as never,
      systemPreferences: {
        isTrustedAccessibilityClient(prompt) {
          if (prompt) prompts.push('accessibility')
          return status.accessibility
        },
      },
      loadSdk: () => ({
        permissionStatus: () => status,
        requestPermissions: () => prompts.push('recording'),
      }),
    })
    const refusals = await Promise.all([ensure(), ensure()].map(gate => gate.catch(error => error)))
    expect([refusals[0].message, prompts]).toEqual(['CUA_PERMISSIONS_REQUIRED', []])
    // Both refusals carry the same function, so the second call joins the flow that the first one
    // started.
    const flows = refusals.map(refusal => refusal.requestPermissions())
    await vi.advanceTimersByTimeAsync(30_000)
    status.accessibility = answer !== 'nothing'
    if (answer === 'quit') app.emit('before-quit')
    // After a grant, the poll at 30.5 s sees it and the pause lasts until 32.5 s, so at 32 s the
    // second prompt is still due.
    await vi.advanceTimersByTimeAsync(2000)
    expect(prompts).toEqual(['accessibility'])
    // Brings the clock to 120 s, exactly where the unanswered wait gives up.
    await vi.advanceTimersByTimeAsync(88_000)
    await Promise.all(flows)
    expect([prompts, app.listenerCount('before-quit')]).toEqual([expected, 0])
  },
)
