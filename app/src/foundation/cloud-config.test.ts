import { createHash } from 'node:crypto'
import http from 'node:http'
import type { AddressInfo } from 'node:net'
import type { net } from 'electron'
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { createCloudConfig } from './cloud-config'
import { deployment } from './deployment'

type Fetch = typeof net.fetch

let warnings: string[]
beforeEach(() => {
  warnings = []
  vi.spyOn(console, 'log').mockImplementation(() => {})
  vi.spyOn(console, 'warn').mockImplementation(line => void warnings.push(line))
  return () => vi.restoreAllMocks()
})

const cloudConfig = (fetch: Fetch | undefined) =>
  createCloudConfig({
    fetch,
    version: '3.35.0',
    platform: 'win32',
    shareEntries: [{ key: 'send' }, { key: 'organize' }, { key: 'image' }],
    getSharePrompt: (key, cloudValue) => cloudValue ?? `built-in ${key}`,
  })

/** The configuration of a service whose every bucket holds this map. */
const withMap = (map: unknown) =>
  cloudConfig(async input => {
    const key = new URL(String(input)).searchParams.get('key')!
    return Response.json({ code: 0, data: { [key]: { map } } })
  })

test('asks for one bucket with the cookies and a signed set of headers', async () => {
  const fetch = vi.fn<Fetch>(async () => Response.json({ code: 0, data: { some_key: {} } }))
  expect(await cloudConfig(fetch).fetchCloudConfig('some_key')).toEqual({ some_key: {} })

  const [url, init] = fetch.mock.lastCall!
  expect(url).toBe(`${deployment().apiBase}/api/config/cloud?appsource=bot&key=some_key`)
  expect(init).toMatchObject({ credentials: 'include' })
  const headers = init!.headers as Record<string, string>
  const md5 = (text: string) => createHash('md5').update(text).digest('hex')
  const signed = ['device-platform', 'timestamp', 'qv-ver', 'access-token', 'qv-ua']
  expect(headers).toMatchObject({
    'User-Agent': 'DizeVozoGateway/1.0',
    Referer: `${deployment().apiBase}/`,
    'qv-ua': md5('DizeVozoGateway/1.0'),
    'qv-token': md5(signed.map(name => headers[name]).join('')),
    vm_id: headers['access-token'],
    vude_device_os: 'win32',
    vude_device_version: '3.35.0',
  })
  expect(headers.timestamp).toMatch(/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\+08:00$/)
  expect(Math.abs(Date.parse(headers.timestamp!) - Date.now())).toBeLessThan(5000)
})

test.each<[string, Fetch | undefined]>([
  ['no network fetch key=k', undefined],
  [
    'http error key=k status=500',
    async () => Response.json({ code: 0, data: {} }, { status: 500 }),
  ],
  ['json parse failed key=k error=', async () => new Response('<html>')],
  ['bad envelope key=k code=null', async () => Response.json(null)],
  ['bad envelope key=k code=401', async () => Response.json({ code: 401, data: {} })],
  ['missing data key=k', async () => Response.json({ code: 0, data: 'text' })],
  ['request failed key=k error=offline', () => Promise.reject(new Error('offline'))],
])('answers null with the one warning "%s"', async (warning, fetch) => {
  expect(await cloudConfig(fetch).fetchCloudConfig('k')).toBeNull()
  expect(warnings).toEqual([expect.stringContaining(`[cloud-config] ${warning}`)])
})

test('gives up the rest of a refused answer, which would hold its connection', async () => {
  const fetch = vi.fn<Fetch>(async () => new Response('<html>', { status: 500 }))
  await cloudConfig(fetch).fetchCloudConfig('k')
  expect(fetch.mock.lastCall![1]!.signal!.aborted).toBe(true)
})

test.each<[string, (response: http.ServerResponse, waiting: () => void) => void]>([
  ['request failed', (_response, waiting) => waiting()],
  ['json parse failed', response => response.write('{')],
])('gives a stalled service 2500 ms in all, then warns "%s"', async (warning, stall) => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const waiting = Promise.withResolvers<void>()
  const server = http.createServer((_request, response) => stall(response, waiting.resolve))
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  const { port } = server.address() as AddressInfo
  try {
    const result = cloudConfig(async (_url, init) => {
      const response = await fetch(`http://127.0.0.1:${port}`, init)
      waiting.resolve()
      return response
    }).fetchCloudConfig('k')
    await waiting.promise
    vi.advanceTimersByTime(2500)
    expect(await result).toBeNull()
    expect(warnings).toEqual([expect.stringContaining(warning)])
  } finally {
    vi.useRealTimers()
    server.closeAllConnections()
    server.close()
  }
})

test.each([
  [900, 900_000],
  ['900', 900_000],
  [' 90abc', 90_000],
  ['1.5', 1000],
  [1.5, 3_600_000],
  [0, 3_600_000],
  [-5, 3_600_000],
  ['soon', 3_600_000],
  [{ value: 900 }, 3_600_000],
  [undefined, 3_600_000],
  [10_000_000, 2_147_483_647],
])('an update period of %o seconds is %i ms', async (upgrade_timeout, ms) => {
  expect(await withMap({ upgrade_timeout }).resolveOrvodeskUpgradeIntervalMs()).toBe(ms)
})

describe('the Windows file entry', () => {
  const resolve = (map: object) => withMap(map).resolveWindowsTarnEntryConfig()

  test('keeps the valid elements of each list, plain or wrapped', async () => {
    const issues = Array.from({ length: 25 }, (_, n) => ({ title: ` t${n} `, query: 'q' }))
    issues[2]!.title = 't'.repeat(65)
    expect(
      await resolve({
        file_parse_support_type: { value: '[".PDF", "docx", "pdf", "a b", 7]' },
        file_parse_quick_issue: JSON.stringify(issues),
        speed_ball_trigger: { value: ' mini_window ' },
      }),
    ).toEqual({
      enabled: true,
      allowedExtensions: ['pdf', 'docx'],
      quickIssues: issues
        .slice(0, 20)
        .filter((_, n) => n !== 2)
        .map(({ title }) => ({ title: title.trim(), query: 'q' })),
      speedBallTrigger: 'mini_window',
      smallWindowMode: '',
    })
  })

  test.each([undefined, '', '["a b"]', '{"0": "pdf"}'])(
    'stays off for the types %o',
    async types => {
      const map = { file_parse_support_type: types, file_parse_quick_issue: '[]' }
      expect(await resolve(map)).toBeNull()
    },
  )
})

test.each([
  [JSON.stringify({ enable: false, items: ['u1'] }), { restricted: false }],
  [
    { value: { enable: true, items: ['u1', ' u1 ', 42, 'a b', null] } },
    { restricted: true, allowedUids: ['u1', '42'] },
  ],
  [{ value: '{"enable":true,"items":["u2"]}' }, { restricted: true, allowedUids: ['u2'] }],
  [{ enable: true, items: [' ', 2 ** 60] }, null],
  [{ enable: 'false', items: ['u1'] }, null],
  [{ enable: true, items: 'u1' }, null],
  ['{', null],
  [undefined, null],
])('the inspector list %o means %o', async (inspector_whites, policy) => {
  expect(await withMap({ inspector_whites }).resolveWsInspectorAllowlist()).toEqual(policy)
})

test('each share entry has the cloud text, even a blank one, or its built-in prompt', async () => {
  const map = { send: 'note this', organize: { value: '' }, image: 7 }
  const prompts = { send: 'note this', organize: '', image: 'built-in image' }
  expect(await withMap(map).resolveSystemSharePrompts()).toEqual(prompts)
  expect(await withMap(['no map']).resolveSystemSharePrompts()).toMatchObject({
    send: 'built-in send',
  })
})
