/** The action that went to the main window. Only the page that it was handed to may read or end it. */
import { type ConsumedImage, type LaunchContext, OK, type Result, refusal } from '../records'
import type { Ball } from './ball'

const SOURCE_GONE = refusal('SOURCE_GONE')

export function serveMainAction({ state, native }: Ball) {
  const owns = (owner: number) => owner === state.mainActionOwner

  return {
    getMainAction(owner: number): Result<LaunchContext> {
      return owns(owner) ? { ok: true, value: state.launchContext } : SOURCE_GONE
    },

    acknowledgeMainAction(owner: number, requestId: unknown): Result {
      if (!owns(owner) || !requestId || requestId !== state.launchContext.requestId)
        return SOURCE_GONE
      state.launchContext = { type: 'open' }
      return OK
    },

    consumeMainImage(owner: number, handle: unknown): Result<ConsumedImage> {
      const { imageHandle } = state.launchContext
      if (!native || !owns(owner) || !imageHandle || handle !== imageHandle)
        return refusal('PERMISSION_DENIED')
      return native.images.consume(imageHandle)
    },
  }
}
