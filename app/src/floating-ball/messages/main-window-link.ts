/** Hands actions and conversations to the main window. What its page would miss while it loads is held until then. */
import type { BrowserWindow } from 'electron'
import { sendToFrame, topFrame } from '../../lib/frames'
import { fieldsOf } from '../../lib/values'
import { type PageReadiness, watchPageReadiness } from '../../window/page-readiness'
import { CHANNELS } from '../channels'
import { OK, type OpenMainTarget, type Result, refusal, type SessionTarget } from '../records'
import { sendToTrustedFrames } from '../settings/import-actions'
import { validSessionTarget } from '../settings/open-main-target'

const ABORTED = -3

interface Waiting {
  readiness: PageReadiness
  hasAction?: boolean
  /** Of several quick clicks only the last one counts. */
  session?: SessionTarget
}

/** `showMainWindow` opens the window when there is none, and returns null when there can be none. */
export function createMainWindowLink(showMainWindow: () => BrowserWindow | null) {
  const waitingFor = new WeakMap<BrowserWindow, Waiting>()

  return {
    /** For every main window, before its page has loaded. */
    attachWindow(window: BrowserWindow) {
      const onReady = () => flush(window)
      waitingFor.set(window, {
        readiness: watchPageReadiness(window.webContents, { isLoaded: false, onReady }),
      })
    },

    /** Returns the id of the page that may ask for the action. The page is told later, once the caller has noted that id. */
    openMainAction(): number | undefined {
      const window = showMainWindow()
      const waiting = window && waitingFor.get(window)
      if (!waiting) return
      waiting.hasAction = true
      setImmediate(flush, window)
      return window.webContents.id
    },

    async openMain(target: OpenMainTarget): Promise<Result> {
      if (!validSessionTarget(target)) throw new Error('INVALID_ARGUMENT')
      const window = showMainWindow()
      if (!window) return refusal('UNAVAILABLE')
      await deliverOpenMainTarget(window, target)
      return OK
    },
  }

  async function deliverOpenMainTarget(window: BrowserWindow, target: OpenMainTarget) {
    const waiting = waitingFor.get(window)
    if (!waiting) return
    waiting.session = undefined
    if (!target) return
    if ('url' in target) return load(window, target.url)
    waiting.session = target
    flush(window)
  }

  function flush(window: BrowserWindow) {
    const waiting = waitingFor.get(window)
    if (window.isDestroyed() || !waiting?.readiness.isReady()) return
    const { hasAction, session } = waiting
    waiting.hasAction = false
    waiting.session = undefined
    if (hasAction) sendToTrustedFrames(window, CHANNELS.MAIN_ACTION_CHANGED, undefined)
    if (session) sendToFrame(topFrame(window.webContents), CHANNELS.MAIN_OPEN_SESSION, session)
  }
}

async function load({ webContents }: BrowserWindow, url: string) {
  try {
    if (webContents.getURL() !== url) await webContents.loadURL(url)
  } catch (error) {
    if (fieldsOf(error).errno !== ABORTED) throw error // aborted: the page has redirected itself
  }
}
