/** Opens one film: its file, then the editor's view, which is watched until it is ready. What may pass is tried again. */
import { steadyNow } from '../../lib/clock'
import {
  ADOPTED,
  type Attempt,
  enter,
  type Failure,
  type Item,
  type LocalPreview,
  newId,
  type OfficePreview,
  quietly,
  RETRY_STEP_MS,
  retriesOf,
  type ViewStatus,
} from './workbench-item.page'
import type { OpenDiagnostic } from './workbench-panel.page'
import { type ItemView, NOWHERE, themeNow, visibleBox } from './workbench-view.page'

/**
 * A retry starts only while more than this is left before the item's deadline; otherwise the
 * failure is shown at once. The longest wait before a retry is 350 × 3 = 1050 ms, so the new
 * attempt still has some time to run.
 */
const LEAST_LEFT_MS = 1500
const STATUS_MS = 1000
/**
 * The counters live on the item and carry over from one attempt to the next. At most three retries
 * follow one another, which wait 350, 700 and 1050 ms.
 */
const MOST_RETRIES = { access: 2, view: 1 }
/**
 * Consulted only when the client sent no diagnostic of its own, since such a diagnostic brings its
 * own `retryable`. OPEN_TIMEOUT isn't listed, so running out of time ends the opening.
 */
const RETRYABLE = new Set([
  'NOT_READY',
  'RENDER_TIMEOUT',
  'RENDER_LOAD_FAILED',
  'RENDERER_GONE',
  'UNKNOWN',
])

interface OpeningOptions {
  local: Required<LocalPreview>
  office: OfficePreview & Required<Pick<OfficePreview, 'open'>>
  view: ItemView
  isCurrent(item: Item): boolean
}

export function createOpening({ local, office, view, isCurrent }: OpeningOptions) {
  const { position, showLoading, showError, removePanel } = view
  // Checked again after each await: meanwhile the attempt may have been released, replaced by a
  // newer one, or its item dropped.
  const isActive = (item: Item, attempt: Attempt) =>
    !attempt.isCancelled && item.attempt === attempt && isCurrent(item)

  return { open, takeStatus, release }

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
    // The deadline belongs to the item, so a retry gets what is left of the time and not a fresh
    // budget.
    armBudget(item)
    try {
      const resourceId = await openFile(item, attempt)
      if (resourceId) await openView(item, attempt, resourceId)
    } catch {
      // A call that throws brings no code and becomes UNKNOWN, which may be retried.
      // `attempt.stage` decides whose retry count it uses.
      fail(item, attempt, undefined, attempt.stage)
    }
  }

  // Returns the resource only if the editor should open it. Undefined means that the attempt is
  // over: it failed, was overtaken, or the page's own preview takes the file.
  async function openFile(item: Item, attempt: Attempt): Promise<string | undefined> {
    const { requestId } = attempt
    const input = { localPath: item.path, requestDirectoryAccess: true, requestId }
    const answer = await local.open(input)
    const { resourceId } = answer
    if (!isActive(item, attempt)) {
      // The attempt was released before this id was known, so nobody else can give the file back.
      if (resourceId) quietly(() => local.release(resourceId))
      return
    }
    item.projectRef = answer.videoRepair?.projectRef
    if (!answer.succ || !resourceId) {
      fail(item, attempt, answer.error, 'access')
      return
    }
    // Stored before the check of the entry, so that `release` below also returns a file that turns
    // out to be no film.
    attempt.resourceId = resourceId
    if (answer.nativeVideoEntry === true) return resourceId
    // The file is no film project: the page's own preview shows it.
    clearTimeout(item.waitTimer)
    release(item)
    removePanel(item)
    item.node.removeAttribute(ADOPTED)
  }

  async function openView(item: Item, attempt: Attempt, resourceId: string) {
    position(item)
    // Set before the call, so that an exception from it counts as a failure of the view and not of
    // the access.
    attempt.stage = 'view'
    enter(item, 'initialization')
    // Without a visible box the view opens hidden at a placeholder size. Within a frame it opens
    // hidden too, and `position` below then sends the parent its real place.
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
    // `position` skips a layout equal to the last one. After a retry at the same place and theme
    // the new view would otherwise never get its layout.
    item.layout = ''
    position(item)
    pollStatus(item, attempt, viewId)
  }

  /** Asks for the state as well, since an event may come before the view's id, or be lost while the page changes. */
  function pollStatus(item: Item, attempt: Attempt, viewId: string) {
    // An event may have settled the attempt while `open` was still being awaited; a timer started
    // now would be pointless.
    if (!office.status || attempt.isReady || attempt.hasFailed) return
    // An answer that takes longer than the interval makes the next ticks skip, so questions never
    // overlap.
    let isAsking = false
    const ask = async () => {
      if (isAsking || !isActive(item, attempt)) return
      isAsking = true
      try {
        const { succ, status } = await office.status!({ viewId })
        if (succ && status) takeStatus(item, attempt, status)
      } catch {
        // Asked again until the opening's time is over.
      } finally {
        isAsking = false
      }
    }
    attempt.statusTimer = setInterval(ask, STATUS_MS)
    ask()
  }

  // Takes states from the polling and from the caller alike. A status that names another request
  // is dropped, one without a request id is accepted. After `ready` an error still gets through,
  // as only a failure closes the attempt.
  function takeStatus(item: Item, attempt: Attempt, status: ViewStatus) {
    if (!isActive(item, attempt) || attempt.hasFailed) return
    if (status.requestId && status.requestId !== attempt.requestId) return
    if (status.state === 'authorizing') takeAuthorization(item, attempt, status.awaitingInput)
    else if (status.state === 'ready') takeReady(item, attempt)
    else if (status.state === 'error') fail(item, attempt, status.error, 'initialization')
  }

  /** The time that the user takes to answer the system's question doesn't count against the opening. */
  function takeAuthorization(item: Item, attempt: Attempt, isAwaiting?: boolean) {
    // If the question appears at 4000 ms and is answered at 9000 ms, the deadline moves back by
    // 5000 ms. A repeated `true` keeps the first start, and an undefined flag changes nothing.
    const since = item.authorizationStarted
    if (isAwaiting === true && since === undefined) {
      item.authorizationStarted = steadyNow()
      clearTimeout(item.waitTimer)
      enter(item, 'authorization')
      showLoading(item, '请确认系统的工程目录访问授权。')
    } else if (isAwaiting === false && since !== undefined) {
      item.deadline += steadyNow() - since
      // Has to be cleared before `armBudget`, which sets no timer while an authorization is
      // running.
      item.authorizationStarted = undefined
      enter(item, attempt.stage === 'access' ? 'access' : 'initialization')
      armBudget(item)
      showLoading(item)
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
      elapsedMs: steadyNow() - item.startedAt,
      retries: retriesOf(item),
      stageDurations: item.stageDurations,
    })
    removePanel(item)
  }

  function armBudget(item: Item) {
    clearTimeout(item.waitTimer)
    const { attempt } = item
    if (!attempt || item.authorizationStarted !== undefined || attempt.isReady) return
    // A deadline that has already passed gives a delay of 0. The timer fails whichever attempt the
    // item has when it fires.
    item.waitTimer = setTimeout(
      () => {
        if (item.attempt) fail(item, item.attempt, { code: 'OPEN_TIMEOUT' }, 'open')
      },
      Math.max(0, item.deadline - steadyNow()),
    )
  }

  function fail(item: Item, attempt: Attempt, error: Failure | undefined, stage: string) {
    if (!isActive(item, attempt) || attempt.hasFailed) return
    // Set first, because a status, the timer and an exception can all report the same attempt;
    // only the first one counts.
    attempt.hasFailed = true
    clearInterval(attempt.statusTimer)
    const diagnostic =
      error?.diagnostic?.format === 'orvo-video-open/1'
        ? error.diagnostic
        : describeFailure(attempt, error?.code ?? 'UNKNOWN', stage)
    item.diagnostic = diagnostic
    // Every stage but `access`, including `open` from the timer, draws on the single retry of the
    // view.
    const category = stage === 'access' ? 'access' : 'view'
    const canRetry =
      !attempt.isReady &&
      diagnostic.retryable === true &&
      item.retryCounts[category] < MOST_RETRIES[category] &&
      item.deadline - steadyNow() > LEAST_LEFT_MS
    if (canRetry) {
      item.retryCounts[category]++
      release(item)
      enter(item, 'retry')
      showLoading(item, '正在重新准备工程和视频预览，请稍候。')
      const { access, view } = item.retryCounts
      // The count has just been raised: a first access failure waits 350 ms, and a view failure
      // after it waits 350 × 2 = 700 ms.
      item.retryTimer = setTimeout(() => open(item), RETRY_STEP_MS * (access + view))
      return
    }
    clearTimeout(item.waitTimer)
    // An editor that had already been ready keeps its view and file; the error panel is merely
    // shown as well.
    if (!attempt.isReady) release(item)
    showError(item, diagnostic.message ?? '', diagnostic)
  }

  // Works once per attempt. The cancelled attempt stays on the item, so `showError` can still read
  // its request id.
  function release(item: Item) {
    const { attempt } = item
    if (!attempt || attempt.isCancelled) return
    attempt.isCancelled = true
    clearInterval(attempt.statusTimer)
    // Copied first, because `quietly` runs its work later, when the fields below have already been
    // cleared.
    const { requestId, viewId, resourceId } = attempt
    quietly(() => office.cancelOpen?.(requestId))
    if (viewId) quietly(() => office.close(viewId))
    if (resourceId) quietly(() => local.release(resourceId))
    attempt.viewId = undefined
    attempt.resourceId = undefined
  }
}

/**
 * Stands in when the client gives no diagnostic in the known format. The request id serves as the
 * diagnostic id.
 */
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
