/**
 * The signature headers that the workspace service checks on its account and device APIs.
 * The recipe has no key: whatever is signed travels in the same request. The main process and the
 * page-side scripts both use it.
 */
import { createHash, randomUUID } from 'node:crypto'

interface SignHeadersOptions {
  mid: string
  /** The user agent that the request will carry. */
  userAgent: string
  vmId?: string
  uuid?: string
  now?: Date
  hash?: (text: string) => string
}

const PLATFORM = 'Web'
const RECIPE_VERSION = '1.2'
const EIGHT_HOURS = 8 * 60 * 60 * 1000

export function buildSignHeaders({
  mid,
  userAgent,
  vmId = '',
  uuid = randomUUID(),
  now = new Date(),
  hash = md5,
}: SignHeadersOptions) {
  const timestamp = iso8601Plus8(now)
  const userAgentHash = hash(userAgent)
  return {
    'device-platform': PLATFORM,
    timestamp,
    'qv-ver': RECIPE_VERSION,
    'access-token': mid,
    'qv-ua': userAgentHash,
    'qv-token': hash(PLATFORM + timestamp + RECIPE_VERSION + mid + userAgentHash),
    vm_id: vmId,
    'func-ver': 1,
    'Content-Type': 'application/json',
    mid,
    sid: mid,
    'Auth-Token': '',
    'Request-Id': uuid,
  }
}

/** The wall-clock time at UTC+8 to the second, whatever the local time zone. */
export function iso8601Plus8(time = new Date()): string {
  return `${new Date(time.getTime() + EIGHT_HOURS).toISOString().slice(0, 19)}+08:00`
}

export function md5(value: unknown): string {
  return createHash('md5').update(String(value), 'utf8').digest('hex')
}
