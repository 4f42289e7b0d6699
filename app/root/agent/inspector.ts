/** The window that shows the traffic with the local core. Nothing of it loads until its keys are pressed. */

import electron, { app } from 'electron'
import { errorMessage } from '../../src/lib/coded-error'
import { lazy } from '../../src/lib/lazy'
import type { AccountApi } from '../../src/startup/first-page/account-api'
import type { Needs } from '../bootstrap'
import { cloudConfig } from '../cloud-config'
import type { CoreSockets } from './core-sockets'

type AccessModule = typeof import('../../src/core/ws-inspector/access')
type WindowModule = typeof import('../../src/core/ws-inspector/window')

interface Neighbours {
  coreSockets: CoreSockets
  firstPage: { api: Pick<AccountApi, 'fetchUid'> }
}

/** Returns the request to open it, which decides itself who may. */
export function wireInspector(
  { handlers, resolvePath }: Needs<'handlers' | 'resolvePath'>,
  { coreSockets, firstPage }: Neighbours,
) {
  const inspector = lazy(() => {
    const { createInspectorWindow }: WindowModule = require('../../src/core/ws-inspector/window')
    return createInspectorWindow({ electron, handlers, resolvePath, store: coreSockets.traffic() })
  })

  return () => {
    const { requestOpenInspector }: AccessModule = require('../../src/core/ws-inspector/access')
    return requestOpenInspector({
      isPackaged: app.isPackaged,
      loadPolicy,
      resolveUid: firstPage.api.fetchUid,
      openInspector: () => inspector().openInspector(),
    }).catch(error => console.error(`[ws-inspector] open failed: ${errorMessage(error)}`))
  }
}

function loadPolicy() {
  return cloudConfig().resolveWsInspectorAllowlist()
}
