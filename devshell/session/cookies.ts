/** The cookies of one session: kept by Chromium, shown in the shell's words. */
import { EventEmitter } from 'node:events'
import { isDeepStrictEqual } from 'node:util'
import type { Cookies } from 'electron'
import { shellObject, tell } from '../shell-object.ts'
import {
  fromDetails,
  fromHeader,
  isCrossSite,
  isSentTo,
  matches,
  type StoredCookie,
  toShellCookie,
} from './cookie-rules.ts'

const LOOK_EVERY_MS = 100
const LONG_AGO = 1

interface CookieStore {
  read(): Promise<StoredCookie[]>
  write(cookies: StoredCookie[]): Promise<unknown>
  /** Puts on disk what would be lost if the client were killed now. */
  flush(): Promise<void>
}

export function createCookies({ read, write, flush }: CookieStore) {
  const events = new EventEmitter().on('newListener', look)
  const cookies = shellObject<Cookies>(
    'session.cookies',
    {
      get: async filter =>
        (await read()).filter(cookie => matches(filter, cookie)).map(toShellCookie),
      async set(details) {
        await change([fromDetails(details)])
      },
      async remove(url, name) {
        const found = (await read()).filter(cookie => matches({ url, name }, cookie))
        await change(found.map(cookie => ({ ...cookie, expires: LONG_AGO })))
      },
      flushStore: flush,
    },
    { events },
  )

  /** What the cookies were, as long as somebody listens for changes. */
  let known: Map<string, StoredCookie> | undefined
  let looking = Promise.resolve()
  // Chromium does not tell when cookies change.
  setInterval(look, LOOK_EVERY_MS).unref()

  return {
    cookies,

    /** The Cookie header of a request that the client makes itself, for a page of that origin. */
    async headerFor(url: URL, origin?: string): Promise<string> {
      const sent = (await read()).filter(
        cookie => isSentTo(url, cookie) && crosses(url, origin, cookie),
      )
      return sent.map(({ name, value }) => (name ? `${name}=${value}` : value)).join('; ')
    },

    /** Keeps what the answer to such a request has set. */
    async keep(url: URL, headers: string[], origin?: string): Promise<void> {
      const set = headers
        .map(header => fromHeader(url, header))
        .filter(cookie => !!cookie)
        .filter(cookie => crosses(url, origin, cookie))
      if (set.length) await write(set)
    },
  }

  function crosses(url: URL, origin: string | undefined, { sameSite }: StoredCookie): boolean {
    return sameSite === 'None' || !isCrossSite(url, origin)
  }

  function look(): Promise<void> {
    looking = looking.then(compare)
    return looking
  }

  async function compare() {
    const before = known
    known = undefined
    if (cookies.listenerCount('changed') === 0) return
    const list = await read().catch(() => undefined) // Chromium has ended, and so does the client
    if (!list) return
    known = new Map(list.map(cookie => [`${cookie.domain} ${cookie.path} ${cookie.name}`, cookie]))
    if (before) tellDifferences(before, known)
  }

  function tellDifferences(before: Map<string, StoredCookie>, after: Map<string, StoredCookie>) {
    const tellChange = (cookie: StoredCookie, cause: string, removed: boolean) =>
      tell(cookies, 'changed', toShellCookie(cookie), cause, removed)
    for (const [key, cookie] of before)
      if (!after.has(key)) tellChange(cookie, hasExpired(cookie) ? 'expired' : 'explicit', true)
    for (const [key, cookie] of after) {
      const old = before.get(key)
      if (isDeepStrictEqual(old, cookie)) continue
      if (old) tellChange(old, 'overwrite', true)
      tellChange(cookie, 'inserted', false)
    }
  }

  /** Two changes shortly after one another are both told. */
  async function change(changed: StoredCookie[]) {
    await look()
    await write(changed)
    await look()
  }
}

function hasExpired({ expires }: StoredCookie): boolean {
  return expires > 0 && expires <= Date.now() / 1000
}
