/** Takes the launches of image viewers, keeps them until the controller exists, and drops those that a newer one has overtaken. */
import type { ImageHandoffOrder } from '../../launch/window-intent'
import { publicErrorCode } from '../../lib/coded-error'
import { CANCELLED, dropOldest, failure, INTERNAL } from './constants'
import type { ImageHandoffController } from './controller/controller'
import type { EarlyTakeover, LaunchGate } from './early-takeover'

const MAX_SOURCES = 128

type Controller = Pick<
  ImageHandoffController,
  'requestOpenEntry' | 'cancelRequest' | 'cancelUnfinished'
>

export interface ImageHandoffLaunchesOptions {
  takeover: EarlyTakeover
  gate: LaunchGate
  log: (line: string) => void
}

export function createImageHandoffLaunches({ takeover, gate, log }: ImageHandoffLaunchesOptions) {
  /** In the order of arrival. */
  const waiting = new Map<string, ImageHandoffOrder | undefined>()
  const highestSequences = new Map<string, number>()
  let controller: Controller | undefined

  return {
    requestImageHandoff,
    cancelImageHandoff,

    /** The user has left the work window. */
    async cancelUnfinishedImageHandoffs(reason: string) {
      const ids = [...waiting.keys()]
      waiting.clear()
      await Promise.allSettled([
        gate.cancelAll(),
        ...ids.map(takeover.cancel),
        controller?.cancelUnfinished(reason),
      ])
      return { ok: true }
    },

    attachController(made: Controller) {
      controller = made
      const kept = [...waiting]
      waiting.clear()
      for (const [id, order] of kept) void requestImageHandoff(id, order)
    },
  }

  /** Never rejects. Without a controller it resolves once the request is accepted or refused. */
  async function requestImageHandoff(id: string, order?: ImageHandoffOrder) {
    if (id && isOvertaken(order)) return cancelImageHandoff(id)
    const result = await take(id, order).catch(() => INTERNAL)
    if (!result.ok) log(`[image-handoff] stage=failed code=${publicErrorCode(result, 'INTERNAL')}`)
  }

  async function take(id: string, order?: ImageHandoffOrder) {
    if (!id) return failure('INVALID_REQUEST_ID')
    if (order) dropOldest(highestSequences.set(order.sourceId, order.sequence), MAX_SOURCES)
    if (!controller) {
      waiting.set(id, order ?? waiting.get(id))
      return gate.accept(id)
    }
    const acceptance = await gate.accept(id)
    if (!acceptance.ok) return acceptance
    if (isOvertaken(order)) return cancelImageHandoff(id).then(() => CANCELLED)
    const result = await controller.requestOpenEntry(id)
    // The controller writes nothing for a request that was overtaken before it took it.
    if (!result.ok && result.code === 'CANCELLED') await takeover.cancel(id)
    takeover.adopt(id)
    return result
  }

  /** Never rejects. */
  async function cancelImageHandoff(id: string) {
    if (!id) return
    waiting.delete(id)
    await Promise.allSettled([takeover.cancel(id), controller?.cancelRequest(id, 'superseded')])
  }

  function isOvertaken(order?: ImageHandoffOrder): boolean {
    return !!order && order.sequence < (highestSequences.get(order.sourceId) ?? 0)
  }
}
