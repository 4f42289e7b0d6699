/** The preparation of the core's runtimes, and the loading window that a first start shows meanwhile. */
import { app, BrowserWindow } from 'electron'
import { buildEnv } from '../../src/foundation/build-env'
import { resolveCoreBinaries } from '../../src/foundation/core/core-paths'
import { lazy } from '../../src/lib/lazy'
import { attachCloseToTray } from '../../src/notify/tray/close-to-tray'
import type { PendingUpdates } from '../../src/runtimes/preparation/preparation-context'
import { createProgressRecorder } from '../../src/runtimes/preparation/progress-recorder'
import { createLoadingCard, type Repair } from '../../src/window/startup-loading/loading-card'
import type { CoreOptions } from '../agent/core'
import type { Needs } from '../bootstrap'
import type { Windows } from '../shell/windows'

type ManagerModule = typeof import('../../src/runtimes/preparation/resource-manager')
type WindowModule = typeof import('../../src/window/startup-loading/startup-loading-window')

export interface RuntimesOptions
  extends Needs<
    'handlers' | 'loopMonitor' | 'quit' | 'resolvePath' | 'sls' | 'timeline' | 'visibility'
  > {
  /** Called each time a preparation has completed. */
  onComplete: () => void
  pendingUpdates: PendingUpdates
  windows: Pick<Windows, 'open' | 'setStartupCard'>
}

export type Runtimes = ReturnType<typeof wireRuntimes>

export function wireRuntimes(options: RuntimesOptions) {
  const { handlers, timeline, visibility, windows } = options
  const card = wireCard(options)
  const recordProgress = createProgressRecorder(options)
  const manager = lazy(() => {
    const module: ManagerModule = require('../../src/runtimes/preparation/resource-manager')
    return module.createBundledResourceManager({
      ...options.pendingUpdates,
      appContext: { packaged: app.isPackaged, buildEnv: buildEnv() },
      slsLog: options.sls.log,
      onProgress(report) {
        recordProgress(report)
        card.showProgress(report)
        if (report.phase !== 'complete') return
        card.giveWay()
        options.onComplete()
      },
    })
  })
  const preparer: CoreOptions['runtimePreparer'] = {
    ensureReady: binaries => manager().ensureReady(binaries),
    cancel: () => manager.ifMade()?.cancel(),
  }

  return {
    preparer,
    showProgress: card.showProgress,
    answerCard: (repair: Repair) => card.answerButtons(handlers, repair),

    /** True when runtimes must be deployed first. The main window then waits, behind the card if one is wanted. */
    check(): boolean {
      const endSpan = timeline.markSpan('资源检查')
      const binaries = resolveCoreBinaries()
      const isNeeded = binaries !== null && manager().needsPreparation(binaries)
      endSpan()
      timeline.setContext({ 首次资源准备: isNeeded })
      if (isNeeded) windows.setStartupCard(visibility.isWanted() ? card.open() : null)
      return isNeeded
    },
  }
}

function wireCard({ quit, resolvePath, visibility, windows }: RuntimesOptions) {
  const loading = lazy(() => {
    const module: WindowModule = require('../../src/window/startup-loading/startup-loading-window')
    return module.createStartupLoading({ BrowserWindow, resolvePath })
  })
  return createLoadingCard({
    createWindow: () =>
      attachCloseToTray(loading().createStartupLoadingWindow(), {
        isQuitAllowed: quit.isQuitting,
        onCloseToTray: visibility.withdraw,
      }),
    sendStartupProgress: (window, report) => loading().sendStartupProgress(window, report),
    openMainWindow: windows.open,
  })
}
