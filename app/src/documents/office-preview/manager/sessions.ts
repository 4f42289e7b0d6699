/**
 * Locks down the browsing sessions of document views: no network, no downloads, and no permission but the clipboard.
 * Electron keeps one request listener per session, so nobody else may set one on these.
 */
import { fileURLToPath } from 'node:url'
import type { Session, WebContents } from 'electron'
import { refuseRequests } from '../../../video-workspace/closed-network'
import type { Stage, View } from './stage'

const PAGE_MODES = { edit: 'tab', preview: 'preview' }

interface Asker {
  isMainFrame: boolean
  requestingUrl?: string
}

export function createSessionHardener(stage: Pick<Stage, 'viewOfPage'>) {
  const hardened = new WeakSet<Session>()
  const allows = (page: WebContents | null, permission: string, asker: Asker) =>
    allowOfficeClipboard(stage.viewOfPage(page), permission, asker)

  return function hardenPreviewSession(session: Session) {
    if (hardened.has(session)) return
    hardened.add(session)
    session.setPermissionCheckHandler((page, name, _origin, asker) => allows(page, name, asker))
    session.setPermissionRequestHandler((page, name, answer, asker) =>
      answer(allows(page, name, asker)),
    )
    refuseRequests(session)
    session.on('will-download', event => event.preventDefault())
  }
}

function allowOfficeClipboard(view: View | undefined, permission: string, asker: Asker): boolean {
  if (!view || !asker.isMainFrame) return false
  const mayRead = permission === 'clipboard-read' && view.mode === 'edit'
  if (!mayRead && permission !== 'clipboard-sanitized-write') return false
  const { page } = view
  const isShown = view.state === 'ready' && view.saveReady && view.desiredVisible
  if (!isShown || page.isDestroyed() || !page.isFocused()) return false
  return [page.getURL(), asker.requestingUrl].every(url => isEditorPage(view, url))
}

/** All local files share one origin, so only the editor's very page will do. */
function isEditorPage({ mode, rendererFile }: View, address = ''): boolean {
  try {
    const url = new URL(address)
    return url.searchParams.get('mode') === PAGE_MODES[mode] && fileURLToPath(url) === rendererFile
  } catch {
    return false // no file URL
  }
}
