/**
 * While an agent holds the desktop, a small picture of the window that it operates floats in the main window. The user
 * can drag it, close it, or click it to bring that window forward. No failure here ever reaches the agent.
 */
import { errorMessage } from '../../lib/coded-error'
import { type MessageHandlers, senderIf } from '../../lib/message-handlers'
import type { Unchecked } from '../../lib/messages'
import { withTimeLimit } from '../../lib/time-limit'
import * as channels from './channels'
import { createPreviewView, type PreviewView, type PreviewViewOptions } from './preview-view'
import {
  createTargetTracker,
  type TargetTracker,
  type TargetTrackerOptions,
} from './target-tracker'

const STOP_ACK_TIMEOUT_MS = 2500

type WindowPreviewOptions = PreviewViewOptions &
  TargetTrackerOptions & { handlers: Pick<MessageHandlers, 'listen'> }

interface Running {
  view: PreviewView
  tracker: TargetTracker
  stopListening: () => void
  isLoaded?: true
}

export function createComputerUseWindowPreview(options: WindowPreviewOptions) {
  const retired = new Set<string>()
  let running: Running | undefined
  let stopping: Promise<void> | undefined
  /** False once `stop` was called, also while a start still waits for the stop before it. */
  let isWanted = false

  return { start, stop }

  /** Never rejects. */
  async function start() {
    isWanted = true
    await stopping
    if (running || !isWanted) return
    let mine: Running | undefined
    try {
      const hasTarget = () => mine?.tracker.target()?.state === 'bound'
      const view = createPreviewView(options, {
        hasTarget,
        onGone: () => running === mine && stop(),
      })
      const tracker = createTargetTracker(options, view, retired)
      running = mine = { view, tracker, stopListening: listenToPage(options, view, tracker, stop) }
      await view.load()
      if (running !== mine) return
      mine.isLoaded = true
      view.update()
      tracker.start()
    } catch {
      if (running !== mine) return // the stop has ended the load
      console.warn('[computer-use] CUA_PREVIEW_UNAVAILABLE')
      await stop()
    }
  }

  /** Hides the view at once, and resolves when it is gone. */
  async function stop() {
    isWanted = false
    if (running) {
      const { view, tracker, stopListening, isLoaded } = running
      running = undefined
      tracker.stop()
      stopListening()
      view.update()
      // A page that is still loading, or has crashed, has no stream and would not hear the request.
      const hasStreams = isLoaded && !view.contents.isDestroyed() && !view.contents.isCrashed()
      stopping = (hasStreams ? endStreams(view) : Promise.resolve()).finally(view.destroy)
    }
    await stopping
  }

  async function endStreams(view: PreviewView) {
    const { promise, resolve } = Promise.withResolvers<void>()
    const stopListening = options.handlers.listen(channels.STOPPED, pageOf(view), () => resolve())
    if (view.send(channels.STOP, undefined))
      await withTimeLimit(promise, STOP_ACK_TIMEOUT_MS, () =>
        console.warn('[computer-use] CUA_PREVIEW_STOP_TIMEOUT'),
      )
    stopListening()
  }
}

function listenToPage(
  { handlers, sources }: WindowPreviewOptions,
  view: PreviewView,
  tracker: TargetTracker,
  dismiss: () => void,
) {
  const page = pageOf(view)
  let isActivating = false
  const stops = [
    handlers.listen(channels.STREAM_STATE, page, takeStreamState),
    handlers.listen(channels.SOURCE_SIZE, page, size => shownTarget(size) && view.fitPicture(size)),
    handlers.listen(channels.LOST, page, forgetSource),
    handlers.listen(channels.DISMISS, page, dismiss),
    handlers.listen(channels.ACTIVATE, page, activate),
    handlers.listen(
      channels.DRAG_START,
      page,
      point => tracker.target()?.isDisplayed && isPoint(point) && view.startDrag(point),
    ),
    handlers.listen(channels.DRAG_MOVE, page, point => isPoint(point) && view.moveDrag(point)),
    handlers.listen(
      channels.DRAG_END,
      page,
      completed => view.endDrag() && completed === true && activate(),
    ),
  ]
  return () => {
    for (const stop of stops) stop()
  }

  /** The target, if the message is about its present revision and source. */
  function shownTarget({ id, revision }: Unchecked<channels.Shown>) {
    const target = tracker.target()
    return target && revision === target.revision && id === target.sourceId ? target : undefined
  }

  function takeStreamState({
    ready,
    id,
    mode,
    revision,
  }: Unchecked<channels.Shown & { ready: boolean; mode: string }>) {
    const isPlaceholder = ready !== true && id === `pending:${tracker.target()?.windowId}`
    const target = shownTarget({ id: isPlaceholder ? tracker.target()?.sourceId : id, revision })
    if (!target) return
    target.isDisplayed = true
    target.isVideoOnScreen = ready === true && mode === 'video'
    if (target.isVideoOnScreen) target.usesScreenshots = false
    const picture = target.isVideoOnScreen ? 'video_ready' : 'frame_ready'
    tracker.report('renderer', ready === true ? picture : 'waiting_for_frame')
    view.update()
  }

  /** The next tick looks the source up again. */
  function forgetSource(shown: Unchecked<channels.Shown>) {
    const target = shownTarget(shown)
    if (!target) return
    Object.assign(target, { sourceId: undefined, isVideoOnScreen: false, usesScreenshots: false })
    view.send(channels.SOURCE, {
      id: `pending:${target.windowId}`,
      name: channels.DEFAULT_NAME,
      capture: false,
      revision: target.revision,
    })
  }

  /** A click during an activation is dropped. */
  async function activate() {
    const target = tracker.target()
    if (!target?.isDisplayed || !tracker.isCurrent(target) || isActivating) return
    isActivating = true
    try {
      await sources.activateTarget(target.windowId, () => tracker.isCurrent(target))
    } catch (error) {
      const code =
        errorMessage(error) === 'CUA_TARGET_HIDDEN' ? 'CUA_TARGET_HIDDEN' : 'CUA_ACTIVATION_FAILED'
      if (tracker.isCurrent(target)) view.send(channels.ACTIVATION_FAILED, code)
    } finally {
      isActivating = false
    }
  }
}

function pageOf(view: PreviewView) {
  return senderIf(({ contents }) => contents === view.contents)
}

function isPoint(point: { x?: unknown; y?: unknown }): point is { x: number; y: number } {
  return Number.isFinite(point.x) && Number.isFinite(point.y)
}
