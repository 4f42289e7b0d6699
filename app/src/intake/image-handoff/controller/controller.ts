/**
 * Carries a viewer's request to the floating work window: it waits for the workspace page or a login, opens the window,
 * and ends the request with a final receipt whatever happens meanwhile. It writes no file and has no timer.
 */
import { createSerialQueue } from '../../../lib/serial-queue'
import type { Fields } from '../../../lib/values'
import { CANCELLED, dropOldest } from '../constants'
import { requestOpenEntry } from './admission'
import { failAll, failRequest, NO_WINDOW, takeReceipt } from './endings'
import {
  type Handoff,
  type ImageHandoffControllerOptions,
  observe,
  pendingOf,
  snapshotOf,
  TERMINAL_CACHE_LIMIT,
  UNAVAILABLE,
} from './handoff'
import {
  clearHostContext,
  type HostUpdate,
  onContextInvalidated,
  refreshAuthState,
  updateHost,
} from './host-changes'
import { failActiveAndAdvance, type Preparation, prepareImageHandoff, queueFlush } from './opening'

export type ImageHandoffController = ReturnType<typeof createImageHandoffController>

export function createImageHandoffController(options: ImageHandoffControllerOptions) {
  const { store, windowHost } = options
  const queue = createSerialQueue()
  // One mutable object that the steps in the other modules read and change in place. A value read
  // from it before an `await` can be out of date afterwards, so the steps check `disposed` and
  // `identityRevision` again.
  const handoff: Handoff = {
    ...options,
    queue,
    started: false,
    disposed: false,
    hostState: null,
    contextEstablished: false,
    entryBinding: null,
    acceptedRequests: new Map(),
    terminal: new Map(),
    cancelledRequests: new Set(),
    identityRevision: 0,
    requestIntentRevision: 0,
    latestRequestId: '',
    windowCallbacks: {
      onPrepareImageHandoff: unlessDisposed((preparation: Preparation) =>
        queue.run(() => prepareImageHandoff(handoff, preparation)),
      ),
      onConsumeImageHandoff: consume,
      onReportImageHandoffReceipt: unlessDisposed(reportReceipt),
      onCancelImageHandoffs: unlessDisposed(cancelUnfinished),
      // Not wrapped in `unlessDisposed`, so a late report still gets its step after disposal. A
      // request that has already ended is then skipped by `failRequest`, and
      // `failActiveAndAdvance` opens nothing once `disposed` is set.
      onWindowFailed: (requestId, nativeErrorCode) =>
        queue.run(() =>
          failActiveAndAdvance(
            handoff,
            requestId,
            NO_WINDOW,
            'WINDOW_LOAD_FAILED',
            nativeErrorCode,
          ),
        ),
      onContextInvalidated: (requestId, reason) => onContextInvalidated(handoff, requestId, reason),
    },
  }

  return {
    start() {
      if (handoff.disposed) throw new Error('Image handoff controller is disposed')
      handoff.started = true
      return snapshotOf(handoff)
    },

    requestOpenEntry: (requestId: string) => requestOpenEntry(handoff, requestId),
    cancelRequest: unlessDisposed(cancelRequest),
    cancelUnfinished: unlessDisposed(cancelUnfinished),
    reportReceipt: unlessDisposed(reportReceipt),
    updateHostState: unlessDisposed((hostState: Handoff['hostState'], update?: HostUpdate) =>
      updateHost(handoff, { ...update, hostState }),
    ),
    updateEntryBinding: unlessDisposed((entryBinding: Handoff['entryBinding']) =>
      updateHost(handoff, { entryBinding }),
    ),
    clearHostContext: unlessDisposed(() => clearHostContext(handoff)),
    // Needs no wrapper: its queued step looks at `disposed` itself. A call after disposal still
    // probes the login and returns its state, but changes no request.
    refreshAuthState: () => refreshAuthState(handoff),
    getState: () => snapshotOf(handoff),
    getWindow: windowHost.getWindow,

    async dispose() {
      if (handoff.disposed) return
      // Set before the step is queued, so that a step now waiting on a probe or the store sees it
      // when it resumes and opens no window. A second call returns at once, without waiting for
      // the first to finish.
      handoff.disposed = true
      handoff.loginPrompt?.abort()
      await queue.run(async () => {
        // Must precede `windowHost.dispose`, since ending the active request still calls
        // `clearContext` on the window host. The waiting requests go first and the active one, if
        // any, last.
        await failAll(handoff, [...pendingOf(handoff), handoff.active], NO_WINDOW, 'DISPOSED')
        handoff.cancelledRequests.clear()
        windowHost.dispose('')
      })
    },
  }

  /** The id stays refused, also when its launch has not come yet. */
  function cancelRequest(requestId: string, reason = 'superseded') {
    const { acceptedRequests, cancelledRequests } = handoff
    dropOldest(cancelledRequests.add(requestId), TERMINAL_CACHE_LIMIT)
    // Raised at the call, not in the step, so that an opening already under way notices when its
    // current wait ends. The raise inside the step covers a request that an earlier queued step
    // accepted after this check.
    if (acceptedRequests.has(requestId)) handoff.identityRevision++
    if (requestId === handoff.latestRequestId) dropLatestLaunch()
    return queue.run(async () => {
      // Reached for an id that was never accepted and for one that has ended by now. Both count as
      // success, so cancelling twice does no harm.
      if (!acceptedRequests.has(requestId)) return { ok: true, duplicate: true }
      handoff.identityRevision++
      await failRequest(handoff, requestId, CANCELLED, reason)
      return { ok: true }
    })
  }

  function cancelUnfinished(reason = 'user_close') {
    handoff.identityRevision++
    dropLatestLaunch()
    return queue.run(async () => {
      // Listed when the step runs, so requests accepted by steps queued earlier are included, and
      // so is the active one: two waiting and one active give `cancelled: 3`. The copy is needed
      // because each ending deletes its record from the map.
      const unfinished = [...handoff.acceptedRequests.values()]
      await failAll(handoff, unfinished, CANCELLED, reason)
      return { ok: true, cancelled: unfinished.length }
    })
  }

  function dropLatestLaunch() {
    handoff.requestIntentRevision++
    handoff.latestRequestId = ''
  }

  function reportReceipt(receipt: Fields) {
    return queue.run(async () => {
      const answer = await takeReceipt(handoff, receipt)
      // Queued as a step of its own, so the page gets its answer without waiting for the next
      // window to open. After a refused receipt the request may still be active, and then nothing
      // else could open anyway.
      if (answer.ok) queueFlush(handoff)
      return answer
    })
  }

  /** Outside the queue: the store keeps the order of one request's operations itself. */
  async function consume(request: { requestId: string; fileToken: string }) {
    const image = await store.consume(request)
    if (image.ok) observe(handoff, 'image_consumed', request.requestId)
    return image
  }

  function unlessDisposed<Given extends unknown[], Result>(
    operation: (...given: Given) => Promise<Result>,
  ) {
    // The flag is tested only at the call. An operation queued just before disposal still runs
    // afterwards, which is why steps that wait test `disposed` themselves.
    return async (...given: Given) => (handoff.disposed ? UNAVAILABLE : operation(...given))
  }
}
