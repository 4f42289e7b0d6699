/** Reads what the system's share menu hands over: a link from a macOS share extension, or a Windows receiver's arguments. */
import { codedError, publicErrorCode } from '../../lib/coded-error'
import { optionValues } from '../../lib/command-line'
import { fieldsOf } from '../../lib/values'
import {
  DIRECT_FILE_ATTACH_ACTION_KEY,
  type FileAttachPayload,
  normalizePayload,
} from '../file-attach/payload'
import { type Intent, readIntent, readPayloadOption } from '../intent'
import { LAUNCH_INTENTS, OPTIONS } from '../options'
import { resolveShareZip } from './share-inbox'
import { fitsInputBox, getShareMenuItem, REFUSED_CHARACTER, type ShareMenuItem } from './share-menu'

/**
 * Counted in UTF-16 units over the whole link, escapes included: 32,768 pass and 32,769 do not.
 */
const MAX_SYSTEM_SHARE_URL_LENGTH = 32 * 1024
/**
 * The name must end there or be followed by `?` or `#`, so `/system-share/` and `/system-shares`
 * are no share links. Case is ignored only here: `SYSTEM-SHARE` counts as a share and is then
 * refused by `readQuery`, instead of going unnoticed.
 */
const LINK_START = /^orvodesk:\/\/router\/system-share(?![^?#])/i
/** The query keys of each version besides `v`: the first is required. */
const LINK_KEYS = new Map([
  ['1', ['text', 'entry']],
  ['2', ['id', 'entry']],
  ['3', ['error']],
])
const PAYLOAD_FIELDS = ['paths', 'query', 'actionKey', 'autoSend']

/** The user did share, but what was shared cannot be read. */
type FailedShare = { failed: true }
/** `entry` names the item of the share menu that the user chose, as links and arguments do. */
export type Share = { failed?: never; entry: ShareMenuItem['key']; payload: FileAttachPayload }
export type SystemShareIntent = Intent<Share | FailedShare>
/** A share with the prompt of its menu item in front. */
export type SystemShareResult = Intent<Omit<Share, 'entry'> | FailedShare>

/**
 * Gathers the shares in the arguments before judging them. None gives undefined, and a single one
 * is returned as it is, even when it is an error. Two give MULTIPLE_SYSTEM_SHARES whether or not
 * they can be read, so a broken link beside a good one is not passed over.
 */
export function parseSystemShareLaunchIntent(
  argv: readonly string[],
  platform: NodeJS.Platform,
): SystemShareIntent | undefined {
  const intents = argv.flatMap(argument => parseSystemShareUrl(argument) ?? [])
  const purposes = optionValues(argv, OPTIONS.launchIntent)
  if (platform === 'win32' && purposes.includes(LAUNCH_INTENTS.systemShare))
    intents.push(readIntent(() => readWindowsShare(argv)))
  return intents.length > 1 ? { ok: false, error: 'MULTIPLE_SYSTEM_SHARES' } : intents[0]
}

export function parseSystemShareUrl(
  link: string,
  { inboxRoot }: { inboxRoot?: string } = {},
): SystemShareIntent | undefined {
  // Undefined means that the text is no share link. From here on, a link that breaks a rule gives
  // an error instead.
  if (!isSystemShareLink(link)) return
  return readIntent((): Share | FailedShare => {
    const query = readQuery(link)
    if (query.get('v') === '3') {
      if (query.get('error') !== 'READ_FAILED') throw codedError('INVALID_URL')
      return { failed: true }
    }
    // Without an `entry` the key is undefined, and `getShareMenuItem` falls back to `send`. An
    // empty `entry=` is a value, so it gets no default and is refused.
    const [key, another] = query.getAll('entry')
    if (another !== undefined) throw codedError('INVALID_SHARE_ENTRY')
    const item = getShareMenuItem(key)
    // `hasKeysOfVersion` has made sure that `id` or `text` is there exactly once, which is what
    // both `!` rest on.
    return query.get('v') === '2'
      ? readFileShare(item, query.get('id')!, inboxRoot)
      : readTextShare(item, query.get('text')!.trim())
  })
}

export function isSystemShareLink(text: string): boolean {
  return LINK_START.test(text)
}

function readQuery(link: string): URLSearchParams {
  if (link.length > MAX_SYSTEM_SHARE_URL_LENGTH) throw codedError('URL_TOO_LARGE')
  const url = URL.parse(link)
  if (!url || url.hash || url.pathname !== '/system-share' || !hasKeysOfVersion(url.searchParams))
    throw codedError('INVALID_URL')
  try {
    decodeURIComponent(url.search) // the URL parser lets broken escapes pass
  } catch {
    throw codedError('INVALID_ENCODING')
  }
  return url.searchParams
}

function hasKeysOfVersion(query: URLSearchParams): boolean {
  const keys = LINK_KEYS.get(query.get('v') ?? '')
  // A repeated `entry` gets through here; `parseSystemShareUrl` refuses it with a code of its own.
  return (
    !!keys &&
    ['v', keys[0]!].every(key => query.getAll(key).length === 1) &&
    [...query.keys()].every(key => key === 'v' || keys.includes(key))
  )
}

function readFileShare(item: ShareMenuItem, id: string, inboxRoot?: string): Share | FailedShare {
  try {
    return draft(item, [resolveShareZip(id, item, inboxRoot)], '')
  } catch (error) {
    // Only a malformed id makes the link invalid. With a missing folder, a linked one or a file
    // that is no ZIP, the user still shared something, so the result is a failed share.
    if (publicErrorCode(error, '') === 'INVALID_SHARE_ID') throw error
    return { failed: true }
  }
}

function readTextShare(item: ShareMenuItem, text: string): Share {
  // The caller has trimmed the text, so a blank one arrives empty.
  if (!text || REFUSED_CHARACTER.test(text)) throw codedError('INVALID_TEXT')
  if (!fitsInputBox(text)) throw codedError('TEXT_TOO_LARGE')
  return draft(item, [], text)
}

function draft({ key }: ShareMenuItem, paths: string[], query: string): Share {
  const payload = { paths, actionKey: DIRECT_FILE_ATTACH_ACTION_KEY, query, autoSend: false }
  return { entry: key, payload }
}

function readWindowsShare(argv: readonly string[]): Share {
  // Any option of this family, known or not, gives the launch another purpose.
  const hasAttachOption = argv.some(argument => /^--file-attach(?![^-=])/.test(argument))
  if (hasAttachOption || optionValues(argv, OPTIONS.launchIntent).length > 1)
    throw codedError('INVALID_SYSTEM_SHARE_ARGUMENTS')
  const [key, another] = optionValues(argv, OPTIONS.systemShareEntry)
  if (!key || another) throw codedError('INVALID_SHARE_ENTRY')
  const entry = getShareMenuItem(key).key

  const value = readPayloadOption(argv, OPTIONS.systemSharePayload)
  // Normalizing comes first, so a bad path is reported before a wrong `autoSend`. The field names
  // are checked on the decoded value, the settings on the normalized payload.
  const payload = normalizePayload(value)
  const isDraft =
    Object.keys(fieldsOf(value)).every(field => PAYLOAD_FIELDS.includes(field)) &&
    payload.actionKey === DIRECT_FILE_ATTACH_ACTION_KEY &&
    payload.autoSend === false
  const hasContent = payload.paths.length > 0 || !!payload.query?.trim()
  if (!isDraft || !hasContent) throw codedError('INVALID_SYSTEM_SHARE_PAYLOAD')
  return { entry, payload }
}
