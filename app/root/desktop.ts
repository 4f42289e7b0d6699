/** What happens once the application is ready, in this order. The main window comes last and finds all of it there. */
import electron, { app, net, session } from 'electron'
import { answerAppCommands } from '../src/bridge/app-commands'
import { CHILD_PAGE_ALIVE } from '../src/bridge/channels'
import { isAllowedUrl } from '../src/bridge/trusted-hosts'
import type { DevDockIcon } from '../src/foundation/developer-options'
import { resolveGatewayWsBase } from '../src/foundation/entry-addresses'
import { CLIENT_VERSION, PACKAGE_VERSION } from '../src/foundation/version'
import { withoutQuery } from '../src/lib/addresses'
import { errorMessage, publicErrorCode } from '../src/lib/coded-error'
import { createMessageHandlers } from '../src/lib/message-handlers'
import { answerFailurePages } from '../src/offline-page/recovery'
import { type AccountApi, createAccountApi } from '../src/startup/first-page/account-api'
import {
  resolveStartupUrl,
  shouldForceParentForLocalTest,
} from '../src/startup/first-page/fast-path'
import { TIMELINE_CAP_MS } from '../src/startup/timeline'
import { installMacApplicationMenu } from '../src/window/application-menu'
import { refreshMacDockName } from '../src/window/system/mac-dock-name'
import type { Client } from './bootstrap'
import { logWindow } from './main-window'
import { createNotices, type Notices } from './notices'
import { createWindows, type Windows } from './windows'

export async function openDesktop(client: Client) {
  const { statistic, timeline, loopMonitor, bootstrapStartedAt } = client
  client.endReadyWait()
  if (process.platform === 'darwin') refreshDockName()
  reportInstallChannel(client)
  setTimeout(timeline.onCapReached, TIMELINE_CAP_MS).unref()
  const sinceStart = () => Date.now() - bootstrapStartedAt
  console.log(`[startup] stage=app-ready duration_ms=${sinceStart()} outcome=success`)
  if (process.platform === 'darwin') settleIntoMac(client.dockIcon)
  initializeStartOnBoot(client)
  loopMonitor.setStage('shell-initialize')
  statistic.report('app_start', { startup_ms: sinceStart() })
  nameClientInUserAgent()

  let firstPage: { url?: string } | undefined
  const windows = createWindows({
    client,
    firstPage: () => firstPage,
    onFocus: window => notices.clearAttention(window),
  })
  const notices = createNotices(client, windows)
  const endBridgeSpan = timeline.markSpan('桥接注册')
  answerPages(client, windows, notices)
  endBridgeSpan()

  const api = createAccountApi({
    fetch: net.fetch,
    getDeviceId: client.identity.getDeviceId,
    getUserAgent: () => app.userAgentFallback,
  })
  const trace: Record<string, unknown> = {}
  firstPage = { url: await chooseFirstPage(client, api, trace) }
  reportIdentity(client, api, trace.uid)

  windows.open()
  const showMainWindow = () => windows.bringForward('[main] show-main-window')
  client.launches.serve(showMainWindow)
  app.on('activate', () => {
    logWindow('[main] app activate', windows.current())
    showMainWindow()
    notices.clearAttention()
  })
}

function refreshDockName() {
  refreshMacDockName({ isPackaged: app.isPackaged }).then(({ status }) => {
    const isUsual = ['skipped', 'unchanged', 'not-pinned'].includes(status)
    if (!isUsual) console.log(`[macos-dock-name] ${status}`)
  })
}

function settleIntoMac(dockIcon: DevDockIcon | null) {
  if (dockIcon) {
    app.dock?.setIcon(dockIcon.path)
    console.log(`[dev-dock-icon] slot=${dockIcon.slot}`)
  }
  installMacApplicationMenu(app, electron.Menu)
}

/** How the channel was found, never what was found in the registry or on the disk. */
function reportInstallChannel({ sls, installChannel: { result, source, reason } }: Client) {
  sls.log({
    action: 'install_channel_resolve',
    attr: result,
    ext: source,
    ext1: reason,
    ext2: process.platform,
  })
}

/** A login item that cannot be set never keeps the main window away. */
function initializeStartOnBoot({ startOnBoot, identity: { hadExistingIdentity } }: Client) {
  try {
    const { action } = startOnBoot.initializeDefault({ hadExistingIdentity })
    console.log(`[start-on-boot] initialize action=${action}`)
  } catch (error) {
    const code = publicErrorCode(error, 'UNKNOWN')
    console.log(`[start-on-boot] initialize failed code=${code} message=${errorMessage(error)}`)
  }
}

/** By this the workspace's pages know the desktop client. */
function nameClientInUserAgent() {
  app.userAgentFallback += ` VELK ORVOCLAW ORVODESK/${PACKAGE_VERSION}`
  // The session may have been used already, and then keeps the name that it knew.
  session.defaultSession.setUserAgent(app.userAgentFallback)
}

function answerPages(client: Client, windows: Windows, notices: Notices) {
  const handlers = createMessageHandlers(electron.ipcMain)
  answerAppCommands(handlers, {
    ...notices,
    BrowserWindow: electron.BrowserWindow,
    clientVersion: CLIENT_VERSION,
    installChannel: client.installChannel.channel,
    startOnBoot: client.startOnBoot,
    userConfig: client.userConfig,
    identity: client.identity,
    applyWindowCommand: windows.applyWindowCommand,
    buildLauncherUrl: windows.buildLauncherUrl,
  })
  answerFailurePages({
    handlers,
    BrowserWindow: electron.BrowserWindow,
    requestRestart: client.quit.requestRestart,
    log: record =>
      client.sls.logPending({ ...record, target_url: withoutQuery(record.target_url) }),
  })
  handlers.listen(
    CHILD_PAGE_ALIVE,
    ({ url, frame, contents }) =>
      isAllowedUrl(url) && frame.parent === null && contents === windows.main()?.webContents,
    ({ origin }, { url }) => {
      const isAwaited = windows.whitescreenProbe.recordChildHandshake(url, origin)
      if (isAwaited) console.log(`[main] child handshake alive origin=${origin}`)
    },
  )
}

type Trace = Record<string, unknown>

/** The signed-in user's own device page; nothing when the launcher is to open. The trace tells why. */
async function chooseFirstPage(client: Client, api: AccountApi, trace: Trace) {
  const startedAt = Date.now()
  const url = await findDevicePage(client, api, trace)
  if (trace.uid) client.sls.setBaseData({ uid: trace.uid })
  Object.assign(trace, { packaged: app.isPackaged, ms: Date.now() - startedAt })
  reportFirstPage(client, trace)
  return url
}

async function findDevicePage({ identity, userConfig }: Client, api: AccountApi, trace: Trace) {
  try {
    const deviceIdSource = identity.getDeviceIdSource()
    if (shouldForceParentForLocalTest({ isPackaged: app.isPackaged })) {
      Object.assign(trace, { decision: 'parent', reason: 'forced_local_test', deviceIdSource })
      logFastPath('forced parent for local test')
      return
    }
    return await resolveStartupUrl({
      api,
      trace,
      deviceIdSource,
      session: session.defaultSession,
      wsBase: resolveGatewayWsBase(),
      lastVMId: userConfig.get('lastVMId'),
      log: logFastPath,
    })
  } catch (error) {
    // Another program may hold the identity's file at this moment, which is no reason to end the start.
    const message = errorMessage(error)
    Object.assign(trace, { decision: 'parent', reason: 'resolve_throw', error: message })
    logFastPath(`resolve error → fallback: ${message}`)
  }
}

function reportFirstPage({ sls }: Client, trace: Trace) {
  const { decision, reason, pickVmId = '', uid = '', deviceIdSource = '' } = trace
  const choice = `decision=${decision} reason=${reason}`
  logFastPath(`SUMMARY ${choice} vmId=${pickVmId} uid=${uid} did=${deviceIdSource}`)
  sls.log({
    action: 'desktop_fastpath_obs',
    event: 'desktop.startup.fast_path',
    feature: 'desktop-startup',
    attr: decision,
    ext: trace,
    ext1: reason,
    ext2: deviceIdSource,
  })
}

function logFastPath(line: string) {
  console.log(`[startup-fast-path] ${line}`)
}

/** Says whose device it is; nobody waits for it. */
function reportIdentity({ identity }: Client, api: AccountApi, knownUid: unknown) {
  if (knownUid) identity.identityObserver.flush(String(knownUid))
  else api.fetchUid(2500).then(identity.identityObserver.flush)
}
