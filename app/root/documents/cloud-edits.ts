/** Local editing copies of the files of cloud tasks. The service is loaded by its first use. */
import path from 'node:path'
import { app, BrowserWindow, dialog, session } from 'electron'
import { createCallerChecks } from '../../src/bridge/frame-owner'
import { answerCloudEditMessages } from '../../src/documents/cloud-artifact-edit/page/messages'
import type { OfficePreviewManager } from '../../src/documents/office-preview/contracts'
import { lazy } from '../../src/lib/lazy'
import type { Sender } from '../../src/lib/message-handlers'
import { MY_DEVICES_URL } from '../../src/startup/first-page/account-api'
import type { Needs } from '../bootstrap'

/**
 * A `typeof import(...)` alias is a type alone and loads nothing at run time. Each one gives its
 * type to the result of a `require` further down, which is where the module really loads.
 */
type AccountModule = typeof import('../../src/documents/cloud-artifact-edit/account')
type LabelsModule = typeof import('../../src/documents/office-preview/text-editor/labels')
type ServiceModule = typeof import('../../src/documents/cloud-artifact-edit/service')

interface Neighbours {
  documents: { manager: () => OfficePreviewManager }
}

export type CloudEdits = ReturnType<typeof wireCloudEdits>

export function wireCloudEdits(
  { handlers, mainWindow, releases }: Needs<'handlers' | 'mainWindow' | 'releases'>,
  { documents }: Neighbours,
) {
  // The release is registered inside the factory, so it exists only once there are copies to
  // release, and a session without cloud edits adds nothing at quit.
  const service = lazy(() => {
    const module: ServiceModule = require('../../src/documents/cloud-artifact-edit/service')
    const root = path.join(app.getPath('userData'), 'cloud-artifact-edits')
    const copies = module.createCloudArtifactEditService({ root })
    releases.add('cloud edits', copies.releaseAll)
    return copies
  })
  const callers = createCallerChecks({ windows: BrowserWindow, getMainWindow: mainWindow.current })
  // Passes the function instead of a hash, so the account can be read anew for each check and is
  // not frozen at wiring time.
  const authenticate = (sender: Sender) =>
    callers.authenticateCloudArtifactEvent(sender, getCloudAccountHash)
  answerCloudEditMessages({
    handlers,
    authenticate,
    service,
    office: documents.manager,
    // The labels are built when the offer is asked for. Electron wants `app.getLocale()` called
    // after the app is ready, which wiring time does not promise.
    offer() {
      const {
        textLabels,
      }: LabelsModule = require('../../src/documents/office-preview/text-editor/labels')
      return { dialog, labels: textLabels(app.getLocale()) }
    },
  })

  return {
    getAccountHash: getCloudAccountHash,
    // Asks only a service that already exists; before that the answer is an empty list and nothing
    // gets loaded.
    cloudResourceIds: () => service.ifMade()?.resourceIds() ?? [],

    // The owner is settled before the service is touched: a sender without one gets null and does
    // not cause the service to load. A missing entry also becomes null, not undefined.
    async findCloudCopy(sender: Sender, resourceId: string) {
      const owner = await authenticate(sender)
      return (owner && service().findOwnedEntry(resourceId, owner)) ?? null
    },
  }
}

/** Outlasts a renewed login of the same account. */
export async function getCloudAccountHash(): Promise<string> {
  const module: AccountModule = require('../../src/documents/cloud-artifact-edit/account')
  return module.cloudAccountHash(await session.defaultSession.cookies.get({ url: MY_DEVICES_URL }))
}
