/** A view's life: from loading to ready or failed, and its release. */
import { steadyNow } from '../../../lib/clock'
import { quietly } from '../../../lib/quietly'
import type { OfficeViewStatus } from '../channels'
import { applyFullscreenZoom, showAsDesired, syncRecordTheme } from './layout'
import { armReadiness } from './readiness'
import { resumeKey, type Stage, type View } from './stage'

/** How many views that never opened are remembered for their owners' status queries. */
const MAX_FAILED_VIEWS = 128

export function watchView(stage: Stage, view: View) {
  view.readiness = armReadiness(view, {
    opened() {
      view.awaitingInput = false
      view.saveReady = true
      view.saveReadyWait.resolve(true)
      view.host.setVisible(view.desiredVisible || !!view.playback)
      view.host.finishPreparing?.()
      emitStatus(stage, view, 'ready')
    },
    reopened() {
      if (!view.saveReady) return // it has failed, and its editor is ending
      // The editor has loaded a file that was changed outside.
      view.changedAt = performance.now()
      if (view.fullscreen) view.pendingFullscreenZoomCommand = 'zoom-enter-fullscreen'
      applyFullscreenZoom(view)
      if (view.state === 'ready') return void stage.selection.ready(view.viewId)
      view.host.setVisible(view.desiredVisible)
      emitStatus(stage, view, 'ready')
    },
    awaitsInput(isWaiting) {
      view.awaitingInput = isWaiting
      if (!isWaiting) return
      // Pages take any state but "ready" for an error, and would not lay the prompt out.
      emitStatus(stage, view, 'ready')
      showAsDesired(view)
    },
    failed: code => failPreview(stage, view, code),
  })
}

export function statusOf(view: View): OfficeViewStatus {
  const { viewId, resourceId, state, errorCode: code, videoDiagnostic: diagnostic } = view
  const error = code && { error: { code, ...(diagnostic && { diagnostic }) } }
  return { viewId, resourceId, state, ...error }
}

/** The last step of every close. Nothing is saved or asked here. A PDF that `resumes` opens again where it was left. */
export function releaseView(stage: Stage, view: View, resumes = false) {
  if (view.life === 'gone') return
  const { resourceId, sourcePath: filePath } = view
  const resumable = stage.defaultsOf(view.owner)?.resumablePdfs
  const key = resumeKey(view.surface, resourceId)
  if (resumes && view.kind === 'pdf' && view.saveReady && !view.isTabClosed)
    resumable?.set(key, { resourceId, filePath })
  else resumable?.delete(key)

  const hasEditor = view.life !== 'failed'
  withdrawView(stage, view)
  if (hasEditor) endEditor(view)
}

/** Takes the view from its owner, and leaves the editor as it is. */
export function withdrawView(stage: Stage, view: View) {
  const { life } = view
  stage.mounted.delete(view.viewId)
  view.life = 'gone'
  stopActivity(view)
  if (life !== 'failed') removeCompanions(stage, view)
}

export function failPreview(stage: Stage, view: View, code: string, cause: unknown = { code }) {
  if (view.life === 'gone' || view.state === 'error') return
  view.videoDiagnostic = view.videoOpening?.diagnose(view.requestId ?? view.viewId, cause)
  view.awaitingInput = false
  view.playback?.finish()
  stage.overlays.hideTooltip(view)
  quietly(() => view.host.setVisible(false))
  emitStatus(stage, view, 'error', code)
  if (view.saveReady) return // the editor stays until its owner closes it, since it may hold a draft

  stopActivity(view)
  view.life = 'failed'
  removeCompanions(stage, view)
  endEditor(view)
  const failed = stage.views().filter(other => other.life === 'failed')
  for (const old of failed.slice(0, -MAX_FAILED_VIEWS)) releaseView(stage, old)
}

function emitStatus(stage: Stage, view: View, state: 'ready' | 'error', code?: string) {
  if (view.life === 'gone' || view.state === state) return
  view.state = state
  view.errorCode = code ?? ''
  const { viewId, resourceId, requestId, kind } = view
  const elapsedMs = steadyNow() - view.openedAt
  const fields = { viewId, resourceId, requestId, kind, state, code, elapsedMs }
  stage.log(`preview state ${JSON.stringify(fields)}`)

  if (state === 'ready') {
    syncRecordTheme(stage, view)
    applyFullscreenZoom(view)
    void stage.selection.ready(viewId)
  } else {
    stage.overlays.deactivate(view)
  }
  quietly(() => view.onStatus?.(statusOf(view)))
  if (state === 'ready' && view.desiredVisible) stage.overlays.emitModalAvailability(view)
}

function stopActivity(view: View) {
  view.playback?.finish()
  view.readiness?.stop()
  view.saveReadyWait.resolve(false)
}

function removeCompanions(stage: Stage, view: View) {
  stage.selection.detach(view.viewId)
  stage.overlays.dispose(view)
}

function endEditor(view: View) {
  try {
    view.host.dispose()
  } catch {
    // A window that is being torn down has let go of the view already; its renderer must still end.
    quietly(() => view.page.close())
  }
}
