import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { buildDatedLogFileName, configureLogging, FILE_SIZE_LIMIT } from './logging'

let logRoot: string
let printed: string[]
beforeEach(() => {
  logRoot = fs.mkdtempSync(path.join(os.tmpdir(), 'logging-'))
  printed = []
  return () => fs.rmSync(logRoot, { recursive: true })
})

function takeOver(isPackaged: boolean) {
  const print = (...values: unknown[]) => void printed.push(values.join(' '))
  const console = { error: print, warn: print, info: print, log: print, debug: print }
  configureLogging({ app: { isPackaged }, console, logRoot })
  return { console }
}

const read = (name: string) =>
  fs.readFileSync(path.resolve(logRoot, name), 'utf8').replaceAll(os.EOL, '\n')

test('an installed build writes console lines to the file of the day only', () => {
  const { console } = takeOver(true)
  console.log('started', { step: 1 })
  console.error(new Error('lost'))
  console.debug('detail')
  const text = read(buildDatedLogFileName())
  expect(text).toContain('started { step: 1 }')
  expect(text).toContain('Error: lost')
  expect(text).not.toContain('detail')
  expect(printed).toEqual([])
})

test('a development run prints every line as well', () => {
  const { console } = takeOver(false)
  console.debug('detail')
  console.warn('careful')
  expect(printed).toEqual([expect.stringContaining('detail'), expect.stringContaining('careful')])
  expect(read(buildDatedLogFileName())).toContain('careful')
})

test('a message lands in the file of its own local day', () => {
  const { console } = takeOver(true)
  onTestFinished(() => void vi.useRealTimers())
  vi.setSystemTime(new Date(2025, 11, 31, 23, 59, 59, 7))
  console.error('old year')
  vi.setSystemTime(new Date(2026, 0, 1))
  console.log('new year')
  expect(read('2025/12/31/2025-12-31.log')).toBe('[2025-12-31 23:59:59.007] [error] old year\n')
  expect(read('2026/01/01/2026-01-01.log')).toBe('[2026-01-01 00:00:00.000] [info]  new year\n')
})

test('a file that can not be opened costs only the lines of that time', () => {
  const today = path.join(logRoot, buildDatedLogFileName())
  fs.mkdirSync(today, { recursive: true })
  const { console } = takeOver(true)
  console.log('lost')
  fs.rmdirSync(today)
  console.log('kept')
  expect(read(buildDatedLogFileName())).toMatch(/kept\n$/)
})

test('a full file is moved aside', () => {
  const today = path.join(logRoot, buildDatedLogFileName())
  fs.mkdirSync(path.dirname(today), { recursive: true })
  fs.writeFileSync(today, Buffer.alloc(FILE_SIZE_LIMIT + 1, 'x'))
  takeOver(true).console.info('next')
  expect(read(today)).toMatch(/^\[.*next\n$/)
  expect(fs.statSync(today.replace(/log$/, 'old.log')).size).toBe(FILE_SIZE_LIMIT + 1)
})

test('a full file that can not be moved aside loses nothing, and is moved later', () => {
  const today = path.join(logRoot, buildDatedLogFileName())
  const old = today.replace(/log$/, 'old.log')
  fs.mkdirSync(old, { recursive: true })
  fs.writeFileSync(today, Buffer.alloc(FILE_SIZE_LIMIT + 1, 'x'))
  const { console } = takeOver(true)
  console.info('meanwhile')
  fs.rmdirSync(old)
  console.info('next')
  expect(fs.statSync(old).size).toBeGreaterThan(FILE_SIZE_LIMIT + 1)
  expect(read(today)).toMatch(/^\[.*next\n$/)
})
