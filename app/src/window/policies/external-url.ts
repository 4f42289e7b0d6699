/** Which links of pages that are not the workspace's own may reach the system's browser. */
import { isLocalPreviewRequestUrl } from '../../local-preview/preview-urls'

const MAX_LENGTH = 16_384

/** The normalised address, or null for what is not to be opened. */
export function resolveExternalPopupUrl(value: unknown): string | null {
  if (typeof value !== 'string' || value.length > MAX_LENGTH) return null
  const url = URL.parse(value)
  if (!url || !['http:', 'https:'].includes(url.protocol)) return null
  if (url.username || url.password || isLocalPreviewRequestUrl(url.href)) return null
  return url.href
}
