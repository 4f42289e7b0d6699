/** Makes the headers of an upstream answer fit for the page. */
import { type ResponseHeaders, withoutHeaders } from '../forwarder'

/** The cookies are stored by then, and the body is decoded. */
const NEVER_PASSED_ON = ['set-cookie', 'content-encoding', 'transfer-encoding', 'connection']

export function filterResponseHeaders(
  headers: ResponseHeaders,
  { keepContentLength = false, stripContentDisposition = false } = {},
): ResponseHeaders {
  const kept = withoutHeaders(headers, [
    ...NEVER_PASSED_ON,
    ...(keepContentLength ? [] : ['content-length']),
    ...(stripContentDisposition ? ['content-disposition'] : []),
  ])
  return Object.fromEntries(
    Object.entries(kept).map(([name, value]) => [
      name,
      Array.isArray(value) ? value.map(sanitizeHeaderValue) : sanitizeHeaderValue(value),
    ]),
  )
}

/** A `Response` takes only Latin-1 in its headers, but servers put UTF-8 file names there. */
export function sanitizeHeaderValue(value: string): string {
  if (!/[\u0100-\uffff]/.test(value)) return value
  return value.toWellFormed().replace(/[\u0080-\uffff]+/g, encodeURIComponent)
}
