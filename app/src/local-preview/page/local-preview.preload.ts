/** The `localPreview` object, which only the page of a desktop device gets. */
import { isExactElecPreviewHost } from '../../bridge/workspace-pages'
import { ask, subscribe } from '../../lib/messages.preload'
import {
  type LocalPreviewChange,
  PREVIEW_API_VERSION,
  PREVIEW_CHANGED,
  PREVIEW_CHECK,
  PREVIEW_OPEN,
  PREVIEW_RELEASE,
  type PreviewOpenRequest,
} from './channels'

export function createLocalPreviewApi() {
  // Decided once, when the object is built: a page on any other host gets `undefined`, with no
  // methods to call.
  if (!isExactElecPreviewHost(location.href)) return undefined
  return {
    apiVersion: PREVIEW_API_VERSION,
    open: (input: PreviewOpenRequest) => ask(PREVIEW_OPEN, input),
    check: (input: { resourceId: string; revision: number }) => ask(PREVIEW_CHECK, input),
    release: (resourceId: string) => ask(PREVIEW_RELEASE, resourceId),
    // One subscription hears of all the frame's previews, so the callback has to tell them apart
    // by `resourceId`.
    subscribe: (callback: (change: LocalPreviewChange) => void) =>
      subscribe(PREVIEW_CHANGED, callback),
  }
}
