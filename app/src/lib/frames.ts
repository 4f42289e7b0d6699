/** Frames go stale: after a navigation, reading or reaching one can throw. These take one guarded look. */
import type { WebContents, WebFrameMain } from 'electron'
import type { PushChannel } from './messages'
import { withTimeLimit } from './time-limit'

/** Taken once when a message arrives. Process id and routing id together are the frame's identity from then on. */
export interface FrameSnapshot {
  frame: WebFrameMain
  url: string
  processId: number
  routingId: number
  /** The frame's place in the page, which stays when its document changes. */
  frameTreeNodeId: number
  detached: boolean
}

export type FrameIdentity = Pick<FrameSnapshot, 'processId' | 'routingId'>

/** Undefined for a frame that is gone. */
export function readFrameSnapshot(
  frame: WebFrameMain | null | undefined,
): FrameSnapshot | undefined {
  try {
    if (!frame || frame.isDestroyed()) return
    const { url, processId, routingId, frameTreeNodeId, detached } = frame
    return { frame, url, processId, routingId, frameTreeNodeId, detached }
  } catch {
    return // navigated away meanwhile
  }
}

export function isSameFrame(one: FrameIdentity | undefined, other: FrameIdentity | undefined) {
  if (!one || !other) return false
  return one.processId === other.processId && one.routingId === other.routingId
}

/** The page's own frame, which holds all others. Undefined when it is gone. */
export function topFrame(contents: WebContents | null | undefined): FrameSnapshot | undefined {
  try {
    return readFrameSnapshot(contents?.mainFrame)
  } catch {
    return // the page itself is gone
  }
}

/** Every living frame of the page, the top one first. */
export function allFrames(contents: WebContents | null | undefined): FrameSnapshot[] {
  try {
    if (!contents || contents.isDestroyed()) return []
    return contents.mainFrame.framesInSubtree.flatMap(frame => readFrameSnapshot(frame) ?? [])
  } catch {
    return []
  }
}

/** False when the frame is gone; nobody waits for the message there. */
export function sendToFrame<Payload>(
  frame: FrameSnapshot | undefined,
  channel: PushChannel<Payload>,
  payload: Payload,
): boolean {
  try {
    const { frame: target } = frame ?? {}
    if (!target || target.isDestroyed()) return false
    target.send(channel.name, payload)
    return true
  } catch {
    return false
  }
}

/** The workspace runs in a cross-origin child frame, which a message to the top frame would miss. */
export function sendToAllFrames<Payload>(
  contents: WebContents | null | undefined,
  channel: PushChannel<Payload>,
  payload: Payload,
) {
  for (const frame of allFrames(contents)) sendToFrame(frame, channel, payload)
}

/**
 * Runs a script in one frame and returns its result. A frame that navigates away or hangs never answers by itself,
 * so undefined is returned at the deadline.
 */
export async function runInFrame<Result>(
  { frame }: FrameSnapshot,
  code: string,
  { deadlineMs, userGesture = false }: { deadlineMs: number; userGesture?: boolean },
): Promise<Result | undefined> {
  try {
    const answer = frame.executeJavaScript(code, userGesture) as Promise<Result>
    return await withTimeLimit(answer, deadlineMs, () => undefined)
  } catch {
    return // the frame is gone, or the script failed there
  }
}
