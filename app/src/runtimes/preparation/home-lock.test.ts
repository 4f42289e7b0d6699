import { spawnSync } from 'node:child_process'
import fs from 'node:fs'
import { expect, test, vi } from 'vitest'
import { scratchFolder } from '../archives/folder.fixture'
import { LOCK_FILE, lockRuntimeHome } from './home-lock'

const LIVING = String(process.ppid)

function setUp(holder: string, maxWaitMs?: number, writtenAt = new Date()) {
  const scratch = scratchFolder()
  fs.utimesSync(scratch.write(LOCK_FILE, holder), writtenAt, writtenAt)
  const [log, quit] = [vi.fn(), new AbortController()]
  const locked = lockRuntimeHome(scratch.at(), { signal: quit.signal, log, maxWaitMs })
  return { ...scratch, log, quit, locked }
}

test.each([
  ['has ended', () => setUp(String(spawnSync(process.execPath, ['-v']).pid))],
  ['ran before the computer started', () => setUp(LIVING, undefined, new Date(0))],
  ['died before it wrote its id', () => setUp('', undefined, new Date(Date.now() - 5000))],
  ['takes too long', () => setUp(LIVING, 150)],
])('the lock of a process that %s is replaced', async (_case, start) => {
  const { locked, read, list } = start()
  const release = await locked
  expect(read(LOCK_FILE)).toBe(String(process.pid))
  release()
  expect(list()).toEqual([])
})

test("a quit ends the wait, and leaves the other process's lock", async () => {
  const { locked, quit, read } = setUp(LIVING)
  quit.abort(new Error('quitting'))
  await expect(locked).rejects.toThrow('quitting')
  expect(read(LOCK_FILE)).toBe(LIVING)
})

test('a lock that cannot be created stops nothing', async () => {
  const home = scratchFolder().write('a file', '')
  const release = await lockRuntimeHome(home, { signal: new AbortController().signal, log() {} })
  expect(release).not.toThrow()
})
