import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { scratchFolder } from '../../lib/scratch-folder.fixture'
import { PICTURES_KEY } from '../shared/storedPictures'
import { createEditorStorage } from './editor-storage'

const FILE = '.video-editor.json'

test('pictures that an earlier version stored with all else outlive the first change, and are gone once removed', () => {
  const workspace = scratchFolder()
  const stored = { list: 'old', [PICTURES_KEY]: 'pictures' }
  fs.writeFileSync(path.join(workspace, FILE), JSON.stringify(stored))
  const open = () => createEditorStorage(workspace)

  open().write({ key: 'list', text: 'new' })
  expect(open().read().entries).toEqual({ ...stored, list: 'new' })
  open().write({ key: PICTURES_KEY })
  expect(open().read().entries).toEqual({ list: 'new' })
})

test('two hosts of one film keep what the other has stored, also when its file is deleted', () => {
  const workspace = scratchFolder()
  const [one, two] = [createEditorStorage(workspace), createEditorStorage(workspace)]
  const { number } = one.write({ key: 'list', text: 'first' })
  expect(two.read()).toMatchObject({ entries: { list: 'first' }, numbers: { list: number } })
  const { number: second } = two.write({ key: 'list', text: 'second', number })

  one.write({ key: 'zoom', text: '2' })
  expect(one.write({ key: 'list', text: 'third', number })).toEqual({
    number: second,
    newer: 'second',
  })
  fs.rmSync(path.join(workspace, FILE))
  one.write({ key: 'zoom', text: '3' })
  expect(two.read().entries).toEqual({ list: 'second', zoom: '3' })
})
