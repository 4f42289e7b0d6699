import type http from 'node:http'
import { text } from 'node:stream/consumers'
import { gunzipSync } from 'node:zlib'
import { expect, onTestFinished, test, vi } from 'vitest'
import { startHttpService } from '../../lib/http-service.fixture'
import type { Fetch } from '../../lib/timed-request'
import { deployment } from '../deployment'
import { PACKAGE_VERSION } from '../version'
import { createStatisticClient, normalizeMid, type StatisticClientOptions } from './statistics'

const MID = '0123456789abcdef0123456789abcdef'

const startService = async (answer: http.RequestListener) =>
  `${await startHttpService(answer)}/pstat/plog.php`

const connect = (options: StatisticClientOptions) =>
  createStatisticClient({ fetch: fetch as Fetch, platform: 'win32', m2: MID, ...options })

test('posts one event as compressed JSON in a form field that is not percent-encoded', async () => {
  const arrived = Promise.withResolvers<[http.IncomingMessage, string]>()
  const endpoint = await startService(async (request, response) => {
    arrived.resolve([request, await text(request)])
    response.end()
  })
  vi.stubEnv('TZ', 'Asia/Kathmandu') // UTC+5:45
  onTestFinished(() => void vi.unstubAllEnvs())
  const screen = { getPrimaryDisplay: () => ({ size: { width: 1920, height: 1080 } }) }
  const client = connect({ endpoint, osVersion: '10.0', screen: screen as Electron.Screen })
  client.setBaseData({
    m2: MID.toUpperCase().replace('89AB', '-89AB-'),
    channel: '',
    user_id: ' 7 ',
  })
  const segment = { mode: 'own', startup_ms: 12, process: 'x', action: 'x', user_id: 'x' }
  expect(client.report(' app_start ', segment)).toBe(true)

  const [request, body] = await arrived.promise
  expect(`${request.method} ${request.headers['content-type']}`).toBe(
    'POST application/x-www-form-urlencoded',
  )
  const [, content = ''] = /^p=cssdk&content=([A-Za-z0-9+/]+=*)$/.exec(body) ?? []
  const json = gunzipSync(Buffer.from(content, 'base64')).toString()
  const time = JSON.parse(json).header.ct
  expect(Math.abs(time - Date.now())).toBeLessThan(5000)
  expect(json).toBe(
    JSON.stringify({
      header: {
        vc: 1,
        ext: { tz: 5 },
        os: 'windows',
        ov: '10.0',
        m2: MID,
        ch: 'official',
        n: '欧沃desk本地版客户端',
        sc: '1920x1080',
        ct: time,
        pa: deployment().statisticsPackageId,
        la: 'zh',
        vn: PACKAGE_VERSION,
        k: deployment().statisticsAppKey,
        co: 'CN',
      },
      event: [
        {
          time,
          key: 'orvodesk_windows',
          acc: 1,
          seg: {
            mode: 'own',
            startup_ms: 12,
            process: 'desktop',
            action: 'app_start',
            user_id: '7',
          },
        },
      ],
    }),
  )
})

test.each<[string, StatisticClientOptions, string, object?]>([
  ['no network stack', { fetch: undefined }, 'a'],
  ['a platform without an event key', { platform: 'linux' }, 'a'],
  ['no device', { m2: ' - ' }, 'a'],
  ['a blank action', {}, '  '],
  ['a segment without JSON text', {}, 'a', { value: 1n }],
])('refuses %s', async (_, options, action, segment = {}) => {
  const fetch = vi.fn<Fetch>()
  expect(connect({ fetch, ...options }).report(action, { ...segment })).toBe(false)
  await new Promise(setImmediate)
  expect(fetch).not.toHaveBeenCalled()
})

test('refuses a ninth report until one of eight has ended, be it by the time limit', async () => {
  const endpoint = await startService((_request, response) => void response.write(' '))
  const hanging = await startService(() => {})
  for (const [url, timeoutMs] of [
    [endpoint, 20_000],
    [hanging, 100],
  ] as const) {
    const client = connect({ endpoint: url, timeoutMs })
    const reports = Array.from({ length: 9 }, () => client.report('a'))
    expect(reports).toEqual([...Array(8).fill(true), false])
    await vi.waitFor(() => expect(client.report('a')).toBe(true))
  }
})

test('a mid of another form is sent as its digest', () => {
  expect(normalizeMid('ABCD-EF0123456789')).toBe('342645b19f3f61e35077dc1ec0232ac7')
})
