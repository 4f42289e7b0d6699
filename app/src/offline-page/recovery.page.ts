/** Offers the two ways out of a workspace that did not come up. */
import type { Outcome } from '../bridge/channels'
import { find, succeeds, targetUrl } from './failure.page'
import type { RecoveryPage } from './page-objects'

declare global {
  interface Window {
    recoveryPage?: RecoveryPage
  }
}

const status = find('recovery_status')
const reconnect = find<HTMLButtonElement>('button_reconnect')
const restart = find<HTMLButtonElement>('button_restart')

reconnect.addEventListener('click', () =>
  run(
    () => window.recoveryPage?.reconnect(targetUrl),
    '正在重新连接…',
    '重新连接失败，请检查网络后重试。',
  ),
)
restart.addEventListener('click', () =>
  run(
    () => window.recoveryPage?.restart(),
    '正在重启应用…',
    '重启失败，请手动退出后重新打开应用。',
  ),
)

/** Stays busy on success: the page is about to be replaced, or the client to end. */
async function run(ask: () => Promise<Outcome> | undefined, progress: string, failure: string) {
  setBusy(true, progress)
  if (!(await succeeds(ask))) setBusy(false, failure)
}

/** Disabled buttons take no clicks, so that only one way is tried at a time. */
function setBusy(isBusy: boolean, message: string) {
  reconnect.disabled = isBusy
  restart.disabled = isBusy
  status.textContent = message
}
