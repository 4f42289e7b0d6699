/**
 * What happens once Electron is ready, in this order. The main window finds all that its pages need. What the user sees
 * later than the window starts after it.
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
import { type DocumentsOptions, wireDocuments } from './documents/documents'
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
import { type WindowsOptions, wireWindows } from './shell/windows'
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

export async function openDesktop(client: Client) {
  const appUpdate = await settleIn(client)
  if (!appUpdate) return

  // The functions reach services of a later phase, and are first called when those exist.
  const shell: Shell = wireShell(client, {
    localPreviewService: { handleFrameNavigation: event => previews.handleFrameNavigation(event) },
    mayHoldDrafts: () =>
      client.documentOpen.hasDocuments() ||
      client.launches.imageEdit.hasImages() ||
      powers.documents.drafts.mayBeUnsaved(),
    isCoreVerified: () => agent.core.isVerified(),
  })
  const agent: Agent = wireAgent(client, shell)
  const powers: Powers = wirePowers(client, shell, agent, {
    findLocalFile: (resourceId, owner) => previews.service().getOwnedEntry(resourceId, owner),
    cancelLocalOpen: (owner, requestId) => previews.cancelOpen(owner, requestId),
    getVideoAuthorizationScope: origin => previews.getVideoAuthorizationScope(origin),
  })
  const bridge = answerPages(client, shell, agent, powers, appUpdate)
  const { interception, previews } = routeRequests(client, shell, powers)
  shell.loginCookies.endWithLogin(
    listWhatEndsWithLogin({
      client,
      interception,
      previews,
      ...bridge,
      ...shell,
      ...agent,
      ...powers,
    }),
  )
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
function wireShell(
  client: Client,
  {
    isCoreVerified,
    ...later
  }: Pick<WindowsOptions, 'localPreviewService' | 'mayHoldDrafts'> & {
    isCoreVerified: () => boolean
  },
) {
  const firstPage = wireFirstPage(client)
  const coreSockets = wireCoreSockets(isCoreVerified)
  const windows = wireWindows({
    ...client,
    ...later,
    takePendingUrl: client.documentOpen.takePendingUrl,
    onReloaderSettled: client.launches.deliveries.settleProvisionalAcknowledgements,
    requestOpenInspector: wireInspector({ ...client, api: firstPage.api, coreSockets }),
  })
  const computerUse = wireComputerUse({ ...client, getMainWindow: windows.main })
  const notices = wireNotices({ ...client, computerUse, windows })
  const loginCookies = wireLoginCookies({ ...client, coreSockets })
  return { computerUse, coreSockets, firstPage, loginCookies, notices, windows }
}

/** The local core, with its runtimes and its browser. */
function wireAgent(client: Client, { computerUse, loginCookies, windows }: Shell) {
  const resourceUpdates = wireResourceUpdates(client)
  const embeddedBrowser = wireEmbeddedBrowser({ ...client, loginCookies, windows })
  const runtimes = wireRuntimes({
    ...client,
    onComplete: embeddedBrowser.startRecorder,
    pendingUpdates: resourceUpdates.pendingUpdates,
    windows,
  })
  const core = wireCore({
    ...client,
    runtimePreparer: runtimes.preparer,
    updateCoordinator: resourceUpdates.updateCoordinator,
    ensureCookieBridge: loginCookies.ensureCookieBridge,
    onGone: () => void computerUse?.endLease(), // its agents have ended with it
    windows,
  })
  const { showProgress } = runtimes
  const runtimeRepair = wireRuntimeRepair({ ...client, core, resourceUpdates, showProgress })
  runtimes.answerCard(runtimeRepair.repair)
  const componentCheck = wireComponentCheck({ ...client, core, resourceUpdates })
  return { componentCheck, core, embeddedBrowser, runtimeRepair, runtimes }
}

/** What the workspace gets from the desktop. */
function wirePowers(
  client: Client,
  { coreSockets, loginCookies, notices, windows }: Shell,
  { core, embeddedBrowser }: Agent,
  later: Pick<DocumentsOptions, 'cancelLocalOpen' | 'findLocalFile' | 'getVideoAuthorizationScope'>,
) {
  const needs = { ...client, loginCookies, windows }
  const loginImport = wireLoginImport(needs)
  const floatingBall = wireFloatingBall({
    ...needs,
    isQuitAllowed: client.quit.isQuitting,
    presenter: notices.presenter,
  })
  const documents = wireDocuments({
    ...needs,
    ...later,
    coreSockets,
    setBrowserNotification: embeddedBrowser.setNotification,
  })
  wireEditorService({ ...client, documents })
  const { documentOpen } = client
  documentOpen.connect({ ...needs, office: documents.manager })
  const cloudEdits = wireCloudEdits({ ...needs, office: documents.manager })
  documents.connect({ ...cloudEdits, hasResource: documentOpen.hasResource })
  const binding = wireBinding({
    ...needs,
    prepareReload: documents.drafts.prepareReload,
    clearWebContext: floatingBall.controller.clearContext,
    core,
  })
  client.launches.deliveries.connect(client.handlers, windows)
  client.launches.imageEdit.connect(client.handlers, windows)
  windows.onOpened(client.externalOpen.attachWindow)
  const fileDrop = wireFileDrop({ ...needs, floatingBall })
  const botHelper = wireBotHelper(needs)
  const commands = [
    wireSystemEntries(needs).commands,
    botHelper.commands,
    wireLanBox({ ...needs, coreSockets, getCoreStatus: () => core.lifecycle().getStatus() })
      .commands,
    loginImport.commands,
    binding.commands,
    floatingBall.commands,
  ]
  return { binding, botHelper, commands, documents, fileDrop, floatingBall }
}

function answerPages(
  client: Client,
  { notices, windows }: Shell,
  { componentCheck, core, runtimeRepair }: Agent,
  powers: Powers,
  appUpdate: AppUpdate,
) {
  const endSpan = client.timeline.markSpan('桥接注册')
  const bridge = wireBridge({
    ...client,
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
  { documents }: Powers,
) {
  const requestHooks = createRequestHooks(session.defaultSession.webRequest)
  const needs = { ...client, coreSockets, requestHooks }
  const previews = wireLocalPreview({
    ...needs,
    api: firstPage.api,
    documents,
    windows,
  })
  const interception = wireInterception({
    ...needs,
    localPreviewHandler: previews.handleRequest,
  })
  wirePageSockets(needs)
  return { interception, previews }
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

/** What the user sees later than the window starts while the first page waits for the network. */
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
  wirePets({ ...client, floatingBall, windows })
  core.start(runtimeRepair.repairAfterStartup)
  embeddedBrowser.startEndpoint()
  void goOnWithout('file drop', fileDrop?.start())
  if (!(await ballStart) || quit.isQuitting()) return
  wireSmallWindow({ ...client, floatingBall, windows })
  launches.imageHandoff.connect({ floatingBall, windows })
}

/** The window opens whatever becomes of it. */
async function goOnWithout(what: string, work: Promise<unknown> | undefined) {
  await work?.catch(error => console.error(`[startup] no ${what}: ${errorMessage(error)}`))
}
