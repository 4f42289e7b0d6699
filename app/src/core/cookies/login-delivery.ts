/**
 * Keeps the core's login headers up to date: the browser's cookies, one attempt at a time and retried with a
 * back-off, or, while the device is bound, the server credentials of that binding.
 */
import { type LoginPair, loginCookieHeader } from '../../foundation/login-cookie-names'
import type { CookieHeader } from './cookie-header'
import { isFilled, log, type NotifyHeaders } from './header-notifier'

const RETRY_BASE_MS = 1000
const RETRY_MAX_MS = 30_000

export interface RetryOptions {
  retryBaseMs?: number
  retryMaxMs?: number
}

export interface ServerCredentials extends LoginPair {
  refreshToken: string
  vmId?: string
}

interface BoundCredentials {
  cookieStr: string
  refreshToken: string
  vmId: string
}

/** The browser's header value, or the credentials of a binding. */
type Login = string | BoundCredentials

export function createLoginDelivery(
  notify: NotifyHeaders,
  { retryBaseMs = RETRY_BASE_MS, retryMaxMs = RETRY_MAX_MS }: RetryOptions,
) {
  /** The last read of the browser's cookies; none once it is known to be out of date. */
  let desired: CookieHeader | undefined
  let boundCredentials: BoundCredentials | undefined
  /** The login of an account conflict: the browser may show it, the core must never get it. */
  let browserOnlyLogin: LoginPair | undefined
  /** The last read, when it held that login. It never goes to the core, not even once `browserOnlyLogin` is forgotten. */
  let withheld: CookieHeader | undefined
  /** The login that the core has acknowledged; undefined while that is uncertain. */
  let held: Login | undefined
  /** Counts the forced deliveries, which are made even if the core seems to hold the login. */
  let demands = 0
  let inFlight: Promise<boolean> | undefined
  let retryDelayMs = retryBaseMs
  let retryTimer: NodeJS.Timeout | undefined
  let stopped = false

  return {
    /** Takes a new read of the browser's cookies. Forced, it is delivered even if the core seems to hold it. */
    setDesired(header: CookieHeader, force: boolean) {
      desired = header
      noteBrowserOnlyRead()
      if (force) demandDelivery()
    },

    /** True when the core holds what it should. */
    async deliverIfChanged(): Promise<boolean> {
      if (boundCredentials) return true
      if (isWithheld()) {
        cancelRetry()
        return true
      }
      if (!desired || desired.value === held) return true
      log(
        `cookie changed: ${desired.count} cookies, notifying ovcore via system.mcporter.headers.set`,
      )
      return deliver()
    },

    /** Undefined when the device is not bound. A failure waits for the core's next start. */
    redeliverBound(): Promise<boolean> | undefined {
      cancelRetry()
      if (!boundCredentials) return
      demandDelivery()
      return deliver()
    },

    /** True only when the core acknowledged exactly these credentials and they are still the current ones. */
    async syncBoundCredentials({ refreshToken, vmId = '', ...login }: ServerCredentials) {
      if (stopped || ![login.Q, login.T, refreshToken].every(isFilled)) return false
      const previous = boundCredentials
      const candidate = { cookieStr: loginCookieHeader(login), refreshToken, vmId }
      boundCredentials = candidate
      await deliver()
      if (boundCredentials !== candidate) return false
      const ok = held === candidate
      if (ok) browserOnlyLogin = undefined
      else boundCredentials = previous
      return ok
    },

    /**
     * After a change of login, or when the core has renewed its credentials itself. Nothing may be sent then until the
     * cookies have been read again: an older login would replace the core's new one.
     */
    discardBoundCredentials() {
      boundCredentials = undefined
      desired = undefined
      cancelRetry()
    },

    setBrowserOnlyPair(pair: LoginPair | undefined) {
      browserOnlyLogin = pair
      noteBrowserOnlyRead()
    },

    stop() {
      stopped = true
      boundCredentials = undefined
      cancelRetry()
    },
  }

  /** What the core should hold now; undefined while the client has nothing to tell it. */
  function wantedLogin(): Login | undefined {
    if (stopped) return
    return boundCredentials ?? (isWithheld() ? undefined : desired?.value)
  }

  function demandDelivery() {
    demands++
    held = undefined
  }

  /** True when the core holds the wanted login. */
  function deliver(): Promise<boolean> {
    if (wantedLogin() === undefined) return Promise.resolve(false)
    inFlight ??= deliverUntilSettled()
    return inFlight
  }

  /** One attempt at a time, so that a slow one is never the last to arrive: a login that has changed follows it. */
  async function deliverUntilSettled(): Promise<boolean> {
    let ok = false
    for (let login = wantedLogin(); login !== undefined; ) {
      cancelRetry()
      const demand = demands
      held = undefined
      ok = await send(login)
      if (ok) held = login
      const next = wantedLogin()
      if (next === login && demand === demands) {
        if (!ok) scheduleRetry(login)
        break
      }
      login = next
    }
    inFlight = undefined
    return ok
  }

  async function send(login: Login): Promise<boolean> {
    if (typeof login !== 'string') {
      const { cookieStr, ...context } = login
      return notify(cookieStr, context)
    }
    const ok = await notify(login)
    if (ok) retryDelayMs = retryBaseMs
    return ok
  }

  /** Only for the browser's cookies: the credentials of a binding are delivered again at the core's next start. */
  function scheduleRetry(login: Login) {
    if (typeof login !== 'string') return
    const delayMs = retryDelayMs
    retryDelayMs = Math.min(delayMs * 2, Math.max(retryMaxMs, retryBaseMs))
    log(`delivery retry scheduled in ${delayMs}ms`)
    retryTimer = setTimeout(() => {
      retryTimer = undefined
      void deliver()
    }, delayMs).unref()
  }

  function cancelRetry() {
    clearTimeout(retryTimer)
    retryTimer = undefined
  }

  function isWithheld(): boolean {
    return !!desired && desired === withheld
  }

  function noteBrowserOnlyRead() {
    const pair = browserOnlyLogin
    if (pair && desired?.Q === pair.Q && desired.T === pair.T) withheld = desired
  }
}
