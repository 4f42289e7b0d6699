/** What the page asks of the preview. The answers arrive in `preview.ts`. */
import { VIDEO_PREVIEW_CHANNEL, type VideoPreviewRequest } from '../../shared/videoPreviewMessages'
import type { Context } from './session'

export function createPreviewRequests(workspace: Context) {
  const { cells, elements } = workspace

  function post(message: VideoPreviewRequest) {
    const { type } = message
    if (type === 'pause') cells.pauseRequest = crypto.randomUUID()
    if (type === 'play' || type === 'seek') cells.pauseRequest = undefined
    if (type === 'seek') {
      cells.requestedFrame = message.frame
      workspace.set({ previewFrameReady: false })
    }
    const { url } = workspace.now
    const target = elements.frame.current?.contentWindow
    if (!url || !target) return
    const requestId = type === 'pause' ? { requestId: cells.pauseRequest } : {}
    target.postMessage({ channel: VIDEO_PREVIEW_CHANNEL, ...message, ...requestId }, '*') // its origin is opaque
  }

  return {
    post,

    /** Shows the frame, and stops there. */
    showFrame(frame: number) {
      workspace.set({ frame })
      post({ type: 'pause' })
      post({ type: 'seek', frame })
      workspace.set({ playing: false })
    },
  }
}
