/**
 * While it loads, the workspace page asks the cloud once whether this computer's core is online. A
 * core that comes up later is announced to the page, and a page that does not react is reloaded.
 */
import type { BrowserWindow, WebContents } from 'electron'
import { errorMessage } from '../../lib/coded-error'
import { allFrames, runInFrame } from '../../lib/frames'
import { DOM_PROBE_TIMEOUT_MS } from './content-probe'

/** The core's port is ready before the cloud knows the core. */
const GRACE_MS = 3000
/** Later, a reload would interrupt somebody who already works. */
const LONGEST_WAIT_MS = 60_000

export interface CoreReadyReloaderOptions {
  /** Tells the page; true when the page takes care of the core itself. */
  notify?: () => boolean | Promise<boolean>
  reload?: () => void
  /** Called once, when no reload can follow any more. */
  onSettled?: () => void
  log?: (message: string) => void
  graceMs?: number
  maxWaitMs?: number
  /** The pause before the page is told again; with 0 it is told only once. */
  notifyRetryMs?: number
  notifyRetryTimeoutMs?: number
}

/** Decides once in a launch. */
export function createCoreReadyReloader({
  notify = () => false,
  reload = () => {},
  onSettled = () => {},
  log = () => {},
  graceMs = GRACE_MS,
  maxWaitMs = LONGEST_WAIT_MS,
  notifyRetryMs = 0,
  notifyRetryTimeoutMs = 0,
}: CoreReadyReloaderOptions = {}) {
  let phase: 'waiting' | 'notifying' | 'reloading' | 'settled' = 'waiting'
  let isCoreReady = false
  let firstLoadAt: number | undefined
  let firstNoticeAt: number | undefined
  let timer: NodeJS.Timeout | undefined

  return {
    onWindowLoaded() {
      if (phase === 'reloading') return settle()
      if (firstLoadAt !== undefined) return
      firstLoadAt = performance.now()
      if (phase === 'waiting' && isCoreReady) settle()
    },

    onCoreReady() {
      isCoreReady = true
      if (phase !== 'waiting' || firstLoadAt === undefined) return
      if (performance.now() - firstLoadAt > maxWaitMs) {
        log('core ready too late after window load; skip standalone reload')
        return settle()
      }
      phase = 'notifying'
      log(`cold-start standalone race detected; reload window in ${graceMs}ms`)
      timer = setTimeout(notifyPage, graceMs)
    },

    dispose() {
      phase = 'settled'
      clearTimeout(timer)
    },
  }

  async function notifyPage() {
    firstNoticeAt ??= performance.now()
    const isHandled = await askPage()
    if (phase !== 'notifying') return // disposed meanwhile
    if (isHandled) {
      log('renderer handled core-ready notification; skip standalone reload')
      return settle()
    }
    if (notifyRetryMs > 0 && performance.now() - firstNoticeAt < notifyRetryTimeoutMs) {
      log(`renderer not ready for core-ready notification; retry in ${notifyRetryMs}ms`)
      timer = setTimeout(notifyPage, notifyRetryMs)
      return
    }
    phase = 'reloading'
    log('renderer did not handle core-ready notification; reloading window')
    reload()
  }

  async function askPage(): Promise<boolean> {
    try {
      return (await notify()) === true
    } catch (error) {
      log(`core-ready notification failed: ${errorMessage(error)}`)
      return false
    }
  }

  function settle() {
    phase = 'settled'
    log('core-ready settled; no reload follows')
    try {
      onSettled()
    } catch (error) {
      log(`core-ready settled callback failed: ${errorMessage(error)}`)
    }
  }
}

const ANNOUNCE = `!window.dispatchEvent(
  new CustomEvent('orvodesk-core-ready', { cancelable: true, detail: { source: 'desktop' } }),
)`

interface MainPageOptions {
  getWindow: () => BrowserWindow | null
  /** Each says whether the page may hold something of the user's that a reload would lose. */
  mayLoseWork: (() => boolean)[]
  onReload: () => void
}

/** How the client tells and reloads the page of its main window. */
export function reachMainPage({ getWindow, mayLoseWork, onReload }: MainPageOptions) {
  return {
    notify() {
      const window = getWindow()
      return window !== null && announceCoreReady(window.webContents)
    },
    reload() {
      const window = getWindow()
      if (!window || mayLoseWork.some(may => may())) return
      onReload()
      window.webContents.reload()
    },
  }
}

/**
 * Tells every frame of the page. A frame cancels the event to say that it takes care itself; one that does not answer
 * in time is taken for one that does not listen.
 */
export async function announceCoreReady(page: WebContents): Promise<boolean> {
  const answers = await Promise.all(
    allFrames(page).map(frame =>
      runInFrame<boolean>(frame, ANNOUNCE, { deadlineMs: DOM_PROBE_TIMEOUT_MS }),
    ),
  )
  return answers.includes(true)
}
