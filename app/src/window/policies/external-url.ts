/** Decides which links of pages outside the workspace may open in the system's browser. */
import { isLocalPreviewRequestUrl } from '../../local-preview/preview-urls'

const MAX_LENGTH = 16_384

/** Returns the normalised address, or null if it must not be opened. */
export function resolveExternalPopupUrl(value: unknown): string | null {
  if (typeof value !== 'string' || value.length > MAX_LENGTH) return null
  const url = URL.parse(value)
  if (!url || !['http:', 'https:'].includes(url.protocol)) return null
  if (url.username || url.password || isLocalPreviewRequestUrl(url.href)) return null
  return url.href
}
