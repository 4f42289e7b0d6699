/*
 * Checks what is deleted, kept or moved aside after an install, on real files in a scratch folder.
 * Renames and removals are made to fail through spies on `fs`, which the code under test calls as
 * a shared module object. The tests on records go through `createCleanup`, those on components
 * through `retireResourceUpdates`. Several removals run on after the call has returned, so a test
 * either drives the timers itself or polls for the end state.
 */
import fs from 'node:fs'
import path from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { codedError } from '../../lib/coded-error'
import { placeFile, placePending, placeResult, scratchChain } from '../chain.fixture'
import { createCleanup } from './cleanup'
import { retireResourceUpdates } from './component-retirement'

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

// Attempts are numbered 0 to 30, which makes 31. The null is skipped without a log line, while the
// update root itself and a path outside it are refused with one line each.
test('a held file is tried 31 times, unless a retry needs its name; nothing outside the folder is touched', async () => {
  vi.useFakeTimers()
  const { chain, homeDir, lines } = scratchChain()
  const cleanup = createCleanup(chain)
  const [held, needed] = ['held', 'needed'].map(name => path.join(chain.updateRoot, name))
  const rm = vi.spyOn(fs.promises, 'rm').mockRejectedValue(new Error('EBUSY'))
  await cleanup.cleanupWithRetry([null, held, needed, chain.updateRoot, path.join(homeDir, 'x')])
  await cleanup.withdraw([needed!])
  await vi.runAllTimersAsync()

  // Both files are tried at attempt 0. `withdraw` then takes `needed` out of the set, so attempts
  // 1 to 30 are left with `held` alone.
  expect(rm.mock.calls.map(([file]) => file)).toEqual([held, needed, ...Array(30).fill(held)])
  expect(lines).toEqual([
    expect.stringMatching(/^refusing cleanup/),
    expect.stringMatching(/^refusing cleanup/),
    `app update cleanup gave up files=${held}`,
  ])
})

test('while the pending record cannot be renamed, the result record and the installer stay', () => {
  const { chain, files, lines } = scratchChain()
  const pending = placePending(chain)
  placeResult(chain)
  // Only the first rename fails. One for the result record would succeed, so its unchanged name
  // proves that the clean-up stopped at the pending record.
  vi.spyOn(fs, 'renameSync').mockImplementationOnce(() => {
    throw Object.assign(new Error(), { code: 'EBUSY' })
  })
  createCleanup(chain).cleanupCompletedUpdate(pending)
  expect(files()).toEqual(['Orvodesk_setup_1.1.0.exe', 'install-result.json', 'pending.json'])
  expect(lines).toEqual([expect.stringMatching(/cleanup deferred .* code=EBUSY$/)])
})

test.each([
  ['of the running version goes', {}, false, false],
  ['of another version stays', { targetVersion: '1.2.0' }, false, true],
  ['of a failure stays', { state: 'failed' }, false, true],
  ['beside an unreadable record stays', {}, true, true],
])('an orphaned result %s', (_, result, hasRecord, stays) => {
  const { chain } = scratchChain()
  placeResult(chain, result)
  if (hasRecord) placeFile(chain.pendingPath, '{ damaged')
  // No polling is needed: the result is renamed before the call returns, and only the deletion of
  // the renamed file comes later.
  createCleanup(chain).cleanupOrphanedCompletedResult('1.1.0')
  expect(fs.existsSync(chain.resultPath)).toBe(stays)
})

// The cutoff is the first time that can be parsed, `finishedAt` before `downloadedAt`. With a
// cutoff of .000, the update of .001 stays and those of exactly .000 go. Without a cutoff nothing
// is kept.
test.each([
  [{ finishedAt: '2030-01-01T00:00:00.000Z' }, '', ['node/2.0.0/pending.json']],
  [{}, '2030-01-01T00:00:00.000Z', ['node/2.0.0/pending.json']],
  [{ finishedAt: 'never' }, 'never', []],
])(
  'only components downloaded after the install survive it: %j',
  async (result, downloadedAt, kept) => {
    const { homeDir } = scratchChain()
    const root = path.join(homeDir, 'components')
    const place = (artifact: string, version: string, ms: string) =>
      placeFile(path.join(root, artifact, version, 'pending.json'), {
        schemaVersion: 1,
        state: 'ready',
        artifact,
        downloadedAt: `2030-01-01T00:00:00.${ms}Z`,
      })
    place('node', '1.0.0', '000')
    place('node', '2.0.0', '001')
    place('python', '3.0.0', '000')
    placeFile(path.join(root, 'binary-state.json'))
    // The id `a/b` becomes `a_b`, so this folder occupies the first choice of target name. The
    // retirement must pick another one and leave this folder alone.
    const taken = placeFile(path.join(`${root}.discarded-a_b`, 'file'))

    const target = await retireResourceUpdates(
      root,
      { operationId: 'a/b', downloadedAt },
      result,
      () => {},
    )
    expect(fs.globSync('**/*.json', { cwd: root })).toEqual(kept.map(path.normalize))
    await expect.poll(() => fs.existsSync(target!)).toBe(false)
    expect(fs.existsSync(taken)).toBe(true)
  },
)

test('components that a scanner holds for a moment are retired all the same', async () => {
  const { homeDir } = scratchChain()
  const root = path.join(homeDir, 'components')
  const update = { schemaVersion: 1, state: 'ready', artifact: 'node' }
  const place = (version: string, downloadedAt: string) =>
    placeFile(path.join(root, 'node', version, 'pending.json'), { ...update, downloadedAt })
  const newer = place('2.0.0', '2030-01-02')
  place('1.0.0', '2030-01-01')
  place('1.1.0', '2030-01-01')
  // Kept from before the spy is set, as calling `fs.renameSync` inside the mock would call the
  // mock again.
  const rename = fs.renameSync
  let attempts = 0
  vi.spyOn(fs, 'renameSync').mockImplementation((from, to) => {
    // The count rises only for 1.1.0: its renames 1 to 3 fail and the 4th goes through. Folders
    // moved in an earlier round are no longer listed, so a repeated round doesn't trip over them.
    if (String(from).endsWith('1.1.0') && ++attempts < 4) throw codedError('EBUSY')
    rename(from, to)
  })
  const result = { finishedAt: '2030-01-01' }
  await retireResourceUpdates(root, { operationId: 'op', downloadedAt: '' }, result, () => {})
  expect(fs.globSync('*/*/*', { cwd: root })).toEqual([path.relative(root, newer)])
})
