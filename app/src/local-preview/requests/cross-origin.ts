/** Who may have a preview's bytes. Chromium tests no CORS header of a response made in the client, so this refuses. */
import type { RequestHeaders } from '../../interception/forwarder'
import { refuse } from './responses'

export const ALLOWED_METHODS = ['GET', 'HEAD', 'OPTIONS']
const ALLOWED_PREFLIGHT_HEADERS = ['accept', 'content-type', 'range']
const DOCUMENT_DESTINATIONS = ['document', 'embed', 'frame', 'iframe', 'object']
/** What a sandboxed page, whose origin is "null", loads as its assets. */
const NULL_ORIGIN_STATIC_DESTINATIONS = [
  ...['audio', 'font', 'image', 'manifest'],
  ...['script', 'style', 'track', 'video'],
]
/** What `fetch` sends as its destination. The request gate has tied such a request to its frame already. */
const NO_DESTINATION = ['', 'empty']

/** The origin to name in the response, or the empty text for none. */
export function corsOriginForRequest(
  headers: RequestHeaders,
  { ownerOrigin, ownOrigin }: { ownerOrigin: string; ownOrigin: string },
): string {
  const { origin = '', referer = '' } = headers
  // Chromium's PDF viewer asks for ranges from the preview's own origin.
  if (origin === ownerOrigin || origin === ownOrigin) return origin
  const destination = headers['sec-fetch-dest']?.toLowerCase() ?? ''
  // A preview that loads itself again has no referrer. The request gate has tied it to a frame of the owner's.
  if (!origin && DOCUMENT_DESTINATIONS.includes(destination))
    return !referer || URL.parse(referer)?.origin === ownerOrigin ? '' : refuse(403)
  const isAsset = [...NULL_ORIGIN_STATIC_DESTINATIONS, ...NO_DESTINATION].includes(destination)
  return isAsset && (!origin || origin === 'null') ? origin : refuse(403)
}

/** What a preflight is granted. */
export function preflightHeaders(headers: RequestHeaders): Record<string, string> {
  const method = headers['access-control-request-method']?.toUpperCase() ?? ''
  const names = (headers['access-control-request-headers'] ?? '')
    .split(',')
    .map(name => name.trim().toLowerCase())
    .filter(Boolean)
  if (!['GET', 'HEAD'].includes(method)) refuse(403)
  if (!names.every(name => ALLOWED_PREFLIGHT_HEADERS.includes(name))) refuse(403)
  return {
    'Access-Control-Allow-Methods': ALLOWED_METHODS.join(', '),
    ...(names.length > 0 && { 'Access-Control-Allow-Headers': names.join(', ') }),
  }
}
