/** Computer use: the endpoint for the core opens at the start; the broker, the driver and the preview load when first used. */
import path from 'node:path'
import electron, { app, powerMonitor, systemPreferences } from 'electron'
import { createComputerUseHost } from '../../src/computer-use/computer-use-host'
import { resolveCoreBinaries, resolveOrvodeskStateDir } from '../../src/foundation/core/core-paths'
import { errorMessage } from '../../src/lib/coded-error'
import { keepTrying } from '../../src/lib/keep-trying'
import type { Needs } from '../bootstrap'
import { readAccountKey } from '../documents/account-key'
import type { Windows } from '../shell/windows'

type ClientNeeds = Needs<'handlers' | 'releases' | 'resolvePath' | 'sls'>

interface Neighbours {
  windows: Pick<Windows, 'main'>
}

/** Undefined for a client without a core. */
export function wireComputerUse(client: ClientNeeds, { windows }: Neighbours) {
  const core = resolveCoreBinaries()
  if (!core) return
  const host = createComputerUseHost({
    stateDir: resolveOrvodeskStateDir(),
    loadBroker: isPaused => loadBroker(client, { windows }, core.bundleRoot, isPaused),
  })
  const start = keepTrying(host.start, () =>
    console.error('[computer-use] CUA_BROKER_START_FAILED'),
  )
  client.releases.add('computer use', () => {
    start.stop()
    return host.stop()
  })
  const follow = (isLocked: boolean) => () => host.setScreenLocked(isLocked).catch(logFailedEnd)
  powerMonitor.on('lock-screen', follow(true)).on('unlock-screen', follow(false))
  // On a Mac another user's desktop can come up without a lock.
  powerMonitor.on('user-did-resign-active', follow(true))
  powerMonitor.on('user-did-become-active', follow(false))
  return { ...host, endLease: () => host.endLease().catch(logFailedEnd) }
}

function logFailedEnd(error: unknown) {
  console.error(`[computer-use] lease ended with an error: ${errorMessage(error)}`)
}

function loadBroker(
  { handlers, resolvePath, sls }: ClientNeeds,
  { windows }: Neighbours,
  bundleRoot: string,
  isPaused: () => boolean,
) {
  const parts: typeof import('../../src/computer-use/parts') = require('../../src/computer-use/parts')
  const target = `${process.platform}-${process.arch}`
  const binaryPath = path.join(bundleRoot, target, 'desktop-driver', parts.driverFileName(target))
  const onDiagnostic = (record: object) => parts.reportComputerUseDiagnostic(sls, record)
  const loadSdk = () => parts.loadComputerUseSdk(binaryPath, 'index')
  return parts.createComputerUseBroker({
    stateDir: resolveOrvodeskStateDir(),
    binaryPath,
    isPaused,
    // The events come only with a change, and the client may have started behind a locked screen.
    isAttended: async () =>
      powerMonitor.getSystemIdleState(1) !== 'locked' && !!(await readAccountKey()),
    onDiagnostic,
    ensurePermissions:
      process.platform === 'darwin'
        ? parts.createMacPermissionGate({ app, systemPreferences, loadSdk })
        : undefined,
    previewFactory: sources =>
      parts.createComputerUseWindowPreview({
        electron,
        getMainWindow: windows.main,
        handlers,
        onDiagnostic,
        resolvePath,
        sources,
      }),
  })
}
