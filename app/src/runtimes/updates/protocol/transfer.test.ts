/** The check request and the download, against a real server that misbehaves. */
import { createHash, randomBytes } from 'node:crypto'
import fs from 'node:fs'
import type http from 'node:http'
import path from 'node:path'
import { describe, expect, test } from 'vitest'
import { startHttpService } from '../../../lib/http-service.fixture'
import { scratchFolder } from '../../../lib/scratch-folder.fixture'
import { type DownloadOptions, downloadArchive } from './download'
import { buildUpgradeCheckUrl, requestJson, resolveUpgradeEndpoint } from './upgrade-check'

type Answer = http.RequestListener

const FILE = randomBytes(200_000)
const WHOLE = { size: FILE.length, md5: createHash('md5').update(FILE).digest('hex') }
const MIB = 1024 * 1024

const serve = async (answer: Answer) => `${await startHttpService(answer)}/0`

const send =
  (status: number, body: string | Buffer = '', headers = {}): Answer =>
  (_, response) =>
    response.writeHead(status, headers).end(body)

const redirects =
  (count: number, last: Answer): Answer =>
  (request, response) => {
    const hop = Number(request.url!.slice(1))
    ;(hop < count ? send(302, '', { location: `${hop + 1}` }) : last)(request, response)
  }

const ranged: Answer = (request, response) => {
  const start = Number(/\d+/.exec(request.headers.range ?? '')?.[0] ?? 0)
  const range = { 'content-range': `bytes ${start}-${FILE.length - 1}/${FILE.length}` }
  send(start ? 206 : 200, FILE.subarray(start), range)(request, response)
}

const stalled: Answer = (_, response) =>
  response.writeHead(200, { 'content-length': FILE.length }).write(FILE.subarray(0, 1000))

const cut: Answer = (request, response) => {
  stalled(request, response)
  response.socket!.end()
}

/** Without a length or chunks, only the connection's end marks the end of the body. */
const stalledWithoutLength: Answer = ({ socket }) => socket.write('HTTP/1.1 200 OK\r\n\r\nbegun')

describe('the check', () => {
  test.each([
    [' "https://a.test/base/?q#f" ', 'https://a.test/base/api/upgrade/check'],
    ['https://a.test/api/upgrade/check/?kept', 'https://a.test/api/upgrade/check/?kept'],
    ["''", 'https://update.orvodesk.test/api/upgrade/check'],
  ])('the base %j gives %s', (ORVODESK_UPDATE_URL, endpoint) => {
    expect(resolveUpgradeEndpoint({ env: { ORVODESK_UPDATE_URL } })).toBe(endpoint)
  })

  test('the query replaces that of the endpoint, and names only known apps', () => {
    const query = { currentVersion: '1.0.0', clientVersion: '2 0', platform: 'win32', arch: 'x64' }
    expect(buildUpgradeCheckUrl('https://a.test/c?old', { ...query, appName: 'node' })).toBe(
      'https://a.test/c?currentVersion=1.0.0&clientVersion=2+0&platform=win32&arch=x64&app_name=node',
    )
    expect(() => buildUpgradeCheckUrl('https://a.test', { ...query, appName: 'git' })).toThrow(
      'unsupported app_name: git',
    )
  })

  test('five redirects keep the headers, and 1 MiB with a byte-order mark is read', async () => {
    const echo: Answer = ({ headers }, response) =>
      response.end(`\uFEFF${JSON.stringify(headers.channel).padEnd(MIB - 3)}`)
    const url = await serve(redirects(5, echo))
    expect(await requestJson(url, { headers: { channel: 'beta' } })).toBe('beta')
  })

  test.each<[string, Answer]>([
    ['UPDATE_REDIRECT_LIMIT', redirects(6, send(200, '1'))],
    ['UPDATE_HTTP_FAILED', send(304)],
    ['UPDATE_RESPONSE_TOO_LARGE', send(200, '1'.padEnd(MIB + 1))],
    ['UPDATE_RESPONSE_INVALID', send(200, '<html>')],
    ['ECONNRESET', cut],
    ['UPDATE_REQUEST_TIMEOUT', () => {}],
  ])('fails with %s', async (code, answer) => {
    const timeoutMs = code.endsWith('TIMEOUT') ? 50 : 0
    await expect(requestJson(await serve(answer), { timeoutMs })).rejects.toMatchObject({ code })
  })
})

describe('the download', () => {
  const RESUME = { resume: true, expectedSize: FILE.length }
  const BEGUN = FILE.subarray(0, 70_000)

  async function download(answer: Answer, options: DownloadOptions, onDisk?: Buffer) {
    const file = path.join(scratchFolder(), 'file.partial')
    if (onDisk) fs.writeFileSync(file, onDisk)
    const outcome = await downloadArchive(await serve(answer), file, options).catch(e => e.code)
    return { outcome, left: fs.existsSync(file) ? fs.readFileSync(file) : null }
  }

  test.each<[string, Answer, DownloadOptions, Buffer?]>([
    ['after five redirects', redirects(5, ranged), { maxBytes: FILE.length }],
    ['continued, also after a redirect', redirects(1, ranged), RESUME, BEGUN],
    ['anew when the server ignores the range', send(200, FILE), RESUME, randomBytes(500)],
    ['anew over a file that is full already', ranged, RESUME, Buffer.alloc(FILE.length)],
  ])('gives the whole file %s', async (_, answer, options, onDisk) => {
    const { outcome, left } = await download(answer, options, onDisk)
    expect([outcome, left?.equals(FILE)]).toEqual([WHOLE, true])
  })

  test.each([undefined, BEGUN])('an endless file ends with its offered size (%#)', async onDisk => {
    const endless: Answer = (request, response) => {
      const range = { 'content-range': `bytes ${BEGUN.length}-` }
      response.writeHead(request.headers.range ? 206 : 200, range)
      const more = () => response.write(FILE, error => error || setImmediate(more))
      more()
    }
    const options = { resume: !!onDisk, expectedSize: BEGUN.length + 1000 }
    const { outcome, left } = await download(endless, options, onDisk)
    expect(outcome.size).toBeGreaterThan(options.expectedSize)
    expect(left!.length).toBeLessThanOrEqual(options.expectedSize)
  })

  test('progress counts the bytes of the earlier attempt', async () => {
    const reports: unknown[] = []
    const rest = FILE.subarray(0, -1)
    await download(ranged, { ...RESUME, onProgress: report => reports.push(report) }, rest)
    expect(reports).toEqual([{ transferred: FILE.length, total: FILE.length }])
  })

  const elsewhere = send(206, FILE.subarray(7), { 'content-range': 'bytes 700001-9/9' })
  const toHttps = send(302, '', { location: 'https://a.test/' })

  test.each<[string, Answer, DownloadOptions, Buffer | undefined, boolean]>([
    ['UPDATE_DOWNLOAD_HTTP_FAILED', elsewhere, RESUME, BEGUN, false],
    ['UPDATE_DOWNLOAD_HTTP_FAILED', send(416), RESUME, BEGUN, false],
    ['UPDATE_DOWNLOAD_TOO_LARGE', ranged, { ...RESUME, maxBytes: FILE.length - 1 }, BEGUN, true],
    ['UPDATE_DOWNLOAD_TOO_LARGE', ranged, { maxBytes: 10 }, undefined, false],
    ['UPDATE_DOWNLOAD_INTERRUPTED', cut, RESUME, undefined, true],
    ['ECONNRESET', cut, {}, undefined, false],
    ['UPDATE_DOWNLOAD_TIMEOUT', stalled, { timeoutMs: 100 }, undefined, false],
    ['UPDATE_DOWNLOAD_TIMEOUT', stalledWithoutLength, { timeoutMs: 100 }, undefined, false],
    ['UPDATE_REDIRECT_LIMIT', redirects(6, ranged), {}, undefined, false],
    ['UPDATE_URL_INVALID', toHttps, { allowedProtocols: ['http:'] }, undefined, false],
    ['UPDATE_DOWNLOAD_CANCELLED', ranged, { signal: AbortSignal.abort() }, undefined, false],
    ['EEXIST', ranged, {}, BEGUN, true],
  ])('fails with %s (case %#)', async (code, answer, options, onDisk, isKept) => {
    const { outcome, left } = await download(answer, options, onDisk)
    expect([outcome, left !== null]).toEqual([code, isKept])
    if (left) expect(left.equals(FILE.subarray(0, left.length))).toBe(true)
  })

  test.each([stalled, stalledWithoutLength])('can be cancelled on its way (%#)', async answer => {
    const controller = new AbortController()
    const options = { signal: controller.signal, onProgress: () => controller.abort() }
    const expected = { outcome: 'UPDATE_DOWNLOAD_CANCELLED', left: null }
    expect(await download(answer, options)).toEqual(expected)
  })
})
