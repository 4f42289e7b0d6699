/** What happens once Electron is ready, in this order. The main window comes last and finds all of it there. */
import { app } from 'electron'
import { startOnBootCommands } from '../src/startup/start-on-boot-commands'
import { TIMELINE_CAP_MS } from '../src/startup/timeline'
import { logWindow } from '../src/window/main-window-keeper'
import type { Client } from './bootstrap'
import { wireBridge } from './bridge'
import { wireFirstPage } from './first-page'
import { wireNotices } from './notices'
import {
  initializeStartOnBoot,
  nameClientInUserAgent,
  refreshDockName,
  reportInstallChannel,
  settleIntoMac,
} from './system'
import { wireWindows } from './windows'

export async function openDesktop(client: Client) {
  const { handlers, identity, installChannel, quit, quitGate, releases, resolvePath } = client
  const { bootstrapStartedAt, loopMonitor, sls, statistic, timeline, timers } = client
  const { settingsFolder, startOnBoot, userConfig } = client

  client.endReadyWait()
  if (process.platform === 'darwin') refreshDockName()
  reportInstallChannel({ sls, installChannel })
  setTimeout(timeline.onCapReached, TIMELINE_CAP_MS).unref()
  const sinceStart = () => Date.now() - bootstrapStartedAt
  console.log(`[startup] stage=app-ready duration_ms=${sinceStart()} outcome=success`)
  if (process.platform === 'darwin') settleIntoMac(client.dockIcon)
  initializeStartOnBoot({ startOnBoot, identity })
  loopMonitor.setStage('shell-initialize')
  statistic.report('app_start', { startup_ms: sinceStart() })
  nameClientInUserAgent()

  const firstPage = wireFirstPage({ identity, sls, userConfig })
  const windows = wireWindows({
    bootstrapStartedAt,
    handlers,
    identity,
    loopMonitor,
    quit,
    quitGate,
    releases,
    resolvePath,
    sls,
    statistic,
    timeline,
    timers,
  })
  const notices = wireNotices({
    handlers,
    identity,
    quit,
    quitGate,
    releases,
    resolvePath,
    settingsFolder,
    sls,
    timeline,
    windows,
  })

  const endBridgeSpan = timeline.markSpan('桥接注册')
  wireBridge({
    handlers,
    identity,
    installChannel,
    quit,
    sls,
    userConfig,
    commands: [windows.commands, notices.commands, startOnBootCommands(startOnBoot)],
  })
  endBridgeSpan()

  windows.setFirstPage(await firstPage.choose())
  if (quit.isCleaningUp()) return

  windows.open()
  const showMainWindow = () => windows.bringForward('[main] show-main-window')
  client.launches.serve(showMainWindow)
  app.on('activate', () => {
    logWindow('[main] app activate', windows.current())
    showMainWindow()
    notices.clearAttention()
  })
}
