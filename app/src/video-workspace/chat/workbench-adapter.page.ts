/**
 * Opens film projects where the workspace's page previews a task's files. It reads the page's preview elements and lays
 * the editor over them; the page's own state and functions stay as they are.
 */
import { steadyNow } from '../../lib/clock'
import { createStyle } from './elements.page'
import { createLinkCards, LINK_CARD_STYLE } from './link-cards.page'
import {
  ADOPTED,
  type FilePreview,
  type Item,
  type LocalPreview,
  newId,
  type OfficePreview,
  quietly,
  RETRY_STEP_MS,
} from './workbench-item.page'
import { createOpening } from './workbench-opening.page'
import { PANEL_STYLE } from './workbench-panel.page'
import { boxOf, createItemView, visibleBox } from './workbench-view.page'

const BUDGET_MS = 65_000
/**
 * After this time without a path the user sees an error, well before the item's whole budget is
 * spent.
 */
const METADATA_WAIT_MS = 10_000
const SCAN_MS = 250
const MOST_REOPENED = 128
const MOST_METADATA_RETRIES = 2
const WORKBENCH = /\.workbench$/i
/**
 * Only these codes make the page ask for the path again; with another code a repeat is not tried.
 */
const RETRYABLE_METADATA = new Set([
  'METADATA_TIMEOUT',
  'NETWORK_ERROR',
  'FETCH_FAILED',
  'NOT_READY',
])

/**
 * The local path is left out on purpose of the comparison: a path that arrives late must not make
 * the same file look like a new one.
 */
const identityOf = ({ file }: FilePreview) =>
  JSON.stringify([file?.file_id, file?.url, file?.file_name])
const projectPath = ({ file }: FilePreview) =>
  typeof file?.local_path === 'string' && WORKBENCH.test(file.local_path)
    ? file.local_path
    : undefined

/** Names the chat that the page shows; empty when it shows none. */
function taskKey(): string {
  const { origin, pathname, searchParams } = new URL(location.href)
  const sid = searchParams.get('sid')
  if (pathname !== '/chat' || !sid) return ''
  return JSON.stringify([origin, pathname, sid, searchParams.get('session')])
}

/**
 * Scans run on mutations, on a timer, on resize and on scroll. Each scan first reviews the items
 * it has and then considers the page's preview nodes, and the opening itself is left to
 * createOpening. Without both open functions nothing is installed.
 */
export function installPageVideoWorkbenchAdapter(
  localPreview?: LocalPreview,
  officePreview?: OfficePreview,
) {
  if (!document.querySelectorAll || typeof MutationObserver !== 'function') return
  if (!localPreview?.open || !officePreview?.open) return
  const local = localPreview as Required<LocalPreview>
  const office = officePreview as OfficePreview & Required<Pick<OfficePreview, 'open'>>
  const style = createStyle(PANEL_STYLE + LINK_CARD_STYLE)
  const links = createLinkCards()
  const items = new Map<FilePreview, Item>()
  // Holds the identity a node showed when the chat changed. The page may keep the old file in
  // place for a while, and it must not be opened under the new chat.
  const retired = new WeakMap<FilePreview, string>()
  // Projects with their revision that have been reopened already, so that a repeated event has no
  // further effect.
  const reopened = new Set<string>()
  let isScanning = false

  // Asynchronous work asks this before it touches an item. It fails once the item is disposed,
  // replaced by a newer one for the same node, or belongs to a chat that is no longer shown.
  const isCurrent = (item: Item) =>
    !item.isDisposed && items.get(item.node) === item && item.task === taskKey()
  const view = createItemView({ office, isCurrent, openAnew })
  const { position, showLoading, showError, removePanel } = view
  const { open, takeStatus, release } = createOpening({ local, office, view, isCurrent })

  function scan() {
    if (isScanning) return
    isScanning = true
    try {
      links.decorateLinks()
      const task = taskKey()
      const nodes = [...document.querySelectorAll<FilePreview>('task-files-preview-view')]
      // Reviewing comes before considering, so a node that now shows another file is forgotten and
      // adopted anew within one scan. The copy is needed because review may delete from the map.
      for (const item of [...items.values()]) review(item, task)
      if (task) for (const node of nodes) consider(node, task)
    } finally {
      isScanning = false
    }
  }

  // Drops an item whose node, chat, file or known path has changed. Otherwise it moves the panel
  // along and opens the project as soon as its path appears.
  function review(item: Item, task: string) {
    const { node, path } = item
    const isSame =
      node.isConnected &&
      task === item.task &&
      identityOf(node) === item.identity &&
      (!path || node.file?.local_path === path)
    if (!isSame) {
      if (task !== item.task) retired.set(node, item.identity)
      return forget(item)
    }
    position(item)
    const found = path ? undefined : projectPath(node)
    if (!found || item.isMetadataStopped) return retryMetadata(item)
    item.path = found
    // Both timers end here; the waiting one would otherwise report a missing path over an editor
    // that is already opening.
    clearTimeout(item.waitTimer)
    clearTimeout(item.retryTimer)
    open(item)
  }

  function consider(node: FilePreview, task: string) {
    // A preview that was inactive in between counts as chosen afresh, so its retirement ends.
    if (node.active !== true) retired.delete(node)
    if (items.has(node) || retired.get(node) === identityOf(node)) return
    retired.delete(node)
    const name = node.file?.file_name || node.file?.local_path || ''
    const surface = node.querySelector('.task-files__preview')
    if (node.active !== true || !WORKBENCH.test(name) || node.unavailableReason) return
    // A surface without a box isn't laid out yet; nothing is recorded, and a later scan tries
    // again.
    if (surface && boxOf(surface)) adopt(node, surface, task)
  }

  function adopt(node: FilePreview, surface: Element, task: string) {
    const now = steadyNow()
    const item: Item = {
      node,
      surface,
      path: projectPath(node),
      identity: identityOf(node),
      task,
      isDisposed: false,
      startedAt: now,
      deadline: now + BUDGET_MS,
      phase: 'metadata',
      phaseAt: now,
      stageDurations: {},
      openRequestId: newId('video-metadata-'),
      metadataRetries: 0,
      isMetadataPending: false,
      isMetadataStopped: false,
      retryCounts: { access: 0, view: 0 },
      layout: '',
    }
    // The item has to be in the map before anything is opened, because isCurrent looks it up
    // there.
    items.set(node, item)
    node.setAttribute(ADOPTED, '') // before the generic preview can be painted
    showLoading(item, '正在打开流光视频编辑器…')
    if (item.path) return open(item)
    retryMetadata(item)
    // An error that isn't worth a retry is shown at once instead of after the waiting time.
    if (node.file?.previewMetadataError && !item.isMetadataPending)
      showError(item, '未能获取工程信息，请重试。')
    // Once this has fired, a path that arrives later no longer opens by itself, as review checks
    // isMetadataStopped. Opening anew makes a fresh item.
    item.waitTimer = setTimeout(() => {
      item.isMetadataStopped = true
      showError(item, '未能在限定时间内获取工程信息，请重试。')
    }, METADATA_WAIT_MS)
  }

  /** Has the page ask again for the file's path when it failed to get it. */
  function retryMetadata(item: Item) {
    const { node } = item
    const error = node.file?.previewMetadataError
    // The page gives the error either as a plain code or as an object with one.
    const code = typeof error === 'string' ? error : error?.code
    const isWaiting = () => isCurrent(item) && !item.path && !item.isMetadataStopped
    if (item.path || item.isMetadataStopped || item.isMetadataPending) return
    if (item.metadataRetries >= MOST_METADATA_RETRIES || !RETRYABLE_METADATA.has(code ?? '')) return
    if (typeof node.onRetryMetadata !== 'function') return
    item.isMetadataPending = true
    // The first retry waits one step and the second two. The pending flag keeps the scans in
    // between from starting more.
    item.retryTimer = setTimeout(
      async () => {
        if (!isWaiting()) return
        item.metadataRetries++
        showLoading(item, '正在重新获取工程信息，请稍候。')
        try {
          // Lets microtasks already queued, such as an observer's scan, run first; the item is
          // then checked again because they may have disposed of it.
          await Promise.resolve()
          if (isWaiting()) await node.onRetryMetadata!(node.file!)
        } catch {
          // The page sets `previewMetadataError` again.
        } finally {
          item.isMetadataPending = false
        }
      },
      RETRY_STEP_MS * (item.metadataRetries + 1),
    )
  }

  /** The agent has published a repaired project: previews that show it, or why it didn't open, open it again. */
  function repairPublished({ detail }: CustomEvent) {
    const { projectRef, revision, sessionId } = (detail ?? {}) as Record<string, unknown>
    if (typeof projectRef !== 'string' || !/^[a-f0-9]{64}$/.test(String(revision))) return
    if (sessionId !== new URL(location.href).searchParams.get('sid')) return
    const key = `${projectRef}:${revision}`
    // The set doesn't grow past its limit; from then on further repairs are ignored until the page
    // is loaded again.
    if (reopened.has(key) || reopened.size >= MOST_REOPENED) return
    const shown = [...items.values()].filter(
      item =>
        isCurrent(item) &&
        item.projectRef === projectRef &&
        visibleBox(item) &&
        (item.attempt?.isReady || item.attempt?.hasFailed),
    )
    // The key is recorded only if something was reopened, so the same event may still work later
    // when the film is in view.
    if (!shown.length) return
    reopened.add(key)
    for (const item of shown) forget(item)
    scan()
  }

  // Starts over with a new item. Without a path the page has to supply one first: by its own retry
  // if it reported an error, or else by a click on the chat link with the file's address.
  function openAnew(item: Item) {
    if (!isCurrent(item)) return
    const { node, path } = item
    const { file } = node
    forget(item)
    if (!path && file?.previewMetadataError) quietly(() => node.onRetryMetadata?.(file))
    else if (!path) {
      const href = file?.artifact_href || file?.url
      const links = document.querySelectorAll<HTMLAnchorElement>('.chat-text a[href]')
      ;[...links].find(link => link.href === href)?.click() // the page then asks its chat again
    }
    scan()
  }

  function forget(item: Item) {
    // The item stops being current before its resources are released, so an answer that arrives
    // during or after the release can't bring its panel back.
    items.delete(item.node)
    item.isDisposed = true
    clearTimeout(item.waitTimer)
    clearTimeout(item.retryTimer)
    release(item)
    removePanel(item)
    item.node.removeAttribute(ADOPTED)
  }

  const observer = new MutationObserver(() => {
    style.keep()
    scan()
  })
  observer.observe(document, {
    subtree: true,
    childList: true,
    attributes: true,
    attributeFilter: ['class', 'style', 'hidden'],
  })
  const timer = setInterval(scan, SCAN_MS)
  const unsubscribe = office.subscribe?.(status => {
    for (const item of items.values()) {
      const { attempt } = item
      // A status may name the request or the resource. An undefined resource is ruled out, or it
      // would match an attempt that has no resource yet.
      const isOwn =
        attempt &&
        (status.requestId === attempt.requestId ||
          (status.resourceId !== undefined && status.resourceId === attempt.resourceId))
      if (isOwn) takeStatus(item, attempt, status)
    }
  })
  const onPublished = (event: Event) => repairPublished(event as CustomEvent)
  addEventListener('orvo-video-repair-published', onPublished)
  addEventListener('resize', scan)
  // Scroll events of inner elements don't bubble, so they are caught in the capture phase.
  addEventListener('scroll', scan, true)
  addEventListener(
    'pagehide',
    () => {
      observer.disconnect()
      clearInterval(timer)
      unsubscribe?.()
      removeEventListener('orvo-video-repair-published', onPublished)
      removeEventListener('resize', scan)
      removeEventListener('scroll', scan, true)
      for (const item of [...items.values()]) forget(item)
      links.removeAll()
      style.remove()
    },
    { once: true },
  )
  scan()
}
