/** The installer's command with its services, each loaded when it is needed: most of its time is loading. */
import { runDeviceIdentityInit } from '../src/launch/cli/device-identity-init'

/**
 * The returned number is whatever `runDeviceIdentityInit` gives. Even `electron` is required
 * inside the callbacks, so a path that calls neither of them loads none of these modules.
 */
export function initDeviceIdentity(): number {
  return runDeviceIdentityInit({
    configureLogging() {
      const { app } = require('electron') as typeof import('electron')
      const logging =
        require('../src/foundation/logging') as typeof import('../src/foundation/logging')
      logging.configureLogging({ app })
    },
    // Hands over the function `ensureDeviceId` itself without calling it. It leaves its object
    // here, so it must keep working without `this`.
    loadEnsureDeviceId() {
      const { app } = require('electron') as typeof import('electron')
      const { createCredential } =
        require('../src/foundation/identity/credential') as typeof import('../src/foundation/identity/credential')
      const { createDeviceIdentity } =
        require('../src/foundation/identity/device-identity') as typeof import('../src/foundation/identity/device-identity')
      const credential = createCredential({ packaged: app.isPackaged })
      return createDeviceIdentity({ credential }).ensureDeviceId
    },
  })
}
