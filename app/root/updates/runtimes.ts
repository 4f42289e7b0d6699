/** The preparation of the core's runtimes, and the loading window that a first start shows meanwhile. */
import { app, BrowserWindow } from 'electron'
import type { RuntimePreparer } from '../../src/core/lifecycle/lifecycle-context'
import { buildEnv } from '../../src/foundation/build-env'
import { resolveCoreBinaries } from '../../src/foundation/core/core-paths'
import { lazy } from '../../src/lib/lazy'
import { attachCloseToTray } from '../../src/notify/tray/close-to-tray'
import { createProgressRecorder } from '../../src/runtimes/preparation/progress-recorder'
import { createLoadingCard, type Repair } from '../../src/window/startup-loading/loading-card'
import type { EmbeddedBrowser } from '../agent/embedded-browser'
import type { Needs } from '../bootstrap'
import type { Windows } from '../shell/windows'
import type { ResourceUpdates } from './resource-updates'

type ManagerModule = typeof import('../../src/runtimes/preparation/resource-manager')
type WindowModule = typeof import('../../src/window/startup-loading/startup-loading-window')

type ClientNeeds = Needs<
  'handlers' | 'loopMonitor' | 'quit' | 'resolvePath' | 'sls' | 'timeline' | 'visibility'
>

interface Neighbours {
  embeddedBrowser: Pick<EmbeddedBrowser, 'startRecorder'>
  resourceUpdates: Pick<ResourceUpdates, 'pendingUpdates'>
  windows: Pick<Windows, 'open' | 'setStartupCard'>
}

/**
 * The card, the progress recorder and the resource manager meet here: check decides whether a
 * preparation is needed, the preparer runs it for the core, and the manager's reports drive the
 * card until it gives way to the main window.
 */
export function wireRuntimes(
  client: ClientNeeds,
  { embeddedBrowser, resourceUpdates, windows }: Neighbours,
) {
  const { handlers, loopMonitor, sls, timeline, visibility } = client
  const card = wireCard(client, windows)
  const recordProgress = createProgressRecorder({ loopMonitor, timeline })
  // Made by check when there are binaries, or else by ensureReady. Both use the same manager, so
  // cancel reaches the preparation that is actually running.
  const manager = lazy(() => {
    const module: ManagerModule = require('../../src/runtimes/preparation/resource-manager')
    return module.createBundledResourceManager({
      ...resourceUpdates.pendingUpdates,
      appContext: { packaged: app.isPackaged, buildEnv: buildEnv() },
      slsLog: sls.log,
      // Every report is recorded and shown, the last one included. Only the phase 'complete' goes
      // on: the card gives way first, and then the browser's recorder starts, which thus never
      // runs while runtimes are still being deployed.
      onProgress(report) {
        recordProgress(report)
        card.showProgress(report)
        if (report.phase !== 'complete') return
        card.giveWay()
        embeddedBrowser.startRecorder()
      },
    })
  })
  const preparer: RuntimePreparer = {
    ensureReady: binaries => manager().ensureReady(binaries),
    // Uses ifMade so that a cancel doesn't load the manager just to stop it. If none was made,
    // nothing is running and the result is undefined.
    cancel: () => manager.ifMade()?.cancel(),
  }

  return {
    preparer,
    showProgress: card.showProgress,
    // A separate step because of a circle: the repair needs showProgress from here, and the card's
    // buttons need the repair. The caller wires the repair in between and then passes it in.
    answerCard: (repair: Repair) => card.answerButtons(handlers, repair),

    /** True when runtimes must be deployed first. The main window then waits, behind the card if one is wanted. */
    check(): boolean {
      const endSpan = timeline.markSpan('资源检查')
      const binaries = resolveCoreBinaries()
      // Without binaries there is nothing to deploy, so null gives false and the manager isn't
      // made.
      const isNeeded = binaries !== null && manager().needsPreparation(binaries)
      endSpan()
      timeline.setContext({ 首次资源准备: isNeeded })
      // The null matters: it tells the windows that the preparation is under way although nobody
      // wants to see a card, as in a start in the background. If no preparation is needed,
      // setStartupCard isn't called at all.
      if (isNeeded) windows.setStartupCard(visibility.isWanted() ? card.open() : null)
      return isNeeded
    },
  }
}

function wireCard({ quit, resolvePath, visibility }: ClientNeeds, windows: Neighbours['windows']) {
  // Loaded with the first card, so a start whose runtimes are ready never reads the module.
  const loading = lazy(() => {
    const module: WindowModule = require('../../src/window/startup-loading/startup-loading-window')
    return module.createStartupLoading({ BrowserWindow, resolvePath })
  })
  return createLoadingCard({
    // Closing the card during the preparation only hides the client in the tray and withdraws the
    // wish to be seen, so the deployment goes on. Once the client is quitting, the window may
    // really close.
    createWindow: () =>
      attachCloseToTray(loading().createStartupLoadingWindow(), {
        isQuitAllowed: quit.isQuitting,
        onCloseToTray: visibility.withdraw,
      }),
    sendStartupProgress: (window, report) => loading().sendStartupProgress(window, report),
    openMainWindow: windows.open,
  })
}
