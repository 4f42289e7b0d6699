/** The page's `embeddedBrowser` object: with agent sessions on a computer's workspace, single tabs on the entry site. */
import { boundsInWindow } from '../bridge/page/child-bounds.preload'
import { isDocumentBrowserEntryOrigin, isExactElecPreviewHost } from '../bridge/workspace-pages'
import type { RequestChannel } from '../lib/messages'
import { ask, subscribe } from '../lib/messages.preload'
import type { Fields } from '../lib/values'
import {
  BROWSER_ACTION,
  BROWSER_ACTIVATE,
  BROWSER_CLOSE,
  BROWSER_LAYOUT,
  BROWSER_LAYOUT_RELAY,
  BROWSER_LIST,
  BROWSER_NAVIGATE,
  BROWSER_OPEN,
  BROWSER_REGISTER_SESSION,
  BROWSER_STATE,
  EMBEDDED_BROWSER_API_VERSION,
  SESSION_CAPABILITIES,
} from './channels'

/** Undefined in a frame that gets no browser. */
export function createEmbeddedBrowser(): object | undefined {
  if (isExactElecPreviewHost(location.href)) return { ...sessionOperations(), ...tabOperations() }
  const isDocumentBrowserEntry =
    window === window.top &&
    ['win32', 'darwin'].includes(process.platform) &&
    isDocumentBrowserEntryOrigin(location.href)
  return isDocumentBrowserEntry ? { apiVersion: 1, ...tabOperations() } : undefined
}

function sessionOperations() {
  return {
    apiVersion: EMBEDDED_BROWSER_API_VERSION,
    capabilities: SESSION_CAPABILITIES,
    registerSession: (sessionId: string) => ask(BROWSER_REGISTER_SESSION, { sessionId }),
    list: (sessionId: string) => ask(BROWSER_LIST, { sessionId }),
    activate: forward(BROWSER_ACTIVATE),
  }
}

function tabOperations() {
  return {
    open: forward(BROWSER_OPEN),
    layout: forward(BROWSER_LAYOUT),
    navigate: forward(BROWSER_NAVIGATE),
    action: forward(BROWSER_ACTION),
    close: forward(BROWSER_CLOSE),
    subscribe: (callback: (state: object) => void) => subscribe(BROWSER_STATE, callback),
  }
}

/** The main process checks what the page has passed. */
function forward(channel: RequestChannel<unknown, unknown>) {
  return (input: unknown) => ask(channel, input)
}

/** In the top frame: passes on a child's layout in the window's coordinates. */
export function relayBrowserLayout(message: Fields, child: HTMLIFrameElement) {
  const { browserId, appearance } = message
  const bounds = boundsInWindow(message.bounds, child)
  if (typeof browserId !== 'string' || !bounds) return
  const layout = { browserId, appearance, bounds, visible: message.visible !== false }
  ask(BROWSER_LAYOUT_RELAY, layout).catch(() => {}) // the child expects no answer
}
