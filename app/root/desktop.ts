/**
 * What happens once Electron is ready, in this order. When the main window opens, all that its pages need is there. The
 * rest, such as the core and the floating ball, starts after it.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { app, session } from 'electron'
import { createRequestHooks } from '../src/interception/request-hooks'
import { errorMessage } from '../src/lib/coded-error'
import { startOnBootCommands } from '../src/startup/start-on-boot-commands'
import { TIMELINE_CAP_MS } from '../src/startup/timeline'
import { logWindow } from '../src/window/main-window-keeper'
import { wireBinding } from './agent/binding'
import { wireBotHelper } from './agent/bot-helper'
import { wireComputerUse } from './agent/computer-use'
import { wireCore } from './agent/core'
import { wireCoreSockets } from './agent/core-sockets'
import { wireEmbeddedBrowser } from './agent/embedded-browser'
import { wireInspector } from './agent/inspector'
import { wireLanBox } from './agent/lan-box'
import { wireLoginCookies } from './agent/login-cookies'
import { wireLoginImport } from './agent/login-import'
import { wirePageSockets } from './agent/page-sockets'
import type { Client } from './bootstrap'
import { wireCloudEdits } from './documents/cloud-edits'
import { wireDocuments } from './documents/documents'
import { wireEditorService } from './documents/editor-service'
import { wireLocalPreview } from './documents/local-preview'
import { wireFileDrop } from './floating/file-drop'
import { wireFloatingBall } from './floating/floating-ball'
import { wireSmallWindow } from './launch/small-window'
import { wireSystemEntries } from './launch/system-entries'
import { listWhatEndsWithLogin } from './login'
import { wireBridge } from './shell/bridge'
import { wireFirstPage } from './shell/first-page'
import { trustDevelopmentCertificates, wireInterception } from './shell/interception'
import { wireNotices } from './shell/notices'
import {
  initializeStartOnBoot,
  nameClientInUserAgent,
  refreshDockName,
  reportInstallChannel,
  settleIntoMac,
} from './shell/system'
import { wireWindows } from './shell/windows'
import { wireAppUpdate } from './updates/app-update'
import {
  wireComponentCheck,
  wireResourceUpdates,
  wireRuntimeRepair,
} from './updates/resource-updates'
import { wireRuntimes } from './updates/runtimes'

type AppUpdate = ReturnType<typeof wireAppUpdate>
type Shell = ReturnType<typeof wireShell>
type Agent = ReturnType<typeof wireAgent>
type Powers = ReturnType<typeof wirePowers>
type Pages = ReturnType<typeof answerPages> & ReturnType<typeof routeRequests>

export async function openDesktop(client: Client) {
  const appUpdate = await settleIn(client)
  if (!appUpdate) return

  const shell = wireShell(client)
  const agent = wireAgent(client, shell)
  const powers = wirePowers(client, shell, agent)
  const { firstMessages } = answerPages(client, shell, agent, powers, appUpdate)
  const { interception, previews } = routeRequests(client, shell, powers)
  endWithLogin(client, shell, agent, powers, { firstMessages, interception, previews })
  await show(client, shell, agent)
  if (!client.quit.isQuitting()) await startBesidePage(client, shell, agent, powers)
}

/** Returns nothing when an update that was left waiting takes over instead. */
async function settleIn(client: Client): Promise<AppUpdate | undefined> {
  const { loopMonitor, statistic, timeline } = client
  const sinceStart = () => Date.now() - client.bootstrapStartedAt
  client.endReadyWait()
  if (process.platform === 'darwin') refreshDockName()
  reportInstallChannel(client)
  setTimeout(timeline.onCapReached, TIMELINE_CAP_MS).unref()
  loopMonitor.setStage('app-update-reconcile')
  console.log(`[startup] stage=app-ready duration_ms=${sinceStart()} outcome=success`)
  if (process.platform === 'darwin') settleIntoMac(client.dockIcon)
  initializeStartOnBoot(client)
  const appUpdate = wireAppUpdate(client)
  if (!(await appUpdate.reconcile())) return
  loopMonitor.setStage('shell-initialize')
  statistic.report('app_start', { startup_ms: sinceStart() })
  nameClientInUserAgent()
  trustDevelopmentCertificates(client)
  return appUpdate
}

/** The windows, the tray, and the login that everything else follows. */
function wireShell(client: Client) {
  const firstPage = wireFirstPage(client)
  const coreSockets = wireCoreSockets()
  const requestOpenInspector = wireInspector(client, { coreSockets, firstPage })
  const windows = wireWindows(client, { requestOpenInspector })
  const computerUse = wireComputerUse(client, { windows })
  const notices = wireNotices(client, { computerUse, windows })
  const loginCookies = wireLoginCookies(client, { coreSockets })
  return { computerUse, coreSockets, firstPage, loginCookies, notices, windows }
}

/** The local core, with its runtimes and its browser. */
function wireAgent(client: Client, { computerUse, coreSockets, loginCookies, windows }: Shell) {
  const resourceUpdates = wireResourceUpdates(client)
  const embeddedBrowser = wireEmbeddedBrowser(client, { loginCookies, windows })
  const runtimes = wireRuntimes(client, { embeddedBrowser, resourceUpdates, windows })
  const core = wireCore(client, { computerUse, loginCookies, resourceUpdates, runtimes, windows })
  coreSockets.connect({ core })
  const runtimeRepair = wireRuntimeRepair(client, { core, resourceUpdates, runtimes })
  runtimes.answerCard(runtimeRepair.repair)
  const componentCheck = wireComponentCheck(client, { core, resourceUpdates })
  return { componentCheck, core, embeddedBrowser, runtimeRepair, runtimes }
}

/** What the workspace gets from the desktop. */
function wirePowers(
  client: Client,
  { coreSockets, loginCookies, notices, windows }: Shell,
  { core, embeddedBrowser }: Agent,
) {
  const { documentOpen, externalOpen, launches } = client
  const loginImport = wireLoginImport(client, { loginCookies, windows })
  const floatingBall = wireFloatingBall(client, { notices, windows })
  const documents = wireDocuments(client, { coreSockets, embeddedBrowser, windows })
  wireEditorService(client, { documents })
  documentOpen.connect(client, { documents, windows })
  const cloudEdits = wireCloudEdits(client, { documents, windows })
  const binding = wireBinding(client, { core, documents, floatingBall, loginCookies, windows })
  launches.deliveries.connect(client, { windows })
  launches.imageEdit.connect(client, { windows })
  windows.onOpened(externalOpen.attachWindow)
  const fileDrop = wireFileDrop(client, { floatingBall, windows })
  const botHelper = wireBotHelper(client)
  const commands = [
    wireSystemEntries({ windows }).commands,
    botHelper.commands,
    wireLanBox(client, { core, coreSockets }).commands,
    loginImport.commands,
    binding.commands,
    floatingBall.commands,
  ]
  return { binding, botHelper, cloudEdits, commands, documents, fileDrop, floatingBall }
}

function answerPages(
  client: Client,
  { notices, windows }: Shell,
  { componentCheck, core, runtimeRepair }: Agent,
  powers: Powers,
  appUpdate: AppUpdate,
) {
  const endSpan = client.timeline.markSpan('桥接注册')
  const bridge = wireBridge(client, {
    commands: [
      windows.commands,
      notices.commands,
      core.commands(runtimeRepair.retryRuntimeOrLifecycle),
      ...powers.commands,
      appUpdate.serve({ componentCheck, windows }),
      startOnBootCommands(client.startOnBoot),
    ],
  })
  endSpan()
  return bridge
}

/** From here on every request of the workspace passes through the client. */
function routeRequests(
  client: Client,
  { coreSockets, firstPage, windows }: Shell,
  { cloudEdits, documents }: Powers,
) {
  const requestHooks = createRequestHooks(session.defaultSession.webRequest)
  const previews = wireLocalPreview(client, { documents, firstPage, requestHooks, windows })
  documents.connect({ cloudEdits, previews })
  windows.connect({ documents, previews })
  const interception = wireInterception(client, { coreSockets, previews, requestHooks })
  wirePageSockets(client, { coreSockets, requestHooks })
  return { interception, previews }
}

/** Names everybody who keeps something for an account. */
function endWithLogin(
  client: Client,
  { computerUse, coreSockets, loginCookies, notices, windows }: Shell,
  { embeddedBrowser }: Agent,
  { binding, botHelper, documents, floatingBall }: Powers,
  { firstMessages, interception, previews }: Pages,
) {
  const list = listWhatEndsWithLogin(client, {
    binding,
    botHelper,
    computerUse,
    coreSockets,
    documents,
    embeddedBrowser,
    firstMessages,
    floatingBall,
    interception,
    notices,
    previews,
    windows,
  })
  loginCookies.endWithLogin(list)
}

/** Opens the main window, or leaves that to the first preparation of the runtimes. */
async function show(client: Client, { firstPage, notices, windows }: Shell, { runtimes }: Agent) {
  const { launches } = client
  const isFirstPreparation = runtimes.check()
  const firstUrl = await firstPage.choose()
  // A document of the start may need another first page.
  await goOnWithout('documents', client.documentOpen.flushBatch())
  if (client.quit.isQuitting()) return

  windows.setFirstPage(firstUrl)
  if (!isFirstPreparation) windows.open()
  const showMainWindow = () => windows.bringForward('[main] show-main-window')
  launches.focusWith(showMainWindow)
  launches.externalLogin.showOwedPrompt()
  app.on('activate', () => {
    logWindow('[main] app activate', windows.current())
    showMainWindow()
    notices.clearAttention()
  })
}

/** Starts the rest while the first page waits for the network. */
async function startBesidePage(
  client: Client,
  { windows }: Shell,
  { core, embeddedBrowser, runtimeRepair }: Agent,
  { fileDrop, floatingBall }: Powers,
) {
  const { launches, quit } = client
  const ballStart = floatingBall.start() // before any page can send the account's context
  await nextTurn() // the page's own request goes first
  if (quit.isQuitting()) return

  const { wirePets }: typeof import('./floating/pets') = require('./floating/pets')
  wirePets(client, { floatingBall, windows })
  core.start(runtimeRepair.repairAfterStartup)
  embeddedBrowser.startEndpoint()
  void goOnWithout('file drop', fileDrop?.start())
  if (!(await ballStart) || quit.isQuitting()) return
  wireSmallWindow(client, { floatingBall, windows })
  launches.imageHandoff.connect({ floatingBall, windows })
}

/** The window opens whatever becomes of it. */
async function goOnWithout(what: string, work: Promise<unknown> | undefined) {
  await work?.catch(error => console.error(`[startup] no ${what}: ${errorMessage(error)}`))
}
