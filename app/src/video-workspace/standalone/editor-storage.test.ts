import fs from 'node:fs'
import path from 'node:path'
import { expect, test, vi } from 'vitest'
import { scratchFolder } from '../../lib/scratch-folder.fixture'
import { PICTURES_KEY } from '../shared/storedPictures'
import { SESSION } from './editor-entries'
import { createEditorStorage } from './editor-storage'

const PICTURES = `${PICTURES_KEY}${SESSION}`

function createFilm(content?: string) {
  const workspace = scratchFolder()
  const file = path.join(workspace, '.video-editor.json')
  if (content !== undefined) fs.writeFileSync(file, content)
  return { file, open: () => createEditorStorage(workspace) }
}

test('of two hosts, the one that was asked last has the film, and writes all if the file is gone', () => {
  const { file, open } = createFilm()
  const [one, two] = [open(), open()]
  const first = one.take()
  one.write({ key: 'list', text: 'old' })
  const second = two.take()
  expect(second).toMatchObject({ before: first.page, entries: { list: 'old' } })
  expect(() => one.check(first.page)).toThrow('影片已在另一个页面中打开')
  expect(() => two.check(undefined)).toThrow('影片已在另一个页面中打开')

  fs.rmSync(file)
  two.check(second.page)
  two.write({ key: 'zoom', text: '2' })
  expect(one.take()).toMatchObject({ before: second.page, entries: { list: 'old', zoom: '2' } })
})

test('pictures that an earlier version stored with all else outlive the first change, and are gone once removed', () => {
  const stored = { list: 'old', [PICTURES]: 'pictures' }
  const { file, open } = createFilm(JSON.stringify(stored))
  const host = open()
  expect(host.take().entries).toEqual(stored)
  host.write({ key: 'list', text: 'new' })
  expect(fs.readFileSync(file, 'utf8')).not.toContain('pictures')
  expect(open().take().entries).toEqual({ ...stored, list: 'new' })
  host.take()
  host.write({ key: PICTURES, text: '' })
  expect(open().take().entries).toEqual({ list: 'new', [PICTURES]: '' })
})

test('a page has the film while the disk is full, and can store its entries later', () => {
  const { open } = createFilm()
  const [one, two] = [open(), open()]
  const old = one.take()
  const full = vi.spyOn(fs, 'openSync').mockImplementation(() => {
    throw Object.assign(new Error('no space'), { code: 'ENOSPC' })
  })
  const { page } = two.take()
  two.check(page)
  expect(() => two.write({ key: 'list', text: 'new' })).toThrow('磁盘已满')
  full.mockRestore()
  two.write({ key: 'list', text: 'new' })
  two.check(page)
  expect(() => one.check(old.page)).toThrow('影片已在另一个页面中打开')
})

test('a file that can not be read is not replaced', () => {
  const { file, open } = createFilm('{"list":"old')
  const host = open()
  const { page } = host.take()
  host.check(page)
  expect(() => host.write({ key: 'list', text: 'new' })).toThrow(`无法读取 ${file}`)
  expect(fs.readFileSync(file, 'utf8')).toBe('{"list":"old')
})

test('a file that another program holds while a page opens keeps its entries, and that page does not get the film', () => {
  const { open } = createFilm(JSON.stringify({ list: 'old' }))
  const host = open()
  vi.spyOn(fs, 'readFileSync').mockImplementationOnce(() => {
    throw Object.assign(new Error('busy'), { code: 'EBUSY' })
  })
  const { page } = host.take()
  expect(() => host.write({ key: 'list', text: '' })).toThrow('无法读取')
  expect(() => host.check(page)).toThrow('影片已在另一个页面中打开')
  expect(host.take().entries).toEqual({ list: 'old' })
})

test.skipIf(process.platform === 'win32')('whoever may read the folder may read the file', () => {
  const { file, open } = createFilm()
  fs.chmodSync(path.dirname(file), 0o755)
  open().take()
  expect(fs.statSync(file).mode & 0o777).toBe(0o644 & ~process.umask())
})
