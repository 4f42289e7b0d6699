/** Windows that pages open: the client decides, and has the new one before it loads anything. */
import type { EventEmitter } from 'node:events'
import type {
  BrowserWindowConstructorOptions,
  HandlerDetails,
  WebContents,
  WebPreferences,
  WindowOpenHandlerResponse,
} from 'electron'
import { fromPageUrl } from '../session/protocols.ts'
import { emit, gap } from '../shell-object.ts'
import { createWindow } from '../window/window.ts'
import type { FrameDocument, Frames } from './frames.ts'
import { openPage, type Page, type Popup } from './page.ts'

interface PopupOptions {
  page: Page
  frames: Frames
  preferences: WebPreferences
  events: EventEmitter
}

type OpenHandler = Parameters<WebContents['setWindowOpenHandler']>[0]

interface Decision {
  details: HandlerDetails
  response: WindowOpenHandlerResponse
}

export function createPopups({ page, frames, preferences, events }: PopupOptions) {
  let handler: OpenHandler = () => ({ action: 'allow' })
  let wanted = { url: '', windowName: '' }
  let decided: Decision | undefined

  page.handle({
    // A script, a link or a form opens one now.
    'Page.windowOpen'(details) {
      wanted = details
    },
    popup(popup: Popup) {
      const url = fromPageUrl(wanted.url)
      const opener = frames.byId(popup.openerFrameId) ?? frames.main
      const name = wanted.windowName.replace('_blank', '')
      const decision =
        decided?.details.url === url ? decided : decide(url, name, '', opener.document)
      decided = undefined
      if (decision.response.action === 'allow') openWindow(popup, decision)
      else refuse(popup)
    },
  })

  return {
    setHandler(next: OpenHandler) {
      handler = next
    },
    /** A script is about to open one, and gets null when it may not. */
    mayOpen(url: string, name: string, features: string, opener: FrameDocument): boolean {
      decided = decide(fromPageUrl(url), name, features, opener)
      return decided.response.action === 'allow'
    },
  }

  function decide(
    url: string,
    frameName: string,
    features: string,
    opener: FrameDocument,
  ): Decision {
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
    return { details, response: ask(details) }
  }

  function ask(details: HandlerDetails): WindowOpenHandlerResponse {
    try {
      return handler(details)
    } catch (error) {
      console.error(error) // as the shell does; the page waits for an answer
      return { action: 'deny' }
    }
  }

  function openWindow(popup: Popup, { details, response }: Decision) {
    if (response.createWindow) throw gap('createWindow of a window open handler')
    const options: BrowserWindowConstructorOptions = {
      ...readSize(details.features),
      ...response.overrideBrowserWindowOptions,
      webPreferences: { ...preferences, ...response.overrideBrowserWindowOptions?.webPreferences },
    }
    emit(events, 'did-create-window', createWindow(options, popup), { ...details, options })
  }
}

/** The page that has opened it hangs until it runs; what it asks for then never gets an answer. */
function refuse(popup: Popup) {
  openPage({ popup, prepare: order => order('Fetch.enable') }).close()
}

/** "width=300,height=200" and the like. */
function readSize(features: string): BrowserWindowConstructorOptions {
  const known: Record<string, string> = { width: 'width', height: 'height', left: 'x', top: 'y' }
  const entries = features.split(',').map(feature => feature.trim().split('='))
  return Object.fromEntries(
    entries.flatMap(([name = '', value]) => (known[name] ? [[known[name], Number(value)]] : [])),
  )
}
