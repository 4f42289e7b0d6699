import { beforeEach, describe, expect, test, vi } from 'vitest'
import { syncPrimaryAuthCookiesToAdditionalDomains } from './account-domain-repair'
import { writeImportedPair } from './cookie-import'
import { createCookieStore } from './cookie-store.fixture'

const APEX = '.orvodesk.test'
const WORK = 'work.orvodesk.test'
const [FIRST, SECOND] = ['.velk.test', '.velk-account.test']
const LATER = Math.round(Date.now() / 1000) + 3600

let store: ReturnType<typeof createCookieStore>
beforeEach(() => {
  store = createCookieStore()
})
const cookieAt = (name: string, domain: string) =>
  store.all().find(cookie => cookie.name === name && cookie.domain === domain)

describe('an import', () => {
  let reports: [string, string, object][]
  const run = () => {
    reports = []
    return writeImportedPair(store.cookies, { Q: 'secret-q', T: 'secret-t' }, (...report) => {
      reports.push(report)
      throw new Error('diagnostics are broken')
    })
  }

  test('writes T before Q into every scope, adds the canonical ones and keeps their kind', async () => {
    const leftOver = { httpOnly: true, sameSite: 'lax', expirationDate: LATER } as const
    store.put({ name: 'T', value: 'old', domain: WORK, ...leftOver })
    store.put({ name: 'Q', value: 'other', domain: WORK, path: '/other' })

    expect(await run()).toBe(true)
    expect(store.journal).toEqual([
      `set T ${WORK}`,
      ...[APEX, FIRST, SECOND].flatMap(domain => [`set T ${domain}`, `set Q ${domain}`]),
      'flush',
    ])
    expect(cookieAt('T', WORK)).toMatchObject({ value: 'secret-t', hostOnly: true, ...leftOver })
    expect(cookieAt('T', APEX)).toMatchObject({ secure: true, ...leftOver })
    expect(cookieAt('T', FIRST)).toMatchObject({ httpOnly: true, expirationDate: LATER })
    for (const domain of [APEX, FIRST]) {
      expect(cookieAt('Q', domain)).toMatchObject({ httpOnly: false, sameSite: 'no_restriction' })
      expect(cookieAt('Q', domain)).not.toHaveProperty('expirationDate')
    }
    expect(reports[0]?.[2]).toMatchObject({ has_host_only_t: true, has_canonical_t: false })
  })

  test('adds no scope beside a canonical one, and mirrors the canonical expiry', async () => {
    store.put({ name: 'Q', value: 'old', domain: WORK })
    store.put({ name: 'Q', value: 'old', domain: APEX, expirationDate: LATER })
    await run()
    expect(store.journal.slice(0, 4)).toEqual([
      `set T ${APEX}`,
      `set Q ${WORK}`,
      `set Q ${APEX}`,
      `set T ${FIRST}`,
    ])
    expect(cookieAt('Q', SECOND)?.expirationDate).toBe(LATER)
  })

  test.each([
    [`set T ${APEX}`, 'RangeError', 'partial browser_cookie_scope_write_failed', 0],
    [`set T ${FIRST}`, true, 'additional_fail browser_cookie_additional_write_failed', 5],
    ['flush', 'BROWSER_COOKIE_FLUSH_FAILED', 'partial browser_cookie_flush_failed', 6],
  ])('when "%s" fails ends in %s and reports no value', async (step, outcome, report, done) => {
    store.failing.push(step)
    expect(await run().catch(error => error.code ?? error.name)).toBe(outcome)
    const failures = reports.filter(([kind]) => kind !== 'progress')
    expect(failures.map(([kind, phase]) => `${kind} ${phase}`)).toEqual([report])
    expect(store.journal).toHaveLength(done)
    expect(JSON.stringify(reports)).not.toContain('secret')
  })

  test('goes on when the service renews the login at once', async () => {
    store.put({ name: 'T', value: 'old', domain: APEX })
    const { set } = store.cookies
    store.cookies.set = async details => {
      await set(details)
      if (details.name === 'T') store.put({ name: 'T', value: 'renewed', domain: APEX })
    }
    expect(await run()).toBe(true)
    expect(cookieAt('T', APEX)?.value).toBe('renewed')
  })

  test('stops when the store silently keeps the old value', async () => {
    store.put({ name: 'Q', value: 'old', domain: APEX })
    const { set } = store.cookies
    store.cookies.set = async details => (details.name === 'Q' ? undefined : set(details))
    expect(await run()).toBe(false)
    expect(reports.at(-1)?.[2]).toEqual({ canonical_q_ready: false, canonical_t_ready: true })
    expect(store.journal).toEqual([`set T ${APEX}`])
  })
})

describe("the browser's own login", () => {
  const complete = () =>
    writeImportedPair(store.cookies, { Q: 'mine', T: 'read before' }, null, { isBrowsersOwn: true })

  test('is never replaced, so that a renewed one stays', async () => {
    store.put({ name: 'Q', value: 'mine', domain: APEX })
    store.put({ name: 'T', value: 'renewed', domain: APEX })
    expect(await complete()).toBe(true)
    expect(store.journal).toEqual(['flush'])
  })

  test('reaches all subdomains, but never comes back after a sign-out', async () => {
    expect(await complete()).toBe(false)
    for (const name of ['Q', 'T']) store.put({ name, value: 'mine', domain: WORK })
    expect(await complete()).toBe(true)
    expect(store.journal).toEqual([`set T ${APEX}`, `set Q ${APEX}`, 'flush'])
    expect(cookieAt('T', APEX)?.value).toBe('mine') // or there would be two logins
  })
})

describe('the repair', () => {
  const log = vi.fn()
  const run = () => syncPrimaryAuthCookiesToAdditionalDomains(store.cookies, { log })
  const putPair = (domain: string, expirationDate?: number, value = 'mine') => {
    for (const name of ['Q', 'T']) store.put({ name, value, domain, expirationDate })
  }
  const REMOVAL = ['remove T velk.test', 'remove Q velk.test']

  test.each([
    ['another account', LATER, LATER, 'theirs'],
    ['another expiry', LATER, LATER + 1, 'mine'],
    ['a lifetime that the source lacks', undefined, LATER, 'mine'],
  ])('rewrites a copy with %s, and then finds it ready', async (_, expiry, copyExpiry, value) => {
    putPair(WORK, undefined, 'host only')
    putPair(APEX, expiry)
    putPair(FIRST, copyExpiry, value)
    putPair(SECOND, expiry)

    expect(await run()).toEqual({ loggedIn: true, changed: true })
    expect(store.journal).toEqual([...REMOVAL, `set T ${FIRST}`, `set Q ${FIRST}`, 'flush'])
    expect(cookieAt('Q', FIRST)?.value).toBe('mine')
    expect(cookieAt('Q', FIRST)?.expirationDate).toBe(expiry)
    expect(await run()).toEqual({ loggedIn: true, changed: false })
  })

  test('removes the copies when half of the login has expired', async () => {
    putPair(APEX)
    putPair(FIRST)
    store.put({ name: 'T', value: 'mine', domain: APEX, expirationDate: 1 })
    expect(await run()).toEqual({ loggedIn: false, changed: true })
    expect(store.journal).toEqual([...REMOVAL, 'flush'])
  })

  test('goes on after a domain that fails', async () => {
    putPair(APEX)
    store.failing.push(`set T ${FIRST}`)
    await run()
    expect(store.journal).toEqual([`set T ${SECOND}`, `set Q ${SECOND}`, 'flush'])
    expect(log.mock.calls).toEqual([
      [{ action: 'browser_cookie_domain_sync', attr: 'fail', ext: FIRST }],
    ])
  })
})
