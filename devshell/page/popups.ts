/** Windows that pages open: the client decides, and has the new one before it loads anything. */
import type {
  BrowserWindowConstructorOptions,
  HandlerDetails,
  WebContents,
  WebPreferences,
  WindowOpenHandlerResponse,
} from 'electron'
import { fromPageUrl } from '../session/session.ts'
import { gap } from '../unavailable.ts'
import { createWindow } from '../window/window.ts'
import type { FrameDocument, Frames } from './frames.ts'
import { type Popup, refusePopup } from './page.ts'

interface PopupOptions {
  frames: Frames
  preferences: WebPreferences
  tell: (name: string, ...args: unknown[]) => void
}

type OpenHandler = Parameters<WebContents['setWindowOpenHandler']>[0]

export function createPopups({ frames, preferences, tell }: PopupOptions) {
  let handler: OpenHandler = () => ({ action: 'allow' })
  let wanted = { url: '', windowName: '' }
  let decided: { details: HandlerDetails; response: WindowOpenHandlerResponse } | undefined

  function decide(url: string, frameName: string, features: string, opener: FrameDocument) {
    const isSameOrigin = URL.parse(url)?.origin === opener.origin
    const details: HandlerDetails = {
      url,
      frameName,
      features,
      disposition: features ? 'new-window' : 'foreground-tab',
      referrer: {
        url: isSameOrigin ? opener.url : `${opener.origin}/`,
        policy: 'strict-origin-when-cross-origin',
      },
    }
    decided = { details, response: ask(details) }
    return decided
  }

  function ask(details: HandlerDetails): WindowOpenHandlerResponse {
    try {
      return handler(details)
    } catch (error) {
      console.error(error) // as the shell does; the page waits for an answer
      return { action: 'deny' }
    }
  }

  function openWindow(popup: Popup, { details, response }: NonNullable<typeof decided>) {
    if (response.createWindow) throw gap('createWindow of a window open handler')
    const options: BrowserWindowConstructorOptions = {
      ...readFeatures(details.features),
      ...response.overrideBrowserWindowOptions,
      webPreferences: { ...preferences, ...response.overrideBrowserWindowOptions?.webPreferences },
    }
    tell('did-create-window', createWindow(options, popup), { ...details, options })
  }

  return {
    setHandler(next: OpenHandler) {
      handler = next
    },
    /** A script is about to open one. */
    mayOpen(url: string, name: string, features: string, opener: FrameDocument): boolean {
      return decide(fromPageUrl(url), name, features, opener).response.action === 'allow'
    },
    /** A script, a link or a form opens one now. */
    announce(details: typeof wanted) {
      wanted = details
    },
    receive(popup: Popup) {
      const url = fromPageUrl(wanted.url)
      const opener = frames.byId(popup.openerFrameId) ?? frames.main
      const name = wanted.windowName.replace('_blank', '')
      const decision =
        decided?.details.url === url ? decided : decide(url, name, '', opener.document)
      decided = undefined
      if (decision.response.action === 'allow') openWindow(popup, decision)
      else void refusePopup(popup, url)
    },
  }
}

/** "width=300,height=200" and the like. */
function readFeatures(features: string): BrowserWindowConstructorOptions {
  const known = { width: 'width', height: 'height', left: 'x', top: 'y' }
  const entries = features.split(',').map(feature => feature.trim().split('='))
  return Object.fromEntries(
    entries.flatMap(([name = '', value]) =>
      name in known ? [[known[name as keyof typeof known], Number(value)]] : [],
    ),
  )
}
