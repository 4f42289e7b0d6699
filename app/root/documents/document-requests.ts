/** What pages ask about the documents that the system has opened with the client. */
import { shell } from 'electron'
import { documentCaller } from '../../src/documents/document-open/page/callers'
import { DOCUMENT_REQUEST } from '../../src/documents/document-open/page/channels'
import type { OfficePreviewManager } from '../../src/documents/office-preview/contracts'
import { lazy } from '../../src/lib/lazy'
import { fieldsOf, textOf } from '../../src/lib/values'
import type { Needs } from '../bootstrap'
import { readAccountKey } from './account-key'

type BridgeModule = typeof import('../../src/documents/document-open/page/bridge')
type RequestsModule = typeof import('../../src/documents/office-preview/open-requests')

type ClientNeeds = Needs<'documentOpen' | 'grants' | 'handlers' | 'mainWindow' | 'releases'>

interface Neighbours {
  documents: { manager: () => OfficePreviewManager }
}

const FORBIDDEN = { succ: false, error: { code: 'FORBIDDEN' } }

/**
 * The handler is registered during wiring, while the bridge behind it is made by the first request
 * that passes to it. Later requests go to that same bridge, so what it holds lasts between them.
 */
export function answerDocumentRequests(client: ClientNeeds, { documents }: Neighbours) {
  const { handlers, mainWindow, releases } = client
  const bridge = lazy(() => loadBridge(client, documents.manager))
  // The main window is looked up for each message, so a window that replaced the first is the one
  // compared with the sender. `method` and `input` come from the page in unknown shape and go
  // through `textOf` and `fieldsOf` before the bridge sees them.
  const stop = handlers.answer(
    DOCUMENT_REQUEST,
    sender => documentCaller(sender, mainWindow.current()),
    FORBIDDEN,
    ({ method, input }, caller) => bridge()(textOf(method), fieldsOf(input), caller),
  )
  releases.add('documents', stop)
}

/**
 * Calling `documentOpen.service()` here creates the document registry if no opened document has
 * done so. `office` stays a function, so building the bridge does not itself ask for the view
 * manager.
 */
function loadBridge({ documentOpen, grants }: ClientNeeds, office: () => OfficePreviewManager) {
  const module: BridgeModule = require('../../src/documents/document-open/page/bridge')
  const requests: RequestsModule = require('../../src/documents/office-preview/open-requests')
  return module.createDocumentBridge({
    service: documentOpen.service(),
    office,
    openRequests: requests.createOfficeOpenRequests({
      closeRequest: (requestId, owner) => office().closeRequest(requestId, owner),
    }),
    // `||` is needed where `??` would not do: an empty key must turn into 'guest' as well. The key
    // is read on each call, so the scope changes with the account.
    getScope: async () => (await readAccountKey()) || 'guest',
    grants,
    shell,
  })
}
