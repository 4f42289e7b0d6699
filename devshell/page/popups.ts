/** Windows that pages open: the client's handler decides, and gets the new page before it loads anything. */
import type { EventEmitter } from 'node:events'
import type {
  BrowserWindowConstructorOptions,
  HandlerDetails,
  WebContents,
  WebPreferences,
  WindowOpenHandlerResponse,
} from 'electron'
import { makers } from '../makers.ts'
import { isSandboxed } from '../messages/page-scripts.ts'
import { fromPageUrl } from '../session/protocols.ts'
import { emit, gap, guarded } from '../shell-object.ts'
import type { FrameDocument, Frames } from './frames.ts'
import { openPage, type Page, type Popup } from './page.ts'
import { controlOf } from './web-contents.ts'

interface PopupOptions {
  page: Page
  frames: Frames
  getPreferences: () => WebPreferences
  events: EventEmitter
}

type OpenHandler = Parameters<WebContents['setWindowOpenHandler']>[0]

interface Decision {
  details: HandlerDetails
  response: WindowOpenHandlerResponse
}

const NOT_ADOPTED =
  'Invalid webContents. Created window should be connected to webContents passed with options object.'

export function createPopups({ page, frames, getPreferences, events }: PopupOptions) {
  let handler: OpenHandler = () => ({ action: 'allow' })
  let wanted = { url: '', windowName: '' }
  let decided: Decision | undefined
  /** The latest form that a page has sent. The body is missing if the form isn't URL-encoded. */
  let form: { url: string; body: string | false } | undefined

  page.handle({
    // Comes just before the new page, whether a script, a link or a form opens it.
    'Page.windowOpen'(details) {
      wanted = details
    },
    popup(popup: Popup) {
      const url = fromPageUrl(wanted.url)
      const sent = form?.url === wanted.url ? form : undefined
      form = undefined
      if (sent?.body === false) {
        console.error(gap('a window that a form opens with anything but URL-encoded data'))
        return refuse(popup)
      }
      const opener = frames.byId(popup.openerFrameId) ?? frames.main
      const name = wanted.windowName.replace('_blank', '')
      const decision =
        decided?.details.url === url ? decided : decide(url, name, '', opener.document, sent?.body)
      decided = undefined
      if (decision.response.action === 'allow') openWindow(popup, decision)
      else refuse(popup)
    },
  })

  return {
    setHandler(next: OpenHandler) {
      handler = next
    },
    noteForm(url: string, body: string | false) {
      form = { url, body }
    },
    /**
     * Asked by `window.open` before the page exists. Electron puts a sandboxed popup of an unsandboxed page, or the
     * reverse, into another process: it opens "apart", and its opener gets null.
     */
    mayOpen(url: string, name: string, features: string, opener: FrameDocument) {
      decided = decide(fromPageUrl(url), name, features, opener)
      if (decided.response.action !== 'allow') return 'denied'
      const sharesProcess =
        isSandboxed(preferencesFor(decided.response)) === isSandboxed(getPreferences())
      return sharesProcess ? 'connected' : 'apart'
    },
  }

  function decide(
    url: string,
    frameName: string,
    features: string,
    opener: FrameDocument,
    body?: string,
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
      ...(body !== undefined && {
        postBody: {
          data: [{ type: 'rawData', bytes: Buffer.from(body) }],
          contentType: 'application/x-www-form-urlencoded',
        },
      }),
    }
    return { details, response: ask(details) }
  }

  function ask(details: HandlerDetails): WindowOpenHandlerResponse {
    try {
      return handler(details)
    } catch (error) {
      console.error(error) // as Electron does; the blocked page still needs its reply
      return { action: 'deny' }
    }
  }

  function openWindow(popup: Popup, { details, response }: Decision) {
    const webPreferences = preferencesFor(response)
    const webContents = makers.createContents(webPreferences, popup)
    const options = {
      ...readSize(details.features),
      ...response.overrideBrowserWindowOptions,
      webPreferences,
      webContents,
    }
    if (!response.outlivesOpener) closeWithOpener(webContents)
    if (!response.createWindow)
      emit(events, 'did-create-window', makers.createWindow(options), { ...details, options })
    else
      guarded(() => {
        if (response.createWindow!(options) !== webContents) throw new Error(NOT_ADOPTED)
      })
  }

  /** A popup shares its opener's session, but inherits neither its preload script nor `sandbox: false`. */
  function preferencesFor(response: WindowOpenHandlerResponse): WebPreferences {
    const { session, partition } = getPreferences()
    return { ...response.overrideBrowserWindowOptions?.webPreferences, session, partition }
  }

  function closeWithOpener(contents: WebContents) {
    const { destroy } = controlOf(contents)
    events.once('destroyed', destroy)
    contents.once('destroyed', () => events.off('destroyed', destroy))
  }
}

/** The opener hangs until the popup runs, so it is started, with its requests held back, and closed. */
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
