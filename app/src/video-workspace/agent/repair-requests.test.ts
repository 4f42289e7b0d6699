/*
 * Checks the request store against a real scratch folder: what it lists, what it leaves alone,
 * what it refuses to save and how it recovers from a crowded folder. Most cases write files past
 * the store, straight into the account's folder, and then compare both the listed records and the
 * names left on disk. Each test opens its own root, so they share no files.
 */
import fs from 'node:fs'
import path from 'node:path'
import { expect, test } from 'vitest'
import { scratchFolder } from '../../lib/scratch-folder.fixture'
import { createVideoRepairRequests, type VideoRepairRequest } from './repair-requests'

/**
 * An account key must be 64 lower-case hex digits, because it becomes a folder name.
 */
const ACCOUNT = 'a'.repeat(64)
const HOUR_MS = 3_600_000

/**
 * `more` comes last and overrides any field; the cast lets a test build damaged records.
 */
const request = (createdAt = Date.now(), more: object = {}) =>
  ({
    format: 'orvo-video-repair-request/1',
    requestId: crypto.randomUUID(),
    projectRef: crypto.randomUUID(),
    sessionId: 'task',
    entryPath: path.resolve('/task/video-project/film.workbench'),
    origin: 'https://device.example',
    state: 'pending',
    createdAt,
    expiresAt: createdAt + 24 * HOUR_MS,
    ...more,
  }) as VideoRepairRequest

/**
 * The root doesn't exist yet; the store makes it at its first use.
 */
function openStore() {
  const root = path.join(scratchFolder(), 'requests')
  return { root, folder: path.join(root, ACCOUNT), store: createVideoRepairRequests(root) }
}

test('requests live for a day, the newest first, and nothing else is taken for one', async () => {
  const { folder, store } = openStore()
  // With a life of 24 hours this one has an hour left, while the next expired an hour ago.
  const old = request(Date.now() - 23 * HOUR_MS)
  const expired = request(Date.now() - 25 * HOUR_MS)
  const recent = request()
  for (const record of [old, expired, recent]) await store.save(ACCOUNT, record)
  // Saving the same id again replaces the file, so the list shows one record with the new state.
  await store.save(ACCOUNT, { ...old, state: 'filled' })

  const place = (content: string, name = `${crypto.randomUUID()}.json`) => {
    fs.writeFileSync(path.join(folder, name), content)
    return name
  }
  // Broken JSON, a record under a wrong name, a name that is no UUID, and a file one byte over the
  // limit.
  const foreign = [
    place('{'),
    place(JSON.stringify(recent)), // under another request's name
    place(JSON.stringify(request()), 'notes.json'),
    place(' '.repeat(65_537)),
  ]
  // Each file bears its record's own id, so the damaged field alone is what disqualifies it.
  for (const damage of [{ entryPath: 'relative' }, { expiresAt: '1' }, { projectRef: '../x' }]) {
    const record = request(undefined, damage)
    foreign.push(place(JSON.stringify(record), `${record.requestId}.json`))
  }
  // The link's target is a valid record, yet the link isn't followed.
  const linked = request()
  const target = path.join(scratchFolder(), 'linked.json')
  fs.writeFileSync(target, JSON.stringify(linked))
  fs.symlinkSync(target, path.join(folder, `${linked.requestId}.json`))

  expect(await store.list(ACCOUNT)).toEqual([recent, { ...old, state: 'filled' }])
  // Of the saved records only the expired one has gone; the link and the foreign files stay.
  const left = [linked, old, recent].map(({ requestId }) => `${requestId}.json`)
  expect(fs.readdirSync(folder).sort()).toEqual([...foreign, ...left].sort())
  expect(await store.list('b'.repeat(64))).toEqual([])
})

test('what cannot be kept leaves no file', async () => {
  const { root, folder, store } = openStore()
  for (const account of ['', 'A'.repeat(64), '../x'])
    await expect(store.save(account, request())).rejects.toThrow('当前账号身份不可用')
  // The account is checked before any folder is made.
  expect(fs.existsSync(root)).toBe(false)

  const fill = request(undefined, { clientVersion: '' })
  // Pads the record to exactly 65,536 bytes, the largest size still accepted.
  const room = 65_536 - Buffer.byteLength(JSON.stringify(fill))
  await store.save(ACCOUNT, { ...fill, clientVersion: 'x'.repeat(room) })
  const tooLarge = { ...request(undefined), clientVersion: 'x'.repeat(65_536) }
  await expect(store.save(ACCOUNT, tooLarge)).rejects.toThrow('修复请求过大')
  const named = request(undefined, { requestId: '../x' })
  await expect(store.save(ACCOUNT, named)).rejects.toThrow('修复请求身份无效')
  // The refused saves leave no temporary file either.
  expect(fs.readdirSync(folder)).toEqual([`${fill.requestId}.json`])

  fs.symlinkSync(folder, path.join(root, 'b'.repeat(64)))
  await expect(store.list('b'.repeat(64))).rejects.toThrow('修复请求目录无效')
})

test('a folder that is too full empties itself of what has expired', async () => {
  const { folder, store } = openStore()
  await store.list(ACCOUNT)
  // One more than the 256 allowed, all expired since 1970. The first listing removes 256 and
  // throws at the last; the second removes that one and succeeds.
  for (let count = 0; count < 257; count++) {
    const record = request(0)
    fs.writeFileSync(path.join(folder, `${record.requestId}.json`), JSON.stringify(record))
  }
  await expect(store.list(ACCOUNT)).rejects.toThrow('待处理修复请求过多')
  expect(await store.list(ACCOUNT)).toEqual([])
})
