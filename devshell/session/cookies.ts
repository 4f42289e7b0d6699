/** The cookies of one session: kept by Chromium, and described as Electron does. */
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
  const events = new EventEmitter().on('newListener', () => void look())
  const cookies = shellObject<Cookies>(
    'session.cookies',
    {
      async get(filter) {
        await lastChange // but not for other reads, which Chromium answers side by side
        return (await read()).filter(cookie => matches(filter, cookie)).map(toShellCookie)
      },
      async set(details) {
        const cookie = fromDetails(details)
        const isHidden = (other: StoredCookie) =>
          other.httpOnly && identityOf(other) === identityOf(cookie)
        await change(held => {
          if (!cookie.httpOnly && held.some(isHidden))
            throw new Error('Failed to set cookie - only another HttpOnly cookie may replace it')
          return [cookie]
        })
      },
      remove: (url, name) =>
        change(
          held =>
            held
              .filter(cookie => matches({ url, name }, cookie))
              .map(cookie => ({ ...cookie, expires: LONG_AGO })),
          'explicit',
        ),
      flushStore: flush,
    },
    { events },
  )

  /** What the cookies were, as long as somebody listens for changes. */
  let known: Map<string, StoredCookie> | undefined
  let lastStep: Promise<unknown> = Promise.resolve()
  let lastChange = lastStep
  // Chromium does not tell when cookies change.
  setInterval(() => void look(), LOOK_EVERY_MS).unref()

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
      if (set.length) await change(() => set)
    },
  }

  function crosses(url: URL, origin: string | undefined, { sameSite }: StoredCookie): boolean {
    return sameSite === 'None' || !isCrossSite(url, origin)
  }

  function look(): Promise<void> {
    return inTurn(() => compare())
  }

  /** A change is told before the next one is made. */
  function change(
    choose: (held: StoredCookie[]) => StoredCookie[],
    removal?: string,
  ): Promise<void> {
    const done = inTurn(async () => {
      await compare()
      const written = choose(await read())
      await write(written)
      await compare(written, removal)
    })
    lastChange = done.catch(() => {})
    return done
  }

  /** As in Chromium, each operation finds what the ones before it have made. */
  function inTurn<Result>(step: () => Promise<Result>): Promise<Result> {
    const done = lastStep.then(step)
    lastStep = done.catch(() => {})
    return done
  }

  async function compare(written: StoredCookie[] = [], removal = 'expired-overwrite') {
    const before = known
    known = undefined
    if (cookies.listenerCount('changed') === 0) return
    const list = await read().catch(() => undefined) // Chromium has ended, and so does the client
    if (!list) return
    known = new Map(list.map(cookie => [identityOf(cookie), cookie]))
    if (before) tellDifferences(before, known, new Set(written.map(identityOf)), removal)
  }

  /**
   * Also reports a cookie that was written again unchanged. For one that Chromium receives itself, this can't be seen.
   */
  function tellDifferences(
    before: Map<string, StoredCookie>,
    after: Map<string, StoredCookie>,
    written: Set<string>,
    removal: string,
  ) {
    const tellChange = (cookie: StoredCookie, cause: string, removed: boolean) =>
      tell(cookies, 'changed', toShellCookie(cookie), cause, removed)
    for (const [key, cookie] of before)
      if (!after.has(key)) tellChange(cookie, hasExpired(cookie) ? 'expired' : removal, true)
    for (const [key, cookie] of after) {
      const old = before.get(key)
      const isSame = isDeepStrictEqual(old, cookie)
      if (isSame && !written.has(key)) continue
      if (old) tellChange(old, 'overwrite', true)
      const kept = isSame ? '-no-change' : '-no-value-change'
      const cause = old?.value === cookie.value ? `inserted${kept}-overwrite` : 'inserted'
      tellChange(cookie, cause, false)
    }
  }
}

/** Two cookies with the same one replace each other. */
function identityOf({ domain, path, name }: StoredCookie): string {
  return `${domain} ${path} ${name}`
}

function hasExpired({ expires }: StoredCookie): boolean {
  return expires > 0 && expires <= Date.now() / 1000
}
