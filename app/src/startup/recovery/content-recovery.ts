/**
 * The entry pages and the devices' own pages send no heartbeat, so a blank start there is found by
 * their content. The page is loaded once more with fresh connections, then gives way to the local
 * recovery page.
 */
import type { BrowserWindow, WebContents } from 'electron'
import { deployment } from '../../foundation/deployment'
import { errorMessage } from '../../lib/coded-error'
import { type Navigation, watchNavigations } from '../../window/navigation-watcher'
import { collectStartupDom, isDomBlank, type StartupDomSummary } from './content-probe'

/** How often a page that is still loading is looked at again. */
const MAX_RECHECKS = 4

export const CONTENT_FIRST_CHECK_MS = 20_000
export const CONTENT_RECHECK_MS = 2500
/** A blank page is looked at once more before anything is done about it. */
const CONTENT_CONFIRM_MS = 1500

export interface DirectStartupRecoveryOptions {
  /** The address the window was created with; it may not have arrived there yet. */
  initialUrl?: string | null
  retry?: (window: BrowserWindow, url: string) => Promise<{ succ: boolean }>
  recover: (window: BrowserWindow, url: string, reason: string) => Promise<unknown>
  onBlank?: (summary: StartupDomSummary) => void
  log?: (message: string) => void
  inspect?: (page: WebContents) => Promise<StartupDomSummary | null>
}

interface Check {
  isConfirming: boolean
  rechecks: number
}

const FIRST_CHECK: Check = { isConfirming: false, rechecks: 0 }

export function attachDirectStartupRecovery(
  window: BrowserWindow,
  {
    initialUrl,
    retry,
    recover,
    onBlank = () => {},
    log = () => {},
    inspect = collectStartupDom,
  }: DirectStartupRecoveryOptions,
) {
  const page = window.webContents
  /** Raised by every navigation, which voids the checks of the page before. */
  let generation = 0
  let timer: NodeJS.Timeout | undefined
  let hasRetried = false
  let hasArrived = false
  /** A page has no address of its own before its first arrival. */
  const currentUrl = () => page.getURL() || initialUrl || ''

  // A start voids the checks of the old page. The first navigation may have started before this, so
  // its arrival counts as well.
  const stopWatching = watchNavigations(page, { started: onStarted, replaced: onArrived })
  window.once('closed', dispose)
  arm(initialUrl || page.getURL())

  return { dispose }

  function onStarted({ url, isMainFrame }: Navigation) {
    if (!isMainFrame) return
    // The navigation may come to nothing (a mail link, a download, a refused address), and the page then stays.
    arm(isDirectStartupUrl(url) ? url : currentUrl())
  }

  function onArrived({ url, isMainFrame, errorCode }: Navigation) {
    if (!isMainFrame || errorCode) return
    hasArrived = isDirectStartupUrl(url)
    arm(url)
  }

  function dispose() {
    generation++
    clearTimeout(timer)
    window.off('closed', dispose)
    stopWatching()
  }

  function arm(url: string) {
    generation++
    clearTimeout(timer)
    if (isDirectStartupUrl(url)) schedule(FIRST_CHECK, CONTENT_FIRST_CHECK_MS)
  }

  function schedule(next: Check, delayMs: number) {
    timer = setTimeout(() => {
      check(next).catch(error => log(errorMessage(error)))
    }, delayMs)
  }

  async function check({ isConfirming, rechecks }: Check) {
    const round = generation
    const isCurrent = () => round === generation && !window.isDestroyed()
    if (!isCurrent()) return
    const url = currentUrl()
    if (!isDirectStartupUrl(url)) return

    const summary = await inspect(page)
    if (!isCurrent() || currentUrl() !== url) return
    if (!summary || !isDomBlank(summary)) {
      if (summary?.complete) return
      if (rechecks < MAX_RECHECKS)
        return schedule({ isConfirming: false, rechecks: rechecks + 1 }, CONTENT_RECHECK_MS)
      if (hasArrived) return
      log('startup page never arrived; showing recovery page')
      await recover(window, url, 'startup-content-blank')
      return
    }
    if (!isConfirming) return schedule({ isConfirming: true, rechecks }, CONTENT_CONFIRM_MS)

    onBlank(summary)
    if (await retryOnce(url)) return
    // The retry may have begun a navigation, which starts a new round of checks.
    if (!isCurrent()) return
    log('startup page stayed blank; showing recovery page')
    await recover(window, url, 'startup-content-blank')
  }

  /** Once in the window's life, however often it navigates. */
  async function retryOnce(url: string): Promise<boolean> {
    if (!retry || hasRetried) return false
    hasRetried = true
    log('startup page stayed blank; retrying once with fresh connections')
    try {
      const { succ } = await retry(window, url)
      return succ
    } catch (error) {
      log(`startup retry failed: ${errorMessage(error)}`)
      return false
    }
  }
}

/** The entry pages, and the pages of single devices below the workspace's site. */
export function isDirectStartupUrl(text: string | null | undefined): boolean {
  const url = URL.parse(text ?? '')
  if (url?.protocol !== 'https:' || url.username || url.password) return false
  if (url.searchParams.get('vm_target') !== 'elec') return false
  const { workHost, bootstrapEntryHost } = deployment()
  if (url.hostname === workHost || url.hostname === bootstrapEntryHost) return url.pathname === '/'
  const [label, ...site] = url.hostname.split('.')
  return /^[a-z\d-]+$/.test(label!) && site.join('.') === workHost
}
