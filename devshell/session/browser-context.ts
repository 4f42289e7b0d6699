/** The place inside Chromium that holds what one session stores. */
import fs from 'node:fs'
import path from 'node:path'
import { getPath } from '../app/app-paths.ts'
import { allowCopying, beforeClose, browser, RELAY_DOMAIN } from '../chromium/browser.ts'
import { gap } from '../shell-object.ts'
import type { StoredCookie } from './cookie-rules.ts'
import { createLocalStorage } from './local-storage.ts'

/** The empty partition is Chromium's own profile, which stays on disk. `persist:` ones keep cookies and local storage. */
export function createBrowserContext(partition: string) {
  const [, name] = /^persist:(.*)$/.exec(partition) ?? []
  const kept = name ? path.join(getPath('userData'), 'Partitions', name) : undefined
  const cookieFile = kept && path.join(kept, 'cookies.json')
  const localStorage = kept ? createLocalStorage(kept, id) : undefined
  let opened: Promise<string | undefined> | undefined
  let isOpen = false
  let proxy: { proxyServer: string; proxyBypassList: string } | undefined

  function id(): Promise<string | undefined> {
    opened ??= partition ? open() : Promise.resolve(undefined)
    return opened
  }

  async function open(): Promise<string> {
    const chromium = await browser()
    isOpen = true
    const { browserContextId } = await chromium.send('Target.createBrowserContext', proxy)
    await allowCopying(chromium, browserContextId)
    if (cookieFile) {
      beforeClose.push(saveCookies, async () => localStorage?.write())
      const cookies = fs.existsSync(cookieFile)
        ? JSON.parse(fs.readFileSync(cookieFile, 'utf8'))
        : []
      await chromium.send('Storage.setCookies', { browserContextId, cookies })
    }
    return browserContextId
  }

  async function send(method: string, params: object = {}) {
    const browserContextId = await id()
    return (await browser()).send(method, { ...params, browserContextId })
  }

  const readCookies = async (): Promise<StoredCookie[]> =>
    (await send('Storage.getCookies')).cookies

  async function saveCookies() {
    if (!cookieFile) return // Chromium writes its own within half a minute, and when it ends
    const lasting = (await readCookies()).filter(({ expires }) => expires > 0)
    fs.mkdirSync(path.dirname(cookieFile), { recursive: true })
    fs.writeFileSync(cookieFile, JSON.stringify(lasting), { mode: 0o600 })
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
    folder: partition ? kept : getPath('sessionData'),
    cookieStore: {
      read: readCookies,
      write: (cookies: StoredCookie[]) => send('Storage.setCookies', { cookies }),
      flush: saveCookies,
    },
  }
}
