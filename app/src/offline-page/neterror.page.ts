/** Loads the page that failed again, when the user asks for it or the network is back. */
import type { NeterrorRecord } from './channels'
import { find, succeeds, targetUrl } from './failure.page'
import type { NeterrorPage, PageLogger } from './page-objects'

declare global {
  interface Window {
    neterrorPage?: NeterrorPage
    slsLogger?: PageLogger
  }
}

/** Gives the network, once it is back, time to settle. */
const ONLINE_DELAY_MS = 2000

const status = find('offline_status')
const button = find<HTMLButtonElement>('button_refresh')
let isRetrying = false

record('neterror_page_view')
button.addEventListener('click', () => {
  record('neterror_refresh_click')
  retry()
})
addEventListener('online', () => setTimeout(retry, ONLINE_DELAY_MS))

async function retry() {
  if (isRetrying) return
  isRetrying = true
  show('正在刷新...', '正在重新连接...')
  if (await succeeds(() => window.neterrorPage?.retry(targetUrl))) return
  isRetrying = false
  show('刷新重试', '刷新失败，请检查网络后重试。')
}

function show(label: string, message: string) {
  button.disabled = isRetrying
  button.textContent = label
  status.textContent = message
}

function record(action: NeterrorRecord['action']) {
  try {
    window.slsLogger?.log({ action, page: 'neterror', target_url: targetUrl })
  } catch {
    // The page works without its records.
  }
}
