/** The addresses of local previews, which exist only inside the client, and of the viewer that shows their PDFs. */

/** Lies under a top-level domain that never resolves. Each preview has its own host below this one. */
export const LOCAL_PREVIEW_BASE_HOST = 'orvo-local-preview.invalid'
/** Chromium's own PDF viewer is an extension with this fixed id. */
export const BUILTIN_PDF_VIEWER_ID = 'mhjfbmdgcfjbbpaeojofohoefgiehjai'

/** Malformed and expired previews count as well: none of them may be treated like an address of the web. */
export function isLocalPreviewRequestUrl(text: string | null | undefined): boolean {
  const labels =
    URL.parse(text ?? '')
      ?.hostname.toLowerCase()
      .split('.') ?? []
  while (labels.at(-1) === '') labels.pop() // trailing dots name the same host
  return labels.slice(-2).join('.') === LOCAL_PREVIEW_BASE_HOST
}

export function isBuiltinPdfViewerUrl(text: string | null | undefined): boolean {
  const url = URL.parse(text ?? '')
  if (url?.protocol !== 'chrome-extension:' || url.hostname !== BUILTIN_PDF_VIEWER_ID) return false
  return !url.username && !url.password && !url.port
}
