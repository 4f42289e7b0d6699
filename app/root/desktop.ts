/** What happens once Electron is ready, in this order. The main window comes last and finds all of it there. */
import { app, session } from 'electron'
import { createRequestHooks } from '../src/interception/request-hooks'
import { startOnBootCommands } from '../src/startup/start-on-boot-commands'
import { TIMELINE_CAP_MS } from '../src/startup/timeline'
import { logWindow } from '../src/window/main-window-keeper'
import { wireBinding } from './binding'
import type { Client } from './bootstrap'
import { wireBotHelper } from './bot-helper'
import { wireBridge } from './bridge'
import { wireCore } from './core'
import { wireCoreSockets } from './core-sockets'
import { wireFirstPage } from './first-page'
import { wireInspector } from './inspector'
import { trustDevelopmentCertificates, wireInterception } from './interception'
import { wireLanBox } from './lan-box'
import { wireLoginCookies } from './login-cookies'
import { wireLoginImport } from './login-import'
import { wireNotices } from './notices'
import { wirePageSockets } from './page-sockets'
import { wireComponentCheck, wireResourceUpdates, wireRuntimeRepair } from './resource-updates'
import { wireRuntimes } from './runtimes'
import {
  initializeStartOnBoot,
  nameClientInUserAgent,
  refreshDockName,
  reportInstallChannel,
  settleIntoMac,
} from './system'
import { wireSystemEntries } from './system-entries'
import { wireWindows } from './windows'

export async function openDesktop(client: Client) {
  const { handlers, identity, installChannel, quit, quitGate, releases, resolvePath } = client
  const { bootstrapStartedAt, loopMonitor, sls, statistic, timeline, timers } = client
  const { grants, launches, settingsFolder, startOnBoot, userConfig, visibility } = client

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
  trustDevelopmentCertificates({ sls, timeline })

  const firstPage = wireFirstPage({ identity, sls, userConfig })
  const coreSockets = wireCoreSockets()
  const windows = wireWindows({
    onReloaderSettled: launches.deliveries.settleProvisionalAcknowledgements,
    requestOpenInspector: wireInspector({ api: firstPage.api, coreSockets, handlers, resolvePath }),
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
    visibility,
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

  const { recentTasks } = notices
  const loginCookies = wireLoginCookies({ coreSockets, recentTasks, releases, sls, statistic })
  const resourceUpdates = wireResourceUpdates({ identity, installChannel, sls, statistic })
  const runtimes = wireRuntimes({
    pendingUpdates: resourceUpdates.pendingUpdates,
    handlers,
    loopMonitor,
    quitGate,
    resolvePath,
    sls,
    timeline,
    visibility,
    windows,
  })
  const core = wireCore({
    runtimePreparer: runtimes.preparer,
    updateCoordinator: resourceUpdates.updateCoordinator,
    ensureCookieBridge: loginCookies.ensureCookieBridge,
    loopMonitor,
    quit,
    releases,
    settingsFolder,
    sls,
    statistic,
    timeline,
    timers,
    windows,
  })
  const { showProgress } = runtimes
  const runtimeRepair = wireRuntimeRepair({ core, resourceUpdates, showProgress, sls })
  runtimes.answerCard(runtimeRepair.repair)
  wireComponentCheck({ core, resourceUpdates, timers })
  const loginImport = wireLoginImport({ launches, loginCookies, releases, windows })
  const binding = wireBinding({ core, identity, launches, loginCookies, releases, sls, windows })
  launches.deliveries.connect(handlers, windows)
  windows.onOpened(client.externalOpen.attachWindow)
  const systemEntries = wireSystemEntries({ windows })
  const botHelper = wireBotHelper({ identity, releases })
  const lanBox = wireLanBox({ coreSockets, getCoreStatus: () => core.lifecycle().getStatus(), sls })

  const endBridgeSpan = timeline.markSpan('桥接注册')
  wireBridge({
    grants,
    handlers,
    identity,
    installChannel,
    quit,
    sls,
    userConfig,
    commands: [
      windows.commands,
      notices.commands,
      core.commands(runtimeRepair.retryRuntimeOrLifecycle),
      botHelper.commands,
      systemEntries.commands,
      lanBox.commands,
      loginImport.commands,
      binding.commands,
      startOnBootCommands(startOnBoot),
    ],
  })
  endBridgeSpan()

  const requestHooks = createRequestHooks(session.defaultSession.webRequest)
  const { onLogout } = loginCookies
  wireInterception({
    coreSockets,
    installChannel,
    onLogout,
    requestHooks,
    sls,
    statistic,
    timeline,
  })
  wirePageSockets({ coreSockets, handlers, requestHooks })

  const isFirstPreparation = runtimes.check()
  windows.setFirstPage(await firstPage.choose())
  if (quit.isCleaningUp()) return

  if (!isFirstPreparation) windows.open()
  core.start(runtimeRepair.repairAfterStartup)
  const showMainWindow = () => windows.bringForward('[main] show-main-window')
  launches.focusWith(showMainWindow)
  launches.externalLogin.showOwedPrompt()
  app.on('activate', () => {
    logWindow('[main] app activate', windows.current())
    showMainWindow()
    notices.clearAttention()
  })
}
