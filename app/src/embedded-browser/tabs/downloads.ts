/** The tabs' downloads: the user is asked where to save his own, and agents can name a folder for theirs. */
import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import type { DownloadItem, WebContents } from 'electron'
import { quietly } from '../../lib/quietly'
import type { NotificationPresenter } from '../../notify/notification-presenter'
import { keyboardOf } from '../../window/keyboard'
import type { Tab } from './tab'

const MAX_OPEN_DIALOGS = 5
/** Of a file whose name is taken. Beyond it the number would take long to find. */
const MAX_NUMBER = 100

/** What an agent wants done with the downloads of its tab. */
export interface AgentDownloads {
  /** Undefined: none may be saved. */
  folder?: string
  /** Names the files by the ids that the events give. */
  byId: boolean
  tell?(event: string, params: object): void
}

export interface DownloadNotices {
  presenter: Pick<NotificationPresenter, 'systemNotification'>
}

interface DownloadsOptions extends DownloadNotices {
  tabOf: (page: WebContents) => Tab | undefined
  openerOf: (tab: Tab) => Tab | undefined
  /** The tab's own navigation has turned into a download. */
  onDownload: (tab: Tab) => void
  closeTab: (tab: Tab) => void
}

export type Downloads = ReturnType<typeof createDownloads>

export function createDownloads(options: DownloadsOptions) {
  const { tabOf, openerOf, onDownload, closeTab, presenter } = options
  const byAgent = new WeakMap<Tab, AgentDownloads>()
  /** The downloads of all tabs that the user is asked about or has let go on. */
  const byUser = new Set<DownloadItem>()
  /** The files of agents that are being written, in small letters. */
  const underWay = new Set<string>()

  return {
    watchDownload,
    leaveToAgent: (tab: Tab, wanted: AgentDownloads) => void byAgent.set(tab, wanted),
    /** Does nothing if another agent has taken the downloads over. */
    leaveToUser(tab: Tab, wanted: AgentDownloads) {
      if (byAgent.get(tab) === wanted) byAgent.delete(tab)
    },
    /** Electron ends all downloads as the last thing of a quit, when no notification can be shown any more. */
    dispose: () => byUser.clear(),
  }

  function watchDownload(event: { preventDefault(): void }, item: DownloadItem, page: WebContents) {
    const tab = tabOf(page)
    if (!tab) return
    // Electron keeps a download that has broken off for somebody to resume, which nobody can here, and it never ends. It is
    // cancelled once everybody has heard of the update, since its end would reach them first.
    item.on('updated', (_event, state) => {
      if (state === 'interrupted') setImmediate(() => quietly(() => item.cancel()))
    })
    settleNavigation(tab, item)
    const wanted = agentOf(tab)
    const isRefused = wanted ? !saveForAgent(item, wanted) : !mayAskUser(tab, item)
    if (isRefused) event.preventDefault()
  }

  /** Undefined for a download of the user's. What a pop-up brings is the doing of its opener until he works in it. */
  function agentOf(tab: Tab): AgentDownloads | undefined {
    const keyboard = keyboardOf(tab.owner.win)
    const opener = openerOf(tab)
    const isByUser = [tab, opener].some(
      each => each && keyboard.hasJustActed({ page: each.webContents }),
    )
    if (isByUser) return undefined
    const isHis = !opener || keyboard.hasTouched(tab.webContents)
    return byAgent.get(tab) ?? (isHis ? undefined : byAgent.get(opener))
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
  function mayAskUser({ family }: Tab, item: DownloadItem): boolean {
    const isOpen = (other: DownloadItem) => !other.getSavePath()
    if (!family.mayAskUser() || [...byUser].filter(isOpen).length >= MAX_OPEN_DIALOGS) return false
    byUser.add(item)
    item.once('done', (_event, state) => {
      if (!byUser.delete(item)) return
      if (isOpen(item)) family.stopAsking()
      else if (state !== 'completed') tellOfLoss(path.basename(item.getSavePath()))
    })
    return true
  }

  function tellOfLoss(name: string) {
    presenter.systemNotification({
      title: '下载失败',
      body: `“${name}”没有下载完，文件未保存。请重新下载。`,
    })
  }

  function saveForAgent(item: DownloadItem, { folder, byId, tell }: AgentDownloads): boolean {
    const guid = randomUUID()
    const wantedName = item.getFilename()
    const file = folder && (byId ? path.join(folder, guid) : freeFile(folder, wantedName))
    if (file) {
      item.setSavePath(file)
      underWay.add(file.toLowerCase())
    }
    // Agents open the file by this name.
    const suggestedFilename = file && !byId ? path.basename(file) : wantedName
    tell?.('downloadWillBegin', { guid, url: item.getURL(), suggestedFilename })
    const report = (state: string) => {
      const bytes = { totalBytes: item.getTotalBytes(), receivedBytes: item.getReceivedBytes() }
      tell?.('downloadProgress', { guid, ...bytes, state, ...(file && { filePath: file }) })
    }
    if (tell) item.on('updated', () => report('inProgress'))
    item.once('done', (_event, state) => {
      if (file) underWay.delete(file.toLowerCase())
      report(state === 'completed' ? state : 'canceled')
    })
    return !!file
  }

  /** The site chooses the name, which may be that of a file of the user's. */
  function freeFile(folder: string, wantedName: string): string {
    const { name, ext } = path.parse(path.basename(wantedName))
    const numbered = (mark: unknown) => path.join(folder, `${name} (${mark})${ext}`)
    const isFree = (file: string) => !underWay.has(file.toLowerCase()) && !fs.existsSync(file)
    const first = path.join(folder, name + ext)
    if (isFree(first)) return first
    for (let number = 2; number <= MAX_NUMBER; number++)
      if (isFree(numbered(number))) return numbered(number)
    return numbered(randomUUID())
  }
}
