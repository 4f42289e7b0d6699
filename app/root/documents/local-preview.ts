/** Previews of local files. Their gate stands before any page loads; the rest is loaded by its first use. */
import { BrowserWindow, dialog } from 'electron'
import { createCallerChecks } from '../../src/bridge/frame-owner'
import { parseElecPreviewOrigin } from '../../src/bridge/workspace-pages'
import type { Forwarder } from '../../src/interception/forwarder'
import type { RequestHooks } from '../../src/interception/request-hooks'
import { lazy } from '../../src/lib/lazy'
import type { Sender } from '../../src/lib/message-handlers'
import type { FrameNavigation } from '../../src/local-preview/frames/navigation-policy'
import { answerPreviewMessages } from '../../src/local-preview/page/preview-messages'
import { FRAME_GATE_URLS } from '../../src/local-preview/preview-urls'
import type { AccountApi } from '../../src/startup/first-page/account-api'
import { answerRepairMessages } from '../../src/video-workspace/agent/repair-messages'
import type { Needs } from '../bootstrap'
import { readAccountKey } from './account-key'
import { getCloudAccountHash } from './cloud-edits'
import type { Documents } from './documents'

type AuthorizerModule = typeof import('../../src/local-preview/attestation/authorizer')
type OpenerModule = typeof import('../../src/local-preview/page/preview-opener')
type OpensModule = typeof import('../../src/local-preview/page/page-opens')
type RequestsModule = typeof import('../../src/documents/office-preview/open-requests')
type ServiceModule = typeof import('../../src/local-preview/preview-service')

/**
 * Five seconds, handed to the device request as its limit.
 */
const DEVICE_LIST_LIMIT_MS = 5000

interface Neighbours {
  documents: Pick<Documents, 'closeViews' | 'drafts' | 'videoAgents'>
  firstPage: { api: Pick<AccountApi, 'fetchMyDevicesDirect'> }
  requestHooks: RequestHooks
}

export type LocalPreviews = ReturnType<typeof wireLocalPreview>

/**
 * Page messages and the request gate are in place when this returns, while authorizer, service and
 * opens are made on demand. Opens need the service and the service needs the authorizer, so the
 * first open creates all three.
 */
export function wireLocalPreview(
  client: Needs<'grants' | 'handlers' | 'identity' | 'mainWindow' | 'releases'>,
  { documents, firstPage, requestHooks }: Neighbours,
) {
  const { grants, handlers, identity, mainWindow, releases } = client
  const { closeViews, drafts, videoAgents } = documents
  const { repairs } = videoAgents
  const log = (line: string) => console.log(`[local-preview] ${line}`)

  // Kept apart from the service so that page checks and video scopes can authorize without
  // creating it. All of them share this one authorizer, and with it one generation counter.
  const authorizer = lazy(() => {
    const module: AuthorizerModule = require('../../src/local-preview/attestation/authorizer')
    return module.createLocalPreviewAuthorizer({
      getDeviceIdSource: identity.getDeviceIdSource,
      getAuthContextHash: readAccountKey,
      fetchDevices: () => firstPage.api.fetchMyDevicesDirect(DEVICE_LIST_LIMIT_MS, log),
      log,
    })
  })
  const service = lazy(() => {
    const module: ServiceModule = require('../../src/local-preview/preview-service')
    const previews = module.createLocalPreviewService({ authorizer: authorizer() })
    releases.add('local preview', previews.dispose)
    return previews
  })

  const callers = createCallerChecks({ windows: BrowserWindow, getMainWindow: mainWindow.current })
  // `authorizer()` is called per event, not during wiring; the first check of a page is what loads
  // it.
  const authenticate = (sender: Sender) =>
    callers.authenticateLocalPreviewEvent(sender, authorizer())
  // The same `authenticate` goes to the page opens and to the preview opener, so both judge a
  // sender by one rule.
  const opens = lazy(() => {
    const opener: OpenerModule = require('../../src/local-preview/page/preview-opener')
    const module: OpensModule = require('../../src/local-preview/page/page-opens')
    const requests: RequestsModule = require('../../src/documents/office-preview/open-requests')
    return module.createPageOpens({
      authenticate,
      openPreview: opener.createPreviewOpener({
        service: service(),
        grants,
        authenticate,
        dialog,
        // The account is noted before the repair is bound, but its result is not awaited: `void`
        // marks that on purpose, and binding starts straight away.
        bindVideoRepair(project) {
          void drafts.noteAccount()
          return repairs().bind(project)
        },
      }),
      requests: requests.createOfficeOpenRequests(),
    })
  })
  const inspect = callers.inspectLocalPreviewEvent
  // Takes `service` and `opens` as functions, so registering the handlers creates neither.
  answerPreviewMessages({ handlers, inspect, authenticate, service, opens, closeViews })
  answerRepairMessages({ handlers, inspect, authenticate, repairs })

  // The answer is inverted: when the service authorizes a request, `cancel` is false and it
  // proceeds; otherwise it is cancelled. The first request to a gated URL creates the service, so
  // the gate has no unguarded time before loading.
  requestHooks.onBeforeRequest(FRAME_GATE_URLS, request => ({
    cancel: !service().authorizeBeforeRequest(request),
  }))

  const handleRequest: Forwarder = request => service().handleRequest(request)
  return {
    // Looks the entry up by resource and owner together, so a page has to ask in its own name.
    // Unlike `releaseAll`, it creates the service when there is none.
    findFile: (resourceId: string, owner: Sender) => service().getOwnedEntry(resourceId, owner),
    withdrawAuthorization: () => authorizer().invalidate(),
    releaseAll: () => service.ifMade()?.releaseAll(),
    // Opens that were never made have nothing running, so cancelling is then a no-op.
    cancelOpen(owner: Sender, requestId: unknown) {
      opens.ifMade()?.cancel(owner, requestId)
    },
    /** Names the account; null for a page that may not use this computer's files. */
    async getVideoAuthorizationScope(origin: string): Promise<string | null> {
      // An origin that does not name a device ends here with null, before the authorizer or the
      // cookies are asked.
      const device = parseElecPreviewOrigin(origin)
      if (!device) return null
      // Permission and account are read in two awaits, and the authorization may be renewed in
      // between. If the generation was 3 before and is 4 after, the pair may mix two states, so it
      // is dropped and read again. If it is 4 both times, the pair counts. A return is possible
      // only from a round without renewal.
      while (true) {
        const generation = authorizer().getGeneration()
        const isAllowed = await authorizer().authorize(device.vmId)
        const account = await getCloudAccountHash()
        const isRenewed = generation !== authorizer().getGeneration()
        // A refusal is final for this round and gives null; so does an allowed device without an
        // account, because `||` also replaces an empty hash.
        if (!isRenewed) return (isAllowed && account) || null
      }
    },
    handleRequest,
    // Without a service no preview has been opened, so frames pass without loading it. `as const`
    // keeps the literal type that the navigation policy works with.
    handleFrameNavigation: (navigation: FrameNavigation) =>
      service.ifMade()?.handleFrameNavigation(navigation) ?? ('pass' as const),
  }
}
