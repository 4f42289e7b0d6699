/**
 * Builds the client once, in order: what every process needs while its script loads, then the decision who runs here,
 * then the desktop. Only this folder knows every subsystem; each gets from here what it needs.
 */
import path from 'node:path'
import { app, net, protocol } from 'electron'
import { APPLICATION_ID, type ResolvePath } from '../src/foundation/application'
import { resolveOrvodeskStateDir } from '../src/foundation/core/core-paths'
import {
  configureDevRuntimeOptions,
  configureDevUserData,
  resolveDevDockIcon,
} from '../src/foundation/developer-options'
import { configureLogging } from '../src/foundation/logging'
import { startInstallerSlsReplay } from '../src/foundation/telemetry/installer-replay'
import { createSls, type Sls } from '../src/foundation/telemetry/sls'
import { errorMessage } from '../src/lib/coded-error'
import { readGpuDisabled } from '../src/startup/recovery/gpu-policy'
import { type BootstrapOptions, bootstrap } from './bootstrap'
import { openDesktop } from './desktop'
import { endAfterReport, installExceptionPolicy } from './exceptions'
import { takeInstanceLock } from './instance'

/** Chromium accepts privileged schemes only once, before Electron is ready. */
const PRIVILEGED_SCHEMES = [
  {
    scheme: 'orvo-video',
    privileges: { standard: true, secure: true, supportFetchAPI: true, stream: true },
  },
]

export function startClient(resolvePath: ResolvePath) {
  protocol.registerSchemesAsPrivileged(PRIVILEGED_SCHEMES)
  const dockIcon = applyDeveloperOptions()
  configureLogging({ app })
  const sls = startTelemetry()
  introduceToSystem()
  installExceptionPolicy({ sls, exit: code => app.exit(code) })
  const gpuStateFile = path.join(app.getPath('userData'), 'gpu-state.json')
  if (readGpuDisabled(gpuStateFile)) app.disableHardwareAcceleration()

  if (takeInstanceLock(sls)) startDesktop({ sls, dockIcon, gpuStateFile, resolvePath })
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
  void sls.flushPendingWhenReady()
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
function startDesktop(options: BootstrapOptions) {
  bootstrap(options)
    .then(client => app.whenReady().then(() => openDesktop(client)))
    .catch((error: unknown) => {
      console.error(`[main] bootstrap failed: ${(error as Error | null)?.stack ?? error}`)
      endAfterReport({ sls: options.sls, exit: code => app.exit(code) })
    })
}
