/**
 * What happens once Electron is ready, in this order. When the main window opens, all that its pages need is there. The
 * rest, such as the core and the floating ball, starts after it.
 */
import { setImmediate as nextTurn } from 'node:timers/promises'
import { app, session } from 'electron'
import { createRequestHooks } from '../src/interception/request-hooks'
import { steadyNow } from '../src/lib/clock'
import { errorMessage } from '../src/lib/coded-error'
import type { NotificationPresenter } from '../src/notify/notification-presenter'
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
import { type CloudEdits, wireCloudEdits } from './documents/cloud-edits'
import { answerDocumentRequests } from './documents/document-requests'
import { wireDocuments } from './documents/documents'
import { wireEditorService } from './documents/editor-service'
import { type LocalPreviews, wireLocalPreview } from './documents/local-preview'
import { wireFileDrop } from './floating/file-drop'
import { wireFloatingBall } from './floating/floating-ball'
import { wireImageHandoff } from './floating/image-handoff'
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
type Connections = ReturnType<typeof wireConnections>
type Files = ReturnType<typeof wireFiles>
type Shell = ReturnType<typeof wireShell>
type Agent = ReturnType<typeof wireAgent>
type Powers = ReturnType<typeof wirePowers>
type Interception = ReturnType<typeof routeRequests>
type FirstMessages = ReturnType<typeof answerPages>['firstMessages']

export async function openDesktop(client: Client) {
  const appUpdate = await settleIn(client)
  if (!appUpdate) return

  // All is wired in one step, so that no page or event finds half of it. The core and its sockets need each other: its
  // start opens them, and they first ask it whether the program on its port is the real one.
  const connections = wireConnections(client, {
    isCoreVerified: () => agent.core.isVerified(),
    getPresenter: () => shell.notices.presenter,
  })
  const files = wireFiles(client, connections)
  const shell: Shell = wireShell(client, connections, files)
  const agent: Agent = wireAgent(client, connections, shell)
  const powers = wirePowers(client, connections, files, shell, agent)
  const { firstMessages } = answerPages(client, shell, agent, powers, appUpdate)
  const interception = routeRequests(client, connections, files)
  endWithLogin(client, connections, files, shell, powers, { firstMessages, interception })
  await show(client, connections, shell, agent)
  if (!client.quit.isQuitting()) await startBesidePage(client, connections, shell, agent, powers)
}

/** Returns nothing when an update that was left waiting takes over instead. */
async function settleIn(client: Client): Promise<AppUpdate | undefined> {
  const { loopMonitor, statistic, timeline } = client
  const sinceStart = () => steadyNow() - client.bootstrapStartedAt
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

/** The ways to the account service, the core and the web, with the login that everything else follows. */
function wireConnections(
  client: Client,
  {
    isCoreVerified,
    getPresenter,
  }: { isCoreVerified: () => boolean; getPresenter: () => NotificationPresenter },
) {
  const firstPage = wireFirstPage(client)
  const coreSockets = wireCoreSockets({ isCoreVerified })
  const loginCookies = wireLoginCookies(client, { coreSockets })
  const embeddedBrowser = wireEmbeddedBrowser(client, { getPresenter, loginCookies })
  const requestHooks = createRequestHooks(session.defaultSession.webRequest)
  return { coreSockets, embeddedBrowser, firstPage, loginCookies, requestHooks }
}

/** What pages open of the user's files. These three need each other, so the documents reach the other two later. */
function wireFiles(
  client: Client,
  { coreSockets, embeddedBrowser, firstPage, requestHooks }: Connections,
) {
  const documents = wireDocuments(client, {
    coreSockets,
    embeddedBrowser,
    getCloudEdits: () => cloudEdits,
    getPreviews: () => previews,
  })
  const cloudEdits: CloudEdits = wireCloudEdits(client, { documents })
  const previews: LocalPreviews = wireLocalPreview(client, { documents, firstPage, requestHooks })
  answerDocumentRequests(client, { documents })
  wireEditorService(client, { documents })
  return { documents, previews }
}

/** The windows and the tray. */
function wireShell(
  client: Client,
  { coreSockets, firstPage }: Connections,
  { documents, previews }: Files,
) {
  const requestOpenInspector = wireInspector(client, { coreSockets, firstPage })
  const windows = wireWindows(client, { documents, previews, requestOpenInspector })
  const computerUse = wireComputerUse(client, { windows })
  const notices = wireNotices(client, { computerUse, windows })
  return { computerUse, notices, windows }
}

/** The local core, with its runtimes. */
function wireAgent(
  client: Client,
  { embeddedBrowser, loginCookies }: Connections,
  { computerUse, windows }: Shell,
) {
  const resourceUpdates = wireResourceUpdates(client)
  const runtimes = wireRuntimes(client, { embeddedBrowser, resourceUpdates, windows })
  const core = wireCore(client, { computerUse, loginCookies, resourceUpdates, runtimes, windows })
  const runtimeRepair = wireRuntimeRepair(client, { core, resourceUpdates, runtimes })
  runtimes.answerCard(runtimeRepair.repair)
  const componentCheck = wireComponentCheck(client, { core, resourceUpdates })
  return { componentCheck, core, runtimeRepair, runtimes }
}

/** What the workspace gets from the desktop. */
function wirePowers(
  client: Client,
  { coreSockets, loginCookies }: Connections,
  { documents }: Files,
  { notices, windows }: Shell,
  { core }: Agent,
) {
  const loginImport = wireLoginImport(client, { loginCookies, windows })
  const floatingBall = wireFloatingBall(client, { notices, windows })
  const binding = wireBinding(client, { core, documents, floatingBall, loginCookies, windows })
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
  return { binding, botHelper, commands, fileDrop, floatingBall }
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
  { coreSockets, loginCookies, requestHooks }: Connections,
  { previews }: Files,
) {
  const interception = wireInterception(client, {
    coreSockets,
    loginCookies,
    previews,
    requestHooks,
  })
  wirePageSockets(client, { coreSockets, requestHooks })
  return interception
}

/** Names everybody who keeps something for an account. */
function endWithLogin(
  client: Client,
  { coreSockets, embeddedBrowser, loginCookies }: Connections,
  { documents, previews }: Files,
  { computerUse, notices, windows }: Shell,
  { binding, botHelper, floatingBall }: Powers,
  { firstMessages, interception }: { firstMessages: FirstMessages; interception: Interception },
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
async function show(
  client: Client,
  { firstPage }: Connections,
  { notices, windows }: Shell,
  { runtimes }: Agent,
) {
  const isFirstPreparation = runtimes.check()
  const showMainWindow = () => windows.bringForward('[main] show-main-window')
  // Before the first page is chosen: a start in the background shows no card that would tell the user to wait.
  client.mainWindow.bringForwardWith(showMainWindow)
  app.on('activate', () => {
    logWindow('[main] app activate', windows.current())
    showMainWindow()
    notices.clearAttention()
  })

  const firstUrl = await firstPage.choose(isFirstPreparation)
  // A document of the start may need another first page.
  await goOnWithout('documents', client.documentOpen.flushBatch())
  if (client.quit.isQuitting()) return

  windows.setFirstPage(firstUrl)
  if (!isFirstPreparation) windows.open()
  client.launches.externalLogin.showOwedPrompt()
}

/** Starts the rest while the first page waits for the network. */
async function startBesidePage(
  client: Client,
  { embeddedBrowser }: Connections,
  { windows }: Shell,
  { core, runtimeRepair }: Agent,
  { fileDrop, floatingBall }: Powers,
) {
  const { quit } = client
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
  wireImageHandoff(client, { floatingBall, windows })
}

/** The window opens whatever becomes of it. */
async function goOnWithout(what: string, work: Promise<unknown> | undefined) {
  await work?.catch(error => console.error(`[startup] no ${what}: ${errorMessage(error)}`))
}
