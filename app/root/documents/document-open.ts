/** Documents that the system opens with the client. They may come before the desktop exists; the first one loads the registry. */
import path from 'node:path'
import { app, session } from 'electron'
import { createDocumentOpenEntryRouter } from '../../src/documents/document-open/entry-router'
import type { IntakeOptions } from '../../src/documents/document-open/intake'
import { lazy } from '../../src/lib/lazy'
import type { Releases } from '../../src/quit/releases'
import type { MainWindowSlot } from '../../src/window/main-window-slot'
import type { wireExternalOpen } from '../launch/external-open'

type AccountModule = typeof import('../../src/startup/first-page/account-api')
type OpenerModule = typeof import('../../src/documents/document-open/default-guide/opener')
type ServiceModule = typeof import('../../src/documents/document-open/service')

type DocumentOpenService = ReturnType<ServiceModule['createDocumentOpenService']>

export interface DocumentOpenOptions extends Pick<IntakeOptions, 'onAttachmentsOpened'> {
  externalOpen: ReturnType<typeof wireExternalOpen>
  mainWindow: MainWindowSlot
  releases: Releases
}

export interface DocumentOpen {
  accept(paths: readonly string[]): void
  /** Resolves when every local path so far has been delivered. */
  flushBatch(): Promise<void>
  takePendingUrl(): string | undefined
  hasDocuments(): boolean
  /** Forgets what was opened no later than `time`. Returns whether a document among it had not reached a page yet. */
  forgetUntil(time: number): boolean
  hasResource(resourceId: string): boolean
  service(): DocumentOpenService
}

/**
 * The router is built at once and the registry by the first call of `service()`. Opened documents
 * then flow from `accept` into the registry, and from there through `onDocumentsOpened` to the
 * router, which holds the URL that `takePendingUrl` hands out.
 */
export function wireDocumentOpen(options: DocumentOpenOptions): DocumentOpen {
  const { externalOpen, mainWindow, onAttachmentsOpened, releases } = options
  const router = createDocumentOpenEntryRouter({
    // Wrapped in an arrow function so that `whenReady` is called on `app`; handing over the bare
    // method would lose its `this`.
    whenReady: () => app.whenReady(),
    getWindow: mainWindow.current,
    // The account code is required at the moment of the question, and the login state is read from
    // the session each time, so a login after wiring is noticed.
    isLoggedIn() {
      const { isLoggedIn }: AccountModule = require('../../src/startup/first-page/account-api')
      return isLoggedIn(session.defaultSession)
    },
  })

  // Everything tied to the registry's lifetime is set up in here, so that following the main
  // window and disposing at quit begin together with the registry.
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
    // `follow` receives the attach function instead of a window, because documents can arrive
    // while there is no main window yet.
    mainWindow.follow(registry.attachWindow)
    releases.add('documents', registry.dispose)
    return registry
  })

  return {
    service,
    // Besides `service` itself, this is the one member that creates the registry. The queries
    // below use `ifMade`, so asking about documents does not load it.
    accept: paths => service().accept(paths),
    // Being async, it gives a promise even without a registry; with no paths accepted there is
    // nothing to wait for and it resolves with undefined.
    flushBatch: async () => service.ifMade()?.flushBatch(),
    takePendingUrl: router.takePendingUrl,
    // Without a registry nothing was opened, so nothing undelivered can be lost and the answer is
    // false.
    forgetUntil: time => service.ifMade()?.forgetUntil(time) ?? false,
    hasDocuments: () => service.ifMade()?.hasDocuments() ?? false,
    hasResource: resourceId => service.ifMade()?.hasResource(resourceId) ?? false,
  }
}
