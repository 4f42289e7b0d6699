/**
 * The workspace copies a login to the maker's account domains across sites, which can stop half-way. This repair
 * makes each of them hold the product's own live pair, or none, so that no old account survives there.
 */
import type { Cookie } from 'electron'
import type { Sls } from '../../foundation/telemetry/sls'
import {
  type AccountDomain,
  type CookieStore,
  IMPORTED_BROWSER_COOKIE_DOMAINS,
  leadingScope,
  normalizeCookieDomain,
  primaryScopes,
  scopesOf,
  WRITE_ORDER,
  writeToAccountDomain,
} from './cookie-domains'

/** Electron may return an expiry a little rounded. Such a copy counts as equal, or it would be written for ever. */
const EXPIRY_PRECISION_SECONDS = 0.001

/** Rejects only when the product's own cookies cannot be read or the store cannot be persisted. */
export async function syncPrimaryAuthCookiesToAdditionalDomains(
  store: CookieStore,
  sls: Pick<Sls, 'log'>,
) {
  const { primary, additional } = IMPORTED_BROWSER_COOKIE_DOMAINS
  const live = (await store.get({ url: primary.writeUrl })).filter(isLiveCookie)
  const sources = WRITE_ORDER.flatMap(name => leadingScope(primaryScopes(live, name)) ?? [])
  const loggedIn = sources.length === WRITE_ORDER.length
  let changed = false

  for (const account of additional) {
    await repair(account).catch(() => {
      // Never the error's text: the store's messages can echo cookie values.
      sls.log({ action: 'browser_cookie_domain_sync', attr: 'fail', ext: account.domain })
    })
  }
  if (changed) await store.flushStore()
  return { loggedIn, changed }

  async function repair(account: AccountDomain) {
    const found = await store.get({ url: account.writeUrl })
    const copyOf = (name: string) =>
      scopesOf(found, name, [normalizeCookieDomain(account.domain)])[0]
    if (loggedIn && sources.every(source => sameMirroredCookie(source, copyOf(source.name)))) return

    for (const name of WRITE_ORDER.filter(copyOf)) {
      await store.remove(account.writeUrl, name)
      changed = true
    }
    for (const source of loggedIn ? sources : []) {
      await writeToAccountDomain(store, account, source)
      changed = true
    }
  }
}

function isLiveCookie({ value, expirationDate }: Cookie): boolean {
  return !!value && (!Number.isFinite(expirationDate) || Number(expirationDate) > Date.now() / 1000)
}

function sameMirroredCookie(source: Cookie, copy: Cookie | undefined): boolean {
  if (copy?.value !== source.value) return false
  return Math.abs(expiryOf(source) - expiryOf(copy)) < EXPIRY_PRECISION_SECONDS
}

/** 0 for a session cookie. */
function expiryOf({ expirationDate = 0 }: Cookie): number {
  return Number.isFinite(expirationDate) ? Math.max(expirationDate, 0) : 0
}
