/*
 * Runs the grant store on real JSON files in scratch folders. A test writes the settings file or
 * leaves it out, builds a store over it and checks the lists, the answers of the grant calls and
 * the collected log lines. The store keeps its lists in memory after the first read, so later
 * changes to the file on disk show up only when a write fails.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { scratchFolder } from '../../lib/scratch-folder.fixture'
import { createLocalFileGrantStore } from './grant-store'

const ROOT = path.resolve('/')
const [A, B] = [path.resolve('/a'), path.resolve('/b')]
const many = (count: number) =>
  Array.from({ length: count }, (_, index) => path.resolve(`/${index}`))

function storeWith(content?: unknown) {
  const settingsPath = path.join(scratchFolder(), 'local-file-grants.json')
  if (content)
    fs.writeFileSync(settingsPath, typeof content === 'string' ? content : JSON.stringify(content))
  const lines: string[] = []
  const store = createLocalFileGrantStore({ settingsPath, log: line => lines.push(line) })
  return { store, settingsPath, lines }
}

// In the third case `c` and 1 normalise to the empty text and drop out, and the padded B counts as
// a repeat. In the fourth the end of each list survives: 100 to 599 of the files, 1 to 100 of the
// folders.
test.each([
  ['version 1', { version: 1, paths: [A], directories: [B] }, [A], []],
  ['a later version', { version: 3, paths: [A], directories: [B] }, [], []],
  [
    'bad entries',
    { version: 2, paths: [B, 'c', 1, A, ` ${B}/. `], directories: [ROOT, A] },
    [B, A],
    [A],
  ],
  [
    'too many',
    { version: 2, paths: many(600), directories: many(101) },
    many(600).slice(100),
    many(101).slice(1),
  ],
])('a file with %s is read as far as it is valid', (_, content, paths, directories) => {
  const { store } = storeWith(content)
  expect([store.list(), store.listDirectories()]).toEqual([paths, directories])
})

test('a damaged file reads as empty and is replaced by the next grant', () => {
  const { store, settingsPath, lines } = storeWith('{"version":')
  expect([store.grant(`${A}/x/..`), store.grantDirectory(B)]).toEqual([true, true])
  const stored = { version: 2, paths: [A], directories: [B] }
  expect(fs.readFileSync(settingsPath, 'utf8')).toBe(`${JSON.stringify(stored, null, 2)}\n`)
  expect(lines).toEqual([expect.stringMatching(/^read failed, fallback empty: /)])
})

test('the limit drops the file that was granted longest ago', () => {
  // Granting 0 again moves it behind 499, which leaves 1 as the oldest. The repeated A then adds
  // one entry, the 501st, and 1 drops out.
  const [oldest, second] = many(2)
  const { store } = storeWith({ version: 2, paths: many(500) })
  store.grant(oldest)
  store.grantMany([A, A])
  expect(store.list().slice(-2)).toEqual([oldest, A])
  expect([store.has(second), store.has(A.toUpperCase()), store.list().length]).toEqual([
    false,
    false,
    500,
  ])
})

test('a refused or unwritten grant changes nothing', () => {
  const { store, settingsPath, lines } = storeWith()
  // `map` also passes an index and the array, which `grantMany` ignores. The last value is a bare
  // string, refused because it is no array.
  const refused = [[A, 'relative'], [], many(501), A].map(store.grantMany)
  expect([...refused, store.grantDirectory(ROOT)]).toEqual(Array(5).fill(false))
  expect(fs.existsSync(settingsPath)).toBe(false)

  store.grant(A)
  fs.rmSync(settingsPath)
  // A folder in the file's place makes the write fail. B must then be missing from memory too.
  fs.mkdirSync(settingsPath)
  expect([store.grant(B), store.list()]).toEqual([false, [A]])
  expect(lines).toEqual([expect.stringMatching(/^write failed: /)])
})
