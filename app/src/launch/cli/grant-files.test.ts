/*
 * Follows a grant of local files from the command line to the reply. `parse` builds the launch
 * that the first test reads and the grant tests use as their intent, with a mock store in place of
 * the real one. The last two tests use real sockets or pipes: one starts a small client program
 * and waits as the caller, the other listens itself and sends a reply through it. The files and
 * the link lie in one temporary folder that is made on loading and removed after the last test.
 */
import { once } from 'node:events'
import fs from 'node:fs'
import net from 'node:net'
import os from 'node:os'
import path from 'node:path'
import { text } from 'node:stream/consumers'
import { afterAll, expect, onTestFinished, test, vi } from 'vitest'
import { grantFilesReplyEndpoint, grantLocalFiles, sendGrantFilesReply } from './grant-files'
import { grantFilesViaDesktop } from './grant-files-caller'
import { parseGrantFilesLaunchIntent } from './grant-files-intent'

/**
 * Must be a lower-case version 4 UUID, or both the intent reader and the reply endpoint refuse it.
 */
const requestId = '0a1b2c3d-0000-4000-8000-000000000001'
/**
 * The real path matters: where the temporary folder itself lies behind a link, as on macOS, each
 * file in it would be refused with SYMLINK_NOT_ALLOWED.
 */
const folder = fs.realpathSync(fs.mkdtempSync(path.join(os.tmpdir(), 'grants-')))
fs.mkdirSync(path.join(folder, 'real'))
fs.writeFileSync(path.join(folder, 'real', 'a'), '')
// A junction needs no special right on Windows; other systems ignore the type.
fs.symlinkSync(path.join(folder, 'real'), path.join(folder, 'link'), 'junction')
afterAll(() => fs.rmSync(folder, { recursive: true }))

function parse(payload: object, platform = process.platform, ...more: string[]) {
  // A `requestId` in the payload replaces the shared one, as the spread comes after it.
  const encoded = Buffer.from(JSON.stringify({ requestId, ...payload })).toString('base64')
  return parseGrantFilesLaunchIntent(
    ['--launch-intent=grant-local-files', '--grant-files-payload', encoded, ...more],
    platform,
  )
}

// In the first row `C:/a/../b` resolves to `C:\b`, equal to the second path, so one is left. The
// 21 paths are one over the limit. An id that fails the pattern isn't passed on, hence the
// undefined one.
test.each<[object, string[], object]>([
  [{ paths: ['C:/a/../b', 'C:\\b'] }, [], { ok: true, requestId, paths: ['C:\\b'] }],
  [{ paths: ['C:\\a'] }, ['--file-attach-paths'], { error: 'CONFLICTING_INTENT', requestId }],
  [{ requestId: requestId.toUpperCase() }, [], { error: 'INVALID_PAYLOAD', requestId: undefined }],
  [{ paths: ['C:\\a'], other: 1 }, [], { error: 'INVALID_PAYLOAD', requestId }],
  [{ paths: Array(21).fill('C:\\a') }, [], { error: 'INVALID_PATHS' }],
  ...['C:\\a ', 'a', 'C:\\a:b', '\\\\server\\share\\a'].map((file): [object, [], object] => [
    { paths: [file] },
    [],
    { error: 'INVALID_FILE_PATH' },
  ]),
])('on Windows, launch %$ is read as it should be', (payload, more, expected) => {
  expect(parse(payload, 'win32', ...more)).toMatchObject(expected)
})

// Duplicates are gone before the files are checked, so `gone` has index 1, not 2.
test.each([
  [['real/a', 'real/a'], true, { ok: true, grantedCount: 1 }],
  [['real/a', 'real/a', 'gone'], true, { error: 'FILE_NOT_FOUND', failedIndex: 1 }],
  [['real'], true, { error: 'NOT_REGULAR_FILE', failedIndex: 0 }],
  [['link/a'], true, { error: 'SYMLINK_NOT_ALLOWED', failedIndex: 0 }],
  [['real/a'], false, { error: 'GRANT_PERSIST_FAILED' }],
])('%j are granted all or not at all', async (names, isSaved, expected) => {
  const grantMany = vi.fn(() => isSaved)
  const intent = parse({ paths: names.map(name => path.join(folder, name)) })
  const reply = await grantLocalFiles(intent, { getStore: () => ({ grantMany }) })
  expect(reply).toEqual({ requestId, ok: false, grantedCount: 0, ...expected })
  // A file that fails its check keeps the store from being asked at all; a failed save comes after
  // one call.
  expect(grantMany).toHaveBeenCalledTimes('failedIndex' in expected ? 0 : 1)
})

// The client finds the payload in argument 3, after node, the script and the intent option. It
// first sends a reply with a wrong id, and its own refusal only once that connection has closed.
test("the caller takes only its own request's reply, and a start without one is no success", async () => {
  const client = path.join(folder, 'client.cjs')
  fs.writeFileSync(
    client,
    `const id = JSON.parse(atob(process.argv[3].split(/=(.*)/)[1])).requestId
    const endpoint = ${JSON.stringify(grantFilesReplyEndpoint(requestId))}.replace('${requestId}', id)
    const send = reply => require('node:net').connect(endpoint).resume().end(JSON.stringify(reply) + '\\n')
    send({ requestId: 'other', ok: true, grantedCount: 1 })
      .on('close', () => send({ requestId: id, ok: false, grantedCount: 0, error: 'NO' }))`,
  )
  const reply = await grantFilesViaDesktop(process.execPath, ['/a'], {
    executableArgs: [client],
    timeoutMs: 60_000,
  })
  expect(reply).toMatchObject({ ok: false, error: 'NO' })
  // Without the client script, the started program sends nothing, so the time limit ends the wait.
  await expect(grantFilesViaDesktop(process.execPath, ['/a'], { timeoutMs: 50 })).rejects.toThrow(
    'GRANT_REPLY_TIMEOUT',
  )
  // The caller has closed its endpoint by now, so the connection fails and the result is false.
  expect(await sendGrantFilesReply(reply)).toBe(false)
})

test('a reply reaches its caller, though the process is held up for longer than it may take', async () => {
  const server = net.createServer().listen(grantFilesReplyEndpoint(requestId))
  onTestFinished(() => void server.close())
  await once(server, 'listening')
  const received = once(server, 'connection').then(([socket]) => text(socket))
  const intent = parse({ paths: [path.join(folder, 'real', 'a')] })
  const reply = await grantLocalFiles(intent, { getStore: () => ({ grantMany: () => true }) })
  const sending = sendGrantFilesReply(reply, { timeoutMs: 20 })
  // Blocks the event loop for 100 ms, so the 20 ms timer is due before the connection is noticed.
  // The sender passes only because its timer defers the failure by a `setImmediate`.
  for (const end = Date.now() + 100; Date.now() < end; );
  expect(await sending).toBe(true)
  expect(JSON.parse(await received)).toEqual({ requestId, ok: true, grantedCount: 1 })
})
