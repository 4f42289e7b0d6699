/** Shows the progress of the preparation, and the two choices after a failed repair. */
import type { StartupLoadingBridge, StartupProgress } from './startup-loading-messages'

declare const startupLoading: StartupLoadingBridge

const CHECKING = '正在校验运行环境，请稍候'
const PHASE_TEXTS = new Map([
  ['starting', '正在检查运行环境，请稍候，完成后自动进入主界面'],
  ['checking', CHECKING],
  ['extracting', '正在准备运行环境，设备性能不同，等待时长会略有差异'],
  ['ready', '正在完成资源配置，请稍候'],
  ['complete', '资源准备完成，正在进入主界面'],
  ['error', '部分资源未能完成准备，正在进入主界面'],
  ['repair-checking', '检测到运行环境不完整，正在检查可用修复资源'],
  ['repair-downloading', '正在下载并校验运行环境，请保持网络连接'],
  ['repair-activating', '修复资源已就绪，正在恢复运行环境'],
  ['repair-failed', '运行环境自动修复未完成'],
])

const card = document.querySelector('main')!
const message = document.getElementById('message')!
const progressBar = document.getElementById('progress')!
const filled = document.getElementById('progress-filled')!
const repairActions = document.getElementById('repair-actions')!
const repairButton = document.getElementById('repair') as HTMLButtonElement

// The bridge calls a new listener at once if a report has already arrived, so render can run
// during this line. The texts and elements it uses must therefore be set up above.
startupLoading.onProgress(render)
repairButton.addEventListener('click', repair)
for (const id of ['continue', 'close']) {
  document.getElementById(id)!.addEventListener('click', () => startupLoading.continueToApp())
}

function render({ phase, progress, retryable }: StartupProgress) {
  // Progress that is missing or not a number counts as 0, and the rest is held within the bar: 130
  // gives 100 and -5 gives 0.
  const value = Math.min(100, Math.max(0, Number(progress) || 0))
  // A failed repair that cannot be retried keeps the bar and shows no buttons; only the text tells
  // of the failure.
  const isRepairFailed = phase === 'repair-failed' && retryable
  card.dataset.phase = phase || 'checking'
  message.textContent = PHASE_TEXTS.get(phase) ?? CHECKING
  filled.style.width = `${value}%`
  progressBar.ariaValueNow = String(value)
  progressBar.hidden = isRepairFailed
  repairActions.hidden = !isRepairFailed
  repairButton.disabled = false
}

/** The repair's own reports enable the button again. */
async function repair() {
  // Disabled before the request goes out, so a second click cannot ask for another repair while
  // the first is pending.
  repairButton.disabled = true
  try {
    await startupLoading.retryRepair()
  } catch {
    repairButton.disabled = false // it never began, so nothing will be reported
  }
}
