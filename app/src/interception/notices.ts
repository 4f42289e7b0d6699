/**
 * Remembers which frames show somebody's notice in place of the workspace. Nothing would take it away when all is well
 * again, so it is loaded anew as soon as the user asks for the window.
 */
import type { WebContents } from 'electron'
import { allFrames, runInFrame } from '../lib/frames'

const RELOAD_LIMIT_MS = 1000

/** By their tree-node ids, which stay when a frame's document changes. */
const framesWithNotice = new Set<number>()

export function noteDocument(frameTreeNodeId: number | undefined, isNotice = false): void {
  if (frameTreeNodeId === undefined) return
  if (isNotice) framesWithNotice.add(frameTreeNodeId)
  else framesWithNotice.delete(frameTreeNodeId)
}

export function reloadNotices(contents: WebContents): void {
  for (const frame of allFrames(contents))
    if (framesWithNotice.delete(frame.frameTreeNodeId))
      void runInFrame(frame, 'location.reload()', { deadlineMs: RELOAD_LIMIT_MS })
}
