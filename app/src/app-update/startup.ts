/** The start's steps for the client's own update: settling the previous install, and later the automatic checks. */
import fs from 'node:fs'
import type { Dialog } from 'electron'
import { steadyNow } from '../lib/clock'
import { errorMessage, publicErrorCode } from '../lib/coded-error'
import type { StartupTimeline } from '../startup/timeline'
import type { Chain, Chains } from './chains'
import type { AppUpdateCoordinator } from './coordinator/coordinator'

/** Counted from the end of the first component check. */
const FIRST_APP_CHECK_MS = 30_000

/** Most starts find nothing, and then load none of the update code. */
export function hasInstallTraces({ enabled, pendingPath, resultPath }: Chain): boolean {
  return enabled && (fs.existsSync(pendingPath) || fs.existsSync(resultPath))
}

interface SettleOptions {
  chains: Chains
  coordinator: () => Pick<AppUpdateCoordinator, 'reconcileStartup'>
  dialog: Pick<Dialog, 'showMessageBox'>
  requestQuit: () => void
  timeline: Pick<StartupTimeline, 'mark'>
}

/** False when the start ends here, because the client quits. */
export async function settlePreviousInstall(options: SettleOptions): Promise<boolean> {
  const startedAt = steadyNow()
  try {
    const outcome = await reconcile(options)
    const durationMs = steadyNow() - startedAt
    console.log(`[startup] stage=app-update-reconcile duration_ms=${durationMs} outcome=${outcome}`)
    options.timeline.mark('升级收尾', startedAt, durationMs)
    return outcome !== 'installing'
  } catch (error) {
    console.error(`[main] app update startup reconciliation failed: ${errorMessage(error)}`)
    await options.dialog.showMessageBox({
      type: 'error',
      title: 'Orvodesk 启动失败',
      message: '无法安全完成应用更新收尾',
      detail: `${publicErrorCode(error, 'APP_UPDATE_RECONCILE_FAILED')}: ${errorMessage(error)}`,
      buttons: ['退出'],
      defaultId: 0,
      noLink: true,
    })
    options.requestQuit()
    return false
  }
}

async function reconcile({ chains, coordinator }: SettleOptions) {
  if (Object.values(chains).some(hasInstallTraces))
    return (await coordinator().reconcileStartup()).state
  return chains.shell.enabled ? 'none' : 'disabled'
}

interface AutomaticCheckOptions {
  coordinator: () => Pick<AppUpdateCoordinator, 'checkForUpdates'>
  resolveIntervalMs: () => Promise<number>
  isQuitting: () => boolean
  /** Runs a task later, unless the client quits first. */
  scheduleStartupTask: (task: () => void, delayMs: number) => void
}

export function scheduleAutomaticChecks(options: AutomaticCheckOptions) {
  schedule(FIRST_APP_CHECK_MS, async () => {
    await check()
    repeat(await options.resolveIntervalMs())
  })

  function repeat(intervalMs: number) {
    schedule(intervalMs, () => {
      repeat(intervalMs)
      void check()
    })
  }

  function schedule(delayMs: number, task: () => void) {
    if (!options.isQuitting()) options.scheduleStartupTask(task, delayMs)
  }

  async function check() {
    try {
      const { state } = await options.coordinator().checkForUpdates({ mode: 'automatic' })
      console.log(`[main] app update state=${state}`)
    } catch (error) {
      const reason = `${publicErrorCode(error, '')} ${errorMessage(error)}`
      console.error(`[main] app update check failed: ${reason.trimStart()}`)
    }
  }
}
