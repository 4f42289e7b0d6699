/** Documents that the system opens with the client. They may come before the desktop exists; the first one loads the registry. */
import path from 'node:path'
import { app, session, shell } from 'electron'
import type { LocalFileGrantStore } from '../../src/bridge/files/grant-store'
import { createDocumentOpenEntryRouter } from '../../src/documents/document-open/entry-router'
import type { IntakeOptions } from '../../src/documents/document-open/intake'
import { documentCaller } from '../../src/documents/document-open/page/callers'
import { DOCUMENT_REQUEST } from '../../src/documents/document-open/page/channels'
import type { OfficePreviewManager } from '../../src/documents/office-preview/contracts'
import { lazy } from '../../src/lib/lazy'
import type { MessageHandlers } from '../../src/lib/message-handlers'
import { fieldsOf, textOf } from '../../src/lib/values'
import type { Releases } from '../../src/quit/releases'
import type { MainWindowKeeper } from '../../src/window/main-window-keeper'
import type { wireExternalOpen } from '../launch/external-open'
import { readAccountKey } from './account-key'

type AccountModule = typeof import('../../src/startup/first-page/account-api')
type BridgeModule = typeof import('../../src/documents/document-open/page/bridge')
type OpenerModule = typeof import('../../src/documents/document-open/default-guide/opener')
type RequestsModule = typeof import('../../src/documents/office-preview/open-requests')
type ServiceModule = typeof import('../../src/documents/document-open/service')

const FORBIDDEN = { succ: false, error: { code: 'FORBIDDEN' } }

export interface DocumentOpenOptions extends Pick<IntakeOptions, 'onAttachmentsOpened'> {
  externalOpen: ReturnType<typeof wireExternalOpen>
  releases: Releases
}

interface ClientNeeds {
  grants: LocalFileGrantStore
  handlers: MessageHandlers
}

interface Neighbours {
  documents: { manager: () => OfficePreviewManager }
  windows: Pick<MainWindowKeeper, 'main' | 'onOpened'>
}

export interface DocumentOpen {
  accept(paths: readonly string[]): void
  /** Resolves when every local path so far has been delivered. */
  flushBatch(): Promise<void>
  takePendingUrl(): string | undefined
  hasDocuments(): boolean
  /** Documents that were opened no later than `time` are no page's any more. Returns whether one never reached a page. */
  forgetUntil(time: number): boolean
  hasResource(resourceId: string): boolean
  /** Before the first main window opens. */
  connect(client: ClientNeeds, neighbours: Neighbours): void
}

export function wireDocumentOpen(options: DocumentOpenOptions): DocumentOpen {
  const { externalOpen, onAttachmentsOpened, releases } = options
  let windows: Neighbours['windows'] | undefined
  const router = createDocumentOpenEntryRouter({
    whenReady: () => app.whenReady(),
    getWindow: () => windows?.main(),
    isLoggedIn() {
      const { isLoggedIn }: AccountModule = require('../../src/startup/first-page/account-api')
      return isLoggedIn(session.defaultSession)
    },
  })

  const service = lazy(() => {
    const module: ServiceModule = require('../../src/documents/document-open/service')
    const opener: OpenerModule = require('../../src/documents/document-open/default-guide/opener')
    const registry = module.createDocumentOpenService({
      defaultGuide: {
        recordPath: path.join(app.getPath('userData'), 'document-default-guide.json'),
        native: opener.createDefaultOpener(app),
      },
      downloader: externalOpen,
      onDownloadError: externalOpen.showExternalDownloadError,
      onDocumentsOpened: router.opened,
      onAttachmentsOpened,
    })
    const window = windows?.main()
    if (window) registry.attachWindow(window)
    releases.add('documents', registry.dispose)
    return registry
  })

  return {
    accept: paths => service().accept(paths),
    flushBatch: async () => service.ifMade()?.flushBatch(),
    takePendingUrl: router.takePendingUrl,
    forgetUntil: time => service.ifMade()?.forgetUntil(time) ?? false,
    hasDocuments: () => service.ifMade()?.hasDocuments() ?? false,
    hasResource: resourceId => service.ifMade()?.hasResource(resourceId) ?? false,

    connect({ grants, handlers }, neighbours) {
      windows = neighbours.windows
      windows.onOpened(window => service.ifMade()?.attachWindow(window))
      const office = neighbours.documents.manager
      const bridge = lazy(() => loadBridge(service(), grants, office))
      const stop = handlers.answer(
        DOCUMENT_REQUEST,
        sender => documentCaller(sender, neighbours.windows.main()),
        FORBIDDEN,
        ({ method, input }, caller) => bridge()(textOf(method), fieldsOf(input), caller),
      )
      releases.add('documents', stop)
    },
  }
}

function loadBridge(
  service: ReturnType<ServiceModule['createDocumentOpenService']>,
  grants: LocalFileGrantStore,
  office: () => OfficePreviewManager,
) {
  const module: BridgeModule = require('../../src/documents/document-open/page/bridge')
  const requests: RequestsModule = require('../../src/documents/office-preview/open-requests')
  return module.createDocumentBridge({
    service,
    office,
    openRequests: requests.createOfficeOpenRequests({
      closeRequest: (requestId, owner) => office().closeRequest(requestId, owner),
    }),
    getScope: async () => (await readAccountKey()) || 'guest',
    grants,
    shell,
  })
}
