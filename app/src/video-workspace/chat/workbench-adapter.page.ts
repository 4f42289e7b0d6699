/**
 * Opens film projects where the workspace's page previews a task's files. It reads the page's preview elements and lays
 * the editor over them; the page's own state and functions stay as they are.
 */
import { createStyle, element, icon } from './elements.page'
import { createLinkCards, LINK_CARD_STYLE } from './link-cards.page'
import {
  createButton,
  createPanel,
  describeDiagnostic,
  type OpenDiagnostic,
  PANEL_STYLE,
} from './workbench-panel.page'

interface Failure {
  code?: string
  message?: string
  diagnostic?: OpenDiagnostic
}
interface Box {
  x: number
  y: number
  width: number
  height: number
}
interface ViewStatus {
  requestId?: string
  resourceId?: string
  viewId?: string
  state: string
  awaitingInput?: boolean
  error?: Failure
}
interface LocalPreview {
  open?(input: object): Promise<{
    succ: boolean
    resourceId?: string
    nativeVideoEntry?: boolean
    videoRepair?: { projectRef?: string }
    error?: Failure
  }>
  release(resourceId: string): Promise<unknown>
}
interface OfficePreview {
  open?(input: object): Promise<{ succ: boolean; viewId?: string; error?: Failure }>
  close(viewId: string): Promise<unknown>
  layout(input: object): Promise<unknown>
  cancelOpen?(requestId: string): Promise<unknown>
  setTheme?(input: object): Promise<unknown>
  status?(input: { viewId: string }): Promise<{ succ: boolean; status?: ViewStatus }>
  subscribe?(listener: (status: ViewStatus) => void): (() => void) | undefined
  videoRepair?(input: object): Promise<{
    succ: boolean
    filled?: boolean
    pending?: boolean
    state?: string
    query?: string
    error?: Failure
  }>
}
interface TaskFile {
  file_id?: string
  url?: string
  file_name?: string
  local_path?: string
  previewMetadataError?: string | { code?: string }
  artifact_href?: string
}
/** The page's preview of one file of a task. */
interface FilePreview extends Element {
  file?: TaskFile
  active?: boolean
  inline?: boolean
  nativePreviewVisible?: boolean
  unavailableReason?: unknown
  onRetryMetadata?: (file: TaskFile) => unknown
}

interface Attempt {
  requestId: string
  stage: 'access' | 'view'
  isCancelled: boolean
  isReady: boolean
  hasFailed: boolean
  resourceId?: string
  viewId?: string
  statusTimer?: ReturnType<typeof setInterval>
}
interface Item {
  node: FilePreview
  surface: Element
  path?: string
  identity: string
  task: string
  isDisposed: boolean
  startedAt: number
  deadline: number
  phase: string
  phaseAt: number
  stageDurations: Record<string, number>
  openRequestId: string
  metadataRetries: number
  isMetadataPending: boolean
  isMetadataStopped: boolean
  retryCounts: { access: number; view: number }
  attempt?: Attempt
  projectRef?: string
  authorizationStarted?: number
  diagnostic?: OpenDiagnostic
  panel?: ReturnType<typeof createPanel>
  layout: string
  waitTimer?: ReturnType<typeof setTimeout>
  retryTimer?: ReturnType<typeof setTimeout>
}

const BUDGET_MS = 65_000
const METADATA_WAIT_MS = 10_000
const LEAST_LEFT_MS = 1500
const RETRY_STEP_MS = 350
const SCAN_MS = 250
const STATUS_MS = 1000
const MOST_REOPENED = 128
const MOST_RETRIES = { access: 2, view: 1 }
const MOST_METADATA_RETRIES = 2
const ADOPTED = 'data-orvo-video-workbench'
const WORKBENCH = /\.workbench$/i
const NOWHERE: Box = { x: 0, y: 0, width: 1, height: 1 }
const OWN_STAGES = ['metadata', 'access', 'authorization', 'initialization', 'retry']
const RETRYABLE = new Set([
  'NOT_READY',
  'RENDER_TIMEOUT',
  'RENDER_LOAD_FAILED',
  'RENDERER_GONE',
  'UNKNOWN',
])
const RETRYABLE_METADATA = new Set([
  'METADATA_TIMEOUT',
  'NETWORK_ERROR',
  'FETCH_FAILED',
  'NOT_READY',
])
const NO_METADATA: OpenDiagnostic = {
  format: 'orvo-video-open/1',
  code: 'METADATA_TIMEOUT',
  stage: 'metadata',
}
const PREPARING = '正在准备工程和视频预览，请稍候。'

const quietly = (work: () => unknown) => {
  Promise.resolve()
    .then(work)
    .catch(() => {}) // nothing hangs on its outcome
}
const newId = (prefix: string) =>
  prefix +
  (globalThis.crypto?.randomUUID?.() ??
    `${Date.now().toString(36)}-${Math.random().toString(36).slice(2)}`)
const identityOf = ({ file }: FilePreview) =>
  JSON.stringify([file?.file_id, file?.url, file?.file_name])
const projectPath = ({ file }: FilePreview) =>
  typeof file?.local_path === 'string' && WORKBENCH.test(file.local_path)
    ? file.local_path
    : undefined
const themeNow = () => (document.documentElement.dataset.theme === 'dark' ? 'dark' : 'light')

/** Names the chat that the page shows; empty when it shows none. */
function taskKey(): string {
  const { origin, pathname, searchParams } = new URL(location.href)
  const sid = searchParams.get('sid')
  if (pathname !== '/chat' || !sid) return ''
  return JSON.stringify([origin, pathname, sid, searchParams.get('session')])
}

function boxOf(surface: Element): Box | undefined {
  if (!surface.isConnected || !surface.getClientRects().length) return
  const visibility = { opacityProperty: true, visibilityProperty: true }
  if (surface.checkVisibility?.(visibility) === false) return
  const { x, y, width, height } = surface.getBoundingClientRect()
  if (width > 0 && height > 0) return { x, y, width, height }
}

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
  const retired = new WeakMap<FilePreview, string>()
  const reopened = new Set<string>()
  let isScanning = false

  const isCurrent = (item: Item) =>
    !item.isDisposed && items.get(item.node) === item && item.task === taskKey()
  const isActive = (item: Item, attempt: Attempt) =>
    !attempt.isCancelled && item.attempt === attempt && isCurrent(item)

  function scan() {
    if (isScanning) return
    isScanning = true
    try {
      links.decorateLinks()
      const task = taskKey()
      const nodes = [...document.querySelectorAll<FilePreview>('task-files-preview-view')]
      for (const item of [...items.values()]) review(item, task)
      if (task) for (const node of nodes) consider(node, task)
    } finally {
      isScanning = false
    }
  }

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
    clearTimeout(item.waitTimer)
    clearTimeout(item.retryTimer)
    open(item)
  }

  function consider(node: FilePreview, task: string) {
    if (node.active !== true) retired.delete(node)
    if (items.has(node) || retired.get(node) === identityOf(node)) return
    retired.delete(node)
    const name = node.file?.file_name || node.file?.local_path || ''
    const surface = node.querySelector('.task-files__preview')
    if (node.active !== true || !WORKBENCH.test(name) || node.unavailableReason) return
    if (surface && boxOf(surface)) adopt(node, surface, task)
  }

  function adopt(node: FilePreview, surface: Element, task: string) {
    const now = Date.now()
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
    items.set(node, item)
    node.setAttribute(ADOPTED, '') // before the generic preview can be painted
    showLoading(item, '正在打开流光视频编辑器…')
    if (item.path) return open(item)
    retryMetadata(item)
    if (node.file?.previewMetadataError && !item.isMetadataPending)
      showError(item, '未能获取工程信息，请重试。')
    item.waitTimer = setTimeout(() => {
      item.isMetadataStopped = true
      showError(item, '未能在限定时间内获取工程信息，请重试。')
    }, METADATA_WAIT_MS)
  }

  /** The page can ask again for what it failed to learn of the file. */
  function retryMetadata(item: Item) {
    const { node } = item
    const error = node.file?.previewMetadataError
    const code = typeof error === 'string' ? error : error?.code
    const isWaiting = () => isCurrent(item) && !item.path && !item.isMetadataStopped
    if (item.path || item.isMetadataStopped || item.isMetadataPending) return
    if (item.metadataRetries >= MOST_METADATA_RETRIES || !RETRYABLE_METADATA.has(code ?? '')) return
    if (typeof node.onRetryMetadata !== 'function') return
    item.isMetadataPending = true
    item.retryTimer = setTimeout(
      async () => {
        if (!isWaiting()) return
        item.metadataRetries++
        showLoading(item, '正在重新获取工程信息，请稍候。')
        try {
          await Promise.resolve()
          if (isWaiting()) await node.onRetryMetadata!(node.file!)
        } catch {
          // The page sets the error again.
        } finally {
          item.isMetadataPending = false
        }
      },
      RETRY_STEP_MS * (item.metadataRetries + 1),
    )
  }

  async function open(item: Item) {
    if (!isCurrent(item)) return
    const attempt: Attempt = {
      requestId: newId('video-open-'),
      stage: 'access',
      isCancelled: false,
      isReady: false,
      hasFailed: false,
    }
    item.attempt = attempt
    item.authorizationStarted = undefined
    enter(item, 'access')
    armBudget(item)
    try {
      const resourceId = await openFile(item, attempt)
      if (resourceId) await openView(item, attempt, resourceId)
    } catch {
      fail(item, attempt, undefined, attempt.stage)
    }
  }

  async function openFile(item: Item, attempt: Attempt): Promise<string | undefined> {
    const { requestId } = attempt
    const input = { localPath: item.path, requestDirectoryAccess: true, requestId }
    const answer = await local.open(input)
    const { resourceId } = answer
    if (!isActive(item, attempt)) {
      if (resourceId) quietly(() => local.release(resourceId))
      return
    }
    item.projectRef = answer.videoRepair?.projectRef
    if (!answer.succ || !resourceId) {
      fail(item, attempt, answer.error, 'access')
      return
    }
    attempt.resourceId = resourceId
    if (answer.nativeVideoEntry === true) return resourceId
    // No film's project: the page's own preview shows it.
    clearTimeout(item.waitTimer)
    release(item)
    removePanel(item)
    item.node.removeAttribute(ADOPTED)
  }

  async function openView(item: Item, attempt: Attempt, resourceId: string) {
    position(item)
    attempt.stage = 'view'
    enter(item, 'initialization')
    const box = visibleBox(item)
    const answer = await office.open({
      requestId: attempt.requestId,
      resourceId,
      kind: 'text',
      mode: 'edit',
      surface: item.node.inline === true ? 'right-panel' : 'preview-modal',
      theme: themeNow(),
      bounds: box ?? NOWHERE,
      visible: box !== undefined && window === window.top,
    })
    const { viewId } = answer
    if (!isActive(item, attempt)) {
      if (viewId) quietly(() => office.close(viewId))
      return
    }
    if (!answer.succ || !viewId) return fail(item, attempt, answer.error, 'view')
    attempt.viewId = viewId
    item.layout = ''
    position(item)
    pollStatus(item, attempt, viewId)
  }

  /** An event can come before the view is known here, or be lost while the page changes. */
  function pollStatus(item: Item, attempt: Attempt, viewId: string) {
    if (!office.status || attempt.isReady || attempt.hasFailed) return
    let isAsking = false
    const ask = async () => {
      if (isAsking || !isActive(item, attempt)) return
      isAsking = true
      try {
        const { succ, status } = await office.status!({ viewId })
        if (succ && status) takeStatus(item, attempt, status)
      } catch {
        // The budget bounds the wait.
      } finally {
        isAsking = false
      }
    }
    attempt.statusTimer = setInterval(ask, STATUS_MS)
    ask()
  }

  function takeStatus(item: Item, attempt: Attempt, status: ViewStatus) {
    if (!isActive(item, attempt) || attempt.hasFailed) return
    if (status.requestId && status.requestId !== attempt.requestId) return
    if (status.state === 'authorizing') takeAuthorization(item, attempt, status.awaitingInput)
    else if (status.state === 'ready') takeReady(item, attempt)
    else if (status.state === 'error') fail(item, attempt, status.error, 'initialization')
  }

  /** The user's time for the question is not the opening's. */
  function takeAuthorization(item: Item, attempt: Attempt, isAwaiting?: boolean) {
    const since = item.authorizationStarted
    if (isAwaiting === true && since === undefined) {
      item.authorizationStarted = Date.now()
      clearTimeout(item.waitTimer)
      enter(item, 'authorization')
      showLoading(item, '请确认系统的工程目录访问授权。')
    } else if (isAwaiting === false && since !== undefined) {
      item.deadline += Date.now() - since
      item.authorizationStarted = undefined
      enter(item, attempt.stage === 'access' ? 'access' : 'initialization')
      armBudget(item)
      showLoading(item, PREPARING)
    }
  }

  function takeReady(item: Item, attempt: Attempt) {
    if (attempt.isReady) return
    attempt.isReady = true
    clearTimeout(item.waitTimer)
    clearInterval(attempt.statusTimer)
    enter(item, 'ready')
    console.info('video open ready', {
      openRequestId: attempt.requestId,
      elapsedMs: Date.now() - item.startedAt,
      retries: retriesOf(item),
      stageDurations: item.stageDurations,
    })
    removePanel(item)
  }

  function armBudget(item: Item) {
    clearTimeout(item.waitTimer)
    const { attempt } = item
    if (!attempt || item.authorizationStarted !== undefined || attempt.isReady) return
    item.waitTimer = setTimeout(
      () => {
        if (item.attempt) fail(item, item.attempt, { code: 'OPEN_TIMEOUT' }, 'open')
      },
      Math.max(0, item.deadline - Date.now()),
    )
  }

  function fail(item: Item, attempt: Attempt, error: Failure | undefined, stage: string) {
    if (!isActive(item, attempt) || attempt.hasFailed) return
    attempt.hasFailed = true
    clearInterval(attempt.statusTimer)
    const diagnostic =
      error?.diagnostic?.format === 'orvo-video-open/1'
        ? error.diagnostic
        : describeFailure(attempt, error?.code ?? 'UNKNOWN', stage)
    item.diagnostic = diagnostic
    const category = stage === 'access' ? 'access' : 'view'
    const canRetry =
      !attempt.isReady &&
      diagnostic.retryable === true &&
      item.retryCounts[category] < MOST_RETRIES[category] &&
      item.deadline - Date.now() > LEAST_LEFT_MS
    if (canRetry) {
      item.retryCounts[category]++
      release(item)
      enter(item, 'retry')
      showLoading(item, '正在重新准备工程和视频预览，请稍候。')
      const { access, view } = item.retryCounts
      item.retryTimer = setTimeout(() => open(item), RETRY_STEP_MS * (access + view))
      return
    }
    clearTimeout(item.waitTimer)
    if (!attempt.isReady) release(item)
    showError(item, diagnostic.message ?? '', diagnostic)
  }

  /** One layout call for each change of the place or the theme. */
  function position(item: Item) {
    const box = visibleBox(item)
    item.panel?.place(box)
    const viewId = item.attempt?.viewId
    if (!viewId) return
    const theme = themeNow()
    const layout = JSON.stringify([box, theme])
    if (layout === item.layout) return
    item.layout = layout
    const input = { viewId, bounds: box ?? NOWHERE, visible: box !== undefined }
    if (window === window.top) quietly(() => office.layout(input))
    else window.parent.postMessage({ action: 'orvo-office-preview-layout', ...input }, '*')
    quietly(() => office.setTheme?.({ viewId, theme }))
  }

  const visibleBox = ({ node, surface }: Item) =>
    node.active === true && node.nativePreviewVisible !== false ? boxOf(surface) : undefined

  function showLoading(item: Item, description = PREPARING) {
    if (!isCurrent(item)) return
    item.panel ??= createPanel()
    item.panel.show('loading', '正在打开流光视频编辑器', description)
    position(item)
  }

  function showError(item: Item, description: string, given: OpenDiagnostic = NO_METADATA) {
    if (!isCurrent(item)) return
    enter(item, 'failed')
    const openRequestId = item.attempt?.requestId ?? item.openRequestId
    const own = OWN_STAGES.filter(stage => stage in item.stageDurations)
    const diagnostic: OpenDiagnostic = {
      ...given,
      diagnosticId: given.diagnosticId || openRequestId,
      openRequestId,
      elapsedMs: Math.max(0, Date.now() - item.startedAt),
      retries: retriesOf(item),
      stageDurations: {
        ...given.stageDurations,
        ...Object.fromEntries(own.map(stage => [stage, item.stageDurations[stage]])),
      },
    }
    item.diagnostic = diagnostic
    console.info('video open failed', diagnostic)
    const retry = createButton('重试打开', true, () => openAnew(item))
    retry.prepend(icon('refresh', 16))
    item.panel ??= createPanel()
    item.panel.show(
      'error',
      diagnostic.title || '暂时无法打开流光视频编辑器',
      description,
      describeDiagnostic(diagnostic, openRequestId),
      ...repairActions(item, diagnostic),
      retry,
    )
    position(item)
  }

  function repairActions(item: Item, diagnostic: OpenDiagnostic): Node[] {
    const { projectRef } = item
    if (!projectRef || !office.videoRepair || diagnostic.repairable === false) return []
    const ask = office.videoRepair
    const text = { class: 'orvo-video-status__description' }
    const note = element('p', { ...text, role: 'status' })
    const tell = (message: string) => {
      if (isCurrent(item)) note.textContent = message
    }
    const request = createButton('让Agent修复', true, async () => {
      if (!isCurrent(item) || request.disabled) return
      request.disabled = true
      try {
        const { succ, filled, error } = await ask({ action: 'request', projectRef, diagnostic })
        tell(
          succ && filled
            ? '已填入原会话输入框，请检查后发送。'
            : error?.message || '回填暂未完成，请返回原会话后重试。',
        )
      } catch {
        tell('修复请求暂未回填，请返回原会话后重试。')
      } finally {
        request.disabled = false
      }
    })
    const copy = createButton('复制修复说明', false, async () => {
      try {
        const { succ, query } = await ask({ action: 'copy', projectRef })
        if (!succ || typeof query !== 'string') throw new Error('No text came')
        await navigator.clipboard.writeText(query)
        tell('说明已复制，请在工程所属原会话中粘贴并确认发送。')
      } catch {
        tell('复制暂未完成，请重试或返回原会话回填修复请求。')
      }
    })
    quietly(async () => {
      const { succ, pending, state } = await ask({ action: 'pending', projectRef })
      if (!succ || !pending || note.textContent) return
      tell(
        state === 'filled'
          ? '该修复请求已回填，请检查原会话输入框或发送记录。'
          : '已有待回填修复请求，点击回填继续。',
      )
    })
    return [request, element('p', text, '填入当前对话，确认发送后开始修复。'), copy, note]
  }

  /** The agent has published a repaired project: whoever looks at it sees it. */
  function repairPublished({ detail }: CustomEvent) {
    const { projectRef, revision, sessionId } = (detail ?? {}) as Record<string, unknown>
    if (typeof projectRef !== 'string' || !/^[a-f0-9]{64}$/.test(String(revision))) return
    if (sessionId !== new URL(location.href).searchParams.get('sid')) return
    const key = `${projectRef}:${revision}`
    if (reopened.has(key) || reopened.size >= MOST_REOPENED) return
    const shown = [...items.values()].filter(
      item =>
        isCurrent(item) &&
        item.projectRef === projectRef &&
        visibleBox(item) &&
        (item.attempt?.isReady || item.attempt?.hasFailed),
    )
    if (!shown.length) return
    reopened.add(key)
    for (const item of shown) forget(item)
    scan()
  }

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

  function release(item: Item) {
    const { attempt } = item
    if (!attempt || attempt.isCancelled) return
    attempt.isCancelled = true
    clearInterval(attempt.statusTimer)
    const { requestId, viewId, resourceId } = attempt
    quietly(() => office.cancelOpen?.(requestId))
    if (viewId) quietly(() => office.close(viewId))
    if (resourceId) quietly(() => local.release(resourceId))
    attempt.viewId = undefined
    attempt.resourceId = undefined
  }

  function forget(item: Item) {
    items.delete(item.node)
    item.isDisposed = true
    clearTimeout(item.waitTimer)
    clearTimeout(item.retryTimer)
    release(item)
    removePanel(item)
    item.node.removeAttribute(ADOPTED)
  }

  function removePanel(item: Item) {
    item.panel?.remove()
    item.panel = undefined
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

/** The time since the last step belongs to that step. */
function enter(item: Item, phase: string) {
  const now = Date.now()
  const spent = item.stageDurations[item.phase] ?? 0
  item.stageDurations[item.phase] = spent + Math.max(0, now - item.phaseAt)
  item.phase = phase
  item.phaseAt = now
}

const retriesOf = ({ retryCounts, metadataRetries }: Item) =>
  retryCounts.access + retryCounts.view + metadataRetries

const describeFailure = ({ requestId }: Attempt, code: string, stage: string): OpenDiagnostic => ({
  format: 'orvo-video-open/1',
  diagnosticId: requestId,
  stage,
  code,
  message:
    code === 'OPEN_TIMEOUT'
      ? '流光视频编辑器打开超时，本次打开已停止，请重试。'
      : '流光视频编辑器未能打开，请重试。',
  retryable: RETRYABLE.has(code),
})
