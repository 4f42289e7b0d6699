import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import { PICTURES_KEY } from '../shared/storedPictures'
import { createEditorStorage } from './editor-storage'

test('pictures that an earlier version stored with all else outlive the first change, and are gone once removed', () => {
  const workspace = fs.mkdtempSync(path.join(os.tmpdir(), 'editor-storage-'))
  onTestFinished(() => fs.rmSync(workspace, { recursive: true }))
  const stored = { list: 'old', [PICTURES_KEY]: 'pictures' }
  fs.writeFileSync(path.join(workspace, '.video-editor.json'), JSON.stringify(stored))
  const open = () => createEditorStorage(workspace)

  open().write({ key: 'list', text: 'new' })
  expect(open().read().entries).toEqual({ ...stored, list: 'new' })
  open().write({ key: PICTURES_KEY })
  expect(open().read().entries).toEqual({ list: 'new' })
})
