/** The headers of a preview's responses. None is cached, and a failure tells the page nothing but its status. */
import type { InterceptedResponse } from '../../interception/forwarder'
import { codedError } from '../../lib/coded-error'
import { fieldsOf } from '../../lib/values'
import { extensionOf, mimeTypeForPath, SCRIPTED_EXTENSIONS } from '../capabilities/content-types'

type Headers = Record<string, string>

const PRIVATE_HEADERS = {
  'Cache-Control': 'no-store',
  Pragma: 'no-cache',
  'Referrer-Policy': 'no-referrer',
  'X-Content-Type-Options': 'nosniff',
  'X-DNS-Prefetch-Control': 'off',
}

/** A document runs with an opaque origin, loads only its own assets, and opens no connection, frame or worker. */
const CONTENT_SECURITY_POLICY = [
  "default-src 'none'",
  "base-uri 'none'",
  "object-src 'none'",
  "frame-src 'none'",
  "child-src 'none'",
  "worker-src 'none'",
  "form-action 'none'",
  "navigate-to 'self'",
  "script-src 'self' 'unsafe-inline'",
  "style-src 'self' 'unsafe-inline'",
  "img-src 'self' data: blob:",
  "media-src 'self' data: blob:",
  "font-src 'self' data:",
  "connect-src 'none'",
  "manifest-src 'none'",
  'sandbox allow-scripts',
  "webrtc 'block'",
]

/** The last one lets the page take the focus only while the user is in it: else it would get what he types beside it. */
const DENIED_FEATURES = [
  ...['accelerometer', 'camera', 'display-capture', 'geolocation', 'gyroscope', 'magnetometer'],
  ...['microphone', 'midi', 'payment', 'publickey-credentials-get', 'screen-wake-lock', 'serial'],
  ...['usb', 'web-share', 'xr-spatial-tracking', 'focus-without-user-activation'],
]

const DOCUMENT_HEADERS = {
  'Content-Security-Policy': CONTENT_SECURITY_POLICY.join('; '),
  'Permissions-Policy': DENIED_FEATURES.map(feature => `${feature}=()`).join(', '),
  // Any list refuses peer-to-peer connections, also in the frames that a page makes, where Chromium ignores the policy's
  // "webrtc". This one allows every address: the client decides on requests, and the page stays when it cancels a link.
  'Connection-Allowlist': '("*:*")',
}

export interface ByteRange {
  start: number
  /** Inclusive. */
  end: number
}

export function baseHeaders(corsOrigin: string): Headers {
  return { ...PRIVATE_HEADERS, 'Accept-Ranges': 'bytes', Vary: 'Origin', ...allow(corsOrigin) }
}

export function fileHeaders(route: string, size: number, range: ByteRange | undefined): Headers {
  return {
    'Content-Type': mimeTypeForPath(route),
    'Content-Length': String(range ? range.end - range.start + 1 : size),
    ...(range && { 'Content-Range': `bytes ${range.start}-${range.end}/${size}` }),
    ...(SCRIPTED_EXTENSIONS.includes(extensionOf(route)) && DOCUMENT_HEADERS),
  }
}

/** Ends the handling of a request with this status. */
export function refuse(status: number, headers: Headers = {}): never {
  throw codedError('PREVIEW_REFUSED', 'PREVIEW_REFUSED', errorResponse(status, headers))
}

export function refuseRange(size: number, corsOrigin: string): never {
  const headers = { 'Accept-Ranges': 'bytes', 'Content-Range': `bytes */${size}` }
  return refuse(416, { ...headers, ...allow(corsOrigin) })
}

/** The response that `refuse` has chosen; 500 for any other failure. */
export function responseToFailure(error: unknown): InterceptedResponse {
  const { code, detail } = fieldsOf(error)
  return code === 'PREVIEW_REFUSED' ? (detail as InterceptedResponse) : errorResponse(500)
}

/** Undefined when the range can't be satisfied. So is a list of ranges: it is not answered with the whole file. */
export function parseSingleRange(header: string, size: number): ByteRange | undefined {
  const [, first = '', last = ''] = /^bytes=(\d*)-(\d*)$/.exec(header.trim()) ?? []
  if (![first, last].every(digits => Number.isSafeInteger(Number(digits)))) return
  const start = first ? Number(first) : Math.max(0, size - Number(last))
  const end = first && last ? Math.min(Number(last), size - 1) : size - 1
  return start <= end ? { start, end } : undefined
}

function errorResponse(status: number, headers: Headers = {}): InterceptedResponse {
  return { status, headers: { ...PRIVATE_HEADERS, ...headers }, body: null }
}

function allow(corsOrigin: string): Headers {
  return corsOrigin ? { 'Access-Control-Allow-Origin': corsOrigin, Vary: 'Origin' } : {}
}
