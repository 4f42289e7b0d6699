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

test('a host changes one entry in the file, whatever another one of the film has stored, or all if that is gone', () => {
  const workspace = scratchFolder()
  const open = () => createEditorStorage(workspace)
  const [one, two] = [open(), open()]
  one.write({ key: 'list', text: 'old' })
  two.write({ key: 'list', text: 'new' })
  one.write({ key: 'zoom', text: '2' })
  expect(open().read().entries).toEqual({ list: 'new', zoom: '2' })

  two.write({ key: 'list' })
  one.write({ key: 'zoom' })
  expect(open().read().entries).toEqual({})
  fs.rmSync(path.join(workspace, FILE))
  one.write({ key: 'zoom', text: '3' })
  expect(open().read().entries).toEqual({ list: 'old', zoom: '3' })
})
