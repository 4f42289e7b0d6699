/*
 * Checks the replay against a real spool folder in a temporary directory, judging it by what
 * `send` received and which files remain. Most tests write files with `putRecord` or `putText`,
 * then flush a replay from `createReplay`, whose hand-set clock lets leases, ages and retry waits
 * pass at once. The crash test instead runs bundled senders as real processes, kills them and
 * compares their shared history with the folder. The last tests start the timed sending through a
 * fake Electron app.
 */
import { spawn } from 'node:child_process'
import { EventEmitter, once } from 'node:events'
import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { setTimeout as delay } from 'node:timers/promises'
import type { App } from 'electron'
import { buildSync } from 'esbuild'
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import {
  createInstallerSlsReplay,
  type InstallerTelemetryRecord,
  LEASE,
  startInstallerSlsReplay,
  TTL,
} from './installer-replay'

const NOW = 1_790_000_000_000

let stateDir: string
let folder: string
beforeEach(() => {
  // `isRealFolder` refuses a folder below a link, and the temporary directory of macOS lies below
  // one; unresolved, a flush there would send nothing.
  stateDir = fs.mkdtempSync(path.join(fs.realpathSync(os.tmpdir()), 'replay-'))
  folder = path.join(stateDir, 'desktop', 'install-telemetry')
  fs.mkdirSync(folder, { recursive: true })
  return () => fs.rmSync(stateDir, { recursive: true })
})

const eventId = (number: number) => number.toString(16).padStart(32, '0')

function createRecord(number: number, change: object = {}): InstallerTelemetryRecord {
  return {
    schema_version: '1',
    key: 'orvodesk-desktop',
    platform: 'orvo_desktop',
    action: 'desktop_install',
    source: 'installer_native',
    version: '3.35.0',
    branch: '',
    version_code: '',
    arch: 'x64',
    package_type: 'full',
    channel: 'partner01',
    install_mode: '',
    install_kind: '',
    install_id: eventId(1),
    attempt_id: '',
    event_id: eventId(number),
    _ts: String(NOW),
    attr: 'files_copied',
    stage: '',
    result: 'ok',
    native_code: '0',
    duration_ms: '12',
    ...change,
  }
}

function putRecord(number: number, change?: object) {
  putText(number, JSON.stringify(createRecord(number, change)))
}

function putText(number: number, text: string) {
  fs.writeFileSync(path.join(folder, `${eventId(number)}.json`), text)
}

/** A replay with a clock set by hand. */
function createReplay(answer: () => unknown = () => true) {
  const sent: InstallerTelemetryRecord[] = []
  const clock = { now: NOW }
  // Budgets and retry waits run on `performance.now()`, leases and ages on `now()`; one clock
  // drives both here. `AbortSignal.timeout`, which limits a single send, still runs in real time.
  const steady = vi.spyOn(performance, 'now').mockImplementation(() => clock.now)
  onTestFinished(() => steady.mockRestore())
  const { flush } = createInstallerSlsReplay({
    folder,
    now: () => clock.now,
    send: async record => {
      sent.push(record)
      return (await answer()) as boolean
    },
  })
  return { flush, sent, clock }
}

test('a delivered record is gone', async () => {
  putRecord(7)
  const { flush, sent } = createReplay()
  expect(await Promise.all([flush(), flush()])).toEqual([{ sent: 1 }, { sent: 1 }])
  expect(sent).toEqual([createRecord(7)])
  expect(fs.readdirSync(folder)).toEqual([])
})

test.each<[string, () => unknown]>([
  ['false', () => false],
  ['something like true', () => 1],
  ['an error', () => Promise.reject(new Error('offline'))],
  ['nothing at all', () => new Promise(() => {})],
])('a record answered by %s stays and waits for its next turn', async (_name, answer) => {
  putRecord(7)
  const { flush, sent, clock } = createReplay(answer)
  // After failure n the wait is 1000 * 2 ** n ms, with n held at 6: 2 s, 4 s and so on to 64 s,
  // then 64 s again. One millisecond before its end the record is still skipped.
  for (const seconds of [2, 4, 8, 16, 32, 64, 64]) {
    const before = sent.length
    // For the answer that never comes, this budget is also the limit of the send, so the abort
    // ends it after 20 real milliseconds.
    await flush(20)
    clock.now += seconds * 1000 - 1
    await flush(20)
    expect(sent).toHaveLength(before + 1)
    clock.now += 1
  }
  expect(fs.readdirSync(folder)).toEqual([`${eventId(7)}.json`])
})

test('only the strict form of a record is sent, everything else is deleted', async () => {
  const text = JSON.stringify(createRecord(7))
  // Puts whitespace the format allows behind the brace. The slice includes the brace, so the
  // length is (text.length - 1) + (size - text.length + 1) = size, in bytes too, since all of it
  // is ASCII.
  const ofSize = (size: number) =>
    text.replace('{', `{${' \t\r\n'.repeat(size)}`.slice(0, size - text.length + 1))
  // The number says how many records are sent. Several refused texts would pass `JSON.parse`: the
  // doubled `result`, for one, is caught because 23 comma-separated parts yield only 22 keys.
  const texts: [string, number][] = [
    [text, 1],
    [ofSize(4096), 1],
    [ofSize(4097), 0],
    ['', 0],
    [`${text}\n`, 0],
    [` ${text}`, 0],
    [`\uFEFF${text}`, 0],
    [text.replace('"ok"', '"\\u006fk"'), 0],
    [text.replace('"12"', '12'), 0],
    [text.replace('{', '{"result":"ok",'), 0],
    [text.replace('{', '{"extra":"",'), 0],
    [text.replace('"stage":"",', ''), 0],
    [text.replace('"ok"', `"${'a'.repeat(129)}"`), 0],
    [text.replace(eventId(7), eventId(8)), 0],
    [text.replace(String(NOW), String(NOW - TTL)), 1],
    [text.replace(String(NOW), String(NOW - TTL - 1)), 0],
  ]
  for (const [content, sent] of texts) {
    putText(7, content)
    expect(await createReplay().flush(), content).toEqual({ sent })
    expect(fs.readdirSync(folder), content).toEqual([])
  }
})

test('takes back what a crashed sender or producer left, and nothing else', async () => {
  const claim = (number: number, age: number) =>
    `${eventId(number)}-${NOW - age}-${eventId(99)}.claim`
  const unfinished = (number: number, age: number) => {
    const file = path.join(folder, `${eventId(number)}.tmp`)
    fs.writeFileSync(file, '')
    fs.utimesSync(file, (NOW - age) / 1000, (NOW - age) / 1000)
  }
  const foreign = path.join(folder, 'notes.json')
  fs.writeFileSync(foreign, '')
  fs.writeFileSync(path.join(folder, claim(1, LEASE + 1000)), 'old claim')
  fs.writeFileSync(path.join(folder, claim(2, LEASE - 1000)), 'fresh claim')
  fs.writeFileSync(path.join(folder, claim(3, LEASE + 1000)), 'its ready name is taken')
  putRecord(3)
  unfinished(4, LEASE + 1000)
  unfinished(5, LEASE - 1000)

  // A budget of 0 stops before the first send, but the folder has been tidied by then. Claim 1
  // gets its ready name after the folder was listed, so its text, which is no record, is not
  // judged yet.
  await createReplay().flush(0)
  expect(fs.readdirSync(folder).sort()).toEqual(
    [
      `${eventId(1)}.json`,
      claim(2, LEASE - 1000),
      claim(3, LEASE + 1000),
      `${eventId(3)}.json`,
      `${eventId(5)}.tmp`,
      'notes.json',
    ].sort(),
  )
  expect(fs.readFileSync(path.join(folder, `${eventId(3)}.json`), 'utf8')).toContain('"event_id"')
})

test('keeps the thousand most important records and sends them in that order', async () => {
  for (let number = 0; number < 1002; number++) putRecord(number, { _ts: String(NOW - number) })
  putRecord(5000, { _ts: String(NOW - 5000), attr: 'session_start' })
  const { flush, sent, clock } = createReplay(() => {
    clock.now += 1000
    return true
  })
  expect(await flush(0)).toEqual({ sent: 0 })
  // Of 1003 files, 5000 comes first for its critical `attr`, then 0 to 998, newest first; 999,
  // 1000 and 1001 are deleted.
  expect(fs.readdirSync(folder)).toHaveLength(1000)
  expect(fs.existsSync(path.join(folder, `${eventId(999)}.json`))).toBe(false)

  // The budget is cut to 3000 ms and each send takes 1000 on the clock, so the fourth record meets
  // the deadline.
  expect(await flush(60_000)).toEqual({ sent: 3 })
  expect(sent.map(record => record.event_id)).toEqual([5000, 0, 1].map(eventId))
})

test('a spool reached through a link is left alone', async () => {
  putRecord(7)
  const link = path.join(stateDir, 'link')
  fs.symlinkSync(path.join(stateDir, 'desktop'), link)
  const replay = createInstallerSlsReplay({
    folder: path.join(link, 'install-telemetry'),
    send: async () => true,
  })
  expect(await replay.flush()).toEqual({ sent: 0 })
  expect(fs.readdirSync(folder)).toHaveLength(1)
})

/**
 * Notes are written synchronously, so a kill cannot take one back, and `delivered` is noted before
 * the claim is deleted. The printed word tells the test that a record is in hand.
 */
const SENDER = `
  import fs from 'node:fs'
  import { createInstallerSlsReplay } from './installer-replay'
  const [folder, history] = process.argv.slice(2)
  const note = (event, { event_id }) => fs.appendFileSync(history, event + ' ' + event_id + '\\n')
  const send = async record => {
    note('started', record)
    console.log('working')
    await new Promise(resolve => setTimeout(resolve, Math.random() * 5))
    const delivered = Math.random() < 0.5
    note(delivered ? 'delivered' : 'failed', record)
    return delivered
  }
  const replay = createInstallerSlsReplay({ folder, send })
  const work = () => replay.flush().then(work)
  work()
`

test('senders killed at any moment lose nothing and never send a record of another one', async () => {
  const ids = Array.from({ length: 120 }, (_, number) => eventId(number))
  for (const number of ids.keys()) putRecord(number, { _ts: String(Date.now()) })
  const program = path.join(stateDir, 'sender.cjs')
  const history = path.join(stateDir, 'history')
  buildSync({
    stdin: { contents: SENDER, resolveDir: __dirname },
    outfile: program,
    bundle: true,
    platform: 'node',
  })
  const runAndKill = async () => {
    for (let round = 0; round < 5; round++) {
      const sender = spawn(process.execPath, [program, folder, history])
      await once(sender.stdout, 'data')
      await delay(Math.random() * 50)
      sender.kill('SIGKILL')
      await once(sender, 'exit')
    }
  }
  await Promise.all([runAndKill(), runAndKill(), runAndKill()])

  const last = new Map<string, string>()
  for (const line of fs.readFileSync(history, 'utf8').trim().split('\n')) {
    const [event, id] = line.split(' ') as [string, string]
    // Only a failed record, or one never tried, may be started. After a kill in mid-send the last
    // event stays `started`, because the claim is not given back for 120 seconds.
    if (event === 'started') expect(last.get(id) ?? 'failed').toBe('failed')
    last.set(id, event)
  }
  const left = fs.readdirSync(folder).map(name => name.slice(0, 32))
  expect(new Set(left).size).toBe(left.length)
  const delivered = ids.filter(id => last.get(id) === 'delivered')
  // A sender killed between its note and the deletion leaves a record both delivered and in the
  // folder, so the two lists may overlap; together they must name all 120.
  expect(new Set([...delivered, ...left]).size).toBe(ids.length)

  const { flush, clock } = createReplay()
  // Past every lease. The first flush sends the ready records and renames old claims; the second
  // sends those, which the first listing had under their claim names.
  clock.now = Date.now() + LEASE + 1
  await flush()
  await flush()
  expect(fs.readdirSync(folder)).toEqual([])
})

function createApp(change: object = {}): App & EventEmitter {
  const whenReady = vi.fn(async () => {})
  return Object.assign(new EventEmitter(), { isPackaged: true, whenReady, ...change }) as never
}

test('an installed client sends once ready and every half minute until it quits', async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  const app = createApp()
  const postRecord = vi.fn(async () => true)
  putRecord(1, { _ts: String(Date.now()) })
  startInstallerSlsReplay({ app, postRecord, stateDir, platform: 'win32', env: {} })
  await vi.waitFor(() => expect(postRecord).toHaveBeenCalledTimes(1))
  putRecord(2, { _ts: String(Date.now()) })
  // A tick during a running flush only joins it and may miss record 2, so each attempt moves the
  // time on by another interval.
  await vi.waitFor(() => {
    vi.advanceTimersByTime(30_000)
    expect(postRecord).toHaveBeenCalledTimes(2)
  })
  app.emit('will-quit')
  expect(vi.getTimerCount()).toBe(0)
  vi.useRealTimers()
})

test.each([
  ['macOS', {}, 'darwin', {}],
  ['a development build', { isPackaged: false }, 'win32', {}],
  ['a capture run', {}, 'win32', { ORVODESK_DESKTOP_SLS_CAPTURE_FILE: 'records' }],
] as const)('%s never touches the spool', (_name, change, platform, env) => {
  const app = createApp(change)
  startInstallerSlsReplay({ app, postRecord: async () => true, stateDir, platform, env })
  expect(app.whenReady).not.toHaveBeenCalled()
})
