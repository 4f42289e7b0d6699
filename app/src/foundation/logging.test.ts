import { spawn } from 'node:child_process'
import { once } from 'node:events'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { buildSync } from 'esbuild'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { FILE_SIZE_LIMIT, type LogFiles } from './log-files'
import { buildDatedLogFileName, configureLogging, removeOldLogs } from './logging'

let logRoot: string
let printed: string[]
let opened: LogFiles[]
beforeEach(() => {
  logRoot = fs.mkdtempSync(path.join(os.tmpdir(), 'logging-'))
  printed = []
  opened = []
  return async () => {
    for (const files of opened) {
      await files.flush()
      process.off('exit', files.end)
    }
    fs.rmSync(logRoot, { recursive: true })
  }
})

function takeOver(isPackaged: boolean) {
  const print = (...values: unknown[]) => void printed.push(values.join(' '))
  const console = { error: print, warn: print, info: print, log: print, debug: print }
  const files = configureLogging({ app: { isPackaged }, console, logRoot })
  opened.push(files)
  return { console, files }
}

const read = (name: string) =>
  fs.readFileSync(path.resolve(logRoot, name), 'utf8').replaceAll(os.EOL, '\n')

test('an installed build writes console lines to the file of the day only', async () => {
  const { console, files } = takeOver(true)
  console.log('started', { step: 1 })
  console.error(new Error('lost'))
  console.debug('detail')
  expect(fs.readdirSync(logRoot)).toEqual([]) // nobody has waited for the disk
  await files.flush()
  const text = read(buildDatedLogFileName())
  expect(text).toContain('started { step: 1 }')
  expect(text).toContain('Error: lost')
  expect(text).not.toContain('detail')
  expect(printed).toEqual([])
})

test.skipIf(process.platform === 'win32')('only the user can read the file', async () => {
  const { console, files } = takeOver(true)
  console.log('private')
  await files.flush()
  expect(fs.statSync(path.join(logRoot, buildDatedLogFileName())).mode & 0o777).toBe(0o600)
})

test.each([
  ['open https://a.test/p?sign=secret now', 'open https://a.test/p now'],
  ['app://page/#secret wss://b.test', 'app://page/ wss://b.test'],
  [{ url: 'https://a.test/?q=secret' }, "{ url: 'https://a.test/ }"],
  ['https://a.test/vude?sign=secret&vm_id=ab-1&x=secret', 'https://a.test/vude?vm_id=ab-1'],
  ['https://a.test/?to=wss%3A%2F%2Fb%2F%3Fvm_id%3Dab1%26x', 'https://a.test/?vm_id=ab1'],
  ['What? #1', 'What? #1'],
])('of an address in %j only the place and the device are logged', (value, text) => {
  takeOver(false).console.log(value)
  expect(printed).toEqual([expect.stringMatching(/> (.*)/)])
  expect(printed[0]!.split(' > ')[1]).toBe(text)
})

test('whoever writes a record, it has a greatest length', () => {
  const { console } = takeOver(false)
  const long = 'x'.repeat(5_000_000)
  for (const value of [long, new Error(long), Array(1000).fill('x'.repeat(1000))])
    console.error('[film]', value)
  for (const line of printed) expect(line).toMatch(/^.{1,21000} characters\)$/s)
})

test('a development run prints every line as well', async () => {
  const { console, files } = takeOver(false)
  console.debug('detail')
  console.warn('careful')
  expect(printed).toEqual([expect.stringContaining('detail'), expect.stringContaining('careful')])
  await files.flush()
  expect(read(buildDatedLogFileName())).toContain('careful')
})

test.runIf(process.platform === 'linux')('a development run survives its terminal', async () => {
  const contents = `
    import { configureLogging } from './logging'
    configureLogging({ app: { isPackaged: false }, logRoot: ${JSON.stringify(logRoot)} })
    process.on('uncaughtException', ({ message }) => {
      console.error(message)
      process.exit()
    })
    process.on('SIGHUP', () => {
      console.log('closed')
      setTimeout(() => console.log('still here'), 50)
      setTimeout(process.exit, 100, 0)
    })
    setInterval(() => {}, 1000)
    console.log('started')`
  const program = path.join(logRoot, 'program.cjs')
  const stdin = { contents, resolveDir: __dirname }
  buildSync({ stdin, outfile: program, bundle: true, platform: 'node' })
  const terminal = spawn('script', ['-qfc', `"${process.execPath}" "${program}"`, '/dev/null'])
  await once(terminal.stdout, 'data')
  terminal.kill('SIGKILL')
  const log = () =>
    fs.globSync('*/*/*/*.log', { cwd: logRoot }).length ? read(buildDatedLogFileName()) : ''
  await expect.poll(log, { timeout: 10_000 }).toMatch(/closed\n.*still here\n$/)
})

test('a message lands in the file of its own local day', async () => {
  const { console, files } = takeOver(true)
  onTestFinished(() => void vi.useRealTimers())
  vi.setSystemTime(new Date(2025, 11, 31, 23, 59, 59, 7))
  console.error('old year')
  vi.setSystemTime(new Date(2026, 0, 1))
  console.log('new year')
  vi.useRealTimers()
  await files.flush()
  expect(read('2025/12/31/2025-12-31.log')).toBe('[2025-12-31 23:59:59.007] [error] old year\n')
  expect(read('2026/01/01/2026-01-01.log')).toBe('[2026-01-01 00:00:00.000] [info]  new year\n')
})

test('a file that can not be opened costs only the lines of that time', async () => {
  const today = path.join(logRoot, buildDatedLogFileName())
  fs.mkdirSync(today, { recursive: true })
  const { console, files } = takeOver(true)
  console.log('lost')
  await files.flush()
  fs.rmdirSync(today)
  console.log('kept')
  await files.flush()
  expect(read(buildDatedLogFileName())).toMatch(/kept\n$/)
})

test('a full file is moved aside', async () => {
  const today = path.join(logRoot, buildDatedLogFileName())
  fs.mkdirSync(path.dirname(today), { recursive: true })
  fs.writeFileSync(today, Buffer.alloc(FILE_SIZE_LIMIT + 1, 'x'))
  const { console, files } = takeOver(true)
  console.info('next')
  await files.flush()
  expect(read(today)).toMatch(/^\[.*next\n$/)
  expect(fs.statSync(today.replace(/log$/, 'old.log')).size).toBe(FILE_SIZE_LIMIT + 1)
})

test('a full file that can not be moved aside loses nothing, and is moved later', async () => {
  const today = path.join(logRoot, buildDatedLogFileName())
  const old = today.replace(/log$/, 'old.log')
  fs.mkdirSync(old, { recursive: true })
  fs.writeFileSync(today, Buffer.alloc(FILE_SIZE_LIMIT + 1, 'x'))
  const { console, files } = takeOver(true)
  console.info('meanwhile')
  await files.flush()
  fs.rmdirSync(old)
  console.info('next')
  files.writeNow()
  expect(fs.statSync(old).size).toBeGreaterThan(FILE_SIZE_LIMIT + 1)
  expect(read(today)).toMatch(/^\[.*next\n$/)
})

test('a process may end at any moment: every line is there once, whole and in order', async () => {
  const writers = [takeOver(true), takeOver(true)]
  const expected: string[] = []
  for (let round = 0; round < 200; round++) {
    for (const [index, { console }] of writers.entries()) console.log(`${index} ${round} first`)
    for (const { files } of writers) void files.flush()
    for (let step = 0; step < round % 20; step++) await new Promise(setImmediate)
    for (const [index, { console, files }] of writers.entries()) {
      console.log(`${index} ${round} second`)
      files.writeNow()
    }
    expected.push(`${round} first`, `${round} second`)
  }
  const lines = read(buildDatedLogFileName()).trimEnd().split('\n')
  for (const index of writers.keys()) {
    const own = lines.map(line => line.split(`[info]  ${index} `)[1]).filter(Boolean)
    expect(own).toEqual(expected)
  }
  expect(lines).toHaveLength(expected.length * writers.length)
})

test('a day is kept for thirty days', async () => {
  const days = ['2024/12/31', '2025/12/01', '2025/12/02', '2025/12/31', '2026/01/01', 'core/12/31']
  for (const day of days) fs.mkdirSync(path.join(logRoot, day, 'folder'), { recursive: true })
  await removeOldLogs(logRoot, new Date(2026, 0, 1, 12))
  const left = fs.globSync('*/*/*', { cwd: logRoot }).map(day => day.replaceAll(path.sep, '/'))
  expect(left.sort()).toEqual(days.slice(2))
  expect(fs.existsSync(path.join(logRoot, '2024'))).toBe(false)
})
