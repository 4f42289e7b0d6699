/** Which frames of a window hear of the documents and images that the user opens with the client. */
import type { WebContents } from 'electron'
import { isDocumentOrigin } from '../../bridge/workspace-pages'
import { allFrames, type FrameSnapshot } from '../../lib/frames'

const DEVICE_HOST = /^[nc][0-9a-f]{32}\./

/** The launcher's own page, or only the workspace when the launcher shows one in a frame. */
export function documentRecipientFrames(contents: WebContents | null | undefined): FrameSnapshot[] {
  const frames = allFrames(contents).filter(frame => !frame.detached && isDocumentOrigin(frame.url))
  const workspaces = frames.filter(frame => DEVICE_HOST.test(new URL(frame.url).hostname))
  return workspaces.length ? workspaces : frames.slice(0, 1)
}
