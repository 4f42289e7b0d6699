/** Gives the network-error page and the recovery page their one object each. */
import { contextBridge } from 'electron'
import { ask, askNow, tell } from '../lib/messages.preload'
import {
  NETERROR_LOG,
  NETERROR_RETRY,
  OWN_PAGE,
  RECOVERY_RECONNECT,
  RECOVERY_RESTART,
} from './channels'
import { type NeterrorPage, PAGE_LOG_EVENT, type RecoveryPage } from './page-objects'

export function offerToFailurePage() {
  // Only the main process knows where the client lies, but no other local file has cause to ask it.
  if (!/\/(neterror|recovery)\.html$/i.test(location.pathname)) return
  const page = askNow(OWN_PAGE, location.href)
  if (page === 'neterror') offerToNeterrorPage()
  if (page === 'recovery') offerToRecoveryPage()
}

function offerToNeterrorPage() {
  const neterrorPage: NeterrorPage = { retry: url => ask(NETERROR_RETRY, { url }) }
  contextBridge.exposeInMainWorld('neterrorPage', neterrorPage)
  addEventListener(PAGE_LOG_EVENT, event => tell(NETERROR_LOG, (event as CustomEvent).detail))
}

function offerToRecoveryPage() {
  const recoveryPage: RecoveryPage = {
    reconnect: url => ask(RECOVERY_RECONNECT, { url }),
    restart: () => ask(RECOVERY_RESTART),
  }
  contextBridge.exposeInMainWorld('recoveryPage', recoveryPage)
}
