import { describe, expect, onTestFinished, test, vi } from 'vitest'
import type { LoginPair } from '../../foundation/login-cookie-names'
import { codedError } from '../../lib/coded-error'
import type { Fields } from '../../lib/values'
import { createAccountClient } from '../account/account-client'
import { createEnsureCurrentDeviceBound } from './binder'
import type { BinderOptions, BindingRuntime } from './binding-run'
import { type BindingRunnerOptions, createCurrentDeviceBindingRunner } from './binding-runner'
import { createDeviceBinding } from './device-binding'

const ANNA = { Q: 'anna-q', T: 'anna-t' }
const BEN = { Q: 'ben-q', T: 'ben-t' }
const HOST = `n${'ab'.repeat(16)}.work.orvodesk.test`
const DEVICE = { type: 4, box_sn: 'mid_1', status: 'online', url: HOST }
const CREDENTIALS = { server_q: 'core-q', server_t: 'core-t', refresh_token: 'core-r' }
const STRICT = { accountPolicy: 'require_same_account', includeTargetUrl: true } as const

interface Scene {
  browser?: LoginPair
  /** By endpoint and the number of the call, such as "info 2". */
  answers?: Record<string, object>
  options?: Partial<BinderOptions>
  runtime?: BindingRuntime
  onRequest?: (endpoint: string) => void
}

function setUp({ browser, answers = {}, options, onRequest }: Scene) {
  const calls: string[] = []
  const records: Fields[] = []
  const account = createAccountClient({
    getUserAgent: () => 'agent',
    async request(url, { headers }) {
      const name = new URL(url).pathname.split('/').at(-1)!
      onRequest?.(name)
      const count = calls.push(name) && calls.filter(call => call === name).length
      const data = {
        info: { uid: /Q=(\w+)/.exec(String(headers.Cookie))![1], nickname: headers.Cookie },
        my: { list: [null, { ...DEVICE, box_sn: 'mid_2' }, calls.includes('bind') && DEVICE] },
        bind: CREDENTIALS,
      }[name]
      const text = JSON.stringify(answers[`${name} ${count}`] ?? { code: 0, data })
      return { ok: true, status: 200, text }
    },
  })
  const collaborators: BinderOptions = {
    account,
    getIdentity: () => ({ orvoSn: 'sealed', orvoSnSource: 'mid_1', mid: 'mid' }),
    getClientLogin: async () => browser ?? null,
    syncCredentials: async ({ Q }) => calls.push(`core ${Q}`) > 0,
    async syncBrowserLogin(pair) {
      browser = pair
      return calls.push(`browser ${pair.Q}`) > 0
    },
    emit: record => records.push(record),
    ...options,
  }
  const bind = createEnsureCurrentDeviceBound(collaborators)
  const lastEvent = () => `${records.at(-1)!.arrt}/${records.at(-1)!.phase}`
  return { bind, collaborators, calls, records, lastEvent }
}

const refusal = (code: number, msg = `no for ${ANNA.T}`) => ({ code, msg })
const listing = (device: object) => ({ code: 0, data: { list: [{ ...DEVICE, ...device }] } })
const failing = (error: Error) => () => Promise.reject(error)

test("the core gets the device's login and the browser the user's, in that order", async () => {
  const { bind, calls } = setUp({ browser: { ...ANNA, T: 'older' } })
  expect(await bind(ANNA, STRICT)).toEqual({
    code: 0,
    msg: '设备绑定成功，登录态已同步',
    data: {
      bindState: 'newly_bound',
      device: DEVICE,
      loginSync: 'deferred',
      targetUrl: `https://${HOST}/?vm_target=elec&status=online`,
    },
  })
  expect(calls.join()).toBe('info,info,my,bind,core core-q,my,browser anna-q,info')
})

/** For each case: the last event, the result, the last call, and the scene. */
const ENDINGS: [string, object, string | undefined, Scene][] = [
  ['success/recovered', { code: 0 }, 'info', { answers: { 'my 1': listing({}) } }],
  ['success/newly_bound', { code: 0 }, 'info', { answers: { 'info 1': refusal(500) } }],
  [
    'success/newly_bound',
    { code: 0 },
    'info',
    { browser: BEN, answers: { 'info 1': refusal(9, '登录过期了') } },
  ],
  [
    'success/client_already_logged_in',
    { code: 0, data: { outcome: 'client_already_logged_in' } },
    'info',
    { browser: BEN },
  ],
  [
    'fail/account_conflict',
    { code: 332003, data: { conflictSource: 'desktop_account_mismatch' } },
    'info',
    { browser: BEN, runtime: STRICT },
  ],
  [
    'fail/imported_account',
    { code: 401 },
    'info',
    { runtime: STRICT, answers: { 'info 1': refusal(401) } },
  ],
  [
    'fail/client_auth_request',
    { code: 500 },
    'info',
    { browser: ANNA, answers: { 'info 1': refusal(500) } },
  ],
  [
    'fail/client_auth_read',
    { code: 'CLIENT_AUTH_CHECK_FAILED' },
    undefined,
    { options: { getClientLogin: failing(new Error()) } },
  ],
  [
    'fail/identity',
    { code: 'DEVICE_ID_UNAVAILABLE' },
    undefined,
    { options: { getIdentity: () => ({ orvoSn: ' ', orvoSnSource: 's', mid: 'm' }) } },
  ],
  ['fail/my_initial', { code: 5 }, 'my', { answers: { 'my 1': refusal(5) } }],
  [
    'fail/bind',
    { code: 332003, msg: '别人的', data: { conflictSource: 'bind' } },
    'bind',
    { answers: { 'bind 1': refusal(332003, '别人的') } },
  ],
  [
    'fail/bind_credentials',
    { code: 'BIND_CREDENTIALS_INVALID' },
    'bind',
    { answers: { 'bind 1': { code: 0, data: { ...CREDENTIALS, refresh_token: ' ' } } } },
  ],
  [
    'fail/core_sync',
    { code: 'CORE_CREDENTIAL_SYNC_FAILED' },
    'bind',
    { options: { syncCredentials: failing(new Error()) } },
  ],
  ['fail/my_verify', { code: 6 }, 'my', { answers: { 'my 2': refusal(6) } }],
  [
    'fail/verify_not_found',
    { code: 'BIND_VERIFY_FAILED' },
    'my',
    { answers: { 'my 2': listing({ status: 'reclaimed' }) } },
  ],
  [
    'fail/target_url',
    { code: 'BIND_TARGET_INVALID' },
    'my',
    { runtime: STRICT, answers: { 'my 2': listing({ url: 'nabc.elsewhere.test' }) } },
  ],
  [
    'partial/browser_cookie_persist',
    { code: 0, data: { syncError: { code: 'BROWSER_COOKIE_FLUSH_FAILED', msg: '***' } } },
    'my',
    { options: { syncBrowserLogin: failing(codedError('BROWSER_COOKIE_FLUSH_FAILED', ANNA.Q)) } },
  ],
  [
    'partial/browser_cookie_readback',
    { data: { loginSync: 'partial' } },
    'my',
    { options: { syncBrowserLogin: async () => true } },
  ],
  [
    'partial/browser_user_info',
    { data: { syncError: { code: 8 } } },
    'info',
    { answers: { 'info 2': refusal(8) } },
  ],
  [
    'partial/browser_account_mismatch',
    { data: { loginSync: 'partial' } },
    'info',
    { answers: { 'info 2': { code: 0, data: { uid: 'ben' } } } },
  ],
  [
    'partial/page_refresh',
    { code: 0, data: { loginSync: 'partial', failedStage: 'page_refresh' } },
    'info',
    { options: { refreshPage: async () => 'failed' } },
  ],
  [
    'fail/unexpected',
    { code: 'INTERNAL_ERROR' },
    'core core-q',
    { runtime: { waitForDeviceReady: failing(new TypeError()) } },
  ],
]

test.each(ENDINGS)('an import ends in %s with %j', async (event, result, lastCall, scene) => {
  const { bind, calls, records, lastEvent } = setUp(scene)
  expect(await bind(ANNA, scene.runtime)).toMatchObject(result)
  expect([lastEvent(), calls.at(-1)]).toEqual([event, lastCall])
  expect(JSON.stringify(records)).not.toMatch(/(anna|ben|core)-[qtr]/)
})

test('a login that could break a header line sends nothing', async () => {
  const { bind, calls } = setUp({})
  expect(await bind({ Q: 'q\r\nX: 1', T: 't' })).toMatchObject({ code: 'INVALID_ARGUMENT' })
  expect(calls).toEqual([])
})

const RENEWED = { ...ANNA, T: 'renewed' }
const DONE = 'success/newly_bound'
const CHANGED = 'fail/login_changed'

/** For each case: the client's login before, the phase or request in which it changes, and the new login. */
test.each<[string, LoginPair | null, string, LoginPair | null, string, string, Scene]>([
  ['signed in as another', null, 'my', BEN, CHANGED, 'my', {}],
  ['signed in as another', null, 'bind', BEN, CHANGED, 'bind', {}],
  ['signed in as another', null, 'core_sync_start', BEN, CHANGED, 'core core-q', {}],
  ['signed in as another', null, 'my_verify_start', BEN, CHANGED, 'my', {}],
  [
    'signed in as another, whom the device belongs to',
    null,
    'bind',
    BEN,
    CHANGED,
    'bind',
    { answers: { 'bind 1': refusal(332003) } },
  ],
  ['signed out', ANNA, 'bind', null, CHANGED, 'bind', { runtime: STRICT }],
  ['signed out', ANNA, 'my', null, CHANGED, 'my', { options: { bindCurrentClientSession: true } }],
  [
    'renewed the login that is being bound',
    ANNA,
    'bind_new_start',
    RENEWED,
    DONE,
    'info',
    { options: { bindCurrentClientSession: true } },
  ],
  ['renewed the login', ANNA, 'bind_new_start', RENEWED, DONE, 'info', { runtime: STRICT }],
  [
    'had an expired login cleared away',
    BEN,
    'bind_new_start',
    null,
    DONE,
    'info',
    { answers: { 'info 1': refusal(401) } },
  ],
])(
  'a user who has meanwhile %s (%j, %s, %j) leads to %s',
  async (_what, before, moment, after, event, lastCall, { answers, options, runtime }) => {
    let login = before
    const noteMoment = (now: string) => {
      if (now === moment) login = after
    }
    const { bind, calls, lastEvent } = setUp({
      answers,
      onRequest: noteMoment,
      options: {
        getClientLogin: async () => login,
        async syncBrowserLogin(pair) {
          login = pair
          return calls.push('browser') > 0
        },
        ...options,
      },
    })
    const { code } = await bind(ANNA, {
      ...runtime,
      onProgress: ({ phase }) => noteMoment(phase),
    })
    expect([lastEvent(), calls.at(-1)]).toEqual([event, lastCall])
    expect(code).toBe(event === DONE ? 0 : 'ABORTED')
    // An import writes its own login. The client's own stays as the service has renewed it.
    if (event === DONE) expect(login).toEqual(options?.bindCurrentClientSession ? after : ANNA)
  },
)

test.each([
  ['my_initial_start', 'my'],
  ['bind_new_start', 'my'],
  ['core_sync_start', 'bind'],
  ['my_verify_start', 'core core-q'],
])('cancelled at %s, a binding ends after "%s"', async (phase, lastCall) => {
  const { bind, calls, lastEvent } = setUp({})
  const controller = new AbortController()
  const binding = bind(ANNA, {
    signal: controller.signal,
    onProgress(event) {
      if (event.phase === phase) controller.abort()
      throw new Error('a broken display changes nothing')
    },
  })
  await expect(binding).rejects.toMatchObject({ name: 'AbortError' })
  expect([lastEvent(), calls.at(-1)]).toEqual([`cancelled/${phase}`, lastCall])
})

describe("the entry page's binding", () => {
  const CASES: [string | number, Partial<BindingRunnerOptions>, Scene][] = [
    [0, { waitForCoreStartup: async () => ({ status: 'degraded' }) }, {}],
    ['AUTH_COOKIE_CHECK_FAILED', { waitForAuthCookiePair: failing(new Error()) }, {}],
    ['AUTH_COOKIE_TIMEOUT', { waitForAuthCookiePair: async () => false }, {}],
    ['EXTERNAL_RUNTIME_SYNC_FAILED', { waitForCoreStartup: async () => ({ status: 'error' }) }, {}],
    ['INVALID_ARGUMENT', {}, { answers: { 'info 1': refusal(4001) } }],
    ['BROWSER_COOKIE_SYNC_FAILED', {}, { options: { syncBrowserLogin: async () => false } }],
    ['BIND_TARGET_INVALID', {}, { answers: { 'my 2': listing({ url: `t${HOST.slice(1)}` }) } }],
  ]

  test.each(CASES)('ends with %s', async (code, runner, { answers, options }) => {
    const { bind } = setUp({
      browser: ANNA,
      answers,
      options: { ...options, bindCurrentClientSession: true },
    })
    const result = await createCurrentDeviceBindingRunner({
      waitForAuthCookiePair: async () => true,
      waitForCoreStartup: async () => ({ status: 'running' }),
      activateRuntime: async () => false,
      bindCurrentSession: bind,
      ...runner,
    })({})
    expect([result.code, !!result.data?.targetUrl]).toEqual([code, code === 0])
  })
})

test('an import waits 15 s for the answer about a draft, and a late yes still reloads the page, once', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  const { collaborators } = setUp({})
  const steps: string[] = []
  let answer = Promise.withResolvers<boolean>()
  const { ensureBound } = createDeviceBinding({
    ...collaborators,
    clearWebContext: async () => steps.push('clear'),
    prepareReload() {
      steps.push('ask')
      return answer.promise
    },
    getMainWindow() {
      steps.push('reload')
      return null
    },
    holdContentFor: reload => void reload.then(() => steps.push('deliver')),
    handleConfirmedLogin() {},
    waitForAuthCookiePair: async () => true,
    waitForCoreStartup: async () => ({ status: 'running' }),
    activateRuntime: async () => {},
  })
  const deferred = { code: 0, data: { loginSync: 'deferred' } }

  for (let imports = 0; imports < 2; imports++) {
    const bound = ensureBound(ANNA, STRICT)
    await vi.advanceTimersByTimeAsync(15_000)
    expect(await bound).toMatchObject(deferred)
  }
  expect(steps).toEqual(['ask'])
  answer.resolve(true)
  await vi.advanceTimersByTimeAsync(0)
  expect(steps).toEqual(['ask', 'clear', 'reload', 'deliver'])

  answer = Promise.withResolvers()
  answer.resolve(false)
  expect(await ensureBound(ANNA, STRICT)).toMatchObject(deferred)
  expect(steps.slice(4)).toEqual(['ask', 'deliver'])
})
