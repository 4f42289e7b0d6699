/** Answers the methods of `cloudArtifactEdit`. An answer counts only while the same page and account are still there. */
import fs from 'node:fs'
import type { CloudArtifactOwner } from '../../../bridge/frame-owner'
import { publicErrorCode } from '../../../lib/coded-error'
import type { Lazy } from '../../../lib/lazy'
import { type MessageHandlers, type Sender, senderIf } from '../../../lib/message-handlers'
import { type Fields, fieldsOf, textOf } from '../../../lib/values'
import { keyboardOf } from '../../../window/keyboard'
import type { OfficePreviewManager } from '../../office-preview/contracts'
import { type ExportOffer, offerExport, tellSaveFailure } from '../../office-preview/draft-question'
import type { CopyOwner } from '../copy'
import type { CloudArtifactEditService, CopyEditors } from '../service'
import {
  ARTIFACT_CANCEL,
  ARTIFACT_CHECK,
  ARTIFACT_OPEN,
  ARTIFACT_STATUS,
  ARTIFACT_SYNC,
  ARTIFACT_USE_CLOUD,
  GATEWAY_CALL_RESULT,
} from './channels'
import { createGatewayRelay } from './gateway-relay'

const refusal = (code: string) => ({ succ: false, error: { code } })
const FORBIDDEN = refusal('FORBIDDEN')

/** Each message with the service's operation for it, and the code that a failure without a code gets. */
const CALLS = [
  [ARTIFACT_OPEN, 'open', 'OPEN_FAILED'],
  [ARTIFACT_STATUS, 'status', 'STATUS_FAILED'],
  [ARTIFACT_CHECK, 'check', 'CHECK_FAILED'],
  [ARTIFACT_USE_CLOUD, 'useCloud', 'RELOAD_FAILED'],
  [ARTIFACT_SYNC, 'sync', 'SYNC_FAILED'],
] as const

interface CloudMessagesOptions {
  handlers: MessageHandlers
  authenticate: (sender: Sender) => Promise<CloudArtifactOwner | null>
  service: Lazy<CloudArtifactEditService>
  office: () => OfficePreviewManager
  /** What the offer of a copy needs besides the file and the window. */
  offer: () => Pick<ExportOffer, 'dialog'> & {
    labels: ExportOffer['labels'] & { unavailable: string }
  }
}

export function answerCloudEditMessages(options: CloudMessagesOptions) {
  const { handlers, authenticate, service, office, offer } = options
  const relay = createGatewayRelay()

  for (const [channel, operation, fallbackCode] of CALLS)
    handlers.answer(channel, authenticate, FORBIDDEN, async (input, owner) => {
      try {
        const result = await service()[operation](input, withRelay(owner), editorsOf(owner))
        return (await owner.assertCurrent()) ? result : FORBIDDEN
      } catch (error) {
        return refusal(codeForPage(error) || fallbackCode)
      }
    })

  handlers.answer(ARTIFACT_CANCEL, authenticate, false, (input, owner) => {
    try {
      return service().cancel(input, owner)
    } catch {
      return false // no such target
    }
  })

  // The relay knows which frame it has asked.
  const anyFrame = senderIf(() => true)
  handlers.answer(GATEWAY_CALL_RESULT, anyFrame, false, relay.takeResult)

  function withRelay(owner: CloudArtifactOwner): CopyOwner {
    return {
      ...owner,
      rpc: (method: string, params: Fields) => relay.cloudRpc(owner, method, params),
      canEdit: extension => office().canEdit(extension),
      holdsDraft: filePath => office().holdsDraft(filePath),
    }
  }

  function editorsOf(owner: CloudArtifactOwner): CopyEditors {
    const saveBesideUser = (resourceId: string) =>
      office().saveResource(resourceId, owner, { besideUser: true })
    return {
      hasUnsavedChanges: resourceId => office().resourceHasUnsavedChanges(resourceId, owner),
      async saveOffice(resourceId) {
        // The page also syncs by itself, which must not end what the user types in the editor.
        const isPressed = owner.contents.isFocused() || !keyboardOf(owner.win).isInContent()
        if (!isPressed && (await saveBesideUser(resourceId))) return true
        return !!(await office().saveResource(resourceId, owner))
      },
      saveInBackground: async resourceId =>
        !!(await office().saveResources([resourceId], { background: true })),
      saveBesideUser,
      closeResource: resourceId => office().closeResource(resourceId, owner),
      async offerCopy(filePath) {
        const { win } = owner
        const { dialog, labels } = offer()
        const exportCopy = (chosenPath: string) => fs.promises.copyFile(filePath, chosenPath)
        try {
          await offerExport({ dialog, labels, win, filePath, exportCopy })
        } catch (error) {
          if (fieldsOf(error).isDeclined) return
          await tellSaveFailure(dialog, win, labels.unavailable, filePath)
        }
      },
    }
  }
}

/** The message of a system error names the copy's path, which the page must not learn. */
function codeForPage(error: unknown): string {
  const { syscall, message } = fieldsOf(error)
  return syscall ? publicErrorCode(error, '') : textOf(message)
}
