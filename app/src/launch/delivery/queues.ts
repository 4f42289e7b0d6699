/** The two queues to the page: they work alike, and differ in what they hold and what they deliver again. */
import type { WebContents } from 'electron'
import { sendToAllFrames } from '../../lib/frames'
import { DIRECT_FILE_ATTACH_ACTION_KEY } from '../file-attach/payload'
import type { ShareOpenPayload } from '../share-open/share-card'
import { FILE_ATTACH, type FileAttachContent, SHARE_OPEN } from './channels'
import { createWindowQueue, type WindowQueuePolicy } from './window-queue'

export const MAX_PENDING_SHARE_OPENS = 32
const DEFAULT_MIME_TYPE = 'application/octet-stream'

type OnGivenUp = WindowQueuePolicy<unknown>['onGivenUp']

export function createFileAttachDeliveryQueue(onGivenUp: OnGivenUp) {
  return createWindowQueue<FileAttachContent>({
    name: 'file-attach',
    capacity: Infinity,
    trustsLoadedWindow: true,
    // Only drafts: what the page has already sent off must not come back.
    isProvisional: ({ actionKey, autoSend }) =>
      actionKey === DIRECT_FILE_ATTACH_ACTION_KEY && autoSend === false,
    broadcast: broadcastDesktopFilesAttach,
    onGivenUp,
  })
}

export function createShareOpenDeliveryQueue(onGivenUp: OnGivenUp) {
  return createWindowQueue<ShareOpenPayload>({
    name: 'share-open',
    capacity: MAX_PENDING_SHARE_OPENS,
    trustsLoadedWindow: false,
    isProvisional: () => true,
    broadcast: broadcastDesktopShareOpen,
    onGivenUp,
  })
}

function broadcastDesktopFilesAttach(
  page: WebContents,
  content: FileAttachContent,
  deliveryId: string,
) {
  const types = content.paths.map(inferMimeType)
  const message = { source: 'external-cli' as const, ...content, deliveryId, types }
  sendToAllFrames(page, FILE_ATTACH.deliver, message)
}

function broadcastDesktopShareOpen(page: WebContents, card: ShareOpenPayload, deliveryId: string) {
  sendToAllFrames(page, SHARE_OPEN.deliver, { ...card, deliveryId })
}

function inferMimeType(file: string): string {
  const { lookup }: typeof import('mime-types') = require('mime-types') // most runs attach no file
  return lookup(file) || DEFAULT_MIME_TYPE
}
