/** Where the login cookies lie in the browser's store, and how a cookie's scope is read and written. */
import type { Cookie, Cookies } from 'electron'
import { deployment } from '../../foundation/deployment'
import {
  ACCOUNT_COOKIE,
  isLoginCookieName,
  PROOF_COOKIE,
} from '../../foundation/login-cookie-names'

export type CookieStore = Pick<Cookies, 'get' | 'set' | 'remove' | 'flushStore'>

export interface AccountDomain {
  /** With its leading dot. */
  domain: string
  writeUrl: string
}

/** The account last: a failure half-way leaves an incomplete login, never one account beside another one's proof. */
export const WRITE_ORDER = [PROOF_COOKIE, ACCOUNT_COOKIE] as const

const { webDomain, workHost, makerDomains } = deployment()
/** The first two of the maker's domains share the product's accounts. */
const accountDomains = makerDomains.slice(0, 2)

/** The core gets every cookie of these domains. Of the login cookies, those of the first domain that has them count. */
export const COOKIE_DOMAINS = [webDomain, ...accountDomains].map(domain => `.${domain}`)

export const IMPORTED_BROWSER_COOKIE_DOMAINS = {
  primary: {
    domain: `.${webDomain}`,
    writeUrl: `https://${workHost}/`,
    verifyUrl: `https://${webDomain}/`,
  },
  additional: accountDomains.map(
    (domain): AccountDomain => ({ domain: `.${domain}`, writeUrl: `https://${domain}/` }),
  ),
}

export function normalizeCookieDomain(domain = ''): string {
  return domain.trim().toLowerCase().replace(/^\./, '')
}

/** A domain cookie of the product's apex domain, which every subdomain sees. */
export function isCanonical({ hostOnly, domain }: Pick<Cookie, 'hostOnly' | 'domain'>): boolean {
  return !hostOnly && normalizeCookieDomain(domain) === webDomain
}

/** The cookies of this name for the whole of the apex domain or of the work host. */
export function primaryScopes(cookies: Cookie[], name: string): Cookie[] {
  return scopesOf(cookies, name, [webDomain, workHost])
}

export function scopesOf(cookies: Cookie[], name: string, domains: string[]): Cookie[] {
  return cookies.filter(
    cookie =>
      cookie.name === name &&
      (cookie.path || '/') === '/' &&
      domains.includes(normalizeCookieDomain(cookie.domain)),
  )
}

/** The cookie after which copies on other domains are made: the apex domain's, else the first. */
export function leadingScope(scopes: Cookie[]): Cookie | undefined {
  return scopes.find(isCanonical) ?? scopes[0]
}

export function isPrimaryAuthCookie(cookie: Pick<Cookie, 'name' | 'domain'>): boolean {
  return isWithin(cookie, webDomain) && isLoginCookieName(cookie.name)
}

/**
 * Whether a cookie belongs to the domain or to one of its subdomains. `cookies.get({ domain })` leaves the subdomains
 * out, whatever Electron's documentation says: it returns what would be sent to the domain itself.
 */
export function isWithin({ domain }: Pick<Cookie, 'domain'>, apex: string): boolean {
  return `.${normalizeCookieDomain(domain)}`.endsWith(`.${normalizeCookieDomain(apex)}`)
}

/** For a write: a persistent login stays persistent, and a session cookie is not given a lifetime. */
export function remainingExpiry({ expirationDate = 0 }: Pick<Cookie, 'expirationDate'> = {}) {
  const isAhead = Number.isFinite(expirationDate) && expirationDate > Date.now() / 1000
  return isAhead ? { expirationDate } : {}
}

export function writeToAccountDomain(
  store: CookieStore,
  { domain, writeUrl }: AccountDomain,
  cookie: Pick<Cookie, 'name' | 'value' | 'expirationDate'>,
) {
  return store.set({
    url: writeUrl,
    name: cookie.name,
    value: cookie.value,
    domain,
    path: '/',
    secure: true,
    httpOnly: cookie.name === PROOF_COOKIE,
    sameSite: 'no_restriction',
    ...remainingExpiry(cookie),
  })
}
