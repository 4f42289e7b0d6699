/*
 * Checks the outbox through the one file it keeps: tests enqueue and flush, then compare the
 * records still waiting with those handed to `send`. `open` builds a new outbox over the same path
 * each time, so several of them act like separate processes that share the file. Faults come from
 * a changed copy of `fs` and, in the last test, from real processes killed while writing.
 */
import { spawn } from 'node:child_process'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { createInterface } from 'node:readline'
import { buildSync } from 'esbuild'
import { beforeEach, expect, test } from 'vitest'
import { createSlsOutbox, type SlsOutboxOptions } from './outbox'

let folder: string
let filePath: string
let warnings: string[]
beforeEach(() => {
  folder = fs.mkdtempSync(path.join(os.tmpdir(), 'outbox-'))
  filePath = path.join(folder, 'desktop', 'pending.jsonl')
  warnings = []
  return () => fs.rmSync(folder, { recursive: true })
})

const open = (options: Partial<SlsOutboxOptions> = {}) =>
  createSlsOutbox({ filePath, log: line => void warnings.push(line), ...options })

/**
 * Reads through a new outbox, so the answer comes from the file and not from what the tested
 * outbox remembers.
 */
const waiting = () =>
  open()
    .readEntries()
    .map(({ record }) => record.n)

test('keeps the newest hundred records, one private line each', () => {
  let id = 0
  const now = () => new Date(Date.UTC(2026, 0, 2))
  const outbox = open({ createId: () => `id-${id++}`, now })
  // 101 records go in, so `id-0` falls out; the line break in `n` must be escaped, or a record
  // would take two lines.
  for (let n = 0; n <= 100; n++) expect(outbox.enqueue({ n: `${n}\n` })).toBe(`id-${n}`)

  const lines = fs.readFileSync(filePath, 'utf8').split('\n')
  expect(lines).toHaveLength(101)
  expect(lines[0]).toBe(
    '{"id":"id-1","createdAt":"2026-01-02T00:00:00.000Z","record":{"n":"1\\n"}}',
  )
  expect(lines.at(-1)).toBe('')
  if (process.platform !== 'win32') expect(fs.statSync(filePath).mode & 0o777).toBe(0o600)
  expect(fs.readdirSync(path.dirname(filePath))).toEqual(['pending.jsonl'])
})

test('keeps the longest run of newest records that fits into the size limit', () => {
  const outbox = open({ maxBytes: 1000 })
  // Three bytes a character: a limit in characters would let all of them stay.
  for (const n of ['a', 'b', 'c']) outbox.enqueue({ n, text: '字'.repeat(110) })
  expect(waiting()).toEqual(['b', 'c'])
  // 1200 bytes of text alone exceed the limit. The newest record does not fit, so the run is empty
  // and the older ones go as well.
  expect(outbox.enqueue({ n: 'd', text: '字'.repeat(400) })).toBe('')
  expect(fs.existsSync(filePath)).toBe(false)
})

test('a flush removes what was delivered and nothing else', async () => {
  const outbox = open()
  for (const n of ['delivered', 'refused', 'failed', 'last']) outbox.enqueue({ n })
  const sent: string[] = []
  const send = async ({ n = '' }) => {
    sent.push(n)
    // Another outbox adds this during the flush: it must survive the removal of delivered records,
    // yet is not sent in this round, hence 2 sent and 3 remaining.
    if (n === 'delivered') open().enqueue({ n: 'meanwhile' })
    if (n === 'failed') throw new Error('no network')
    return n !== 'refused'
  }
  const flush = outbox.flush(send)
  expect(outbox.flush(send)).toBe(flush)
  expect(await flush).toEqual({ sent: 2, remaining: 3 })
  expect(sent).toEqual(['delivered', 'refused', 'failed', 'last'])
  expect(waiting()).toEqual(['refused', 'failed', 'meanwhile'])

  expect(await outbox.flush(async () => true)).toEqual({ sent: 3, remaining: 0 })
  expect(fs.existsSync(filePath)).toBe(false)
  expect(await outbox.flush(send)).toEqual({ sent: 0, remaining: 0 })
})

test('drops damaged lines and keeps the others', () => {
  open().enqueue({ n: 'first' })
  const bad = ['{"id":"torn', '{"id":"x","record":[]}', '{"id":"","record":{}}', 'null', ' ']
  fs.appendFileSync(filePath, `${bad.join('\n')}\n`)
  open().enqueue({ n: 'last' })
  expect(warnings).toEqual([expect.stringMatching(/^discard invalid line: ./)])
  expect(waiting()).toEqual(['first', 'last'])
})

test.each<[string, Partial<typeof fs>]>([
  ['read failed: broken', { readFileSync: fail }],
  ['write failed: broken', { renameSync: fail }],
])('"%s" leaves the file as it was', async (warning, broken) => {
  for (const n of ['a', 'b']) open().enqueue({ n })
  const disk = { ...fs }
  const outbox = open({ fs: disk })
  await outbox.flush(async ({ n }) => {
    // The fault begins only once sending is under way, so `a` is delivered but cannot be taken out
    // of the file.
    Object.assign(disk, broken)
    return n === 'a'
  })
  expect(outbox.enqueue({ n: 'lost' })).toBe('')
  expect(warnings).toEqual([warning, warning])
  expect(waiting()).toEqual(['a', 'b'])
  expect(fs.readdirSync(path.dirname(filePath))).toHaveLength(1)

  Object.assign(disk, fs)
  const sentLater: unknown[] = []
  await outbox.flush(async ({ n }) => sentLater.push(n) > 0)
  // The file still lists `a`, but the same outbox must remember that it was delivered and not send
  // it twice.
  expect(sentLater).toEqual(['b'])
  expect(waiting()).toEqual([])
})

function fail(): never {
  throw new Error('broken')
}

test('an abandoned claim that nobody can remove does not stop the outbox', () => {
  // A folder cannot be unlinked like a file, and the 0 stands where a claim has its time, so it
  // counts as long abandoned.
  fs.mkdirSync(`${filePath}.1.0.tmp`, { recursive: true })
  expect(open().enqueue({ n: 'kept' })).not.toBe('')
  expect(waiting()).toEqual(['kept'])
})

test('a process that slept through its turn does not undo the work of others', () => {
  open().enqueue({ n: 'before' })
  // Between reading and writing, this ages the first outbox's claim by a minute and lets another
  // outbox add a record. Writing back the text read before would wipe out `meanwhile`, so the
  // first must give up and return an empty id.
  const readFileSync = ((...read: Parameters<typeof fs.readFileSync>) => {
    const text = fs.readFileSync(...read)
    const claim = fs.readdirSync(path.dirname(filePath)).find(name => name.endsWith('.tmp'))!
    const aged = claim.replace(/\d+\.tmp$/, `${Date.now() - 60_000}.tmp`)
    fs.renameSync(path.join(filePath, '..', claim), path.join(filePath, '..', aged))
    expect(open().enqueue({ n: 'meanwhile' })).not.toBe('')
    return text
  }) as typeof fs.readFileSync
  expect(open({ fs: { ...fs, readFileSync } }).enqueue({ n: 'too late' })).toBe('')
  expect(waiting()).toEqual(['before', 'meanwhile'])
})

test('processes that write at once and are killed at any moment lose and repeat nothing', async () => {
  const script = path.join(folder, 'writer.cjs')
  const contents = `
    import fs from 'node:fs'
    import { createSlsOutbox } from './outbox'
    const outbox = createSlsOutbox({ filePath: process.argv[2], maxRecords: 1e6 })
    for (let i = 0; ; i++) {
      const n = process.pid + '-' + i
      if (outbox.enqueue({ n })) fs.writeSync(1, n + '\\n')
    }`
  buildSync({
    stdin: { contents, resolveDir: __dirname },
    bundle: true,
    platform: 'node',
    outfile: script,
  })

  const kept: string[] = []
  let writing = 6
  for (let writer = 1; writer <= 6; writer++) {
    const child = spawn(process.execPath, [script, filePath], {
      stdio: ['ignore', 'pipe', 'inherit'],
    })
    let count = 0
    createInterface(child.stdout).on('line', n => {
      kept.push(n)
      // The writers stop at 10, 20 and so on to 60 lines, 210 together; more may already be in the
      // pipe when the kill comes.
      if (++count === writer * 10) child.kill('SIGKILL')
    })
    child.once('close', () => writing--)
  }

  const outbox = open({ maxRecords: 1e6 })
  const sent: unknown[] = []
  while (writing) {
    await outbox.flush(async ({ n }) => sent.push(n) > 0)
    await new Promise(setImmediate)
  }
  const found = [...sent, ...waiting()]
  expect(kept.length).toBeGreaterThanOrEqual(210)
  // Checked in this direction only: a writer killed between enqueue and print leaves a record that
  // is found but was never reported.
  expect(kept.filter(n => !found.includes(n))).toEqual([])
  expect(new Set(found).size).toBe(found.length)
})
