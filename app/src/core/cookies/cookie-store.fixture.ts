/** A cookie store in memory that matches domains and reports changes as Chromium's does. */
import { EventEmitter } from 'node:events'
import type { Cookie, Cookies, CookiesGetFilter, CookiesSetDetails } from 'electron'

export function createCookieStore() {
  const events = new EventEmitter()
  let jar: Cookie[] = []
  /** Every write, removal and flush, in order. */
  const journal: string[] = []
  /** An operation fails when its journal line begins with one of these. */
  const failing: string[] = []

  const cookies = {
    on: events.on.bind(events),
    async get(filter: CookiesGetFilter) {
      if (failing.includes('get')) throw new Error('store unavailable')
      return jar.filter(cookie => matches(filter, cookie))
    },
    async set({ url, domain, ...details }: CookiesSetDetails) {
      const cookie = { ...details, domain: domain ?? new URL(url).hostname } as Cookie
      note(`set ${cookie.name} ${cookie.domain}`, cookie.value)
      if (!cookie.httpOnly && jar.some(old => old.httpOnly && isSameCookie(old, cookie)))
        throw new Error('only another HttpOnly cookie may replace it')
      put(cookie)
    },
    async remove(url: string, name: string) {
      note(`remove ${name} ${new URL(url).hostname}`)
      drop(cookie => cookie.name === name && matches({ url }, cookie), 'explicit')
    },
    flushStore: async () => note('flush'),
  } as unknown as Cookies

  return { cookies, journal, failing, put, drop, all: () => jar }

  /** A write by a page or a server. */
  function put(details: Partial<Cookie>) {
    const cookie = { path: '/', hostOnly: !details.domain?.startsWith('.'), ...details } as Cookie
    const replaced = jar.find(old => isSameCookie(old, cookie))
    const isAhead = !(Number(cookie.expirationDate) <= Date.now() / 1000)
    drop(old => old === replaced, isAhead ? 'overwrite' : 'expired-overwrite')
    if (!isAhead) return
    jar.push(cookie)
    const cause =
      replaced?.value === cookie.value ? 'inserted-no-value-change-overwrite' : 'inserted'
    events.emit('changed', {}, cookie, cause, false)
  }

  function drop(isMeant: (cookie: Cookie) => boolean, cause = 'expired-overwrite') {
    const gone = jar.filter(isMeant)
    jar = jar.filter(cookie => !gone.includes(cookie))
    for (const cookie of gone) events.emit('changed', {}, cookie, cause, true)
  }

  function note(line: string, value = '') {
    if (failing.some(start => line.startsWith(start))) throw new RangeError(`refused ${value}`)
    journal.push(line)
  }
}

function isSameCookie(one: Partial<Cookie>, other: Partial<Cookie>): boolean {
  const keys = ['name', 'domain', 'path'] as const
  return keys.every(key => one[key] === other[key])
}

/** A domain stands for its own host only, whatever Electron's documentation says. */
function matches({ url, domain }: CookiesGetFilter, cookie: Cookie): boolean {
  const host = url ? new URL(url).hostname : domain
  if (!host) return true
  return cookie.hostOnly ? host === cookie.domain : `.${host}`.endsWith(cookie.domain ?? '')
}
