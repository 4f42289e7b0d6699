/** Native document views. Their requests are answered from the start; all behind them loads with the first one. */
import { app, BrowserWindow, dialog, WebContentsView } from 'electron'
import { createCallerChecks } from '../../src/bridge/frame-owner'
import type {
  DocumentSources,
  OfficePreviewManager,
} from '../../src/documents/office-preview/contracts'
import { createDraftGuards } from '../../src/documents/office-preview/page/draft-guards'
import type { PageOpenerOptions } from '../../src/documents/office-preview/page/page-opener'
import {
  answerViewMessages,
  type ViewMessageOptions,
} from '../../src/documents/office-preview/page/view-messages'
import { lazy } from '../../src/lib/lazy'
import type { GetAuthorizationScope } from '../../src/video-workspace/agent/edit-service'
import { makeView } from '../../src/window/view-layers'
import type { CoreSockets } from '../agent/core-sockets'
import type { Needs } from '../bootstrap'
import { type VideoAgents, wireVideoAgents } from './video-agents'

type AnalyticsModule = typeof import('../../src/documents/document-open/analytics')
type HostsModule = typeof import('../../src/documents/office-preview/module-hosts')
type ManagerModule = typeof import('../../src/documents/office-preview/manager/manager')
type OpenerModule = typeof import('../../src/documents/office-preview/page/page-opener')
type OverlaysModule = typeof import('./document-overlays')
type RequestsModule = typeof import('../../src/documents/office-preview/open-requests')
type RuntimeModule = typeof import('../../src/documents/office-preview/manager/office-runtime')
type TextModule = typeof import('../../src/documents/office-preview/text-editor/text-host')
type VideoModule = typeof import('./video-editors')

type ClientNeeds = Needs<
  'documentOpen' | 'grants' | 'handlers' | 'mainWindow' | 'quit' | 'releases' | 'resolvePath'
>

/**
 * The two getters are called at the time of use. Local previews take `closeViews`, `drafts` and
 * `videoAgents` from the result of `wireDocuments`, so they cannot exist before it returns.
 */
interface Neighbours {
  coreSockets: Pick<CoreSockets, 'open'>
  embeddedBrowser: { setNotification: ViewMessageOptions['setBrowserNotification'] }
  /** Pages get the files that they open as documents from these two, which are made later. */
  getCloudEdits: () => Omit<DocumentSources, 'hasResource'>
  getPreviews: () => {
    cancelOpen: PageOpenerOptions['cancelLocalOpen']
    findFile: PageOpenerOptions['findLocalFile']
    getVideoAuthorizationScope: GetAuthorizationScope
  }
}

export type Documents = ReturnType<typeof wireDocuments>

const log = (line: string) => console.log(`[office-preview] ${line}`)

/**
 * The parts refer to each other in a circle: the manager is loaded with the video agents, the
 * agents read previews from the manager, the opener notes accounts with the drafts, and the drafts
 * look at the manager. Functions that look their target up when called break the circle. None of
 * them may run while this function is still wiring, since the constants declared further down are
 * not set yet.
 */
export function wireDocuments(
  client: ClientNeeds,
  { coreSockets, embeddedBrowser, getCloudEdits, getPreviews }: Neighbours,
) {
  const { documentOpen, handlers, mainWindow, quit } = client

  // `readPreview` names `manager`, which is declared only below. `wireVideoAgents` must therefore
  // keep the function for later; calling it during wiring would throw a ReferenceError.
  const videoAgents = wireVideoAgents(client, {
    coreSockets,
    getAuthorizationScope: origin => getPreviews().getVideoAuthorizationScope(origin),
    readPreview: film => manager().readVideoPreview(film),
  })
  const manager = lazy(() => loadManager(client, videoAgents))
  // The first use of the opener also makes the manager, because both `manager` and `requests` need
  // the real object. Both get the same one, so requests and views stay in step.
  const opener = lazy(() => {
    const module: OpenerModule = require('../../src/documents/office-preview/page/page-opener')
    const requests: RequestsModule = require('../../src/documents/office-preview/open-requests')
    const analytics: AnalyticsModule = require('../../src/documents/document-open/analytics')
    return module.createPageOpener({
      manager: manager(),
      requests: requests.createOfficeOpenRequests(manager()),
      // The neighbours are fetched anew inside each function, not once when the opener is built,
      // so building it asks nothing of previews or cloud edits.
      cancelLocalOpen: (...open) => getPreviews().cancelOpen(...open),
      findLocalFile: (...file) => getPreviews().findFile(...file),
      findCloudCopy: (...copy) => getCloudEdits().findCloudCopy(...copy),
      createOutbox: analytics.createDocumentAnalytics,
      // `drafts` is declared below; this works because the opener is made by a use that comes
      // after wiring.
      noteAccount: () => drafts.noteAccount(),
    })
  })
  const checks = createCallerChecks({ windows: BrowserWindow, getMainWindow: mainWindow.current })
  // Registers the page messages at once but hands over `manager` and `opener` uncalled, so
  // listening costs no loading.
  answerViewMessages({
    handlers,
    checks,
    manager,
    opener,
    setBrowserNotification: embeddedBrowser.setNotification,
  })

  // Gets `ifMade` instead of `manager`: looking for drafts, for instance at quit, must not load
  // the whole editor. Without a manager there are no open views that could hold one.
  const drafts = createDraftGuards({
    manager: manager.ifMade,
    // The sources are put together on each call. `hasResource` comes last so that the registry of
    // opened documents answers it, while the account hash, the resource ids and the cloud copies
    // come from cloud edits.
    sources: () => ({ ...getCloudEdits(), hasResource: documentOpen.hasResource }),
    onAccountLeft: videoAgents.revokeAll,
  })
  quit.guardDrafts(drafts)

  return {
    manager,
    drafts,
    videoAgents,
    // With no manager there is no view to close, so the call does nothing and loads nothing. The
    // parameters are taken from `closeResource`, so a change to its signature shows up at the
    // callers here.
    closeViews(...views: Parameters<OfficePreviewManager['closeResource']>) {
      manager.ifMade()?.closeResource(...views)
    },
  }
}

/**
 * Runs once, inside `lazy`, and synchronously: the caller that triggers it waits for all these
 * modules and then has a finished manager. It stays outside `wireDocuments` and receives what it
 * needs as arguments.
 */
function loadManager(client: ClientNeeds, videoAgents: VideoAgents) {
  const { handlers, releases, resolvePath } = client
  const module: ManagerModule = require('../../src/documents/office-preview/manager/manager')
  const runtime: RuntimeModule = require('../../src/documents/office-preview/manager/office-runtime')
  const hosts: HostsModule = require('../../src/documents/office-preview/module-hosts')
  const text: TextModule = require('../../src/documents/office-preview/text-editor/text-host')
  // These two neighbours in the same folder are also loaded by `require`. An ordinary import would
  // pull overlays and video editors in at startup.
  const { makeSelectionHost, makeViewOverlays }: OverlaysModule = require('./document-overlays')
  const { makeVideoEditors }: VideoModule = require('./video-editors')

  // Made once for the manager; the function it returns is then called for each text editor with
  // its own window and hooks. The locale is passed as a function, so it is read when wanted.
  const createTextPreviewHost = text.createTextEditors({
    createView: options => makeView(WebContentsView, options),
    getLocale: () => app.getLocale(),
    clientFolder: app.getPath('userData'),
    dialog,
    handlers,
    resolvePath,
  })
  // The video editors are spread first, so a key of the same name further down would replace
  // theirs. Keep that order when adding options.
  const manager = module.createOfficePreviewManager({
    ...makeVideoEditors(client, videoAgents),
    createTextEditor: (win, hooks) => ({
      host: createTextPreviewHost(win, hooks),
      rendererFile: text.TEXT_RENDERER,
    }),
    runtimeLayout: runtime.resolveRuntimeLayout(app),
    moduleHosts: { pdf: hosts.createPdfPreviewHost, markdown: hosts.createMarkdownPreviewHost },
    overlays: makeViewOverlays({ handlers, log, resolvePath }),
    selection: makeSelectionHost({ handlers }),
    handlers,
    log,
  })
  // Registered after creation has succeeded, so a failed load leaves no release behind that would
  // refer to a missing manager.
  releases.add('office preview', () => manager.dispose())
  return manager
}
