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
  const open = () => {
    const storage = createEditorStorage(workspace)
    storage.read()
    return storage
  }

  open().write({ key: 'list', text: 'new' })
  expect(open().read().entries).toEqual({ ...stored, list: 'new' })
  open().write({ key: PICTURES_KEY })
  expect(open().read().entries).toEqual({ list: 'new' })
})

test('of two hosts of one film, only the one whose page was opened last stores anything', () => {
  const workspace = scratchFolder()
  const [one, two] = [createEditorStorage(workspace), createEditorStorage(workspace)]
  one.read()
  const { number } = one.write({ key: 'list', text: 'first' })
  expect(two.read().entries).toEqual({ list: 'first' })
  two.write({ key: 'list', text: 'second' })

  expect(() => one.write({ key: 'zoom', text: '2' })).toThrow('这部影片已在新的页面中打开')
  expect(one.read().entries).toEqual({ list: 'second' })
  expect(one.write({ key: 'list', text: 'third', number })).toMatchObject({ newer: 'second' })
  fs.rmSync(path.join(workspace, FILE))
  one.write({ key: 'zoom', text: '3' })
  expect(two.read().entries).toEqual({ list: 'second', zoom: '3' })
})
