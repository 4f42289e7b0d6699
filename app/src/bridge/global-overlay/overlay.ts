/** The life of one overlay: it belongs to the frame that first lays it out, and goes with that frame's document. */
import type { EventEmitter } from 'node:events'
import type { BrowserWindow, Shell, WebContents, WebContentsView } from 'electron'
import { errorMessage } from '../../lib/coded-error'
import { isSameFrame, readFrameSnapshot, topFrame } from '../../lib/frames'
import type { Sender } from '../../lib/message-handlers'
import { watchDocument, watchNavigations } from '../../window/navigation-watcher'
import { resolveExternalPopupUrl } from '../../window/policies/external-url'
import { VIEW_APPEARED } from '../../window/view-layers'
import type { OverlayRequest } from './overlay-requests'
import { createOverlayView } from './overlay-view'

/** After these the overlay may lie below another view, or cover a new one. */
const RESURFACING_EVENTS = [
  VIEW_APPEARED,
  'resize',
  'maximize',
  'unmaximize',
  'restore',
  'enter-full-screen',
  'leave-full-screen',
]

interface OverlayOptions {
  request: OverlayRequest
  window: BrowserWindow
  view: WebContentsView
  shell: Pick<Shell, 'openExternal'>
  onDisposed: () => void
}

export function createOverlay(options: OverlayOptions) {
  const { request, window, view, shell, onDisposed } = options
  const page = view.webContents
  const shown = createOverlayView(window, view)
  let owner: Sender | undefined
  let isDisposed = false

  keepOnDocument(page, request.url, shell)
  const stops = [
    ...RESURFACING_EVENTS.map(event => listen(window, event, shown.resurface)),
    listen(window, 'closed', dispose),
    listen(page, 'render-process-gone', dispose),
    listen(page, 'destroyed', dispose),
    watchWhileUnowned(),
    watchReload(),
  ]

  return {
    ...shown,
    id: request.id,
    dispose,

    /** Electron tells nobody when an iframe is removed. */
    hasLostOwner() {
      if (!owner) return false
      const now = readFrameSnapshot(owner.frame)
      return !now || now.detached || !isSameFrame(now, owner)
    },

    /** The first frame of the opener's origin that asks becomes the owner. */
    claim(sender: Sender): boolean {
      if (owner) return isSameFrame(sender, owner)
      if (new URL(sender.url).origin !== new URL(request.source).origin) return false
      owner = sender
      stops.push(watchDocument(sender, dispose))
      return true
    },

    /** The top frame speaks for a child that has made itself the owner. */
    acceptsRelay: (sender: Sender) => !!owner && isSameFrame(sender, topFrame(window.webContents)),
  }

  function dispose() {
    if (isDisposed) return
    isDisposed = true
    for (const stop of stops) stop()
    onDisposed()
    shown.dispose()
  }

  /** Electron doesn't say which frame opened the overlay, so any frame that leaves from now on may be the opener. */
  function watchWhileUnowned() {
    let isLeaving = false
    return watchNavigations(window.webContents, {
      started() {
        isLeaving = true
      },
      replaced({ isMainFrame }) {
        if (!owner && (isMainFrame || isLeaving)) dispose()
      },
    })
  }

  /**
   * The menu's Reload acts on the page that has the keyboard, and removes what the opener has drawn there. Reloads by the
   * page itself come with `will-navigate`; after them it may go on.
   */
  function watchReload() {
    let isByPage = false
    page.on('will-navigate', () => {
      isByPage = true
    })
    return watchNavigations(page, {
      started({ isMainFrame }) {
        if (isMainFrame) isByPage = false
      },
      replaced({ isMainFrame, from }) {
        if (isMainFrame && !isByPage && from?.url === request.url) dispose()
      },
    })
  }
}

export type Overlay = ReturnType<typeof createOverlay>

/** Links in the overlay go to the system's browser. Frames inside it, such as a login page, may navigate freely. */
function keepOnDocument(page: WebContents, url: string, shell: OverlayOptions['shell']) {
  page.setWindowOpenHandler(details => {
    openOutside(details.url)
    return { action: 'deny' }
  })
  page.on('will-navigate', event => {
    if (event.url === url) return
    event.preventDefault()
    openOutside(event.url)
  })
  page.on('will-redirect', event => {
    if (event.isMainFrame) event.preventDefault()
  })

  function openOutside(link: string) {
    const accepted = resolveExternalPopupUrl(link)
    if (!accepted) return
    Promise.resolve(accepted)
      .then(address => shell.openExternal(address))
      .catch(error => console.warn(`[global-overlay] external link failed: ${errorMessage(error)}`))
  }
}

function listen(emitter: EventEmitter, event: string, listener: () => void): () => void {
  emitter.on(event, listener)
  return () => void emitter.off(event, listener)
}
