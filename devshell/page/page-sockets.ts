/** Shows a page's WebSocket handshakes to its session's request hooks, each with the frame that made it. */
import type { Session, WebContents } from 'electron'
import { partsOf } from '../session/session.ts'
import { claimHandshake } from '../session/socket-proxy.ts'
import type { Frames } from './frames.ts'
import type { Page } from './page.ts'

interface SocketsOptions {
  page: Page
  frames: Frames
  session: Session
  contents: WebContents
}

export function decidePageSockets({ page, frames, session, contents }: SocketsOptions): void {
  const sockets = new Map<string, { url: string; initiator?: object }>()

  page.handle({
    'Network.webSocketCreated': created => void sockets.set(created.requestId, created),
    'Network.webSocketClosed': ({ requestId }) => void sockets.delete(requestId),
    'Network.webSocketWillSendHandshakeRequest'({ requestId, request }) {
      const { url, initiator = {} } = sockets.get(requestId) ?? {}
      if (!url?.startsWith('ws:')) return
      const details = {
        url,
        method: 'GET',
        resourceType: 'webSocket',
        webContentsId: contents.id,
        webContents: contents,
        frame: frameOf(initiator, request.headers.Origin),
      }
      claimHandshake(request.headers['Sec-WebSocket-Key'], async headers => {
        const answer = await partsOf(session).askHooks(details, headers)
        return answer.cancel ? null : (answer.requestHeaders ?? headers)
      })
    },
  })

  /** The initiating script only tells apart frames of one origin: frames can share a compiled script. */
  function frameOf(initiator: object, origin: string) {
    const likely = frames.findInitiator(frames.main, initiator, {})
    const candidates = [likely, ...frames.main.webFrame.framesInSubtree]
    return candidates.find(frame => !frame.isDestroyed() && frame.origin === origin) ?? null
  }
}
