/*
 * Runs a file session against real files in a scratch folder. Each test opens a file that contains
 * "old", changes it or the conditions of the save, and then compares the contents of the whole
 * folder. A temporary file left behind would therefore show up as one more entry.
 */
import fs from 'node:fs'
import path from 'node:path'
import { afterEach, expect, test, vi } from 'vitest'
import { scratchFolder } from '../../app/src/lib/scratch-folder.fixture'
import { openFileSession } from './file-session'

const bytesOf = (text: string) => new TextEncoder().encode(text)

async function openFile() {
  const file = path.join(scratchFolder(), 'a.docx')
  fs.writeFileSync(file, 'old', { mode: 0o640 })
  const session = await openFileSession(file)
  return {
    file,
    save: (text: string, isWanted = () => true) => session.save(bytesOf(text), isWanted),
    /** With whatever was left beside the file. */
    folder: () =>
      fs
        .readdirSync(path.dirname(file))
        .map(name => fs.readFileSync(path.join(path.dirname(file), name), 'utf8')),
  }
}

afterEach(() => void vi.restoreAllMocks())

test('saves again and again with the same mode, and never writes the same bytes', async () => {
  const { file, save, folder } = await openFile()
  const { mode } = fs.statSync(file)
  await save('one')
  await save('two')
  // The third save has the bytes of the second, so it must return before it replaces the file.
  // Only the bigint form has `mtimeNs`.
  const saved = fs.statSync(file, { bigint: true })
  await save('two')
  expect([folder(), fs.statSync(file).mode]).toEqual([['two'], mode])
  expect(fs.statSync(file, { bigint: true }).mtimeNs).toBe(saved.mtimeNs)
})

// "odd" is as long as "old", so only comparing the bytes reveals that change.
test.each<[string, (file: string) => void, string, string[]]>([
  ['changed, with the same size', file => fs.writeFileSync(file, 'odd'), 'conflict', ['odd']],
  [
    'another file',
    file => {
      // The bytes stay the same here, but the rename brings in a file with another inode.
      fs.writeFileSync(`${file}.other`, 'old')
      fs.renameSync(`${file}.other`, file)
    },
    'conflict',
    ['old'],
  ],
  ['removed', file => fs.rmSync(file), 'ENOENT', []],
  ['read-only', file => fs.chmodSync(file, 0o444), 'readOnly', ['old']],
])('a file that is now %s is left alone', async (_, change, code, left) => {
  const { file, save, folder } = await openFile()
  change(file)
  await expect(save('new')).rejects.toMatchObject({ code })
  expect(folder()).toEqual(left)
})

test('a change from outside while the new file is being written wins', async () => {
  const { file, save, folder } = await openFile()
  // `save` calls this after it has written the temporary file and before its last look at the
  // target, so the change falls exactly between them.
  const changeMeanwhile = () => {
    fs.writeFileSync(file, 'theirs')
    return true
  }
  await expect(save('new', changeMeanwhile)).rejects.toMatchObject({ code: 'conflict' })
  expect(folder()).toEqual(['theirs'])
})

test('a full disk, or a save that is no longer wanted, leaves nothing behind', async () => {
  const { save, folder } = await openFile()
  await expect(save('new', () => false)).rejects.toThrow()
  const { open } = fs.promises
  // The real handle is used, but its flush fails once, when the temporary file already exists.
  vi.spyOn(fs.promises, 'open').mockImplementationOnce(async (...how) => {
    const handle = await open(...how)
    return Object.assign(handle, { sync: () => Promise.reject({ code: 'ENOSPC' }) })
  })
  await expect(save('new')).rejects.toMatchObject({ code: 'ENOSPC' })
  expect(folder()).toEqual(['old'])
  // A failed save must not change what the session takes for the present file, so the next one
  // succeeds.
  await save('new')
  expect(folder()).toEqual(['new'])
})
