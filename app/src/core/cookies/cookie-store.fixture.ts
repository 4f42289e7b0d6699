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
    const keys = ['name', 'domain', 'path'] as const
    drop(old => keys.every(key => old[key] === cookie[key]), 'overwrite')
    jar.push(cookie)
    events.emit('changed', {}, cookie, 'inserted', false)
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

function matches({ url, domain = '' }: CookiesGetFilter, cookie: Cookie): boolean {
  const own = cookie.domain ?? ''
  if (!url) return `.${own}`.endsWith(domain)
  const { hostname } = new URL(url)
  return cookie.hostOnly ? hostname === own : `.${hostname}`.endsWith(own)
}
