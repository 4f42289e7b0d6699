/** The card of a shared result, which the page puts into its input box. Checked at the launch, and again beside the page. */
import { deployment } from '../../foundation/deployment'
import { codedError } from '../../lib/coded-error'
import { isRecord, textOf } from '../../lib/values'

const SHARE_OPEN_SOURCE = 'share_file'
export const SHARE_ID_PATTERN = /^[tp][a-z0-9]{20}$/
const MAX_TITLE_LENGTH = 200
const MAX_URL_LENGTH = 2048
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is refused
const CONTROL_CHARACTER = /[\u0000-\u001f\u007f]/

export interface ShareOpenPayload {
  shareId: string
  title: string
  url: string
  source: typeof SHARE_OPEN_SOURCE
}

/** Throws the code of the first rule that the value breaks. The card's address is rebuilt, never passed on. */
export function normalizeShareOpenPayload(value: unknown): ShareOpenPayload {
  if (!isRecord(value)) throw codedError('INVALID_PAYLOAD')
  const field = (name: keyof ShareOpenPayload) => textOf(value[name]).trim()
  const [shareId, title] = [field('shareId'), field('title')]
  if (!SHARE_ID_PATTERN.test(shareId)) throw codedError('INVALID_SHARE_ID')
  if (!title || title.length > MAX_TITLE_LENGTH || CONTROL_CHARACTER.test(title))
    throw codedError('INVALID_TITLE')
  if (field('source') !== SHARE_OPEN_SOURCE) throw codedError('INVALID_SOURCE')
  const host = `${shareId}.${deployment().workHost}`
  checkShareUrl(field('url'), host)
  return { shareId, title, url: `https://${host}/`, source: SHARE_OPEN_SOURCE }
}

function checkShareUrl(text: string, host: string) {
  const url = text.length <= MAX_URL_LENGTH && URL.parse(text)
  if (!url) throw codedError('INVALID_SHARE_URL')
  const { protocol, pathname, port, username, password, search, hash } = url
  const hostname = url.hostname.toLowerCase()
  const isBareOrigin =
    protocol === 'https:' && pathname === '/' && !(port || username || password || search || hash)
  if (isBareOrigin && hostname.replace(/\.+$/, '') === host) return
  throw codedError(hostname === host ? 'INVALID_SHARE_URL' : 'SHARE_ID_MISMATCH')
}
