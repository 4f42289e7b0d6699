/*
 * Exercises the atomic writer on real files, with brief holds by other programs imitated by `fs`
 * calls that throw EPERM. The writer remembers for the life of the process which targets have a
 * sweep scheduled. The new folder for each test therefore also gives each target a path that has
 * not been swept.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { writeFileAtomic, writeJsonAtomic } from './atomic-file'

let folder: string
beforeEach(() => {
  // The function returned below is run by Vitest as the cleanup after each test.
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'atomic-'))
  return () => fs.rmSync(folder, { recursive: true })
})

test('replaces a file whole, privately and without leftovers', () => {
  const file = path.join(folder, 'new', 'settings.json')
  writeJsonAtomic(file, { a: 1 })
  writeJsonAtomic(file, { a: 2 })
  expect(fs.readFileSync(file, 'utf8')).toBe('{\n  "a": 2\n}\n')
  if (process.platform !== 'win32') expect(fs.statSync(file).mode & 0o777).toBe(0o600)
  expect(fs.readdirSync(path.dirname(file))).toEqual(['settings.json'])
})

test('the first exclusive writer wins', () => {
  const file = path.join(folder, 'identity')
  expect(writeFileAtomic(file, 'first', { exclusive: true })).toBe(true)
  expect(writeFileAtomic(file, 'second', { exclusive: true })).toBe(false)
  expect(fs.readFileSync(file, 'utf8')).toBe('first')
})

// Six failures of `rmSync` use up the first attempt and all five retries. The temporary file then
// stays behind, yet the write still counts as done.
test.each([
  ['renameSync', 1],
  ['rmSync', 1],
  ['rmSync', 6],
] as const)(
  'a file that others hold open for a moment is no failure: %s %i times',
  (name, times) => {
    const file = path.join(folder, 'settings')
    writeFileAtomic(file, 'old')
    const spy = vi.spyOn(fs, name)
    onTestFinished(() => spy.mockRestore())
    for (let call = 0; call < times; call++) {
      spy.mockImplementationOnce(() => {
        throw Object.assign(new Error('held'), { code: 'EPERM' })
      })
    }
    expect(writeFileAtomic(file, 'new')).toBe(true)
    expect(fs.readFileSync(file, 'utf8')).toBe('new')
  },
)

test('a failed write leaves the target and no temporary file', () => {
  // A file cannot be renamed over a folder, so the write fails at its last step, when the
  // temporary file already exists.
  fs.mkdirSync(path.join(folder, 'target', 'child'), { recursive: true })
  expect(() => writeFileAtomic(path.join(folder, 'target'), 'text')).toThrow()
  expect(fs.readdirSync(folder)).toEqual(['target'])
})

test('temporary files that killed writers left of the same target are removed later', async () => {
  const kept = ['other.json.7.1.tmp', 'settings.json.bak']
  for (const name of [...kept, 'settings.json.7.1.tmp']) {
    fs.writeFileSync(path.join(folder, name), '')
    fs.utimesSync(path.join(folder, name), 1, 1)
  }
  // Only `setTimeout` is faked, so the minute before the sweep can be skipped while `Date.now`
  // still agrees with the times of the files.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  writeJsonAtomic(path.join(folder, 'settings.json'), {})
  const inUse = path.join(folder, 'settings.json.8.2.tmp')
  fs.writeFileSync(inUse, '')
  // A time after the write marks the file as one that another writer is still using.
  fs.utimesSync(inUse, new Date(), new Date(Date.now() + 1000))
  vi.runAllTimers()
  vi.useRealTimers()
  const left = [...kept, 'settings.json', path.basename(inUse)].sort()
  // The timer only starts the sweep; its file operations finish later, hence the polling.
  await expect.poll(() => fs.readdirSync(folder).sort()).toEqual(left)
})
