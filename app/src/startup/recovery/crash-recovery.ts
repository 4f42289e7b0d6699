/** Reloads a window whose page process crashed, and gives up when it crashes again and again. */
import type { BrowserWindow, RenderProcessGoneDetails } from 'electron'

export interface ReloadPolicyOptions {
  maxReloads?: number
  windowMs?: number
}

const RELOAD_WINDOW_MS = 60_000

/**
 * A sliding window over the times of past reloads. With the defaults, crashes at 0, 10 and 20 s
 * are reloaded and one at 30 s gives up; one at 61 s is reloaded again, because the entry from 0 s
 * has aged out.
 */
function createReloadPolicy({
  maxReloads = 3,
  windowMs = RELOAD_WINDOW_MS,
}: ReloadPolicyOptions = {}) {
  let reloads: number[] = []

  return {
    decide(now: number): 'reload' | 'give-up' {
      reloads = reloads.filter(time => now - time <= windowMs)
      // A refused crash is not recorded, so giving up does not prolong itself.
      if (reloads.length >= maxReloads) return 'give-up'
      reloads.push(now)
      return 'reload'
    },
  }
}

export interface RendererCrashRecoveryOptions {
  /**
   * The policy carries the reload history, so windows that are given the same one share a single
   * allowance.
   */
  policy?: ReturnType<typeof createReloadPolicy>
  now?: () => number
  log?: (message: string) => void
  reload?: () => void
  onGiveUp?: (details: RenderProcessGoneDetails) => void
}

export function attachRendererCrashRecovery(
  window: BrowserWindow,
  {
    policy = createReloadPolicy(),
    now = () => performance.now(),
    log = () => {},
    reload = () => window.webContents.reload(),
    onGiveUp = () => {},
  }: RendererCrashRecoveryOptions = {},
) {
  window.webContents.on('render-process-gone', (_event, details) => {
    // Returns before the policy is asked, so neither case uses up one of the allowed reloads.
    if (details.reason === 'clean-exit' || window.isDestroyed()) return
    if (policy.decide(now()) === 'reload') {
      log(`render process gone (${details.reason}); reloading`)
      reload()
    } else {
      log(`render process gone (${details.reason}); giving up after repeated crashes`)
      onGiveUp(details)
    }
  })
}
