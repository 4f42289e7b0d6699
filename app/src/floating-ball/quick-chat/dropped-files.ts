/**
 * Offers dropped files to the page of quick chat or of the main window without telling it their paths: the page hears of
 * a batch, and reads each file by index.
 */
import fs from 'node:fs/promises'
import path from 'node:path'
import type { BrowserWindow } from 'electron'
import type { FileDropQueue, FileDropQueueOptions } from '../../intake/file-drop/delivery-queue'
import type { Delivery } from '../../lib/delivery-queue'
import { sendToFrame, topFrame } from '../../lib/frames'
import { CHANNELS } from '../channels'
import { type DroppedFile, type FileBatch, type Result, refusal } from '../records'
import { sendToTrustedFrames } from '../settings/import-actions'

/** `readerOwner` is the frame that has read first; no other one may read. Quick chat has one frame, and names none. */
type OfferedBatch = FileBatch & { readerOwner?: string }

export type CreateFileDropQueue = (
  options: FileDropQueueOptions<OfferedBatch>,
) => FileDropQueue<OfferedBatch>

export interface DroppedFilesOptions {
  createQueue: CreateFileDropQueue
  /** Tells every trusted frame of the window, not only the top one. */
  sendToFrames?: boolean
}

export type DroppedFiles = ReturnType<typeof createEntryFileDrop>

export function createEntryFileDrop({ createQueue, sendToFrames }: DroppedFilesOptions) {
  const queue = createQueue({ broadcast })

  return {
    attachWindow: queue.attachWindow,
    enqueue: (batch: FileBatch) => queue.enqueue(batch),
    dispose: queue.dispose,

    async read(deliveryId: unknown, index: unknown, owner?: string): Promise<Result<DroppedFile>> {
      const batch = queue.getPending(deliveryId)
      const file = Number.isInteger(index) ? batch?.paths[index as number] : undefined
      if (!batch || file === undefined) return refusal('SOURCE_GONE')
      batch.readerOwner ??= owner
      if (owner && batch.readerOwner !== owner) return refusal('SOURCE_GONE')
      const bytes = await fs.readFile(file).catch(() => undefined)
      if (!bytes || queue.getPending(deliveryId) !== batch) return refusal('SOURCE_GONE')
      return { ok: true, value: { name: path.basename(file), bytes } }
    },

    acknowledge(deliveryId: unknown, owner?: string): boolean {
      if (owner && queue.getPending(deliveryId)?.readerOwner !== owner) return false
      return queue.acknowledge(deliveryId)
    },
  }

  function broadcast(
    window: BrowserWindow,
    { deliveryId, paths, quickIssues = [], action }: Delivery<FileBatch>,
  ): number {
    const notice = { deliveryId, fileCount: paths.length, quickIssues, ...(action && { action }) }
    if (sendToFrames) return sendToTrustedFrames(window, CHANNELS.ENTRY_FILES_DROP, notice)
    return Number(sendToFrame(topFrame(window.webContents), CHANNELS.ENTRY_FILES_DROP, notice))
  }
}
