/**
 * A session's `will-download`. Chromium saves into a folder of devshell's at once; the file moves to where the user
 * says in the save dialog. Without a person, only a session that the client listens to downloads anything.
 */
import { EventEmitter } from 'node:events'
import fs from 'node:fs'
import path from 'node:path'
import type { DownloadItem, WebContents } from 'electron'
import { getPath } from '../app/app-paths.ts'
import { browser } from '../chromium/browser.ts'
import { dialog } from '../desktop/dialog.ts'
import { person } from '../desktop/person.ts'
import { shellObject, tell } from '../shell-object.ts'

type Outcome = 'completed' | 'cancelled' | 'interrupted'

interface Progress {
  totalBytes: number
  receivedBytes: number
}

interface Beginning {
  guid: string
  frameId: string
  url: string
  suggestedFilename: string
}

export function createDownloads(contextId: () => Promise<string | undefined>) {
  const events = new EventEmitter()
  const pages = new Map<WebContents, { hasFrame(id: string): boolean; chain: string[] }>()
  const transfers = new Map<
    string,
    { finish(isComplete: boolean): void; note(progress: Progress): void }
  >()
  const folder = path.join(getPath('sessionData'), 'Transfers')
  let isEnabled = false

  events.on('newListener', name => {
    if (name === 'will-download') void enable()
  })

  return {
    /** The session's own emitter. */
    events,

    /** Chromium names only the frame and the last address of a download, so the page's redirects are noted here. */
    addPage(contents: WebContents, hasFrame: (id: string) => boolean) {
      const page = { hasFrame, chain: [] as string[] }
      pages.set(contents, page)
      contents.on('did-start-navigation', ({ url }) => {
        page.chain = [url]
      })
      contents.on('did-redirect-navigation', ({ url }) => page.chain.push(url))
      contents.once('destroyed', () => pages.delete(contents))
      if (person.ask) void enable()
    },
  }

  async function enable() {
    if (isEnabled) return
    isEnabled = true
    const chromium = await browser()
    chromium.listen(({ method, params }) => {
      if (method === 'Browser.downloadWillBegin') void begin(params)
      if (method !== 'Browser.downloadProgress') return
      transfers.get(params.guid)?.note(params)
      if (params.state !== 'inProgress')
        transfers.get(params.guid)?.finish(params.state === 'completed')
    })
    await chromium.send('Browser.setDownloadBehavior', {
      behavior: 'allowAndName',
      browserContextId: await contextId(),
      downloadPath: folder,
      eventsEnabled: true,
    })
  }

  async function begin({ guid, frameId, url, suggestedFilename }: Beginning) {
    const [contents, page] = [...pages].find(([, { hasFrame }]) => hasFrame(frameId)) ?? []
    if (!page) return // another session's
    let progress: Progress = { totalBytes: 0, receivedBytes: 0 }
    let savePath = ''
    const { promise: transfer, resolve: finish } = Promise.withResolvers<boolean>()
    const { promise: cancelled, resolve: setCancelled } = Promise.withResolvers<Outcome>()
    const note = (next: Progress) => {
      progress = next
      if (savePath) tell(item, 'updated', 'progressing')
    }
    const chain = page.chain.at(-1) === url ? [...page.chain] : [url]
    const item = shellObject<DownloadItem>('DownloadItem', {
      getURL: () => url,
      getURLChain: () => chain,
      getFilename: () => suggestedFilename,
      getTotalBytes: () => progress.totalBytes,
      getReceivedBytes: () => progress.receivedBytes,
      getSavePath: () => savePath,
      setSavePath(file) {
        savePath = file
      },
      cancel: () => setCancelled(cancel(guid)),
    })
    transfers.set(guid, { finish, note })
    const isAllowed = tell(events, 'will-download', item, contents)
    if (isAllowed && !savePath)
      savePath = (await dialog.showSaveDialog({ defaultPath: suggestedFilename })).filePath
    const ended = isAllowed && savePath ? save(guid, transfer, savePath) : cancel(guid)
    let outcome = await Promise.race([ended, cancelled])
    if (outcome === 'interrupted') {
      // As in Electron, the download isn't done: somebody could resume it.
      tell(item, 'updated', outcome)
      outcome = await cancelled
    }
    transfers.delete(guid)
    fs.rmSync(path.join(folder, guid), { force: true })
    tell(item, 'done', outcome)
  }

  async function save(guid: string, transfer: Promise<boolean>, file: string): Promise<Outcome> {
    if (!(await transfer)) return 'interrupted'
    fs.mkdirSync(path.dirname(file), { recursive: true })
    fs.copyFileSync(path.join(folder, guid), file)
    return 'completed'
  }

  async function cancel(guid: string): Promise<Outcome> {
    const download = { guid, browserContextId: await contextId() }
    await (await browser()).send('Browser.cancelDownload', download).catch(() => {}) // it has ended already
    return 'cancelled'
  }
}
