/*
 * Covers both ways a record can take: posted directly, or kept in the outbox file and flushed
 * later. The tests share a hook that gives them a fresh state folder through the environment and
 * collects console warnings. A stub application decides readiness and the single instance lock,
 * and the requests go to a local service or a fake `fetch`. Several `createSls` calls within one
 * test stand for separate processes, as they meet in the same outbox file.
 */
import fs from 'node:fs'
import type http from 'node:http'
import os from 'node:os'
import path from 'node:path'
import { text } from 'node:stream/consumers'
import { beforeEach, expect, test, vi } from 'vitest'
import { startHttpService } from '../../lib/http-service.fixture'
import type { Fetch } from '../../lib/timed-request'
import { CLIENT_VERSION } from '../version'
import { createSls, type SlsOptions } from './sls'

let stateDir: string
let warnings: string[]
beforeEach(() => {
  stateDir = fs.mkdtempSync(path.join(os.tmpdir(), 'sls-'))
  warnings = []
  vi.stubEnv('ORVODESK_STATE_DIR', stateDir)
  // An empty value counts as no capture file, so a setting from the developer's shell can't divert
  // the posts.
  vi.stubEnv('ORVODESK_DESKTOP_SLS_CAPTURE_FILE', '')
  vi.spyOn(console, 'warn').mockImplementation(line => void warnings.push(line))
  // Vitest runs the returned function after the test, as its cleanup.
  return () => {
    vi.unstubAllEnvs()
    vi.restoreAllMocks()
    fs.rmSync(stateDir, { recursive: true })
  }
})

/** The application, ready from the start or once `becomeReady` is called. */
function application(isReady = true) {
  const ready = Promise.withResolvers<void>()
  if (isReady) ready.resolve()
  return {
    userAgentFallback: 'Agent/1.0',
    hasSingleInstanceLock: () => true,
    isReady: () => isReady,
    whenReady: () => ready.promise,
    becomeReady() {
      // Set before the promise resolves, so that code waiting on `whenReady` finds `isReady` true
      // as well.
      isReady = true
      ready.resolve()
    },
  }
}

const startService = async (answer: http.RequestListener) =>
  `${await startHttpService(answer)}/track?APIVersion=0.6.0`

const connect = (endpoint: string, options?: SlsOptions) =>
  createSls({ app: application(), fetch: fetch as Fetch, endpoint, ...options })

test('posts one flat record of text, base data first', async () => {
  const arrived = Promise.withResolvers<[http.IncomingMessage, string]>()
  const endpoint = await startService(async (request, response) => {
    arrived.resolve([request, await text(request)])
    response.end()
  })
  const sls = connect(endpoint)
  sls.setBaseData({ mid: 'm', uid: 7 })
  sls.setData('channel', 'official')
  // Base data keeps the value as it was given; the number becomes the text '7' when a record is
  // built.
  expect(sls.baseData().uid).toBe(7)
  const before = Date.now()
  const fields = { action: 'a "text"', n: 3, ok: true, obj: { x: 1 }, none: null, key: 'mine' }
  // `_ts` is set after the caller's fields and can't be replaced by them. A field that is
  // `undefined` still appears in the record, as an empty text.
  sls.log({ ...fields, absent: undefined, _ts: 'never' })

  const [request, body] = await arrived.promise
  expect(`${request.method} ${request.url}`).toBe('POST /track?APIVersion=0.6.0')
  expect(request.headers['content-type']).toBe('text/plain;charset=UTF-8')
  const record = JSON.parse(body).__logs__[0]
  // The parsed record is put back into the expected text, which pins the envelope down to the
  // order of its fields.
  expect(body).toBe(
    `{"__logs__":[${JSON.stringify(record)}],"__tags__":{"tags":"tags"},"__topic__":"topic","__source__":"source"}`,
  )
  const { _ts, ...rest } = record
  expect(Number(_ts)).toBeGreaterThanOrEqual(before)
  // Compared as lists of entries, because `toEqual` ignores the order of an object's keys. `key`
  // shows the caller's value at the place of the base field.
  expect(Object.entries(rest)).toEqual(
    Object.entries({
      url: '',
      key: 'mine',
      ua: 'Agent/1.0',
      platform: 'orvo_desktop',
      version: CLIENT_VERSION,
      mode: 'prod',
      branch: 'prod',
      version_code: '',
      mid: 'm',
      uid: '7',
      channel: 'official',
      action: 'a "text"',
      n: '3',
      ok: 'true',
      obj: '{"x":1}',
      none: '',
      absent: '',
    }),
  )
})

test('a value without JSON text throws at its caller', () => {
  const sls = createSls()
  const loop: Record<string, unknown> = {}
  loop.self = loop
  // The record is built before the asynchronous post begins, so the error reaches the caller
  // instead of ending in a promise that nobody awaits. `JSON.stringify` throws for a loop by
  // itself, but gives `undefined` for a function, which `toText` turns into an error.
  expect(() => sls.log({ loop })).toThrow(TypeError)
  expect(() => sls.logPending({ call: () => {} })).toThrow('The field call has no JSON text')
})

test('a record that the service does not take gives false, and never throws', async () => {
  const endpoint = await startService((_request, response) => {
    // An error page without an end.
    response.writeHead(500)
    const write = () => {
      // Writes until the buffer is full and goes on at each `drain`, so the body never ends. The
      // post can finish because it stops reading once it has 200 characters.
      while (response.write('x'.repeat(1000)));
    }
    response.on('drain', write)
    write()
  })
  expect(await connect(endpoint).postRecord({})).toBe(false)
  expect(warnings).toEqual([`[sls] post failed status=500 body=${'x'.repeat(200)}`])

  // This service accepts the request and never answers. The post has to end by its own limit, by
  // the caller's signal, or by a signal that was aborted beforehand.
  const silent = await startService(() => {})
  expect(await connect(silent, { timeoutMs: 50 }).postRecord({})).toBe(false)
  expect(await connect(silent).postRecord({}, { signal: AbortSignal.timeout(50) })).toBe(false)
  expect(await connect(silent).postRecord({}, { signal: AbortSignal.abort() })).toBe(false)
  expect(await connect('http://127.0.0.1:1/').postRecord({})).toBe(false)
  // Throws at the call itself rather than returning a rejected promise; `postRecord` has to turn
  // that into false as well.
  const notReady: Fetch = () => {
    throw new Error('used before the application is ready')
  }
  expect(await connect(silent, { fetch: notReady }).postRecord({})).toBe(false)
  expect(await createSls().postRecord({})).toBe(false)
  // Still the one warning from the 500: timeouts, aborts and failed connections are not logged.
  expect(warnings).toHaveLength(1)
})

test('at most a hundred requests wait for a service that does not answer', async () => {
  // The promise never settles, so no place is given back: of 150 records, 100 reach `fetch` and
  // the other 50 are dropped, not queued.
  const hang = vi.fn<Fetch>(() => new Promise(() => {}))
  const sls = connect('http://127.0.0.1:1/', { fetch: hang })
  for (let i = 0; i < 150; i++) sls.log({ i })
  expect(hang).toHaveBeenCalledTimes(100)
})

test('what is written before the application is ready is sent once it is', async () => {
  const bodies: string[] = []
  const endpoint = await startService(async (request, response) => {
    bodies.push(await text(request))
    response.end()
  })
  const app = application(false)
  const sls = connect(endpoint, { app })
  expect(sls.logPending({ action: 'early' })).not.toBe('')
  // The pending record was built before this call, so the new `uid` must not show up in it.
  sls.setBaseData({ uid: 'later' })
  const flushed = sls.flushPendingWhenReady()
  app.becomeReady()
  expect(await flushed).toEqual({ sent: 1, remaining: 0 })
  expect(bodies[0]).toContain('"action":"early"')
  expect(bodies[0]).not.toContain('later')

  // The application is ready now, so `logPending` starts a flush itself. The explicit call below
  // joins that flush instead of sending the record again, which is why there are two bodies and
  // not three.
  sls.logPending({ action: 'at once' })
  await sls.flushPending()
  expect(bodies).toHaveLength(2)
  // An emptied outbox is deleted along with its temporary file, not left behind with no content.
  expect(fs.readdirSync(path.join(stateDir, 'desktop'))).toEqual([])
})

test('what is written while an earlier record is on its way follows it, once', async () => {
  const actions: string[] = []
  const endpoint = await startService(async (request, response) => {
    actions.push(JSON.parse(await text(request)).__logs__[0].action)
    response.end()
  })
  const sls = connect(endpoint)
  // The flush started for `first` has already read the file when the other two are added. Their
  // flushes wait for it to end and then read the file again; the ids remembered as delivered keep
  // a record from going out twice.
  for (const action of ['first', 'second', 'third']) sls.logPending({ action })
  await sls.flushPending()
  expect(actions).toEqual(['first', 'second', 'third'])
})

test('what cannot be sent yet stays in the outbox', async () => {
  expect(createSls().logPending({ action: 'command' })).not.toBe('')
  // Without an application the result is zero without a look at the file, although the record
  // written above is still in it.
  expect(await createSls().flushPendingWhenReady()).toEqual({ sent: 0, remaining: 0 })

  const app = { ...application(false), whenReady: () => Promise.reject(new Error('quit')) }
  const sls = connect('http://127.0.0.1:1/', { app })
  // The waiting fails, so nothing is sent and the entries in the file are counted: the one that
  // the first instance wrote.
  expect(await sls.flushPendingWhenReady()).toEqual({ sent: 0, remaining: 1 })
  // This call doesn't wait for readiness. It tries to send, fails, and leaves the entry where it
  // is.
  expect(await sls.flushPending()).toEqual({ sent: 0, remaining: 1 })
})

test('only the running client empties the outbox, also after a shorter process has written to it', async () => {
  const actions: string[] = []
  const endpoint = await startService(async (request, response) => {
    actions.push(JSON.parse(await text(request)).__logs__[0].action)
    response.end()
  })
  const later = connect(endpoint, {
    app: { ...application(), hasSingleInstanceLock: () => false },
  })
  // Ready but without the lock: the record is written, and the flush that follows returns without
  // sending.
  later.logPending({ action: 'launch' })
  expect(await later.flushPendingWhenReady()).toEqual({ sent: 0, remaining: 1 })
  // A second instance that holds the lock finds the entry in the shared file and sends it.
  expect(await connect(endpoint).flushPending()).toEqual({ sent: 1, remaining: 0 })
  expect(actions).toEqual(['launch'])
})

test('the capture file takes the place of the service', async () => {
  const file = path.join(stateDir, 'captured')
  vi.stubEnv('ORVODESK_DESKTOP_SLS_CAPTURE_FILE', file)
  const fetch = vi.fn<Fetch>()
  const sls = connect('http://127.0.0.1:1/', { fetch })
  expect(await sls.postRecord({ n: '1' })).toBe(true)
  sls.logWhenDebug({ action: 'quiet' })
  // Both variables are read at each call, so they take effect on an instance that already exists.
  vi.stubEnv('DIZEVOZO_LOG_LEVEL', 'debug')
  sls.logWhenDebug({ action: 'verbose' })
  sls.logPending({ action: 'pending' })
  expect(await sls.flushPending()).toEqual({ sent: 1, remaining: 0 })

  const lines = fs.readFileSync(file, 'utf8').trimEnd().split('\n')
  // The first line comes from the bare `{ n: '1' }`, which was posted as it is and has no action;
  // `quiet` is absent.
  expect(lines.map(line => JSON.parse(line).action)).toEqual([undefined, 'verbose', 'pending'])
  expect(fetch).not.toHaveBeenCalled()
  // Appending creates a missing file but not its folder, so the write fails and the record counts
  // as not taken.
  vi.stubEnv('ORVODESK_DESKTOP_SLS_CAPTURE_FILE', path.join(stateDir, 'missing', 'file'))
  expect(await sls.postRecord({})).toBe(false)
})
