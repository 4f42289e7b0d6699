/**
 * The login cookie bridge: watches the default session's cookies, has them delivered to the local core, and tells
 * the rest of the client when the login changes or ends. No cookie is ever written to a file for the core.
 */
import type { Cookie, Cookies } from 'electron'
import type { LoginCookieName, LoginPair } from '../../foundation/login-cookie-names'
import { errorMessage } from '../../lib/coded-error'
import { withTimeLimit } from '../../lib/time-limit'
import { syncPrimaryAuthCookiesToAdditionalDomains } from './account-domain-repair'
import { COOKIE_DOMAINS, type CookieStore, isPrimaryAuthCookie } from './cookie-domains'
import { type CookieHeader, isLogout, readCookieHeader } from './cookie-header'
import { type ImportOptions, type ImportReport, writeImportedPair } from './cookie-import'
import { createHeaderNotifier, type HeaderNotifierOptions, isFilled, log } from './header-notifier'
import { createLoginDelivery, type RetryOptions } from './login-delivery'

/**
 * The causes of a cookie change that is no change of login. A server may send the same login with every answer. Electron
 * reports each such cookie twice: as removed ("overwrite"), then as inserted, with a cause that says what is new.
 */
const NO_LOGIN_CHANGE = [
  'overwrite',
  'inserted-no-change-overwrite',
  'inserted-no-value-change-overwrite',
]

/** A login writes several cookies on several domains; they become one delivery. */
const DEBOUNCE_MS = 300
/** A service that renews the login with every answer may never leave that much quiet time. */
const LONGEST_WAIT_MS = 2000
/** A core that answers does so at once; the quit doesn't wait longer for one that is ending as well. */
const LAST_DELIVERY_LIMIT_MS = 3000

export interface AuthCookieChange {
  name: string
  /** Empty for a removal. */
  value: string
  removed: boolean
}

export interface CookieBridgeOptions extends HeaderNotifierOptions, RetryOptions {
  cookies: CookieStore & Pick<Cookies, 'on'>
  /** Awaited before the core hears of the logout. */
  onLogout?: () => unknown
  /** Called at once for a change of the login that the bridge did not write itself. */
  onAuthCookieChanged?: (change: AuthCookieChange) => unknown
}

export function createCookieBridge(options: CookieBridgeOptions) {
  const { cookies, sls, onLogout } = options
  let { onAuthCookieChanged } = options
  const delivery = createLoginDelivery(createHeaderNotifier(options), options)
  let observed: CookieHeader | undefined
  /** The pair that the last import wrote, by which the watch knows the bridge's own writes. */
  let importedLogin: LoginPair | undefined
  let debounceTimer: NodeJS.Timeout | undefined
  /** When the first of the changes came that the timer is for. */
  let waitsSince = 0
  /** The delivery of the last change of cookies to the core, which the quit waits for. */
  let flushing: Promise<unknown> | undefined

  return {
    /** Starts the watch. Credentials may be bound and imported before that. */
    startCookieBridge() {
      void repairAndFlush()
      cookies.on('changed', (_event, cookie, cause, removed) => noteChange(cookie, cause, removed))
      log(`started (watching ${COOKIE_DOMAINS.join(' / ')} cookies)`)
    },

    /** A core that has just started holds no login. True when it acknowledged. */
    onCoreReady: (): Promise<boolean> => delivery.redeliverBound() ?? flushCookies({ force: true }),

    flushCookies,
    syncBoundCredentials: delivery.syncBoundCredentials,
    discardBoundCredentials: delivery.discardBoundCredentials,

    /** `browserOnly` keeps the pair from the core, for an account other than the one the device is bound to. */
    async syncImportedBrowserCookies(
      login: LoginPair,
      report?: ImportReport | null,
      { browserOnly = false, isBrowsersOwn }: ImportOptions & { browserOnly?: boolean } = {},
    ): Promise<boolean> {
      if (!isFilled(login.Q) || !isFilled(login.T)) return false
      // Noted before the first write, and kept when a write fails: a half-written login must neither pass for one that
      // the user has made, which would take the core's working credentials away, nor reach the core itself.
      importedLogin = login
      delivery.setBrowserOnlyPair(browserOnly ? login : undefined)
      return writeImportedPair(cookies, login, report, { isBrowsersOwn })
    },

    /**
     * Nothing reaches the core after this; a logout is still noticed. A change that is on its way arrives first: a core
     * that runs as a service would stay signed in.
     */
    async dispose() {
      onAuthCookieChanged = undefined
      if (debounceTimer) flushing = repairAndFlush()
      clearTimeout(debounceTimer)
      if (flushing) await withTimeLimit(flushing, LAST_DELIVERY_LIMIT_MS, () => {})
      delivery.stop()
      forgetImportedPair()
    },
  }

  /** False when the delivery failed or the store cannot be read. */
  async function flushCookies({ force = false } = {}): Promise<boolean> {
    try {
      const header = await readCookieHeader(cookies)
      const hasLoggedOut = isLogout(observed, header)
      observed = header
      delivery.setDesired(header, force)
      if (hasLoggedOut) await announceLogout()
      return await delivery.deliverIfChanged()
    } catch (error) {
      log(`flush failed: ${errorMessage(error)}`)
      sls.log({ action: 'cookie_flush_failed', ext: errorMessage(error) })
      return false
    }
  }

  async function repairAndFlush() {
    await syncPrimaryAuthCookiesToAdditionalDomains(cookies, sls).catch(() =>
      log('auth domain sync failed'),
    )
    await flushCookies()
  }

  function noteChange(cookie: Cookie, cause: string, removed: boolean) {
    if (!COOKIE_DOMAINS.some(domain => cookie.domain?.endsWith(domain.slice(1)))) return
    const isOwnWrite = !removed && cookie.value === importedLogin?.[cookie.name as LoginCookieName]
    if (isPrimaryAuthCookie(cookie) && !NO_LOGIN_CHANGE.includes(cause) && !isOwnWrite) {
      // The user has signed in or out: neither an imported login nor the credentials of a binding count any more.
      forgetImportedPair()
      delivery.discardBoundCredentials()
      void announceLoginChange({ name: cookie.name, value: removed ? '' : cookie.value, removed })
    }
    const now = performance.now()
    if (!debounceTimer) waitsSince = now
    clearTimeout(debounceTimer)
    debounceTimer = setTimeout(
      () => {
        debounceTimer = undefined
        const flush = repairAndFlush().finally(() => {
          if (flushing === flush) flushing = undefined
        })
        flushing = flush
      },
      Math.min(DEBOUNCE_MS, waitsSince + LONGEST_WAIT_MS - now),
    )
  }

  function forgetImportedPair() {
    importedLogin = undefined
    delivery.setBrowserOnlyPair(undefined)
  }

  async function announceLoginChange(change: AuthCookieChange) {
    try {
      await onAuthCookieChanged?.(change)
    } catch (error) {
      log(`onAuthCookieChanged failed: ${errorMessage(error)}`)
    }
  }

  async function announceLogout() {
    if (!onLogout) return
    try {
      await onLogout()
      log('onLogout triggered')
    } catch (error) {
      log(`onLogout failed: ${errorMessage(error)}`)
    }
  }
}
