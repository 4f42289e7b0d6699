/** Writes an imported login into every scope that the browser's store has for it, and persists the store. */
import type { Cookie } from 'electron'
import {
  ACCOUNT_COOKIE,
  hasLogin,
  type LoginCookieName,
  type LoginPair,
  PROOF_COOKIE,
} from '../../foundation/login-cookie-names'
import { codedError } from '../../lib/coded-error'
import { type Fields, textOf } from '../../lib/values'
import {
  type AccountDomain,
  type CookieStore,
  IMPORTED_BROWSER_COOKIE_DOMAINS,
  isCanonical,
  leadingScope,
  normalizeCookieDomain,
  primaryScopes,
  remainingExpiry,
  WRITE_ORDER,
  writeToAccountDomain,
} from './cookie-domains'

export type ImportReport = (
  kind: 'progress' | 'partial' | 'additional_fail',
  phase: string,
  detail: Fields,
) => void

export interface ImportOptions {
  /** The login was read from this store, where the service may renew it at any time. So it is completed, never replaced. */
  isBrowsersOwn?: boolean
}

type Scope = Partial<Cookie>

const { primary, additional } = IMPORTED_BROWSER_COOKIE_DOMAINS
const SAME_SITE_VALUES = ['unspecified', 'no_restriction', 'lax', 'strict'] as const
const FLUSH_FAILED = 'BROWSER_COOKIE_FLUSH_FAILED'

/** False when the store did not take the pair. Rejects when a read, a primary write or the persisting fails. */
export async function writeImportedPair(
  store: CookieStore,
  pair: LoginPair,
  listener?: ImportReport | null,
  { isBrowsersOwn = false }: ImportOptions = {},
): Promise<boolean> {
  const found = await store.get({ url: primary.writeUrl })
  if (!Array.isArray(found)) return false
  if (isBrowsersOwn && !hasLogin(found)) return false // the user has signed out meanwhile
  const scopes = {
    [ACCOUNT_COOKIE]: primaryScopes(found, ACCOUNT_COOKIE),
    [PROOF_COOKIE]: primaryScopes(found, PROOF_COOKIE),
  }
  const replaced: typeof scopes = isBrowsersOwn ? { Q: [], T: [] } : scopes
  // A copy of a login that has been renewed since it was read would be a second login beside it.
  const valueFor = (name: LoginCookieName) =>
    (isBrowsersOwn && leadingScope(scopes[name])?.value) || pair[name]
  report('progress', 'browser_cookie_scope_scan', describeScan(scopes))

  for (const name of WRITE_ORDER) {
    for (const scope of replaced[name]) await writeScope(name, scope, false)
    if (!scopes[name].some(isCanonical)) {
      await writeScope(name, addedCanonicalScope(name, scopes[name][0]), true)
    }
  }
  if (!(await verify())) return false
  // The browser's own login is copied there after each of its changes.
  if (!isBrowsersOwn) for (const account of additional) await mirror(account)
  await persist()
  return true

  async function writeScope(name: LoginCookieName, scope: Scope, isAdded: boolean) {
    const detail = {
      cookie_name: name,
      target_scope: describeCookieScope(scope),
      canonical_target: isCanonical(scope),
      canonical_added: isAdded,
    }
    report('progress', 'browser_cookie_scope_write_start', detail)
    try {
      await store.set({
        url: primary.writeUrl,
        name,
        value: valueFor(name),
        ...(scope.hostOnly ? {} : { domain: scope.domain || primary.domain }),
        path: '/',
        secure: true,
        httpOnly: !!scope.httpOnly,
        sameSite: normalizeSameSite(scope.sameSite),
        ...remainingExpiry(scope),
      })
    } catch (error) {
      report('partial', 'browser_cookie_scope_write_failed', { ...detail, ...nameOf(error) })
      throw error
    }
    report('progress', 'browser_cookie_scope_write_success', detail)
  }

  async function verify() {
    const stored = await store.get({ url: primary.verifyUrl })
    const isOld = (name: LoginCookieName, value: string) =>
      value !== pair[name] && replaced[name].some(scope => scope.value === value)
    // A value that is neither the old nor the written one is a renewal of the login.
    const isReady = (name: LoginCookieName) =>
      primaryScopes(stored, name).some(each => isCanonical(each) && !isOld(name, each.value))
    const detail = {
      canonical_q_ready: isReady(ACCOUNT_COOKIE),
      canonical_t_ready: isReady(PROOF_COOKIE),
    }
    const isVerified = detail.canonical_q_ready && detail.canonical_t_ready
    if (isVerified) report('progress', 'browser_cookie_scope_normalized', detail)
    else report('partial', 'browser_cookie_scope_verify_failed', detail)
    return isVerified
  }

  /** A domain that fails is skipped: the login works without it, and the repair tries again. */
  async function mirror(account: AccountDomain) {
    const scope = { domain: normalizeCookieDomain(account.domain), path: '/', host_only: false }
    for (const name of WRITE_ORDER) {
      const expiry = remainingExpiry(leadingScope(scopes[name]))
      try {
        await writeToAccountDomain(store, account, { name, value: pair[name], ...expiry })
      } catch (error) {
        const detail = { cookie_name: name, target_scope: scope, ...nameOf(error) }
        return report('additional_fail', 'browser_cookie_additional_write_failed', detail)
      }
    }
    report('progress', 'browser_cookie_additional_write_success', { target_scope: scope })
  }

  async function persist() {
    report('progress', 'browser_cookie_flush_start', {})
    try {
      await store.flushStore()
    } catch (error) {
      const detail = { error_code: FLUSH_FAILED, ...nameOf(error) }
      report('partial', 'browser_cookie_flush_failed', detail)
      throw codedError(FLUSH_FAILED, '浏览器 Cookie 持久化失败')
    }
    report('progress', 'browser_cookie_flush_success', {})
  }

  function report(...entry: Parameters<ImportReport>) {
    try {
      listener?.(...entry)
    } catch {
      // Diagnostics never change the outcome.
    }
  }
}

function addedCanonicalScope(name: LoginCookieName, model: Scope = {}): Scope {
  const { sameSite, expirationDate } = model
  const httpOnly = name === PROOF_COOKIE || model.httpOnly
  return { domain: primary.domain, path: '/', httpOnly, sameSite, expirationDate }
}

function normalizeSameSite(value: unknown) {
  return SAME_SITE_VALUES.find(known => known === value) ?? 'no_restriction'
}

function describeScan({ Q, T }: Record<LoginCookieName, Scope[]>) {
  return {
    q_scopes: Q.map(describeCookieScope),
    t_scopes: T.map(describeCookieScope),
    has_host_only_q: Q.some(scope => scope.hostOnly),
    has_host_only_t: T.some(scope => scope.hostOnly),
    has_canonical_q: Q.some(isCanonical),
    has_canonical_t: T.some(isCanonical),
  }
}

function describeCookieScope(scope: Scope) {
  return {
    domain: normalizeCookieDomain(scope.domain),
    path: scope.path || '/',
    host_only: !!scope.hostOnly,
    http_only: !!scope.httpOnly,
    same_site: scope.sameSite || 'unspecified',
  }
}

/** Never the message: the store's messages can echo cookie values. */
function nameOf(error: unknown) {
  return { error_name: textOf((error as Error | undefined)?.name) || 'Error' }
}
