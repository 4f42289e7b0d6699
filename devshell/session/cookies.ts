/** The cookies of one session: kept by Chromium, shown in the shell's words. */
import { isDeepStrictEqual } from 'node:util'
import type { Cookies } from 'electron'
import { createAppEvent } from '../app/app-event.ts'
import { withClearGaps, withEvents } from '../unavailable.ts'
import {
  fromDetails,
  fromHeader,
  isSentTo,
  matches,
  type StoredCookie,
  toShellCookie,
} from './cookie-rules.ts'

// Chromium does not tell when cookies change, so they are compared as long as somebody listens.
const LOOK_EVERY_MS = 100
const LONG_AGO = 1

export interface CookieStore {
  read(): Promise<StoredCookie[]>
  write(cookies: StoredCookie[]): Promise<unknown>
  /** Puts on disk what would be lost if the client were killed now. */
  flush(): Promise<void>
}

export function createCookies({ read, write, flush }: CookieStore) {
  const cookies = withEvents({
    get: async filter =>
      (await read()).filter(cookie => matches(filter, cookie)).map(toShellCookie),
    async set(details) {
      const cookie = fromDetails(details)
      await changes.look()
      await write([cookie])
      await changes.look()
    },
    async remove(url, name) {
      await changes.look()
      const found = (await read()).filter(cookie => matches({ url, name }, cookie))
      await write(found.map(cookie => ({ ...cookie, expires: LONG_AGO })))
      await changes.look()
    },
    flushStore: flush,
  } satisfies Partial<Cookies>)

  const changes = createWatch(read, (cookie, cause, removed) =>
    cookies.emit('changed', createAppEvent(), toShellCookie(cookie), cause, removed),
  )
  cookies.on('newListener', name => name === 'changed' && changes.start())
  cookies.on('removeListener', () => cookies.listenerCount('changed') || changes.stop())

  return {
    cookies: withClearGaps('session.cookies', cookies),

    /** The Cookie header of a request that the client makes itself. */
    async headerFor(url: URL): Promise<string> {
      const sent = (await read()).filter(cookie => isSentTo(url, cookie))
      return sent.map(({ name, value }) => (name ? `${name}=${value}` : value)).join('; ')
    },

    /** Keeps what the answer to such a request has set. */
    async keep(url: URL, headers: string[]): Promise<void> {
      const set = headers.map(header => fromHeader(url, header)).filter(cookie => !!cookie)
      if (set.length) await write(set)
    },
  }
}

type Tell = (cookie: StoredCookie, cause: string, removed: boolean) => void

function createWatch(read: CookieStore['read'], tell: Tell) {
  let timer: NodeJS.Timeout | undefined
  let known: Map<string, StoredCookie> | undefined
  let looking = Promise.resolve()

  async function compare() {
    if (!timer) return
    const list = await read().catch(() => undefined) // Chromium has ended, and so does the client
    if (!list) return
    const before = known
    known = new Map(list.map(cookie => [`${cookie.domain} ${cookie.path} ${cookie.name}`, cookie]))
    // In a task of its own, so that an error of a listener is the client's and not ours.
    if (before) queueMicrotask(tellDifferences.bind(undefined, before, known, tell))
  }

  const look = () => {
    looking = looking.then(compare)
    return looking
  }

  return {
    look,
    start() {
      timer ??= setInterval(look, LOOK_EVERY_MS).unref()
      if (!known) void look()
    },
    stop() {
      clearInterval(timer)
      timer = known = undefined
    },
  }
}

function tellDifferences(
  before: Map<string, StoredCookie>,
  after: Map<string, StoredCookie>,
  tell: Tell,
) {
  for (const [key, cookie] of before)
    if (!after.has(key)) tell(cookie, hasExpired(cookie) ? 'expired' : 'explicit', true)
  for (const [key, cookie] of after) {
    const old = before.get(key)
    if (isDeepStrictEqual(old, cookie)) continue
    if (old) tell(old, 'overwrite', true)
    tell(cookie, 'inserted', false)
  }
}

function hasExpired({ expires }: StoredCookie): boolean {
  return expires > 0 && expires <= Date.now() / 1000
}
