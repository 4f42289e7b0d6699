/**
 * Builds the client once, in order: what every process needs while its script loads, then the decision who runs here,
 * then the desktop. Only this folder knows every subsystem; each gets from here what it needs.
 */
import path from 'node:path'
import { app, dialog, ipcMain, net, protocol } from 'electron'
import type { StrictHost } from '../src/auth/strict-import/host'
import { createLocalFileGrantStore } from '../src/bridge/files/grant-store'
import { APPLICATION_ID, type ResolvePath } from '../src/foundation/application'
import { buildEnv } from '../src/foundation/build-env'
import { resolveOrvodeskStateDir } from '../src/foundation/core/core-paths'
import { createCredential } from '../src/foundation/identity/credential'
import { createDeviceIdentity } from '../src/foundation/identity/device-identity'
import { configureLogging } from '../src/foundation/logging'
import { startInstallerSlsReplay } from '../src/foundation/telemetry/installer-replay'
import { createSls, type Sls } from '../src/foundation/telemetry/sls'
import { resolveGatewayWsBase } from '../src/foundation/workspace-addresses'
import { describeRequestsInFlight } from '../src/interception/in-flight'
import { isPrewarmMode } from '../src/launch/cli/prewarm-intent'
import {
  configureDevRuntimeOptions,
  configureDevUserData,
  resolveDevDockIcon,
} from '../src/launch/developer-options'
import {
  isRefusedLaunch,
  needsRunningClient,
  readLaunch,
  wantsMainWindow,
} from '../src/launch/launch'
import { errorMessage } from '../src/lib/coded-error'
import { createMessageHandlers } from '../src/lib/message-handlers'
import { quietly } from '../src/lib/quietly'
import { readGpuDisabled } from '../src/startup/recovery/gpu-policy'
import { createMainWindowSlot } from '../src/window/main-window-slot'
import { createMessageBoxes } from '../src/window/message-boxes'
import { createVisibilityWish } from '../src/window/visibility-wish'
import { wireDocumentOpen } from './documents/document-open'
import { endProcess } from './end-process'
import { endAfterReport, installExceptionPolicy } from './exceptions'
import { wireExternalOpen } from './launch/external-open'
import { logDesktopCliInvocation, takeInstanceLock } from './launch/instance'
import { type Launches, wireLaunches } from './launch/launches'
import type { LoadTimeServices } from './load-time'
import { wireQuit } from './quit'

/** Chromium accepts privileged schemes only once, before Electron is ready. */
const PRIVILEGED_SCHEMES = [
  {
    scheme: 'orvo-video',
    privileges: {
      standard: true,
      secure: true,
      supportFetchAPI: true,
      corsEnabled: true, // a film's page has an opaque origin, so its own files are foreign to it
      stream: true,
    },
  },
]

/**
 * With these Chromium features off, https pages may open a plain WebSocket to the core on this computer. A second
 * `disable-features` switch would replace the first, so there is only this list.
 */
const DISABLED_FEATURES = [
  'PrivateNetworkAccessSendPreflights',
  'BlockInsecurePrivateNetworkRequests',
  'LocalNetworkAccessChecks',
  'LocalNetworkAccessChecksWebSockets',
]

export function startClient(resolvePath: ResolvePath, strictHost?: StrictHost) {
  // Explorer starts the client in the folder of the opened document. Windows would keep that from being renamed or ejected.
  if (app.isPackaged && process.platform === 'win32')
    quietly(() => process.chdir(app.getPath('home')))
  protocol.registerSchemesAsPrivileged(PRIVILEGED_SCHEMES)
  const dockIcon = applyDeveloperOptions()
  const launch = readLaunch(strictHost ? [] : process.argv)
  const mainWindow = createMainWindowSlot()
  const quit = wireQuit({ mainWindow })
  const { releases } = quit
  const logFiles = configureLogging({ app })
  app.once('quit', logFiles.end) // Electron doesn't promise Node.js's own event
  strictHost?.onLoggingReady()
  const sls = startTelemetry()
  introduceToSystem()
  installExceptionPolicy({
    sls,
    exit: endProcess,
    writeLog: logFiles.writeNow,
    getRequestsInFlight: describeRequestsInFlight,
  })
  const gpuStateFile = path.join(app.getPath('userData'), 'gpu-state.json')
  if (readGpuDisabled(gpuStateFile)) app.disableHardwareAcceleration()
  // Here and not with the desktop: a process that only grants files may become the desktop after Electron is ready.
  app.commandLine.appendSwitch('disable-features', DISABLED_FEATURES.join())
  // Otherwise a frame of the workspace may share the process of another window that shows it. If that one is sandboxed, as
  // quick answers and voice are, Electron leaves out the frame's bridge script.
  app.commandLine.appendSwitch('enable-features', 'DisableProcessReuse')
  // Lets films and previewed pages be denied the focus, by their policies.
  app.commandLine.appendSwitch('enable-blink-features', 'BlockingFocusWithoutUserActivation')
  // On Windows a double click would also select the blank behind a word, and the word typed over it meet the next one.
  app.commandLine.appendSwitch('blink-settings', 'selectTrailingWhitespaceEnabled=false')

  const settingsFolder = path.join(resolveOrvodeskStateDir(), 'desktop')
  const identity = createIdentity()
  const grants = createGrants(settingsFolder)
  const handlers = createMessageHandlers(ipcMain)
  const messageBoxes = createMessageBoxes({ dialog })
  mainWindow.onOpened(messageBoxes.attachWindow)
  releases.add('message boxes', messageBoxes.dispose)
  const externalOpen = wireExternalOpen({ messageBoxes, releases })
  const visibility = createVisibilityWish(!strictHost && wantsMainWindow(launch))
  // These two need each other: launches bring documents, and those that no viewer takes are delivered as attachments.
  const documentOpen = wireDocumentOpen({
    onAttachmentsOpened: (...files) => launches.deliveries.onAttachmentsOpened(...files),
    externalOpen,
    mainWindow,
    releases,
  })
  const launches: Launches = wireLaunches({
    acceptDocuments: documentOpen.accept,
    externalOpen,
    getDeviceSn: identity.ensureDeviceId,
    grants,
    handlers,
    mainWindow,
    messageBoxes,
    quit,
    releases,
    sls,
    visibility,
    startDesktop: () =>
      startDesktop({
        dockIcon,
        documentOpen,
        externalOpen,
        gpuStateFile,
        grants,
        handlers,
        identity,
        isAttended: !strictHost,
        launches,
        logFiles,
        mainWindow,
        messageBoxes,
        quit,
        releases,
        resolvePath,
        settingsFolder,
        sls,
        visibility,
      }),
  })

  if (isRefusedLaunch(launch)) {
    logDesktopCliInvocation(sls, launch.argv, 'initial')
    return quit.leave()
  }
  // Without the lock: a user who opens the client during the installation must get a window.
  if (!launch.grant && isPrewarmMode(launch.argv)) {
    logDesktopCliInvocation(sls, launch.argv, 'initial')
    const { startPrewarm }: typeof import('./updates/prewarm') = require('./updates/prewarm')
    return void startPrewarm({ identity, sls })
  }
  if (!takeInstanceLock(strictHost)) return quit.leave()
  void sls.flushPendingWhenReady()
  if (!strictHost) logDesktopCliInvocation(sls, launch.argv, 'initial')
  if (needsRunningClient(launch)) return quit.leave()
  launches.serve(launch, strictHost?.session)
  const gateway = resolveGatewayWsBase()
  console.log(`[startup] environment=${buildEnv()} gateway=${gateway} packaged=${app.isPackaged}`)
}

function createIdentity() {
  const credential = createCredential({ packaged: app.isPackaged })
  return { ...createDeviceIdentity({ credential }), sealCredential: credential.sealCredential }
}

function createGrants(settingsFolder: string) {
  return createLocalFileGrantStore({
    settingsPath: path.join(settingsFolder, 'local-file-grants.json'),
    log: line => console.log(`[local-file-grants] ${line}`),
  })
}

/** Developer options move the profile and the state folder, so they are applied before anything that reads either. */
function applyDeveloperOptions() {
  try {
    configureDevUserData(app, process.argv)
    configureDevRuntimeOptions(process.argv, app.isPackaged)
    return resolveDevDockIcon(process.argv, app.isPackaged)
  } catch (error) {
    console.error(errorMessage(error))
    return process.exit(2)
  }
}

function startTelemetry(): Sls {
  const sls = createSls({ app, fetch: net.fetch })
  startInstallerSlsReplay({
    app,
    postRecord: sls.postRecord,
    stateDir: resolveOrvodeskStateDir(),
  })
  return sls
}

/** Windows shows notifications only under the id of the installed shortcut. */
function introduceToSystem() {
  if (process.platform === 'win32') {
    app.setAppUserModelId(APPLICATION_ID)
    console.log(`[notify] app user model id set ${APPLICATION_ID}`)
  }
  if (process.platform === 'darwin')
    console.log(`[notify] mac bundleName=${app.getName()} packaged=${app.isPackaged}`)
}

/** A failure here ends the client: it would otherwise live on without ever opening a window. */
function startDesktop(options: LoadTimeServices) {
  const { bootstrap }: typeof import('./bootstrap') = require('./bootstrap')
  const { openDesktop }: typeof import('./desktop') = require('./desktop')
  bootstrap(options)
    .then(async client => {
      await app.whenReady()
      if (client && !client.quit.isQuitting()) await openDesktop(client)
    })
    .catch((error: unknown) => {
      console.error(`[main] bootstrap failed: ${(error as Error | null)?.stack ?? error}`)
      endAfterReport({ sls: options.sls, exit: endProcess })
    })
}
