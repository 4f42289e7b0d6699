/** The window that shows the traffic with the local core. Nothing of it loads until its keys are pressed. */
import electron, { app, net } from 'electron'
import { errorMessage } from '../src/lib/coded-error'
import { lazy } from '../src/lib/lazy'
import type { AccountApi } from '../src/startup/first-page/account-api'
import type { Needs } from './bootstrap'
import type { CoreSockets } from './core-sockets'

type AccessModule = typeof import('../src/core/ws-inspector/access')
type WindowModule = typeof import('../src/core/ws-inspector/window')
type CloudConfigModule = typeof import('../src/foundation/cloud-config')

export interface InspectorOptions extends Needs<'handlers' | 'resolvePath'> {
  api: Pick<AccountApi, 'fetchUid'>
  coreSockets: CoreSockets
}

/** Returns the request to open it, which decides itself who may. */
export function wireInspector({ api, coreSockets, handlers, resolvePath }: InspectorOptions) {
  // `coreSockets.traffic()` is asked for when the window service is first made. Later openings use
  // the same service and therefore the same store.
  const inspector = lazy(() => {
    const { createInspectorWindow }: WindowModule = require('../src/core/ws-inspector/window')
    return createInspectorWindow({ electron, handlers, resolvePath, store: coreSockets.traffic() })
  })

  // Each request goes through the access module again, so a decision is not kept here. A rejection
  // is logged and swallowed: the caller gets a promise that resolves to undefined.
  return () => {
    const { requestOpenInspector }: AccessModule = require('../src/core/ws-inspector/access')
    return requestOpenInspector({
      isPackaged: app.isPackaged,
      loadPolicy,
      resolveUid: api.fetchUid,
      // The window module is loaded inside this callback, so a request that never calls it costs
      // no more than the access module.
      openInspector: () => inspector().openInspector(),
    }).catch(error => console.error(`[ws-inspector] open failed: ${errorMessage(error)}`))
  }
}

/**
 * Builds a new config for each call and asks it for the inspector's allowlist alone. The empty
 * share entries fill in options that this use has no content for.
 */
function loadPolicy() {
  const { createCloudConfig }: CloudConfigModule = require('../src/foundation/cloud-config')
  const noShareEntries = { shareEntries: [], getSharePrompt: () => '' }
  const config = createCloudConfig({
    fetch: net.fetch,
    version: app.getVersion(),
    ...noShareEntries,
  })
  return config.resolveWsInspectorAllowlist()
}
