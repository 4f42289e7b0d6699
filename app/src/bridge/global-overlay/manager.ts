/**
 * Lets a trusted page put dialogs, popovers and notifications above the native views of its window. The page opens
 * one overlay page of its own origin and renders into that document; the client only shows it.
 */
import path from 'node:path'
import type {
  BrowserWindow,
  BrowserWindowConstructorOptions,
  HandlerDetails,
  WebContents,
  WindowOpenHandlerResponse,
} from 'electron'
import type { ResolvePath } from '../../foundation/application'
import type { MessageHandlers, Sender } from '../../lib/message-handlers'
import type { Unchecked } from '../../lib/messages'
import { makeView } from '../../window/view-layers'
import { trustedSender } from '../trusted-hosts'
import {
  OVERLAY_LAYOUT,
  OVERLAY_LAYOUT_RELAY,
  type OverlayAnswer,
  type OverlayLayoutInput,
} from './channels'
import { createOverlay, type Overlay } from './overlay'
import { type OverlayRequest, overlayRequest, readLayout } from './overlay-requests'

const OVERLAY_SCRIPT_PATH = path.join(__dirname, 'overlay-host.preload.js')
const INACTIVE: OverlayAnswer = { active: false }

/** What Electron adds to the options of a popup's window: the page that it has made. */
type AdoptedPage = BrowserWindowConstructorOptions & { webContents: WebContents }

interface GlobalOverlayOptions {
  electron: Pick<typeof import('electron'), 'BrowserWindow' | 'WebContentsView' | 'shell'>
  handlers: Pick<MessageHandlers, 'answer'>
  resolvePath: ResolvePath
}

export function createGlobalOverlayManager({
  electron,
  handlers,
  resolvePath,
}: GlobalOverlayOptions) {
  const overlays = new Map<BrowserWindow, Overlay>()
  let state: 'running' | 'closing' | 'disposed' = 'running'
  const stops = [
    handlers.answer(OVERLAY_LAYOUT, trustedSender, INACTIVE, (input, sender) =>
      layOut(input, sender, 'direct'),
    ),
    handlers.answer(OVERLAY_LAYOUT_RELAY, trustedSender, INACTIVE, (input, sender) =>
      layOut(input, sender, 'relay'),
    ),
  ]

  return {
    /** Null when the window's own rules decide. */
    windowOpenResponse(
      window: BrowserWindow,
      details: HandlerDetails,
    ): WindowOpenHandlerResponse | null {
      const request = state === 'disposed' ? null : overlayRequest(details)
      if (!request) return null
      if (state !== 'running') return { action: 'deny' }
      return {
        action: 'allow',
        outlivesOpener: false,
        overrideBrowserWindowOptions: {
          webPreferences: {
            preload: resolvePath(OVERLAY_SCRIPT_PATH),
            contextIsolation: true,
            nodeIntegration: false,
            nodeIntegrationInSubFrames: false,
            sandbox: false, // like the opener; otherwise Electron's window.open returns null
          },
        },
        createWindow: options => adopt(window, request, options as AdoptedPage),
      }
    },

    beginShutdown,

    /** Call it once the windows have closed: until then their pages should get answers, not failed requests. */
    dispose() {
      beginShutdown()
      state = 'disposed'
      for (const stop of stops.splice(0)) stop()
    },
  }

  function beginShutdown() {
    if (state !== 'running') return
    state = 'closing'
    for (const overlay of overlays.values()) overlay.dispose()
  }

  /** Shows the page that Chromium has made for the request: no other one would be connected to its opener. */
  function adopt(window: BrowserWindow, request: OverlayRequest, options: AdoptedPage) {
    const { webContents: page, webPreferences } = options
    if (state !== 'running' || window.isDestroyed()) {
      page.close()
      return page
    }
    overlays.get(window)?.dispose()
    const overlay = createOverlay({
      request,
      window,
      // Without its preferences the page would lose its preload script.
      view: makeView(electron.WebContentsView, { webContents: page, webPreferences }),
      shell: electron.shell,
      onDisposed: () => overlays.delete(window),
    })
    overlays.set(window, overlay)
    return page
  }

  function layOut(input: Unchecked<OverlayLayoutInput>, sender: Sender, road: 'direct' | 'relay') {
    if (state !== 'running') return { active: false, status: state }
    const overlay = overlayOf(sender)
    if (!overlay || overlay.id !== input.id) return INACTIVE
    if (!(road === 'relay' ? overlay.acceptsRelay(sender) : overlay.claim(sender))) return INACTIVE
    if (input.close) {
      overlay.dispose()
      return INACTIVE
    }
    const layout = readLayout(input)
    if (!layout) return INACTIVE
    if (road === 'direct' && input.relayOnly) return { active: overlay.isVisible() }
    return overlay.layOut(layout)
  }

  /** Only frames of the window's own page have a say, not the pages of its native views. */
  function overlayOf({ contents, detached }: Sender): Overlay | undefined {
    const window = electron.BrowserWindow.fromWebContents(contents)
    if (!window || window.webContents !== contents || detached) return
    const overlay = overlays.get(window)
    if (!overlay?.hasLostOwner()) return overlay
    overlay.dispose()
  }
}
