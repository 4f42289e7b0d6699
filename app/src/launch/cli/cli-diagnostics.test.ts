/*
 * Checks what a timing line may hold and where it is written. The first test catches lines with a
 * mock; the second writes real files under a changed clock.
 */
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createCliDiagnostics, createCliFileWriter } from './cli-diagnostics'

const ID = '0A1B2C3D-0000-4000-8000-000000000001'
const PROXY = { action: 'orvodesk_proxy', role: 'cli' } as const

// Eleven digits pass as a number but not as a string, which may have ten at most. The changed id
// is no longer a version 4 UUID.
test.each([
  [
    { requestId: ID, code: 'E', acquired: false },
    { requestId: ID, code: 'E', acquired: false },
  ],
  [
    { code: 12345678901, source: 'cold_start' },
    { code: 12345678901, source: 'cold_start' },
  ],
  [{ requestId: ID.replace('-4', '-1'), code: '12345678901', childPid: 0 }, {}],
  [{ code: 'e', method: 'SetUserConfig', source: 'relay', token: 'secret' }, {}],
])('of %j a line keeps %j', (fields, kept) => {
  const write = vi.fn()
  createCliDiagnostics({ ...PROXY, write })('entry', fields)
  // The first eight entries are the fixed fields of each line.
  expect(Object.entries(JSON.parse(write.mock.lastCall![0])).slice(8)).toEqual(Object.entries(kept))
})

test("lines go to their own day's file, and a writer that fails disturbs nobody", () => {
  const root = fs.mkdtempSync(path.join(os.tmpdir(), 'cli-timing-'))
  onTestFinished(() => void vi.useRealTimers())
  const diagnostic = createCliDiagnostics({ ...PROXY, write: createCliFileWriter({ root }) })
  diagnostic.setContext({ code: 1, childPid: 7 })
  vi.setSystemTime(new Date(2026, 11, 31, 23, 59))
  diagnostic('entry')
  vi.setSystemTime(new Date(2027, 0, 1))
  // The line's own code replaces the context's 1 but keeps its place before `childPid`.
  diagnostic('exit_requested', { code: 2 })
  const text = fs.readFileSync(path.join(root, '2027/01/01/2027-01-01-cli-timing.log'), 'utf8')
  expect(text).toMatch(/^\{.*"stage":"exit_requested".*"code":2,"childPid":7\}\n$/)
  // The day is still the same, so the writer doesn't create the folder again and its append fails.
  fs.rmSync(root, { recursive: true })
  expect(() => diagnostic('late')).not.toThrow()
})
