import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { writeFileAtomic, writeJsonAtomic } from './atomic-file'

let folder: string
beforeEach(() => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'atomic-'))
  return () => fs.rmSync(folder, { recursive: true })
})

test('replaces a file whole, privately and without leftovers', () => {
  const file = path.join(folder, 'new', 'settings.json')
  writeJsonAtomic(file, { a: 1 })
  writeJsonAtomic(file, { a: 2 })
  expect(fs.readFileSync(file, 'utf8')).toBe('{\n  "a": 2\n}\n')
  expect(fs.statSync(file).mode & 0o777).toBe(0o600)
  expect(fs.readdirSync(path.dirname(file))).toEqual(['settings.json'])
})

test('the first exclusive writer wins', () => {
  const file = path.join(folder, 'identity')
  expect(writeFileAtomic(file, 'first', { exclusive: true })).toBe(true)
  expect(writeFileAtomic(file, 'second', { exclusive: true })).toBe(false)
  expect(fs.readFileSync(file, 'utf8')).toBe('first')
})

test('a failed write leaves the target and no temporary file', () => {
  fs.mkdirSync(path.join(folder, 'target', 'child'), { recursive: true })
  expect(() => writeFileAtomic(path.join(folder, 'target'), 'text')).toThrow()
  expect(fs.readdirSync(folder)).toEqual(['target'])
})
