/** What other programs put on the client's command line, and what the sample page makes of it. */
import { createHash, randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { sampleDevice } from '../sandbox/samples.ts'
import type { Page } from './harness/pages.ts'

export const DRAFT = { actionKey: 'direct_zento_work_query', query: '', autoSend: false }
/** Only the page of a desktop device gets anything. */
export const devices = [sampleDevice({ id: 'ab'.repeat(16), type: 4 })]
export const PROXY_ENVELOPE = '{"method":"GetDeviceData","param1":"","params2":""}'

const base64 = (value: object) => Buffer.from(JSON.stringify(value)).toString('base64')

export function shareCard(title: string) {
  const shareId = `t${'a1'.repeat(10)}`
  return { shareId, title, url: `https://${shareId}.work.orvodesk.test/`, source: 'share_file' }
}

export const shareLink = (title: string) =>
  `orvodesk://router/vude/share?${new URLSearchParams({ v: '1', ...shareCard(title) })}`

export const systemShareLink = (query: Record<string, string>) =>
  `orvodesk://router/system-share?${new URLSearchParams(query)}`

export const systemShareArguments = (entry: string, fields: object) => [
  ...['--launch-intent', 'system-share', '--system-share-entry', entry],
  ...['--system-share-payload', base64({ ...DRAFT, ...fields })],
]

export const attachArguments = (payload: object) => [
  ...['--launch-intent', 'file-attach'],
  ...['--file-attach-payload', base64(payload)],
]

export function grantRequest(paths: string[]) {
  const requestId = randomUUID()
  const payload = base64({ requestId, paths })
  return {
    requestId,
    args: ['--launch-intent=grant-local-files', '--grant-files-payload', payload],
  }
}

/** Writes the file, and returns what the page should say of it. */
export function sampleFile(file: string, content: string | Buffer) {
  fs.mkdirSync(path.dirname(file), { recursive: true })
  fs.writeFileSync(file, content)
  return { path: file, name: path.basename(file), sha256: sha256(content) }
}

export const sha256 = (content: string | Buffer) =>
  createHash('sha256').update(content).digest('hex')

/** Waits for that many deliveries, and takes all that the page's present document has got since the last call. */
export const takeReceived = (page: Page, count: number) =>
  page.waitFor(`sample.received.length >= ${count} && sample.received.splice(0)`) as Promise<
    { deliveryId: string; query?: string; title?: string; files?: object[] }[]
  >
