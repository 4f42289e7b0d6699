/**
 * The bridge script's half of a drop on the main window: reads the files and hands them to the page, each batch once.
 * The main process repeats a batch until it is acknowledged, so one that the page failed to take simply comes again.
 */
import type { DeliveredFile, FileIntake } from '../../bridge/page/file-delivery'
import { FILE_UNAVAILABLE, type PagePort } from '../../launch/delivery/channels'
import { fieldsOf, textOf } from '../../lib/values'
import {
  type AcceptedFileDrop,
  DESKTOP_FILES_DROP,
  DESKTOP_FILES_DROP_ACK,
  DESKTOP_FILES_DROP_DIAGNOSTIC,
  type FileDropDiagnostic,
  OS_DRAG_DROP,
} from './channels'

const RETRY_INTERVAL_MS = 100
const LIFETIME_MS = 120_000
const REMEMBERED_IDS = 256

type Batch = AcceptedFileDrop & { deliveryId: string; receivedAt: number }

export interface FileDropReceiverOptions extends FileIntake {
  port: PagePort
  hostname: string
  readFile(filePath: string): Promise<Pick<DeliveredFile, 'bytes' | 'name'>>
}

/** The receiver lives as long as its frame. */
export function installDesktopFileDropPageBridge({
  port,
  hostname,
  delivery,
  onFileCreated,
  readFile,
}: FileDropReceiverOptions) {
  const waiting: Batch[] = []
  // An id stays here from arrival until its batch is completed, fails or expires, so repeats sent
  // in the meantime are ignored.
  const pendingIds = new Set<string>()
  /** The batches that were handed to the page, each with the error that its acknowledgement carried. */
  const delivered = new Map<string, string | undefined>()
  // Every drain is chained onto this promise, so two drains never overlap and batches reach the
  // page one at a time.
  let drains = Promise.resolve()
  let isRetryArmed = false

  port.subscribe(DESKTOP_FILES_DROP, receive)
  diagnose({ stage: 'installed', deliveryId: '', hostname })

  function receive(message: unknown) {
    const batch = readBatch(message)
    const { deliveryId } = batch
    // A batch without usable paths is dropped without an acknowledgement.
    if (batch.paths.length === 0 || pendingIds.has(deliveryId)) return
    // A repeat of a finished batch is answered again with the stored error, but its files are not
    // read or delivered a second time.
    if (delivered.has(deliveryId)) return acknowledge(deliveryId)
    // A batch without an id is still delivered, but it is neither checked for repeats nor
    // acknowledged.
    if (deliveryId) pendingIds.add(deliveryId)
    diagnose({ stage: 'received', deliveryId, callbackReady: delivery.isReady() })
    waiting.push(batch)
    startDrain()
  }

  function startDrain() {
    drains = drains.then(drain, drain)
  }

  async function drain() {
    if (waiting.length === 0) return
    if (!delivery.isReady()) return waitForCallback()
    // splice(0) empties the queue before the first await. Batches that arrive during a delivery
    // collect in the queue again and are taken by the drain that their own arrival chained.
    for (const batch of waiting.splice(0)) await deliver(batch)
  }

  function waitForCallback() {
    // The queue is in arrival order, so checking stops at the first batch young enough to keep.
    // Expiry happens only while the page is not ready, and forgetting the id lets a later repeat
    // in as a new batch.
    while (waiting[0] && performance.now() - waiting[0].receivedAt > LIFETIME_MS)
      pendingIds.delete(waiting.shift()!.deliveryId)
    // One timer serves the whole queue, however many batches arrive while it runs.
    if (waiting.length === 0 || isRetryArmed) return
    isRetryArmed = true
    setTimeout(() => {
      isRetryArmed = false
      startDrain()
    }, RETRY_INTERVAL_MS)
  }

  async function deliver({ paths, deliveryId, forceHome, source }: Batch) {
    const files = (await Promise.all(paths.map(readRecord))).filter(file => file !== undefined)
    // Three paths with two readable files deliver those two and still acknowledge with
    // FILE_UNAVAILABLE. With no readable file the page is not called, yet the batch counts as
    // complete, which ends its repeats.
    const error = files.length < paths.length ? FILE_UNAVAILABLE : undefined
    if (files.length === 0) return complete(deliveryId, error)
    diagnose({ stage: 'callback-start', deliveryId })
    try {
      await delivery.deliver(files, { forceHome, source })
      complete(deliveryId, error)
      diagnose({ stage: 'callback-finished', deliveryId })
    } catch {
      diagnose({ stage: 'callback-failed', deliveryId })
      // Without an acknowledgement the batch is sent again, and releasing the id here is what lets
      // that repeat through.
      pendingIds.delete(deliveryId)
    }
  }

  async function readRecord(filePath: string): Promise<DeliveredFile | undefined> {
    try {
      const record = { ...(await readFile(filePath)), type: '' }
      // This runs inside the try, so a file whose callback throws is left out just like an
      // unreadable one.
      onFileCreated(record, filePath)
      return record
    } catch {
      return // the other files of the batch still arrive
    }
  }

  function complete(deliveryId: string, error?: string) {
    if (!deliveryId) return
    pendingIds.delete(deliveryId)
    delivered.set(deliveryId, error)
    // A Map keeps insertion order, so the first key is the oldest: adding the 257th id removes the
    // first.
    if (delivered.size > REMEMBERED_IDS) delivered.delete(delivered.keys().next().value!)
    acknowledge(deliveryId)
  }

  function acknowledge(deliveryId: string) {
    const error = delivered.get(deliveryId)
    port.tell(DESKTOP_FILES_DROP_ACK, { deliveryId, ...(error && { error }) })
  }

  function diagnose(diagnostic: FileDropDiagnostic) {
    port.tell(DESKTOP_FILES_DROP_DIAGNOSTIC, diagnostic)
  }
}

function readBatch(message: unknown): Batch {
  const { paths, deliveryId, forceHome, source } = fieldsOf(message)
  return {
    paths: Array.isArray(paths) ? paths.filter(textOf) : [],
    deliveryId: textOf(deliveryId),
    forceHome: forceHome === true,
    source: textOf(source) || OS_DRAG_DROP,
    receivedAt: performance.now(),
  }
}
