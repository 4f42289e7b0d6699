/*
 * Exercises the store on real files in a scratch folder. What was saved is checked by reading the
 * file or by opening a second store on it, since a store reads its file once and then answers from
 * memory.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { scratchFolder } from '../lib/scratch-folder.fixture'
import { createVmMapStore } from './vm-map'

test.each(['["a"]', '{"a":', 'null'])('a file with %s reads as empty and is replaced', content => {
  const file = path.join(scratchFolder(), 'vm-map.json')
  fs.writeFileSync(file, content)
  const store = createVmMapStore(file)
  expect(store.getBoxSn('0')).toBeNull()
  store.putEntries([
    { id: 1, box_sn: 'x' },
    { id: 'b', box_sn: '' },
    null,
    { id: 'a', box_sn: 'one' },
  ])
  expect(fs.readFileSync(file, 'utf8')).toBe('{\n  "a": "one"\n}')
})

test('only changes are written, and one that could not be written follows with the next', () => {
  const folder = path.join(scratchFolder(), 'identity')
  const file = path.join(folder, 'vm-map.json')
  const store = createVmMapStore(file)
  // A file where the folder should be makes the first save fail.
  fs.writeFileSync(folder, 'in the way')
  store.putEntries([
    { id: '__proto__', box_sn: 'one' },
    { id: 'a', box_sn: 'two' },
  ])
  fs.rmSync(folder)
  // The serial equals the one in memory, so this is no change and triggers no save, although
  // nothing is on disk yet.
  store.putEntries([{ id: 'a', box_sn: 'two' }])
  expect(fs.existsSync(file)).toBe(false)

  store.putEntries([{ id: 'a', box_sn: 'three' }])
  // A new store sees only what reached the disk. 'constructor' gives null because the lookup is in
  // a Map, not in an object with inherited members.
  const serials = ['__proto__', 'a', 'A', 'constructor', 1].map(createVmMapStore(file).getBoxSn)
  expect(serials).toEqual(['one', 'three', null, null, null])
})
