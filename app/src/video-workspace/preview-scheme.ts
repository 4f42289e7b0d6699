/**
 * Serves previews under `orvo-video:`. A panel and a modal of one project share a browsing session, which has room for
 * only one handler: it asks each open editor in turn.
 */
import type { Session } from 'electron'
import type { PreviewSource } from './frame-capture'

const NOT_ITS_OWN = [403, 404]

interface Preview {
  source: PreviewSource
  isActive: () => boolean
}

export type ServePreview = ReturnType<typeof createPreviewScheme>

export function createPreviewScheme() {
  const previewsBySession = new WeakMap<Session, Set<Preview>>()

  /** Returns how to stop. */
  return function servePreview(session: Session, preview: Preview): () => void {
    const previews = previewsBySession.get(session) ?? install(session)
    previews.add(preview)
    return () => void previews.delete(preview)
  }

  function install(session: Session) {
    const previews = new Set<Preview>()
    previewsBySession.set(session, previews)
    session.protocol.handle('orvo-video', async ({ url, headers }) => {
      for (const { source, isActive } of [...previews]) {
        if (!isActive()) continue
        const answer = await source.resource(url, headers.get('range'))
        if (!NOT_ITS_OWN.includes(answer.status)) return answer
      }
      return new Response(null, { status: 404 })
    })
    return previews
  }
}
