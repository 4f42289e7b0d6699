/** The process that the installer starts to deploy the runtimes: no lock, no window, no core. */
import fs from 'node:fs'
import path from 'node:path'
import { app } from 'electron'
import { resolveCoreBinaries } from '../../src/foundation/core/core-paths'
import { runPrewarmRole } from '../../src/runtimes/preparation/prewarm'
import type { LoadTimeServices } from '../load-time'

type IdentityModule = typeof import('../../src/launch/cli/device-identity-init')
type ReceiptModule = typeof import('../../src/launch/cli/install-identity-receipt')
type StoreModule = typeof import('../../src/runtimes/updates/pending-store')
type ManagerModule = typeof import('../../src/runtimes/preparation/resource-manager')

/** Modules load inside the role, where a damaged package ends in an exit code like any failure. */
export async function startPrewarm({ identity, sls }: Pick<LoadTimeServices, 'identity' | 'sls'>) {
  useOwnSessionFolder()
  const code = await runPrewarmRole({
    whenReady: () => app.whenReady(),
    resolveBinaries: resolveCoreBinaries,
    slsLog: sls.log,

    prepareInstallIdentity(log) {
      const step: IdentityModule = require('../../src/launch/cli/device-identity-init')
      const receipt: ReceiptModule = require('../../src/launch/cli/install-identity-receipt')
      const initialize = () =>
        step.runDeviceIdentityInit({
          configureLogging() {},
          loadEnsureDeviceId: () => identity.ensureDeviceId,
          log,
        })
      receipt.prepareInstallIdentity({ initialize, log })
    },

    createResourceManager(options) {
      const manager: ManagerModule = require('../../src/runtimes/preparation/resource-manager')
      const store: StoreModule = require('../../src/runtimes/updates/pending-store')
      const pendingUpdates = store.createPendingStore({ sls })
      return manager.createBundledResourceManager({ ...pendingUpdates, ...options })
    },
  })
  app.exit(code)
}

/** Chromium locks a session's files: a client that is opened meanwhile could not read its cookies. */
function useOwnSessionFolder() {
  try {
    const folder = path.join(app.getPath('userData'), 'prewarm-session')
    fs.mkdirSync(folder, { recursive: true })
    app.setPath('sessionData', folder)
  } catch {
    // The runtimes are deployed all the same.
  }
}
