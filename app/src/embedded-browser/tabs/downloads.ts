/** The tabs' downloads: the user is asked where to save each, unless the tab's agent has named a folder of its own. */
import { randomUUID } from 'node:crypto'
import path from 'node:path'
import type { DownloadItem, WebContents } from 'electron'
import type { Tab } from './tab'

const MAX_OPEN_DIALOGS = 5

/** What an agent wants done with the downloads of its tab. */
export interface AgentDownloads {
  /** Undefined: none may be saved. */
  folder?: string
  /** Names the files by the ids that the events give. */
  byId: boolean
  tell?(event: string, params: object): void
}

interface DownloadsOptions {
  tabOf: (page: WebContents) => Tab | undefined
  openerOf: (tab: Tab) => Tab | undefined
  /** The tab's own navigation has turned into a download. */
  onDownload: (tab: Tab) => void
  closeTab: (tab: Tab) => void
}

export type Downloads = ReturnType<typeof createDownloads>

export function createDownloads({ tabOf, openerOf, onDownload, closeTab }: DownloadsOptions) {
  const byAgent = new WeakMap<Tab, AgentDownloads>()
  /** The downloads that the user is asked about or has let go on. */
  const byUser = new WeakMap<Tab, Set<DownloadItem>>()

  return {
    watchDownload,
    leaveToAgent: (tab: Tab, wanted: AgentDownloads) => void byAgent.set(tab, wanted),
    /** Does nothing if another agent has taken the downloads over. */
    leaveToUser(tab: Tab, wanted: AgentDownloads) {
      if (byAgent.get(tab) === wanted) byAgent.delete(tab)
    },
  }

  function watchDownload(event: { preventDefault(): void }, item: DownloadItem, page: WebContents) {
    const tab = tabOf(page)
    if (!tab) return
    const isOnlyDownload = !!tab.openerTargetId && !tab.hasLoadedPage
    settleNavigation(tab, item)
    // A pop-up that is only a download is the doing of the page that has opened it.
    const asking = (isOnlyDownload && openerOf(tab)) || tab
    const wanted = byAgent.get(asking)
    const isRefused = wanted ? !saveForAgent(item, wanted) : !mayAskUser(asking, item)
    if (isRefused) event.preventDefault()
  }

  function settleNavigation(tab: Tab, item: DownloadItem) {
    if (![...item.getURLChain(), item.getURL()].includes(tab.requestedUrl)) return
    const generation = tab.navigationGeneration
    onDownload(tab)
    if (!tab.openerTargetId || tab.hasLoadedPage) return
    // A pop-up that was only a download stays as long as the save dialog and the transfer need its page.
    item.once('done', () => {
      if (!tab.hasLoadedPage && tab.navigationGeneration === generation) closeTab(tab)
    })
  }

  /** No save path is set, so Electron asks the user. It has one as soon as he has answered. */
  function mayAskUser(tab: Tab, item: DownloadItem): boolean {
    const items = byUser.get(tab) ?? new Set()
    byUser.set(tab, items)
    if ([...items].filter(other => !other.getSavePath()).length >= MAX_OPEN_DIALOGS) return false
    items.add(item)
    item.once('done', () => items.delete(item))
    return true
  }
}

function saveForAgent(item: DownloadItem, { folder, byId, tell }: AgentDownloads): boolean {
  const guid = randomUUID()
  const suggestedFilename = item.getFilename()
  const file = folder && path.join(folder, byId ? guid : path.basename(suggestedFilename))
  if (file) item.setSavePath(file)
  tell?.('downloadWillBegin', { guid, url: item.getURL(), suggestedFilename })
  const report = (state: string) => {
    const bytes = { totalBytes: item.getTotalBytes(), receivedBytes: item.getReceivedBytes() }
    tell?.('downloadProgress', { guid, ...bytes, state, ...(file && { filePath: file }) })
  }
  if (tell) item.on('updated', () => report('inProgress'))
  item.once('done', (_event, state) => report(state === 'completed' ? state : 'canceled'))
  return !!file
}
