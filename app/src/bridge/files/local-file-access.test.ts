/*
 * Runs a page's file access on real files, with plain functions in place of the calls to the main
 * process. `accessTo` writes one file and reports its path for whatever object is handed over. The
 * path is then granted either by `getLocalFilePath` or by the restored list.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { scratchFolder } from '../../lib/scratch-folder.fixture'
import { createLocalFileAccess, MAX_LOCAL_IMAGE_PREVIEW_BYTES } from './local-file-access'

/**
 * As `onGrantPath` it throws on each handover, yet the files below stay readable, because the
 * grant is already in the access's own set.
 */
const unreachable = () => {
  throw new Error('the main process is gone')
}

function accessTo(name: string, content: string | Buffer, restoreGrantedPaths = (): unknown => []) {
  const file = path.join(scratchFolder(), name)
  fs.writeFileSync(file, content)
  const access = createLocalFileAccess({
    pathOfFile: () => file,
    onGrantPath: unreachable,
    restoreGrantedPaths,
    openLocalPath: async () => true,
    platform: 'darwin',
  })
  return { file, access }
}

test.each([
  ['a.SVG', '<svg/>', 'data:image/svg+xml;base64,PHN2Zy8+'],
  ['a.txt', 'text', ''],
  ['empty.png', '', ''],
  ['large.png', Buffer.alloc(MAX_LOCAL_IMAGE_PREVIEW_BYTES + 1), ''],
])(
  '%s is served as bytes, and as an image only within the limits',
  async (name, content, dataUrl) => {
    const { access } = accessTo(name, content)
    const file = access.getLocalFilePath({})
    expect(await access.readLocalFileDataUrl(file)).toBe(dataUrl)
    // The length of a string equals its size in bytes only because the contents are plain ASCII.
    expect(await access.readLocalFileSize(file)).toBe(content.length)
    expect(Buffer.from((await access.readLocalFileBlob(file))!).equals(Buffer.from(content))).toBe(
      true,
    )
  },
)

test('a refusal is not remembered: a grant from elsewhere counts at the next try', async () => {
  let restore: () => unknown = unreachable
  const { access, file } = accessTo('a.txt', 'text', () => restore())
  expect(await access.readLocalFileSize(file)).toBeNull()
  restore = () => 'no list'
  expect(await access.openLocalFile(file)).toBe(false)
  // The 1 is skipped without spoiling the path behind it.
  restore = () => [1, file]
  expect(await access.readLocalFileSize(file)).toBe(4)
  // The grant remains, but the failed read gives the same null as a missing grant.
  fs.rmSync(file)
  expect(await access.readLocalFileBlob(file)).toBeNull()
})
