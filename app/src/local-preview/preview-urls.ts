/** The addresses of local previews, which exist only inside the client, and of the viewer that shows their PDFs. */

/** Lies under a top-level domain that never resolves. Each preview has its own host below this one. */
const LOCAL_PREVIEW_BASE_HOST = 'orvo-local-preview.invalid'
export const FRAME_GATE_URLS = [
  `https://${LOCAL_PREVIEW_BASE_HOST}/*`,
  `https://*.${LOCAL_PREVIEW_BASE_HOST}/*`,
]
/** Chromium's own PDF viewer is an extension with this fixed id. */
export const BUILTIN_PDF_VIEWER_ID = 'mhjfbmdgcfjbbpaeojofohoefgiehjai'

const TOKEN = /^[0-9a-f]{32,64}$/
const MAX_ROUTE_LENGTH = 8192

/** Malformed and expired previews count as well: none of them may be treated like an address of the web. */
export function isLocalPreviewRequestUrl(text: string | null | undefined): boolean {
  const labels =
    URL.parse(text ?? '')
      ?.hostname.toLowerCase()
      .split('.') ?? []
  while (labels.at(-1) === '') labels.pop() // trailing dots name the same host
  return labels.slice(-2).join('.') === LOCAL_PREVIEW_BASE_HOST
}

export function buildPreviewUrl(token: string, route: string, revision: number): string {
  const encoded = route.split('/').map(encodeURIComponent).join('/')
  return `https://${token}.${LOCAL_PREVIEW_BASE_HOST}/${encoded}?revision=${revision}`
}

/** Only an address in the very form in which previews are issued. */
export function parseLocalPreviewRequestUrl(text = ''): { url: URL; token: string } | undefined {
  const url = URL.parse(text)
  if (url?.protocol !== 'https:' || url.username || url.password || url.port) return
  const [token = '', ...rest] = url.hostname.split('.')
  if (TOKEN.test(token) && rest.join('.') === LOCAL_PREVIEW_BASE_HOST) return { url, token }
}

/** The names that an address asks for below a preview's folder. Undefined when one of them could lead out of it. */
export function decodeRequestSegments({ pathname }: URL): string[] | undefined {
  if (pathname.length > MAX_ROUTE_LENGTH || !pathname.startsWith('/')) return
  const segments = percentDecoded(pathname)?.slice(1).split('/')
  return segments?.every(isPlainSegment) ? segments : undefined
}

/** A colon would name a drive or an alternate data stream on Windows. */
export function isPlainSegment(segment: string): boolean {
  return !['', '.', '..'].includes(segment) && !/[:\\\0]/.test(segment)
}

/** Undefined for a malformed escape. */
export function percentDecoded(text: string): string | undefined {
  try {
    return decodeURIComponent(text)
  } catch {
    return undefined
  }
}

export function isBuiltinPdfViewerUrl(text: string | null | undefined): boolean {
  const url = URL.parse(text ?? '')
  if (url?.protocol !== 'chrome-extension:' || url.hostname !== BUILTIN_PDF_VIEWER_ID) return false
  return !url.username && !url.password && !url.port
}
