/** Reads the link by which the web page of a shared result opens it in the client. */
import { codedError } from '../../lib/coded-error'
import { type Intent, readIntent } from '../intent'
import { normalizeShareOpenPayload, type ShareOpenPayload } from './share-card'

const SHARE_OPEN_VERSION = '1'
const MAX_DEEPLINK_LENGTH = 4096
const KEYS = ['v', 'shareId', 'url', 'title', 'source']
/**
 * Consulted only for text that URL.parse rejects. The lookahead demands that the path ends there
 * or goes on with ? or #, so `/share?v=1` matches while `/shared` does not.
 */
const SHARE_LINK_START = /^orvodesk:\/\/router\/vude\/share(?![^?#])/i

export type ShareOpenIntent = Intent<{ payload: ShareOpenPayload }>

export function parseShareOpenLaunchIntent(argv: readonly string[]): ShareOpenIntent | undefined {
  // Refused links count too, so a good link beside a too long one gives MULTIPLE_SHARE_DEEPLINKS.
  const [intent, another] = argv.flatMap(argument => parseShareOpenDeeplink(argument) ?? [])
  return another ? { ok: false, error: 'MULTIPLE_SHARE_DEEPLINKS' } : intent
}

/** Undefined for anything that is no share link, such as another link of the scheme. */
export function parseShareOpenDeeplink(raw: string): ShareOpenIntent | undefined {
  const text = raw.trim()
  if (!/^orvodesk:/i.test(text)) return
  if (text.length > MAX_DEEPLINK_LENGTH) return { ok: false, error: 'DEEPLINK_TOO_LONG' }
  const url = URL.parse(text)
  if (!url)
    return SHARE_LINK_START.test(text) ? { ok: false, error: 'INVALID_DEEPLINK' } : undefined
  // URL leaves the host's case alone under a scheme it has no special rules for, so both parts are
  // lowered here.
  if (url.hostname.toLowerCase() !== 'router' || url.pathname.toLowerCase() !== '/vude/share')
    return
  return readIntent(() => ({ payload: readCard(url) }))
}

function readCard({ hash, searchParams: query }: URL): ShareOpenPayload {
  if (hash) throw codedError('INVALID_DEEPLINK')
  if ([...query.keys()].some(key => !KEYS.includes(key)))
    throw codedError('UNSUPPORTED_QUERY_FIELD')
  // Object.fromEntries below would silently keep the last of two equal keys, so each key has to
  // occur exactly once. An empty value passes here.
  if (KEYS.some(key => query.getAll(key).length !== 1)) throw codedError('INVALID_QUERY_FIELD')
  if (query.get('v') !== SHARE_OPEN_VERSION) throw codedError('UNSUPPORTED_VERSION')
  return normalizeShareOpenPayload(Object.fromEntries(query))
}
