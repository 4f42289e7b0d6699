import { spawn } from 'node:child_process'
import { once } from 'node:events'
import fs from 'node:fs'
import net from 'node:net'
import { text } from 'node:stream/consumers'
import { expect, test } from 'vitest'
import { strictRequest } from '../../../../sandbox/login-caller'
import { createCliDiagnostics } from '../../launch/cli/cli-diagnostics'
import type { DeviceBindResult } from '../bind-result'
import { endpoint, requestViaDesktop, serveStrictSession } from './channel'
import {
  parseRequest,
  parseStrictArguments,
  publicResult,
  type StrictImportSession,
} from './protocol'

const DEVICE = `https://c${'a'.repeat(32)}.work.orvodesk.test`
const request = strictRequest('AAAA')
const diagnostics = createCliDiagnostics({ action: 'strict_login_import', role: 'cli', write() {} })

test('only developer options may stand beside the command, and they go on to the host', () => {
  const parse = (line: string) =>
    parseStrictArguments(`app script --import-qt-strict ${line}`.split(' '))
  expect(parse('--wait-result --orvodesk-state-dir a --orvodesk-core-addr=b')).toEqual([
    '--orvodesk-state-dir',
    'a',
    '--orvodesk-core-addr=b',
  ])
  for (const line of [
    '--import-qt-strict',
    '--wait-result=1',
    '--orvodesk-core-addr',
    '--import-qt-strict-host',
    'more',
  ])
    expect(() => parse(line), line).toThrow('INVALID_ARGUMENT')
})

test.each([
  { fifth: 1 },
  { protocolVersion: '1' },
  { source: 'AI_BROWSER' },
  { encryptedQt: 'A'.repeat(16_388) },
  { requestId: '1' },
])('request %$ is invalid', change => {
  expect(() => parseRequest(Buffer.from(JSON.stringify({ ...request, ...change })))).toThrow(
    'INVALID_REQUEST',
  )
})

test.each<[DeviceBindResult, object]>([
  [
    { code: 0, data: { targetUrl: `${DEVICE}/path?token=1` } },
    { targetUrl: `${DEVICE}/?src=tarnnav` },
  ],
  [{ code: 0, data: { targetUrl: `${DEVICE}:8443/` } }, { error: 'BIND_TARGET_INVALID' }],
  [{ code: 0, data: { targetUrl: `${DEVICE}.evil.test/` } }, { error: 'BIND_TARGET_INVALID' }],
  [
    { code: 0, data: { targetUrl: DEVICE, loginSync: 'partial' } },
    { error: 'BROWSER_COOKIE_SYNC_FAILED' },
  ],
  [{ code: 'a secret' }, { error: 'INTERNAL_ERROR' }],
  [
    { code: '332003', data: { conflictSource: 'other' } },
    {
      error: '332003',
      message: '该设备已被绑定',
      conflictUi: { owner: 'caller', state: 'fallback_required' },
    },
  ],
])('the caller learns no more of result %$ than it may', (result, data) => {
  expect(JSON.parse(publicResult(result).data)).toEqual(data)
})

/** Runs the command's side. `desktop` replaces the desktop client. */
function askDesktop(desktop: (session: StrictImportSession) => unknown, timeoutMs?: number) {
  return requestViaDesktop(request, session => void desktop(session), { diagnostics, timeoutMs })
}

function greet(session: StrictImportSession, token = session.token) {
  const socket = net.connect(endpoint(session))
  socket.write(`${JSON.stringify({ id: session.id, token })}\n`)
  return socket
}

test('a stranger gets nothing, the holder of the token gets the request, and no socket stays', async () => {
  let address = ''
  let overheard: string | undefined
  const result = await askDesktop(async session => {
    address = endpoint(session)
    overheard = await text(greet(session, 'f'.repeat(64)))
    await serveStrictSession(session, async ({ encryptedQt }) => ({ code: encryptedQt }), {
      diagnostics,
    })
  })
  expect([result, overheard, fs.existsSync(address)]).toEqual([
    { code: 'AAAA', data: '{"error":"AAAA"}' },
    '',
    false,
  ])
})

test.each([
  [
    'INVALID_RESPONSE',
    `${JSON.stringify({ requestId: 'other', result: { code: 0, data: '' } })}\n`,
  ],
  ['INVALID_RESPONSE', '{}\n{}\n'],
  ['PAYLOAD_TOO_LARGE', ' '.repeat(24_577)],
  ['IPC_CLOSED', '{'],
])('a bad answer ends as %s', async (code, answer) => {
  const desktop = (session: StrictImportSession) => {
    const socket = greet(session).on('error', () => {})
    socket.once('data', () => socket.end(answer))
  }
  await expect(askDesktop(desktop)).rejects.toThrow(code)
})

test('a host that fails ends the wait at once; one that only relays does not', async () => {
  const host = (code: number) => spawn(process.execPath, ['-e', `process.exit(${code})`])
  await expect(requestViaDesktop(request, () => host(2), { diagnostics })).rejects.toThrow(
    'DESKTOP_START_FAILED',
  )
  const relay = (session: StrictImportSession) =>
    host(0).on('close', () =>
      serveStrictSession(session, async () => ({ code: 7 }), { diagnostics }),
    )
  expect(await requestViaDesktop(request, relay, { diagnostics })).toMatchObject({ code: 7 })
})

test('a command that gives up aborts the import', async () => {
  const served = Promise.withResolvers<boolean>()
  const untilAborted = (_request: unknown, { signal }: { signal: AbortSignal }) =>
    once(signal, 'abort').then(() => ({ code: 'ABORTED' }))
  const asked = askDesktop(
    session => served.resolve(serveStrictSession(session, untilAborted, { diagnostics })),
    300,
  )
  await expect(asked).rejects.toThrow('IMPORT_TIMEOUT')
  expect(await served.promise).toBe(false)
})
