/**
 * Keeps the local storage of `persist:` partitions. Their place inside Chromium lies in memory, so what pages store is
 * noted here and given to the first page of the next run.
 */
import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import path from 'node:path'
import { pathToFileURL } from 'node:url'
import type { WebContents } from 'electron'
import { openPage, type Page } from '../page/page.ts'

type Items = Record<string, string>

interface Change {
  storageId: { securityOrigin: string; isLocalStorage: boolean }
  key: string
  newValue: string
}

/** All file pages share one storage. */
const FILES = 'file://'

export type LocalStorage = ReturnType<typeof createLocalStorage>

export function createLocalStorage(folder: string, contextId: () => Promise<string | undefined>) {
  const file = path.join(folder, 'local-storage.json')
  const stored = read(file)
  const openPages = new Set<WebContents>()
  let holdsFiles = false

  /** Undefined for session storage, which is not kept. */
  function itemsOf({ storageId }: Change): Items | undefined {
    if (!storageId.isLocalStorage) return
    stored[storageId.securityOrigin] ??= {}
    return stored[storageId.securityOrigin]
  }

  function note(change: Change) {
    const items = itemsOf(change)
    if (items) items[change.key] = change.newValue
  }

  /** Chromium doesn't report what a page stores while it closes, so another page reads the storage afterwards. */
  async function lookAgain() {
    const blank = path.join(folder, 'blank.html')
    writeFileSync(blank, '')
    const page = openPage({ contextId })
    await page.send('Page.navigate', { url: pathToFileURL(blank).href })
    const expression = 'JSON.stringify(localStorage)'
    const { result } = await page.send('Runtime.evaluate', { expression })
    stored[FILES] = JSON.parse(result.value)
    page.close()
  }

  return {
    /** Before the page loads anything. */
    follow(page: Page, contents: WebContents) {
      openPages.add(contents)
      contents.once('destroyed', () => openPages.delete(contents))
      page.order('DOMStorage.enable')
      page.handle({
        'DOMStorage.domStorageItemAdded': note,
        'DOMStorage.domStorageItemUpdated': note,
        'DOMStorage.domStorageItemRemoved'(change: Change) {
          delete itemsOf(change)?.[change.key]
        },
        'DOMStorage.domStorageItemsCleared'(change: Change) {
          if (itemsOf(change)) stored[change.storageId.securityOrigin] = {}
        },
      })
      const source = `(${restore})(${JSON.stringify(stored)})`
      const restoring = page.send('Page.addScriptToEvaluateOnNewDocument', { source })
      restoring.catch(() => {}) // the page was closed at once
      contents.on('did-finish-load', async function finish() {
        const url = contents.getURL()
        if (!url) return // the blank page that every page begins with
        holdsFiles ||= url.startsWith(FILES)
        contents.off('did-finish-load', finish)
        page.order('Page.removeScriptToEvaluateOnNewDocument', await restoring)
      })
    },

    /** As Electron does when it is told to, and when it ends. A client that is killed loses what came later. */
    async write() {
      mkdirSync(folder, { recursive: true })
      if (holdsFiles && !openPages.size) await lookAgain()
      writeFileSync(`${file}.new`, JSON.stringify(stored), { mode: 0o600 })
      renameSync(`${file}.new`, file)
    },
  }
}

function read(file: string): Record<string, Items> {
  try {
    return JSON.parse(readFileSync(file, 'utf8'))
  } catch {
    return {} // nothing has been stored yet
  }
}

/** Sent into the page as text. Storage that holds something has been restored by an earlier page. */
function restore(stored: Record<string, Items>) {
  const items = Object.entries(stored[location.origin] ?? {})
  if (items.length && !localStorage.length)
    for (const [key, value] of items) localStorage.setItem(key, value)
}
