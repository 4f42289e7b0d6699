/**
 * Gets a window out of a page that could not be shown, and answers what the two failure pages ask for. When a page counts
 * as failed is decided in `window/policies/offline-error-page.ts` (network errors) and `startup/recovery/` (blank pages).
 */
import type { BrowserWindow, Session } from 'electron'
import { type AppCommands, readObject } from '../bridge/app-commands'
import type { Outcome } from '../bridge/channels'
import { DEFAULT_LAUNCHER_BASE_URL } from '../foundation/workspace-addresses'
import { withForwardingSessions } from '../interception/forwarding-sessions'
import { type MessageHandlers, type Sender, senderIf } from '../lib/message-handlers'
import { textOf } from '../lib/values'
import {
  NETERROR_LOG,
  NETERROR_RETRY,
  type NeterrorRecord,
  OWN_PAGE,
  RECOVERY_RECONNECT,
  RECOVERY_RESTART,
} from './channels'
import {
  isNeterrorPageUrl,
  isRecoveryPageUrl,
  isRetryableUrl,
  recoveryPageUrl,
} from './page-addresses'

type RecoverableWindow = Pick<BrowserWindow, 'isDestroyed' | 'loadURL' | 'webContents'>

const REFUSED: Outcome = { succ: false }

/** Replaces a workspace page that never came up by the local page that offers to reconnect or to restart. */
export async function showRecoveryPage(
  window: RecoverableWindow | null | undefined,
  address: string,
  reason = 'child-handshake-timeout',
): Promise<Outcome> {
  if (!isLiving(window) || !isRetryableUrl(address)) return REFUSED
  const { session } = window.webContents
  const shown = load(window, recoveryPageUrl(address, reason))
  // Only after the load has begun, which unloads the workspace, and never awaited: the page is a local one.
  void cleanupSessionConnections(session)
  return shown
}

/** Loads the address with fresh connections and fresh name resolution. */
export async function reconnectApplication(
  window: RecoverableWindow | null | undefined,
  address: string,
): Promise<Outcome> {
  if (!isLiving(window) || !isRetryableUrl(address)) return REFUSED
  const page = window.webContents.getURL()
  await cleanupSessionConnections(window.webContents.session)
  // The user may have gone elsewhere meanwhile.
  return isLiving(window) && window.webContents.getURL() === page ? load(window, address) : REFUSED
}

export function restartApplication(restart?: () => void): Outcome {
  if (!restart) return REFUSED
  try {
    restart()
    return { succ: true }
  } catch {
    return REFUSED // the page tells the user to restart by hand
  }
}

/** Waits until all have ended; a failure only means that old connections live on. */
export async function cleanupSessionConnections(session: Session) {
  const cleanups = withForwardingSessions(session).flatMap(each => [
    () => each.closeAllConnections(),
    () => each.clearHostResolverCache(),
  ])
  await Promise.allSettled(cleanups.map(async cleanUp => cleanUp()))
}

/** A workspace page that shows a network error of its own retries like the client's failure pages. */
export function retryCommands(): AppCommands {
  return {
    RetryNetworkError({ window, text }) {
      const request = readObject(text)
      return request ? reconnectApplication(window, orLauncher(request.url)) : REFUSED
    },
  }
}

export interface FailurePageOptions {
  handlers: Pick<MessageHandlers, 'answer' | 'answerNow' | 'listen'>
  BrowserWindow: Pick<typeof BrowserWindow, 'fromWebContents'>
  /** Quits in order and starts the client again. */
  requestRestart: () => void
  /** Should keep the records until the network is back. */
  log: (record: NeterrorRecord) => void
}

/** Each request is taken from its own page only. Returns how to stop. */
export function answerFailurePages({
  handlers,
  BrowserWindow,
  requestRestart,
  log,
}: FailurePageOptions): () => void {
  const isNeterrorPage = senderIf(({ url }) => isNeterrorPageUrl(url))
  const isRecoveryPage = senderIf(({ url }) => isRecoveryPageUrl(url))
  const reconnect = ({ url }: { url?: unknown }, { contents }: Sender) =>
    reconnectApplication(BrowserWindow.fromWebContents(contents), orLauncher(url))

  const stops = [
    // Anybody may ask: the answer grants nothing, since each request below checks its sender again.
    handlers.answerNow(
      OWN_PAGE,
      sender => sender,
      null,
      address => ownPageAt(textOf(address)),
    ),
    handlers.answer(NETERROR_RETRY, isNeterrorPage, REFUSED, reconnect),
    handlers.answer(RECOVERY_RECONNECT, isRecoveryPage, REFUSED, reconnect),
    handlers.answer(RECOVERY_RESTART, isRecoveryPage, REFUSED, () =>
      restartApplication(requestRestart),
    ),
    handlers.listen(NETERROR_LOG, isNeterrorPage, ({ action, target_url }) => {
      if (action !== 'neterror_page_view' && action !== 'neterror_refresh_click') return
      log({ action, page: 'neterror', target_url: orLauncher(target_url) })
    }),
  ]
  return () => {
    for (const stop of stops) stop()
  }
}

function ownPageAt(address: string) {
  if (isNeterrorPageUrl(address)) return 'neterror'
  return isRecoveryPageUrl(address) ? 'recovery' : null
}

/** A failure page that was opened without an address leads back to the beginning. */
function orLauncher(url: unknown): string {
  return textOf(url) || DEFAULT_LAUNCHER_BASE_URL
}

function isLiving(window: RecoverableWindow | null | undefined): window is RecoverableWindow {
  return Boolean(window && !window.isDestroyed())
}

async function load(window: RecoverableWindow, url: string): Promise<Outcome> {
  try {
    await window.loadURL(url)
    return { succ: true }
  } catch {
    // `loadURL` also rejects when the page redirects itself. The page that asked is gone by then, and hears no answer.
    return REFUSED
  }
}
