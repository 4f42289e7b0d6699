/** Which addresses a floating work window may be opened on, and which frames count as one. */
import { isAllowedUrl, locallyServedPage } from '../../bridge/trusted-hosts'
import { deployment } from '../../foundation/deployment'

const WORK_HOST = /^[nc]([0-9a-f]{32})\.(.+)$/

export interface TrustedWorkSource {
  url: string
  /** Stays the same while a page moves about within one device's workspace. */
  sourceKey: string
}

/** A live frame, or the ids that were read from one earlier. */
export interface FrameLike {
  frameTreeNodeId?: number
  processId?: number
  routingId?: number
  detached?: boolean
  isDestroyed?(): boolean
}

/** A desktop device's page, or a developer's workspace on this computer. */
export function inspectTrustedWorkSource(
  address: string | null | undefined,
  env: NodeJS.ProcessEnv = process.env,
): TrustedWorkSource | null {
  if (!address || !isAllowedUrl(address, env)) return null
  const { href: url, hostname, origin, protocol } = new URL(address)
  const [, vmId, site] = WORK_HOST.exec(hostname) ?? []
  const { workHost, secondWorkHost } = deployment()
  if (protocol === 'https:' && (site === workHost || site === secondWorkHost))
    return { url, sourceKey: `${origin}|${vmId}` }
  return origin === locallyServedPage(env)?.origin ? { url, sourceKey: `local|${origin}` } : null
}

/** Compares places in the page: the process and routing ids of one frame change with its document. */
export function sameUnderlyingFrame(
  leftFrame: FrameLike | null | undefined,
  rightFrame: FrameLike | null | undefined,
): boolean {
  if (!leftFrame || !rightFrame) return false
  if (leftFrame === rightFrame) return true
  const [left, right] = [frameIdentity(leftFrame), frameIdentity(rightFrame)]
  if (!left || !right) return false
  if (left.frameTreeNodeId !== undefined && right.frameTreeNodeId !== undefined)
    return left.frameTreeNodeId === right.frameTreeNodeId
  if (left.processId === undefined || left.routingId === undefined) return false
  return left.processId === right.processId && left.routingId === right.routingId
}

function frameIdentity(frame: FrameLike): FrameLike | undefined {
  const integer = (id = Number.NaN) => (Number.isInteger(id) ? id : undefined)
  try {
    if (frame.detached || frame.isDestroyed?.()) return
    const { frameTreeNodeId = -1, processId, routingId } = frame
    return {
      frameTreeNodeId: frameTreeNodeId >= 0 ? integer(frameTreeNodeId) : undefined,
      processId: integer(processId),
      routingId: integer(routingId),
    }
  } catch {
    return // a frame that navigates can refuse to be read
  }
}
