/** What a floating page may ask the main window to show: a conversation, perhaps with a preview, or a trusted address. */
import { isAllowedUrl } from '../../bridge/trusted-hosts'
import { type Fields, isRecord } from '../../lib/values'
import type { OpenMainTarget, SessionPreview } from '../records'

const TARGET_KEYS = ['url', 'sessionId', 'sessionKey', 'preview']
const PREVIEW_KEYS = ['href', 'name', 'runId', 'sessionId', 'desktopLocalPath', 'userAttachment']
/**
 * Matches '/a', 'C:\a', 'c:/a' and '\\host', but not 'C:a', which is relative to a drive.
 */
const LOCAL_PATH = /^(\/|[a-z]:[\\/]|\\\\)/i

export function validSessionTarget(target: unknown): target is OpenMainTarget {
  if (target === null) return true
  if (!hasOnly(target, TARGET_KEYS)) return false
  // The mere presence of url decides the branch: an empty one is refused even beside valid session
  // ids.
  if (Object.hasOwn(target, 'url')) return isText(target.url, 8192) && isAllowedUrl(target.url)
  const { sessionId, sessionKey, preview } = target
  return (
    isText(sessionId, 512) &&
    isText(sessionKey, 512) &&
    (preview === undefined || validPreview(preview))
  )
}

export function validPreview(preview: unknown): preview is SessionPreview {
  if (!hasOnly(preview, PREVIEW_KEYS) || !isText(preview.href, 8192)) return false
  const { href, name, runId, sessionId, desktopLocalPath, userAttachment } = preview
  // Tested before any parsing, because a URL parser would take the drive letter of 'C:\a.pdf' for
  // a scheme.
  const isLocal = LOCAL_PATH.test(href)
  // An address that does not parse gives null, hence '' and a refusal. A desktopLocalPath must
  // repeat a local href exactly.
  return (
    (isLocal || /^https?:$/.test(URL.parse(href)?.protocol ?? '')) &&
    [name, runId, sessionId].every(text => text === undefined || isText(text, 1024)) &&
    (desktopLocalPath === undefined || (isLocal && desktopLocalPath === href)) &&
    (userAttachment === undefined || typeof userAttachment === 'boolean')
  )
}

/**
 * An empty object passes, so callers must check the required fields themselves.
 */
function hasOnly(value: unknown, keys: string[]): value is Fields {
  return isRecord(value) && Object.keys(value).every(key => keys.includes(key))
}

/**
 * The limit applies to the untrimmed text.
 */
function isText(value: unknown, limit: number): value is string {
  return typeof value === 'string' && value.trim() !== '' && value.length <= limit
}
