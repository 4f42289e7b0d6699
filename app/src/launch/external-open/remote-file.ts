/** Which links the client downloads itself, and under which name it keeps the copy. */
import path from 'node:path'
import { codedError } from '../../lib/coded-error'

const MAX_NAME_BYTES = 200
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is refused
const HTTPS_LINK = /^https:\/\/[^\u0000-\u0020\u007f\\]*$/i
/** What Windows cannot store; refused on every system. */
const UNSAFE_NAME =
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is refused
  /^$|[<>:"/\\|?*\u0000-\u001f\u007f]|[. ]$|^(con|prn|aux|nul|com[1-9]|lpt[1-9])(\.|$)/i

/** Whether an input is meant as a link, of whatever scheme, and not as a path. */
export function isRemoteFileInput(value: unknown): value is string {
  return typeof value === 'string' && /^[a-z][a-z\d+.-]*:\/\//i.test(value)
}

export function isHttpsFileUrl(value: unknown): value is string {
  const url = typeof value === 'string' && HTTPS_LINK.test(value) ? URL.parse(value) : null
  return !!url?.hostname && !url.username && !url.password
}

export interface NameSources {
  disposition: string
  /** The link after all redirects, and the one first given. */
  finalUrl: string
  firstUrl: string
}

/** Throws INVALID_FILENAME, or UNSUPPORTED_TYPE unless the extension is a key of `formats`. */
export function chooseFileName(sources: NameSources, formats: object): string {
  const name = offeredName(sources)
  if (UNSAFE_NAME.test(name) || Buffer.byteLength(name) > MAX_NAME_BYTES)
    throw codedError('INVALID_FILENAME')
  if (!Object.hasOwn(formats, extensionOf(name))) throw codedError('UNSUPPORTED_TYPE')
  return name
}

function offeredName({ disposition, finalUrl, firstUrl }: NameSources): string {
  const extended = parameterOf(disposition, 'filename\\*')
  if (extended !== undefined) return decode(/^utf-8'[^']*'(.*)$/is.exec(extended)?.[1] ?? '')
  const plain = parameterOf(disposition, 'filename')
  if (plain !== undefined) return plain
  const name = lastSegment(finalUrl)
  return extensionOf(name) ? name : lastSegment(firstUrl)
}

function parameterOf(header: string, namePattern: string): string | undefined {
  const [, quoted, bare] =
    new RegExp(`(?:^|;)\\s*${namePattern}\\s*=\\s*(?:"([^"]*)"|([^;]*))`, 'i').exec(header) ?? []
  return (quoted ?? bare)?.trim()
}

function lastSegment(url: string): string {
  return decode(new URL(url).pathname.split('/').at(-1)!)
}

function decode(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    throw codedError('INVALID_FILENAME')
  }
}

function extensionOf(name: string): string {
  return path.posix.extname(name).slice(1).toLowerCase()
}
