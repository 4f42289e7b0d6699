/** The place inside Chromium that holds what one session stores. */
import fs from 'node:fs'
import path from 'node:path'
import { getPath } from '../app/app-paths.ts'
import { allowClipboard, beforeClose, browser, RELAY_DOMAIN } from '../chromium/browser.ts'
import type { Chromium } from '../chromium/chromium.ts'
import { gap } from '../shell-object.ts'
import type { StoredCookie } from './cookie-rules.ts'
import { createLocalStorage } from './local-storage.ts'

/** What a client that is killed may lose: a login, or that it has ended. */
const SAVE_EVERY_MS = 1000

/**
 * The empty partition is Chromium's own profile, which stays on disk. `persist:` ones keep cookies and local storage. The
 * cookies of both are kept here, since the headless shell may end before it has written its own.
 */
export function createBrowserContext(partition: string) {
  const [, name] = /^persist:(.*)$/.exec(partition) ?? []
  const kept = name ? path.join(getPath('userData'), 'Partitions', name) : undefined
  const folder = partition ? kept : getPath('sessionData')
  const cookieFile = folder && path.join(folder, 'cookies.json')
  const localStorage = kept ? createLocalStorage(kept, id) : undefined
  let opened: Promise<string | undefined> | undefined
  let isOpen = false
  let saved: string | undefined
  let proxy: { proxyServer: string; proxyBypassList: string } | undefined

  function id(): Promise<string | undefined> {
    opened ??= open()
    return opened
  }

  async function open(): Promise<string | undefined> {
    const chromium = await browser()
    isOpen = true
    const browserContextId = partition ? await createPlace(chromium) : undefined
    if (cookieFile) {
      if (fs.existsSync(cookieFile)) {
        const cookies = JSON.parse(fs.readFileSync(cookieFile, 'utf8'))
        await chromium.send('Storage.clearCookies', { browserContextId })
        await chromium.send('Storage.setCookies', { browserContextId, cookies })
      }
      if (!partition) await plantCookies(chromium)
      const saving = setInterval(() => void saveCookies().catch(() => {}), SAVE_EVERY_MS).unref()
      beforeClose.push(
        () => {
          clearInterval(saving)
          return saveCookies()
        },
        async () => localStorage?.write(),
      )
    }
    return browserContextId
  }

  async function createPlace(chromium: Chromium): Promise<string> {
    const { browserContextId } = await chromium.send('Target.createBrowserContext', proxy)
    await allowClipboard(chromium, browserContextId)
    return browserContextId
  }

  async function send(method: string, params: object = {}) {
    const browserContextId = await id()
    return (await browser()).send(method, { ...params, browserContextId })
  }

  const readCookies = async (): Promise<StoredCookie[]> =>
    (await send('Storage.getCookies')).cookies

  async function saveCookies() {
    if (!cookieFile) return
    const lasting = JSON.stringify((await readCookies()).filter(({ expires }) => expires > 0))
    if (lasting === saved) return
    fs.mkdirSync(path.dirname(cookieFile), { recursive: true })
    fs.writeFileSync(`${cookieFile}.new`, lasting, { mode: 0o600 })
    fs.renameSync(`${cookieFile}.new`, cookieFile)
    saved = lasting
  }

  return {
    id,
    localStorage,
    /** Chromium takes it for a new place only, so it must be set in the turn that creates the session's first page. */
    setProxy(proxyServer: string, bypassed = '') {
      const proxyBypassList = `${bypassed};*.${RELAY_DOMAIN}` // as the relay stands for the client itself
      const isSet = proxy?.proxyServer === proxyServer && proxy.proxyBypassList === proxyBypassList
      if (!partition || (isOpen && !isSet)) throw gap('setProxy of a session that is in use')
      proxy = { proxyServer, proxyBypassList }
    },
    hasProxy: () => proxy !== undefined,
    /** The next page gets a new place. */
    async clear() {
      if (!partition || kept) throw gap('clearStorageData of a session that is kept on disk')
      const browserContextId = await opened
      opened = undefined
      isOpen = false
      if (browserContextId)
        await (await browser()).send('Target.disposeBrowserContext', { browserContextId })
    },
    /** Where the session's data lies, if it outlives the client. */
    folder,
    cookieStore: {
      read: readCookies,
      write: (cookies: StoredCookie[]) => send('Storage.setCookies', { cookies }),
      flush: saveCookies,
    },
  }
}

/** `DEVSHELL_COOKIES` holds cookies as JSON, which this start finds in its default session: a user who is signed in. */
async function plantCookies(chromium: Chromium) {
  const text = process.env.DEVSHELL_COOKIES
  delete process.env.DEVSHELL_COOKIES // a restart after a sign-out must not sign in again
  if (text) await chromium.send('Storage.setCookies', { cookies: JSON.parse(text) })
}
