/**
 * Keeps the tabs logged in exactly while the workspace is: copies the login cookies of the default session into the
 * tabs' own, and takes them out after a logout. No other cookie is touched.
 */
import { isDeepStrictEqual } from 'node:util'
import type { Cookie, Cookies } from 'electron'
import {
  IMPORTED_BROWSER_COOKIE_DOMAINS,
  normalizeCookieDomain,
  WRITE_ORDER,
} from '../core/cookies/cookie-domains'
import { hasLogin, isLoginCookieName } from '../foundation/login-cookie-names'
import { codedError } from '../lib/coded-error'

const DEBOUNCE_MS = 300
const { primary, additional } = IMPORTED_BROWSER_COOKIE_DOMAINS
const AUTH_DOMAINS = [primary, ...additional].map(({ domain }) => domain)

interface CookieMirrorOptions {
  sourceCookies: Cookies
  targetCookies: Cookies
  log: (line: string) => void
}

export function createEmbeddedBrowserAuthCookieSync({
  sourceCookies,
  targetCookies,
  log,
}: CookieMirrorOptions) {
  let running: Promise<void> | undefined
  let debounce: NodeJS.Timeout | undefined
  let revision = 0
  let isStarted = false
  let isDisposed = false

  return {
    sync,

    start() {
      if (isStarted || isDisposed) return
      isStarted = true
      sourceCookies.on('changed', onChanged)
      syncUnasked()
    },

    dispose() {
      isDisposed = true
      clearTimeout(debounce)
      sourceCookies.off('changed', onChanged)
    },
  }

  /** Resolves after a whole pass during which no login cookie has changed. */
  function sync(): Promise<void> {
    if (isDisposed) return Promise.reject(codedError('BROWSER_AUTH_COOKIE_SYNC_DISPOSED'))
    clearTimeout(debounce)
    running ??= run()
    return running
  }

  function syncUnasked() {
    sync().catch(() => {}) // it is logged, and the next change or navigation tries again
  }

  function onChanged(_event: unknown, cookie: Cookie) {
    if (!isLoginCookie(cookie)) return
    revision++
    clearTimeout(debounce)
    debounce = setTimeout(syncUnasked, DEBOUNCE_MS).unref()
  }

  async function run() {
    try {
      let mirrored: number
      do {
        mirrored = revision
        await reconcile()
        stopIfDisposed()
      } while (mirrored !== revision)
    } catch {
      log('auth cookie sync failed') // never the store's own text, which can repeat a cookie's value
      throw codedError('BROWSER_AUTH_COOKIE_SYNC_FAILED')
    } finally {
      running = undefined
    }
  }

  async function reconcile() {
    const desired = byIdentity(await readLogin())
    for (const held of (await readHeld()).map(toWriteRecord)) {
      const wanted = desired.get(identityOf(held))
      // Every other cookie is removed first, as Electron replaces an HttpOnly one only by another HttpOnly one.
      if (wanted?.value === held.value && wanted.httpOnly === held.httpOnly) continue
      stopIfDisposed()
      await targetCookies.remove(held.url, held.name)
    }
    // A removal by address and name also takes that name's cookies on parent domains and other paths.
    const left = byIdentity(await readHeld())
    // The old cookies are gone by now, so one login's account cookie never stands beside another's proof.
    for (const name of WRITE_ORDER) {
      for (const [identity, record] of desired) {
        if (record.name !== name || isDeepStrictEqual(left.get(identity), record)) continue
        stopIfDisposed()
        await targetCookies.set(record)
      }
    }
  }

  /** Only the work site's pair says whether the user is logged in; a logout may leave cookies on other domains. */
  async function readLogin(): Promise<Cookie[]> {
    const atWorkSite = (await sourceCookies.get({ url: primary.writeUrl })).filter(isLive)
    if (!hasLogin(atWorkSite)) return []
    return (await sourceCookies.get({})).filter(isLoginCookie).filter(isLive)
  }

  async function readHeld(): Promise<Cookie[]> {
    return (await targetCookies.get({})).filter(isLoginCookie)
  }

  function stopIfDisposed() {
    if (isDisposed) throw codedError('BROWSER_AUTH_COOKIE_SYNC_DISPOSED')
  }
}

function isLoginCookie({ name, domain }: Cookie): boolean {
  const dotted = `.${normalizeCookieDomain(domain)}`
  return isLoginCookieName(name) && AUTH_DOMAINS.some(known => dotted.endsWith(known))
}

function isLive({ value, expirationDate = Infinity }: Cookie): boolean {
  return value !== '' && expirationDate > Date.now() / 1000
}

function toWriteRecord(cookie: Cookie) {
  const { name, value, secure = false, httpOnly = false, sameSite, expirationDate } = cookie
  const host = normalizeCookieDomain(cookie.domain)
  const path = cookie.path || '/'
  const isHostOnly = cookie.hostOnly ?? !cookie.domain?.startsWith('.')
  return {
    url: `${secure ? 'https' : 'http'}://${host}${path}`,
    ...(!isHostOnly && { domain: `.${host}` }),
    name,
    value,
    path,
    secure,
    httpOnly,
    sameSite: sameSite ?? 'unspecified',
    ...(Number.isFinite(expirationDate) && { expirationDate }),
  }
}

function identityOf({ name, url, domain = '' }: ReturnType<typeof toWriteRecord>): string {
  return JSON.stringify([name, url, domain])
}

function byIdentity(cookies: Cookie[]) {
  return new Map(cookies.map(toWriteRecord).map(record => [identityOf(record), record]))
}
