/** What a quit releases, in this order. Any of it may not exist yet: a quit during the start works as well. */
import { app, dialog, globalShortcut, type Tray } from 'electron'
import type { Statistic } from '../src/foundation/telemetry/statistics'
import type { ToastWindow } from '../src/notify/toast/toast-window'
import { createOrderedQuit, type Release } from '../src/quit/ordered-quit'
import type { QuitGate } from '../src/quit/quit-gate'
import type { createStartupEventLoopMonitor } from '../src/startup/loop-monitor'
import type { createCoreReadyReloader } from '../src/startup/recovery/core-ready'
import type { createStartupTimers } from '../src/startup/startup-timers'

/** Filled step by step while the desktop is built. */
export interface Releasable {
  tray?: Tray
  toastWindow?: ToastWindow
  coreReadyReloader?: ReturnType<typeof createCoreReadyReloader>
  reportTrayQuit?: () => void
}

export interface QuitOptions {
  statistic: Pick<Statistic, 'report'>
  quitGate: QuitGate
  timers: ReturnType<typeof createStartupTimers>
  loopMonitor: ReturnType<typeof createStartupEventLoopMonitor>
  releasable: Releasable
}

export function connectQuit(options: QuitOptions) {
  const { quitGate, timers, loopMonitor, releasable } = options
  const quit = createOrderedQuit({
    app,
    dialog,
    gate: quitGate,
    stopTimers() {
      loopMonitor.stop()
      timers.clear()
    },
    reportTrayQuit: () => releasable.reportTrayQuit?.(),
    releases: () => releases(options),
    waitingReleases: () => [],
  })
  quitGate.onBeforeQuit(quit.onBeforeQuit)
  // A page that refused to go now would keep alive a client without tray and services.
  app.on('web-contents-created', (_event, contents) => {
    contents.on('will-prevent-unload', event => {
      if (quit.isCleaningUp()) event.preventDefault()
    })
  })
  // Without this listener the shell quits by itself; closing windows is no wish to quit.
  app.on('window-all-closed', () => {})
  return quit
}

function releases({ statistic, releasable }: QuitOptions): Release[] {
  return [
    { name: 'statistics', run: () => statistic.report('app_close') },
    { name: 'tray', run: () => releasable.tray?.destroy() },
    { name: 'toast', run: () => releasable.toastWindow?.destroy() },
    { name: 'shortcuts', run: () => globalShortcut.unregisterAll() },
    { name: 'core notice', run: () => releasable.coreReadyReloader?.dispose() },
  ]
}
