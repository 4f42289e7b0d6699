/*
 * Runs the installer's role on a fake clock and checks three things: the exit code, the moment of
 * the answer and the single record that is sent, if any. Starting at 0, the clock's value at the
 * end is the time that the installer would have waited.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { type PrewarmRoleOptions, runPrewarmRole } from './prewarm'

const never = () => new Promise<never>(() => {})
/**
 * Longer than the 300 characters that a record may hold, to show the cut.
 */
const refuse = () => Promise.reject(new Error('x'.repeat(400)))
const fail = () => {
  throw new Error('broken')
}
const manager = (ensureReady: () => Promise<unknown>, cancel = never) => ({
  createResourceManager: () => ({ ensureReady, cancel }),
})
const slowIdentity = { prepareInstallIdentity: () => void vi.advanceTimersByTime(30_000) }

// The hanging case adds up to 30,000 for the identity step, the 150,000 left of the limit, 5000
// for the cancel and 800 for the flush. Without a ready event there is no flush either.
test.each<[string, Partial<PrewarmRoleOptions>, number, number, [string, string]?]>([
  ['success', {}, 0, 800, ['success', '']],
  ['a log that fails', { output: { log: fail, error: fail } }, 0, 800, ['success', '']],
  ['an identity step that fails', { prepareInstallIdentity: fail }, 0, 800, ['success', '']],
  ['a preparation that fails', manager(refuse), 1, 800, ['failed', 'x'.repeat(300)]],
  [
    'a slow identity step, a preparation that hangs and a cancel that hangs',
    { ...slowIdentity, ...manager(never) },
    1,
    185_800,
    ['timeout', 'prewarm timed out after 150000ms'],
  ],
  [
    'a cancel that fails',
    manager(never, refuse),
    1,
    180_800,
    ['timeout', 'prewarm timed out after 180000ms'],
  ],
  ['a damaged package', { createResourceManager: fail }, 1, 800],
  ['no ready event', { whenReady: refuse }, 1, 0],
])('the installer gets an answer after %s', async (_case, changes, code, afterMs, reported) => {
  vi.useFakeTimers({ now: 0 })
  onTestFinished(() => void vi.useRealTimers())
  const records: unknown[] = []
  const answer = runPrewarmRole({
    ...manager(async () => {}),
    whenReady: async () => {},
    prepareInstallIdentity() {},
    resolveBinaries: () => null,
    slsLog: ({ attr, ext }) => void records.push([attr, ext]),
    output: { log() {}, error() {} },
    ...changes,
  }).then(code => [code, Date.now()])
  await vi.runAllTimersAsync()
  expect(await answer).toEqual([code, afterMs])
  expect(records).toEqual(reported ? [reported] : [])
})
