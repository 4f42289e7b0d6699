import { afterEach, expect, test, vi } from 'vitest'
import { encryptLogin, SAMPLE_SALT as salt } from '../../../../sandbox/login-caller'
import type { DeviceBindResult } from '../bind-result'
import { queueContentAfterLogin } from './content-after-login'
import { decryptLogin } from './encrypted-login'
import { createExternalLogin } from './external-login'
import type { LoginImportReceipt } from './login-controller'
import { parseExternalLoginIntent } from './login-intent'

const SERIAL = 'AbCd𠮷f7'
const PAIR = { Q: 'q=1', T: '文' }
const BOUND = { code: 0, data: { loginSync: 'refreshed' } }
const INVALID = { ok: false, error: 'INVALID_ARGUMENT' }

afterEach(() => void vi.useRealTimers())

test.each([
  ['--import-qt-strict --background=1', undefined],
  ['--background', { ok: true, kind: 'background' }],
  ['--import-qt=a --background', { ok: true, kind: 'import', encrypted: 'a', background: true }],
  ['--import-qt --background', INVALID],
  ['--import-qt a --import-qt=', INVALID],
  ['--background --background', INVALID],
  [`--import-qt ${'a'.repeat(16_385)}`, INVALID],
])('login options, case %$', (line, intent) => {
  expect(parseExternalLoginIntent(line.split(' '))).toEqual(intent)
})

test.each([
  ['DECRYPT_FAILED', Buffer.alloc(40).toString('base64')],
  ['DECRYPT_FAILED', encryptLogin(Buffer.from([0xff]), SERIAL)],
  ['INVALID_ARGUMENT', encryptLogin(Buffer.from('{'), SERIAL)],
  ['INVALID_ARGUMENT', encryptLogin({ ...PAIR, third: '' }, SERIAL)],
  ['INVALID_ARGUMENT', encryptLogin({ Q: 'a;b', T: 't' }, SERIAL)],
  ['INVALID_ARGUMENT', encryptLogin({ Q: 'a'.repeat(4097), T: 't' }, SERIAL)],
  ['INVALID_ARGUMENT', encryptLogin({ Q: '', T: '' }, SERIAL)],
])('a payload is refused with %s, case %$', (code, encrypted) => {
  expect(() => decryptLogin(encrypted, SERIAL, { salt })).toThrow(code)
})

function setUp() {
  const prompt = {
    open: vi.fn(async (_?: object) => ({ ok: true as const })),
    cancelPending: vi.fn(),
    dispose() {},
  }
  const syncImportedBrowserCookies = vi.fn(async () => true)
  const login = createExternalLogin({
    getDeviceSn: () => SERIAL,
    salt,
    sls: { log() {} },
    requestMainWindow() {},
    tellUser() {},
  })
  const ensureBound = vi.fn(async (): Promise<DeviceBindResult> => BOUND)
  const { controller } = login
  return {
    login,
    controller,
    prompt,
    ensureBound,
    syncImportedBrowserCookies,
    start() {
      login.attach({ prompt, syncImportedBrowserCookies })
      controller.setRuntime({ ensureBound })
    },
    send: (encrypted: string) =>
      login.handleExternalLoginIntent({ ok: true, kind: 'import', encrypted }),
    sendStrict: (signal = new AbortController().signal) =>
      controller.acceptStrict(
        { encryptedQt: encryptLogin(PAIR, SERIAL) },
        { signal, diagnostics() {} },
      ),
  }
}

test('one import at a time waits for the core, and is a duplicate until the user signs out', async () => {
  const { controller, ensureBound, prompt, send, sendStrict, start } = setUp()
  const payload = encryptLogin(PAIR, SERIAL)
  expect(send(payload)).toEqual({ ok: true, status: 'waiting_core' })
  expect(send(payload)).toEqual({ ok: true, status: 'duplicate' })
  expect(send(encryptLogin(PAIR, SERIAL))).toEqual({ ok: false, error: 'LOGIN_IMPORT_BUSY' })
  expect(await sendStrict()).toEqual({ code: 'LOGIN_IMPORT_BUSY' })
  start()
  expect(await controller.waitForIdle()).toEqual(BOUND)
  expect(send(payload)).toEqual({ ok: true, status: 'duplicate' })
  expect(ensureBound.mock.calls).toEqual([[PAIR, undefined]])

  controller.forgetLastCompleted()
  ensureBound.mockResolvedValue({ code: 0, data: { loginSync: 'partial' } })
  expect(send(payload)).toEqual({ ok: true, status: 'processing' })
  await controller.waitForIdle()
  expect(send(payload)).toEqual({ ok: true, status: 'processing' })
  expect(prompt.open).not.toHaveBeenCalled()
})

test('a failed import asks for the login, also one that failed before there was a window', async () => {
  const { controller, ensureBound, login, prompt, send, start } = setUp()
  send('AAAA')
  start()
  login.showOwedPrompt()
  login.showOwedPrompt()
  expect(prompt.open).toHaveBeenCalledTimes(1)
  ensureBound.mockRejectedValue(new Error('secret'))
  send(encryptLogin(PAIR, SERIAL))
  expect(await controller.waitForIdle()).toEqual({ code: 'INTERNAL_ERROR', msg: '客户端内部异常' })
  expect(prompt.open).toHaveBeenCalledTimes(2)

  ensureBound.mockResolvedValue({ code: 'ABORTED' }) // the user has signed in or out meanwhile
  send(encryptLogin(PAIR, SERIAL))
  await controller.waitForIdle()
  expect(prompt.open).toHaveBeenCalledTimes(2)
})

test('a strict import that is given up while it waits never binds', async () => {
  const { ensureBound, sendStrict, start } = setUp()
  const caller = new AbortController()
  const result = sendStrict(caller.signal)
  caller.abort()
  start()
  expect(await result).toEqual({ code: 'ABORTED' })
  expect(ensureBound).not.toHaveBeenCalled()
})

test.each([
  ['the page confirms', 'bind', true, 'desktop', 1],
  ['no page ever takes the link', 'bind', false, 'caller', 1],
  ['the client has another account', 'desktop_account_mismatch', true, 'caller', 0],
])('an account conflict when %s', async (_case, conflictSource, confirms, owner, cookieWrites) => {
  vi.useFakeTimers()
  const { ensureBound, login, prompt, sendStrict, start, syncImportedBrowserCookies } = setUp()
  start()
  ensureBound.mockResolvedValue({ code: 332003, data: { conflictSource } })
  prompt.open.mockReturnValue(new Promise(() => {}))
  const result = sendStrict()
  await vi.advanceTimersByTimeAsync(confirms ? 4999 : 5001)
  login.notifyAccountConflictDialogShown()
  expect((await result).data?.conflictUi?.owner).toBe(owner)
  expect(syncImportedBrowserCookies).toHaveBeenCalledTimes(cookieWrites)
})

const completing = (result: DeviceBindResult): LoginImportReceipt => ({
  ok: true,
  status: 'processing',
  completion: Promise.resolve(result),
})

test.each<[LoginImportReceipt | undefined, string | number]>([
  [undefined, 'accepted'],
  [{ ok: true, status: 'empty' }, 'accepted'],
  [completing(BOUND), 'accepted'],
  [completing({ code: 0, data: { outcome: 'client_already_logged_in' } }), 'accepted'],
  [{ ok: false, error: 'LOGIN_IMPORT_BUSY' }, 'LOGIN_IMPORT_BUSY'],
  [{ ok: true, status: 'duplicate' }, 'LOGIN_IMPORT_INCOMPLETE'],
  [completing({ code: 0 }), 'LOGIN_IMPORT_INCOMPLETE'],
  [completing({ code: 0, data: { loginSync: 'partial' } }), 'LOGIN_SYNC_PARTIAL'],
  [completing({ code: 332003 }), 332003],
])('content behind login %$ ends as %j', async (loginResult, expected) => {
  const seen: unknown[] = []
  await queueContentAfterLogin(
    { ok: true as const },
    { loginResult, accept: () => seen.push('accepted'), onFailure: code => seen.push(code) },
  )
  expect(seen).toEqual([expected])
})
