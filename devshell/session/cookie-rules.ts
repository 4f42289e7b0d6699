/** What a cookie means on the wire, and how Electron describes it. The store itself is Chromium's. */
import type { Cookie, CookiesGetFilter, CookiesSetDetails } from 'electron'

/** As the DevTools protocol writes it. */
export interface StoredCookie {
  name: string
  value: string
  /** With a leading dot when it also counts for subdomains. */
  domain: string
  path: string
  /** Seconds since 1970; -1 for a cookie that ends with the session. */
  expires: number
  httpOnly: boolean
  secure: boolean
  sameSite?: 'Strict' | 'Lax' | 'None'
}

const SAME_SITE = { Strict: 'strict', Lax: 'lax', None: 'no_restriction' } as const
const SAME_SITE_STORED = { strict: 'Strict', lax: 'Lax', no_restriction: 'None' } as const

export function toShellCookie(cookie: StoredCookie): Cookie {
  const session = cookie.expires < 0
  return {
    name: cookie.name,
    value: cookie.value,
    domain: cookie.domain,
    hostOnly: !cookie.domain.startsWith('.'),
    path: cookie.path,
    secure: cookie.secure,
    httpOnly: cookie.httpOnly,
    session,
    ...(session ? {} : { expirationDate: cookie.expires }),
    sameSite: cookie.sameSite ? SAME_SITE[cookie.sameSite] : 'unspecified',
  }
}

export function fromDetails(details: CookiesSetDetails): StoredCookie {
  const { sameSite = 'lax' } = details
  return {
    name: details.name ?? '',
    value: details.value ?? '',
    domain: domainFor(new URL(details.url), details.domain),
    path: details.path || '/',
    expires: details.expirationDate ?? -1,
    httpOnly: details.httpOnly ?? false,
    secure: details.secure ?? sameSite === 'no_restriction',
    ...(sameSite === 'unspecified' ? {} : { sameSite: SAME_SITE_STORED[sameSite] }),
  }
}

/** Reads one Set-Cookie header; undefined when the address may not set such a cookie. */
export function fromHeader(url: URL, header: string): StoredCookie | undefined {
  const [pair = '', ...attributes] = header.split(';').map(part => part.trim())
  const given = new Map(
    attributes.map(text => {
      const [name, value = ''] = splitOnce(text)
      return [name.toLowerCase(), value]
    }),
  )
  const [name, value] = pair.includes('=') ? splitOnce(pair) : ['', pair]
  const sameSite = (['Strict', 'Lax', 'None'] as const).find(
    known => known.toLowerCase() === given.get('samesite')?.toLowerCase(),
  )
  const directory = url.pathname.slice(0, url.pathname.lastIndexOf('/')) || '/'
  try {
    return {
      name: name!,
      value: value!,
      domain: domainFor(url, given.get('domain')),
      path: given.get('path')?.startsWith('/') ? given.get('path')! : directory,
      expires: expiryOf(given.get('max-age'), given.get('expires')),
      httpOnly: given.has('httponly'),
      secure: given.has('secure'),
      ...(sameSite && { sameSite }),
    }
  } catch {
    return undefined // a foreign domain: browsers pass over such a cookie
  }
}

export function isSentTo(url: URL, cookie: StoredCookie): boolean {
  const { pathname, hostname, protocol } = url
  const folder = cookie.path.endsWith('/') ? cookie.path : `${cookie.path}/`
  const isSecure = protocol === 'https:' || ['localhost', '127.0.0.1'].includes(hostname)
  return (
    countsFor(hostname, cookie) && `${pathname}/`.startsWith(folder) && (isSecure || !cookie.secure)
  )
}

function countsFor(host: string, { domain }: StoredCookie): boolean {
  return domain.startsWith('.') ? isWithin(host, domain) : host === domain
}

/** Whether a page of that origin asks another site. The last two labels will do for hosts of samples and tests. */
export function isCrossSite({ hostname }: URL, origin?: string): boolean {
  const siteOf = (host = '') => host.split('.').slice(-2).join('.')
  return origin !== undefined && siteOf(URL.parse(origin)?.hostname) !== siteOf(hostname)
}

export function matches(filter: CookiesGetFilter, cookie: StoredCookie): boolean {
  const shown = toShellCookie(cookie)
  return (
    (!filter.url || isSentTo(new URL(filter.url), cookie)) &&
    // Without the cookies of its subdomains, whatever Electron's documentation says.
    (!filter.domain || countsFor(filter.domain, cookie)) &&
    (['name', 'path', 'secure', 'session', 'httpOnly'] as const).every(
      key => filter[key] === undefined || filter[key] === shown[key],
    )
  )
}

function domainFor(url: URL, domain?: string): string {
  if (!domain) return url.hostname
  const name = domain.replace(/^\./, '').toLowerCase()
  if (!isWithin(url.hostname, name))
    throw new Error(`Failed to set cookie - ${url.hostname} may not set one for ${domain}`)
  return /^[\d.]+$/.test(name) ? name : `.${name}` // an address has no subdomains
}

function isWithin(host: string, domain: string): boolean {
  return `.${host.replace(/^\./, '')}`.endsWith(`.${domain.replace(/^\./, '')}`)
}

function expiryOf(maxAge?: string, expires?: string): number {
  if (maxAge && /^-?\d+$/.test(maxAge)) return Math.max(1, Date.now() / 1000 + Number(maxAge))
  const date = Date.parse(expires ?? '') / 1000
  return Number.isNaN(date) ? -1 : Math.max(1, date)
}

function splitOnce(text: string): [string, string?] {
  const at = text.indexOf('=')
  return at < 0 ? [text] : [text.slice(0, at).trim(), text.slice(at + 1).trim()]
}
