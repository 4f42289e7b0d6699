import fs from 'node:fs'
import os from 'node:os'
import path from 'node:path'
import { expect, onTestFinished, test, vi } from 'vitest'
import type { LoginPair } from '../../foundation/login-cookie-names'
import { createCredentialRenewalHost, type RenewalHostOptions } from './renewal-host'

const ASKED = { sn: 'serial', box_type: 2, refresh_token: 'old', qid: '7' }
const BOUND = { code: 0, data: { refresh_token: 'bound' } }
const RENEWED = { code: '0', data: { refresh_token: 'renewed' } }
const EXPIRED = { code: 332004 }

/** The service gives these answers in turn; an error is a failed connection. */
async function startHost(answers: unknown[], options: Partial<RenewalHostOptions> = {}) {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  const stateDir = options.stateDir ?? fs.mkdtempSync(path.join(os.tmpdir(), 'refresh-'))
  const sent: string[] = []
  const onRecovered = vi.fn(() => {
    throw new Error('must not cost the core its token')
  })
  const host = createCredentialRenewalHost({
    stateDir,
    getSn: () => 'serial',
    getLogin: async () => ({ Q: 'n%3Dx%26qid%3D7', T: 't' }),
    async request(_url, { body }) {
      sent.push(JSON.parse(body!).refresh_token ?? 'bind')
      const answer = await answers.shift()
      if (answer instanceof Error) throw answer
      return { ok: true, status: 200, text: JSON.stringify(answer) }
    },
    onRecovered,
    ...options,
  })
  onTestFinished(async () => {
    await host.stop()
    fs.rmSync(stateDir, { recursive: true, force: true })
  })
  await host.start()
  const file = path.join(stateDir, 'runtime', 'desktop-qt-recovery.json')
  const { port, token } = JSON.parse(fs.readFileSync(file, 'utf8'))

  async function ask({ url = '/refresh', headers = {}, ...init }: RequestInit & { url?: string }) {
    const response = await fetch(`http://127.0.0.1:${port}${url}`, {
      method: 'POST',
      body: JSON.stringify(ASKED),
      headers: { authorization: `Bearer ${token}`, ...headers },
      ...init,
    })
    return [response.status, await response.json().catch(() => '')]
  }
  return { host, stateDir, file, token, ask, sent, onRecovered }
}

const refused = (code: string) => [503, { error: `QT_RECOVERY_${code}` }]

test.each([
  [[RENEWED], [200, RENEWED], 'old'],
  [[EXPIRED, BOUND, RENEWED], [200, RENEWED], 'old,bind,bound'],
  [[EXPIRED, BOUND, { code: 1 }], [200, BOUND], 'old,bind,bound'],
  [[EXPIRED, BOUND, new Error()], [200, BOUND], 'old,bind,bound'],
  [[EXPIRED, { code: 332003 }], refused('AUTH_FAILED'), 'old,bind'],
  [[{ code: null }], refused('AUTH_FAILED'), 'old'],
  [[new Error()], refused('UNAVAILABLE'), 'old'],
])("the service's answers %j give %j", async (answers, expected, calls) => {
  const { ask, sent, onRecovered } = await startHost([...answers, RENEWED])
  expect(await ask({})).toEqual(expected)
  expect(sent.join()).toBe(calls)
  expect(onRecovered).toHaveBeenCalledTimes(expected[0] === 200 ? 1 : 0)
  expect(await ask({})).toEqual([200, RENEWED])
})

test('a stranger or a wrong request reaches no service', async () => {
  const { ask, sent, token } = await startHost([])
  const asking = (change: object) => ({ body: JSON.stringify({ ...ASKED, ...change }) })
  const cases: [Parameters<typeof ask>[0], unknown][] = [
    [{ headers: { origin: 'http://127.0.0.1' } }, [403, '']],
    [{ headers: { authorization: `Bearer ${'0'.repeat(64)}` } }, [403, '']],
    [{ headers: { authorization: `Bearer ${token.slice(1)}é` } }, [403, '']],
    [{ url: '/refresh?x' }, [403, '']],
    [{ method: 'PUT' }, [403, '']],
    [asking({ more: 'x'.repeat(200_000) }), refused('INVALID_REQUEST')],
    [asking({ box_type: '2' }), refused('INVALID_REQUEST')],
    [asking({ sn: 'another' }), refused('INVALID_REQUEST')],
    [asking({ refresh_token: '' }), refused('INVALID_REQUEST')],
    [asking({ qid: '8' }), refused('LOGIN_REQUIRED')],
    [{ body: 'null' }, refused('UNAVAILABLE')],
    [{ body: '{' }, refused('UNAVAILABLE')],
  ]
  for (const [request, expected] of cases) expect(await ask(request)).toEqual(expected)
  expect(sent).toEqual([])
})

test.each([
  ['signed out', null, refused('LOGIN_REQUIRED'), 0],
  ['signed in as another', { Q: 'qid%3D8', T: 't' }, refused('LOGIN_REQUIRED'), 0],
  ['renewed the login', { Q: 'qid%3D7', T: 'new' }, [200, RENEWED], 1],
])('a user who has %s during the call', async (_what, after, expected, renewals) => {
  const getLogin = vi.fn(async (): Promise<LoginPair | null> => after)
  getLogin.mockResolvedValueOnce({ Q: 'qid%3D7', T: 't' })
  const { ask, onRecovered } = await startHost([RENEWED], { getLogin })
  expect(await ask({})).toEqual(expected)
  expect(onRecovered).toHaveBeenCalledTimes(renewals)
})

test('one renewal runs at a time', async () => {
  const slow = Promise.withResolvers()
  const { ask, sent } = await startHost([slow.promise])
  const first = ask({})
  await expect.poll(() => sent.length).toBe(1)
  expect([await ask({}), await ask({})]).toEqual(Array(2).fill(refused('UNAVAILABLE')))
  slow.resolve(RENEWED)
  expect(await first).toEqual([200, RENEWED])
})

test('a start that could not write its descriptor can be repeated', async () => {
  const stateDir = fs.mkdtempSync(path.join(os.tmpdir(), 'refresh-'))
  const folder = path.join(stateDir, 'runtime')
  fs.writeFileSync(folder, '') // a file in the folder's place, which fails like a full disk
  const host = createCredentialRenewalHost({
    stateDir,
    getSn: () => 'serial',
    getLogin: async () => null,
    request: () => expect.unreachable(),
    onRecovered() {},
  })
  onTestFinished(host.stop)
  await expect(host.start()).rejects.toThrow()
  fs.rmSync(folder)
  await host.start()
  expect(fs.readdirSync(folder)).toEqual(['desktop-qt-recovery.json'])
})

test('a host that stops removes only its own descriptor', async () => {
  const earlier = await startHost([])
  const later = await startHost([], { stateDir: earlier.stateDir })
  if (process.platform !== 'win32') expect(fs.statSync(later.file).mode & 0o777).toBe(0o600)
  await earlier.host.stop()
  await expect(earlier.ask({})).rejects.toThrow()
  await expect(earlier.host.start()).rejects.toThrow('QT_RECOVERY_UNAVAILABLE')
  expect(fs.existsSync(later.file)).toBe(true)
  await later.host.stop()
  expect(fs.existsSync(later.file)).toBe(false)
})
