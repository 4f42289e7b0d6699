/**
 * Keeps the core's login headers up to date: the browser's cookies, one attempt at a time and retried with a
 * back-off, or, while the device is bound, the server credentials of that binding.
 */
import type { QtPair } from './cookie-domains'
import type { CookieHeader } from './cookie-header'
import { isFilled, log, type NotifyHeaders } from './header-notifier'

const RETRY_BASE_MS = 1000
const RETRY_MAX_MS = 30_000

export interface RetryOptions {
  retryBaseMs?: number
  retryMaxMs?: number
}

export interface ServerCredentials extends QtPair {
  refreshToken: string
  vmId?: string
}

interface BoundCredentials {
  cookieStr: string
  refreshToken: string
  vmId: string
}

export function createLoginDelivery(
  notify: NotifyHeaders,
  { retryBaseMs = RETRY_BASE_MS, retryMaxMs = RETRY_MAX_MS }: RetryOptions,
) {
  /** The last read of the browser's cookies. */
  let desired: CookieHeader | undefined
  /** The browser's header value that the core is known to hold. */
  let deliveredCookieStr: string | undefined
  let boundCredentials: BoundCredentials | undefined
  /** The login of an account conflict: the browser may show it, the core must never get it. */
  let browserOnlyImportedQt: QtPair | undefined
  /** The read that held that pair; it stays withheld after the pair is forgotten, until the next read. */
  let withheld: CookieHeader | undefined
  let inFlight: Promise<boolean> | undefined
  let forceDeliveryPending = false
  let retryDelayMs = retryBaseMs
  let retryTimer: NodeJS.Timeout | undefined
  let stopped = false

  return {
    /** Takes a new read of the browser's cookies. Forced, it is delivered even if the core seems to hold it. */
    setDesired(header: CookieHeader, force: boolean) {
      desired = header
      noteBrowserOnlyRead()
      if (!force) return
      deliveredCookieStr = undefined
      if (inFlight) forceDeliveryPending = true
    },

    /** True when the core holds what it should. */
    async deliverIfChanged(): Promise<boolean> {
      if (boundCredentials) return true
      if (isWithheld()) {
        cancelRetry()
        return true
      }
      if (!desired || desired.value === deliveredCookieStr) return true
      log(
        `cookie changed: ${desired.count} cookies, notifying ovcore via system.mcporter.headers.set`,
      )
      return deliverDesiredCookie()
    },

    /** Undefined when the device is not bound. A failure waits for the core's next start. */
    redeliverBound(): Promise<boolean> | undefined {
      cancelRetry()
      return boundCredentials && deliverBound(boundCredentials)
    },

    /** True only when the core acknowledged exactly these credentials and they are still the current ones. */
    async syncBoundCredentials({ Q, T, refreshToken, vmId = '' }: ServerCredentials) {
      if (stopped || ![Q, T, refreshToken].every(isFilled)) return false
      const previous = boundCredentials
      const candidate = { cookieStr: `Q=${Q}; T=${T}`, refreshToken, vmId }
      boundCredentials = candidate
      cancelRetry()
      await inFlight // so that the server credentials are the last thing written
      if (boundCredentials !== candidate) return false

      const ok = await deliverBound(candidate)
      if (boundCredentials !== candidate) return false
      if (ok) browserOnlyImportedQt = undefined
      else boundCredentials = previous
      return ok
    },

    discardBoundCredentials() {
      boundCredentials = undefined
    },

    setBrowserOnlyPair(pair: QtPair | undefined) {
      browserOnlyImportedQt = pair
      noteBrowserOnlyRead()
    },

    stop() {
      stopped = true
      boundCredentials = undefined
      cancelRetry()
    },
  }

  function deliverBound({ cookieStr, ...context }: BoundCredentials): Promise<boolean> {
    // The core no longer holds the browser's value: a sign-out back to that very value must be delivered.
    deliveredCookieStr = undefined
    return notify(cookieStr, context)
  }

  function deliverDesiredCookie(): Promise<boolean> {
    if (deliverableValue() === undefined) return Promise.resolve(false)
    inFlight ??= deliverUntilSettled()
    return inFlight
  }

  async function deliverUntilSettled(): Promise<boolean> {
    let ok = false
    for (let target = deliverableValue(); target !== undefined; target = deliverableValue()) {
      cancelRetry()
      // Cleared here and tested below, so that an older attempt never absorbs a forced delivery.
      forceDeliveryPending = false
      ok = await notify(target)
      if (ok) {
        deliveredCookieStr = target
        retryDelayMs = retryBaseMs
      } else scheduleRetry()
      if (!forceDeliveryPending && desired?.value === target) break
    }
    inFlight = undefined
    return ok
  }

  function scheduleRetry() {
    const value = deliverableValue()
    if (retryTimer || value === undefined || value === deliveredCookieStr) return
    const delayMs = retryDelayMs
    retryDelayMs = Math.min(delayMs * 2, Math.max(retryMaxMs, retryBaseMs))
    log(`delivery retry scheduled in ${delayMs}ms`)
    retryTimer = setTimeout(() => {
      retryTimer = undefined
      void deliverDesiredCookie()
    }, delayMs).unref()
  }

  function cancelRetry() {
    clearTimeout(retryTimer)
    retryTimer = undefined
  }

  /** Undefined while the browser's cookies must not go to the core. */
  function deliverableValue(): string | undefined {
    return stopped || boundCredentials || isWithheld() ? undefined : desired?.value
  }

  function isWithheld(): boolean {
    return !!desired && desired === withheld
  }

  function noteBrowserOnlyRead() {
    const pair = browserOnlyImportedQt
    if (pair && desired?.Q === pair.Q && desired.T === pair.T) withheld = desired
  }
}
