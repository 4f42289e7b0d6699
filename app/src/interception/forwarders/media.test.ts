import { expect, test } from 'vitest'
import { clampMediaRange, createStreamingMediaForwarder } from './media'
import { playUpstream } from './upstream.fixture'

test.each([
  ['bytes=0-', 'bytes=0-2097151'],
  [' BYTES=100- ', 'bytes=100-2097251'],
  ['bytes=0-499', 'bytes=0-499'],
  ['bytes=-500', 'bytes=-500'],
  ['bytes=0-1,5-', 'bytes=0-1,5-'],
])('"%s" goes upstream as "%s"', (asked, sent) => expect(clampMediaRange(asked)).toBe(sent))

const STORED = {
  'content-type': 'binary/octet-stream',
  'content-length': '2',
  'content-disposition': 'attachment',
}

test.each([
  ['a.WEBM', STORED, { 'content-type': 'video/webm', 'content-length': '2' }],
  ['a.m3u8', {}, { 'content-type': 'video/mp4' }],
  ['a.webm', { 'content-type': 'audio/mpeg' }, { 'content-type': 'audio/mpeg' }],
  ['a.webm', { ...STORED, 'content-encoding': 'gzip' }, { ...STORED, 'content-length': undefined }],
])('%s with %j', async (name, headers, expected) => {
  const { send, sent, reporting } = playUpstream({ status: 206, headers, body: 'ab' })
  const request = {
    url: `https://a.test/${name}?a.mp3`,
    method: 'GET',
    headers: { range: 'bytes=0-1', cookie: 'Q=1' },
  }
  const answer = await createStreamingMediaForwarder(send, reporting)(request)
  expect(answer).toEqual({ status: 206, headers: expected, body: Buffer.from('ab') })
  expect(sent[0]!.headers).toEqual({ range: 'bytes=0-1' })
})

test('an endless stream is handed on as it arrives, and ends with the page', async () => {
  const { send, sent, reporting } = playUpstream({ body: Buffer.alloc(3e6), staysOpen: true })
  const request = { url: 'https://a.test/live.mp3', method: 'GET', headers: { range: 'bytes=0-' } }
  const page = new AbortController()
  const { body } = await createStreamingMediaForwarder(
    send,
    reporting,
  )({
    ...request,
    signal: page.signal,
  })
  const reader = (body as ReadableStream<Uint8Array>).getReader()
  expect((await reader.read()).value).toHaveLength(3e6)
  page.abort()
  await expect(reader.read()).rejects.toThrow('aborted')
  expect(sent[0]!.isAborted).toBe(true)
})
