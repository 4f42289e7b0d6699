/*
 * Runs the home lock against real files in a scratch folder, with a lock file that some other
 * process seems to have left there. Each set-up writes that file, starts `lockRuntimeHome` and
 * hands back the promise unawaited, so a test can change the file, wait for the log line or quit
 * while the lock is still being sought. The cases check which holders lose their lock and which
 * keep it.
 */
import { spawnSync } from 'node:child_process'
import fs from 'node:fs'
import { expect, onTestFinished, test, vi } from 'vitest'
import { scratchFolder } from '../archives/folder.fixture'
import { type HomeLockOptions, LOCK_FILE, lockRuntimeHome } from './home-lock'

/**
 * The parent process lives as long as the test does. The test's own id would not do, since a lock
 * with that id counts as left over.
 */
const LIVING = String(process.ppid)

function setUp(holder: string, options?: Partial<HomeLockOptions>, writtenAt = new Date()) {
  const scratch = scratchFolder()
  fs.utimesSync(scratch.write(LOCK_FILE, holder), writtenAt, writtenAt)
  const [log, quit] = [vi.fn(), new AbortController()]
  const locked = lockRuntimeHome(scratch.at(), { signal: quit.signal, log, ...options })
  return { ...scratch, log, quit, locked }
}

// The second case needs two looks or more: the first notes the file's time, and only after 100 ms
// without a change does the holder lose its lock. In the third, an empty file reads as id 0 and is
// 5000 ms old, past the 2000 ms of grace.
test.each([
  ['has ended', () => setUp(String(spawnSync(process.execPath, ['-v']).pid))],
  ['ran before the computer started', () => setUp(LIVING, { maxSilenceMs: 100 }, new Date(0))],
  ['died before it wrote its id', () => setUp('', undefined, new Date(Date.now() - 5000))],
  ['takes too long', () => setUp(LIVING, { maxWaitMs: 150 })],
])('the lock of a process that %s is replaced', async (_case, start) => {
  const { locked, read, list } = start()
  const release = await locked
  expect(read(LOCK_FILE)).toBe(String(process.pid))
  release()
  expect(list()).toEqual([])
})

test('a lock that another waiting process replaces first is not taken from it', async () => {
  const [scratch, quit, log] = [scratchFolder(), new AbortController(), vi.fn()]
  const file = scratch.write(LOCK_FILE, '4242')
  // The swap happens inside the liveness check of 4242, after its id was read and before the stale
  // file is moved away. The move then catches the new lock, which must go back under its old name.
  const look = vi.spyOn(process, 'kill').mockImplementationOnce(() => {
    fs.rmSync(file)
    fs.writeFileSync(file, LIVING)
    throw Object.assign(new Error('no such process'), { code: 'ESRCH' })
  })
  onTestFinished(() => look.mockRestore())
  const locked = lockRuntimeHome(scratch.at(), { signal: quit.signal, log })
  await expect.poll(() => log.mock.calls).toHaveLength(1)
  quit.abort()
  await expect(locked).rejects.toThrow('aborted')
  expect([scratch.read(LOCK_FILE), scratch.list()]).toEqual([LIVING, [LOCK_FILE]])
})

test('a clock that was set forward takes no lock from a living process', async () => {
  const { at, log, quit, locked, read } = setUp(LIVING, {}, new Date(0))
  await expect.poll(() => log.mock.calls).toHaveLength(1)
  expect(read(LOCK_FILE)).toBe(LIVING)
  quit.abort()
  await expect(locked).rejects.toThrow('aborted')

  fs.rmSync(at(LOCK_FILE))
  const release = await lockRuntimeHome(at(), { signal: new AbortController().signal, log })
  // The timer of the held lock has to bring this time back to the present.
  fs.utimesSync(at(LOCK_FILE), 0, 0)
  await expect
    .poll(() => fs.statSync(at(LOCK_FILE)).mtimeMs, { timeout: 30_000 })
    .toBeGreaterThan(0)
  release()
})

test("a quit ends the wait, and leaves the other process's lock", async () => {
  const { locked, quit, read } = setUp(LIVING)
  quit.abort(new Error('quitting'))
  await expect(locked).rejects.toThrow('quitting')
  expect(read(LOCK_FILE)).toBe(LIVING)
})

test('a lock that cannot be created stops nothing', async () => {
  // A plain file stands where the folder should be, so creating the folder throws. Releasing must
  // then cope with a lock that was never made.
  const home = scratchFolder().write('a file', '')
  const release = await lockRuntimeHome(home, { signal: new AbortController().signal, log() {} })
  expect(release).not.toThrow()
})
