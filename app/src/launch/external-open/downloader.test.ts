import { once } from 'node:events'
import fs from 'node:fs'
import https from 'node:https'
import type { AddressInfo } from 'node:net'
import path from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { createCertificate } from '../../../../sandbox/certificate'
import { scratchFolder } from '../../lib/scratch-folder.fixture'
import { downloadErrorMessage } from './download-errors'
import { createExternalOpenDownloader } from './downloader'

const LIMITS = { maxBytes: 10, formats: { pdf: true } }

/** The query says what to answer: `hops`, `status`, `body`, `then` (hang or break), and any header. */
const { key, cert } = createCertificate(['localhost'])
const server = https.createServer({ key, cert }, (request, response) => {
  const {
    hops,
    status = '200',
    body = 'content',
    then,
    ...headers
  } = Object.fromEntries(new URL(request.url!, 'https://a').searchParams)
  if (Number(hops) > 0)
    return response.writeHead(307, { location: `/next?hops=${Number(hops) - 1}` }).end()
  response.writeHead(Number(status), headers).write(body, () => {
    if (then === 'break') response.destroy()
    else if (then !== 'hang') response.end()
  })
})
beforeAll(() => once(server.listen(0, 'localhost'), 'listening'))
afterAll(() => void server.close())
const link = (rest: string) => `https://localhost/${rest}`
const named = (disposition: string) =>
  link(`a.pdf?content-disposition=${encodeURIComponent(disposition)}`)

function setUp(timeoutMs?: number) {
  const folder = scratchFolder()
  const downloader = createExternalOpenDownloader({
    getDirectory: () => folder,
    request: (url, options, onResponse) =>
      https.get(
        url,
        { ...options, ca: cert, port: (server.address() as AddressInfo).port },
        onResponse,
      ),
    timeoutMs,
  })
  return { folder, ...downloader }
}

test.each([
  [link('%E6%8A%A5%E5%91%8A.PDF?hops=5'), '报告.PDF'],
  [named(`attachment; filename="a.pdf"; FILENAME*=utf-8'zh'%E6%96%87.pdf`), '文.pdf'],
  [named('attachment; filename = "a;%20.pdf"'), 'a;%20.pdf'],
])('link %$ gives a copy named %s', async (url, name) => {
  const { download } = setUp()
  const [copy, second] = await Promise.all([download(url, LIMITS), download(url, LIMITS)])
  expect(fs.readdirSync(path.dirname(copy))).toEqual([name])
  expect(fs.readFileSync(copy, 'utf8')).toBe('content')
  expect(second).not.toBe(copy)
})

test.each([
  ['INVALID_URL', 'http://localhost/a.pdf'],
  ['INVALID_URL', 'https://user@localhost/a.pdf'],
  ['INVALID_URL', link('a b.pdf')],
  ['DOWNLOAD_REDIRECT', link('a.pdf?hops=6')],
  ['DOWNLOAD_REDIRECT', link('a.pdf?status=302&location=http://localhost/a.pdf')],
  ['DOWNLOAD_HTTP', link('a.pdf?status=206')],
  ['DOWNLOAD_NOT_FILE', link('a.pdf?content-type=Text/HTML;charset=utf-8')],
  ['DOWNLOAD_NOT_FILE', link('a.pdf?content-encoding=gzip')],
  ['FILE_TOO_LARGE', link('a.pdf?content-length=11&then=hang')],
  ['FILE_TOO_LARGE', link('a.pdf?body=12345678901&then=hang')],
  ['DOWNLOAD_FAILED', link('a.pdf?content-length=9&then=break')],
  ['DOWNLOAD_FAILED', link('a.pdf?body=')],
  ['INVALID_FILENAME', named(`filename=a.pdf; filename*=gbk''a.pdf`)],
  ['INVALID_FILENAME', link('..%2Fa.pdf')],
  ['INVALID_FILENAME', link('con.pdf')],
  ['INVALID_FILENAME', link(`${'a'.repeat(197)}.pdf`)],
  ['UNSUPPORTED_TYPE', link('a.constructor')],
])('%s leaves no file, case %$', async (code, url) => {
  const { download, folder } = setUp()
  await expect(download(url, LIMITS)).rejects.toThrow(code)
  expect(fs.readdirSync(folder)).toEqual([])
})

test('a stalled download ends at its time limit, or with the quit', async () => {
  await expect(setUp(100).download(link('a.pdf?then=hang'), LIMITS)).rejects.toThrow(
    'DOWNLOAD_TIMEOUT',
  )
  const { download, dispose, folder } = setUp()
  const outcome = download(link('a.pdf?then=hang'), LIMITS).catch(error => error.code)
  await expect.poll(() => fs.readdirSync(folder)).toHaveLength(1)
  await dispose()
  expect([fs.readdirSync(folder), await outcome]).toEqual([[], 'DOWNLOAD_CANCELLED'])
})

test('the user is told of the limit, but not of a download that was called off', () => {
  const messages = ['FILE_TOO_LARGE', 'DOWNLOAD_CANCELLED'].map(code =>
    downloadErrorMessage(code, 256 * 2 ** 20),
  )
  expect(messages).toEqual(['文件下载失败：文件大小超过 256 MiB 上限。', undefined])
})
