/**
 * Remembers which frames show somebody's notice in place of the workspace. Nothing would take it away when all is well
 * again, so it is loaded anew as soon as the user asks for the window.
 */
import type { WebContents } from 'electron'
import { allFrames, type FrameSnapshot, runInFrame, topFrame } from '../lib/frames'

const RELOAD_LIMIT_MS = 1000
/**
 * Where one of these is, the user may be busy: it is a sign-in, or a workspace whose build names its files otherwise. Only
 * the page itself knows, since its scripts may have made them.
 */
const BUSY_PLACES = 'form, input, textarea, select, iframe, [contenteditable], script[type=module]'
const RELOAD = `document.querySelector('${BUSY_PLACES}') || location.reload()`

/** By their tree-node ids, which stay when a frame's document changes. */
const framesWithNotice = new Set<number>()

export function noteDocument(frameTreeNodeId: number | undefined, isNotice = false): void {
  if (frameTreeNodeId === undefined) return
  if (isNotice) framesWithNotice.add(frameTreeNodeId)
  else framesWithNotice.delete(frameTreeNodeId)
}

/** Whether the page itself is one, and not only a frame in it. */
export function showsNotice(contents: WebContents): boolean {
  const frame = topFrame(contents)
  return !!frame && holdsNotice(frame)
}

export function reloadNotices(contents: WebContents): void {
  for (const frame of allFrames(contents))
    if (holdsNotice(frame))
      void runInFrame(frame, `void (${RELOAD})`, { deadlineMs: RELOAD_LIMIT_MS })
}

/** A page of the client's own may have taken the notice's place. */
function holdsNotice({ frameTreeNodeId, url }: FrameSnapshot): boolean {
  return framesWithNotice.has(frameTreeNodeId) && !url.startsWith('file:')
}
