/**
 * Holds the requests of an outside image viewer: accepts a folder, writes each stage into its receipt, gives the
 * image out once against a token, and deletes the folder afterwards. A receipt that can't be written throws.
 */
import { randomUUID } from 'node:crypto'
import os from 'node:os'
import path from 'node:path'
import { timerDelay } from '../../../lib/clock'
import { createSerialQueue, type SerialQueue } from '../../../lib/serial-queue'
import {
  type ErrorCode,
  type Failure,
  failure,
  HANDOFF_VERSION,
  isTerminalStage,
  REQUEST_TTL_MS,
  type ReceiptStage,
  type TerminalStage,
} from '../constants'
import { cleanupDelayOf, deadlineOf, listRequestIds } from './crash-residue'
import {
  atomicWriteJson,
  handoffRoot,
  type ImageHandoffReceipt,
  locateRequest,
  RECEIPT_FILE,
  removeRequestFolder,
} from './request-folder'
import {
  readAcceptedImage,
  type ValidRequest,
  validateRequest,
  verifyAcceptedSource,
} from './validation'

const NOT_FOUND = failure('REQUEST_NOT_FOUND')
const EXPIRED = failure('REQUEST_EXPIRED', true)
const TOKEN_INVALID = failure('TOKEN_INVALID')
const DUPLICATE = { ok: true, duplicate: true } as const

/**
 * What this run knows of an accepted request. It exists only in memory: after a restart the folder
 * is left to the sweep, and its old tokens are worth nothing.
 */
interface ImageHandoffRecord extends ValidRequest {
  requestId: string
  token: string
  /**
   * Wall-clock time, passed on in the context. Expiry doesn't depend on it.
   */
  issuedAt: number
  /** By `performance.now()`. */
  expires: number
  /**
   * The time in the current wait's receipt, kept so that a repeated call can return the same
   * receipt.
   */
  waitCreatedAt: number
  awaitingContext: boolean
  awaitingLogin?: boolean
  /**
   * Once set, no wait can begin again, which limits a request to one reissue.
   */
  reissued?: boolean
  /**
   * Set only after the bytes have passed their checks.
   */
  consumed?: boolean
  terminal?: TerminalStage
}

export interface Outcome {
  requestId: string
  stage: string
  errorCode?: ErrorCode
  retryable?: boolean
}

export type ImageHandoffStore = ReturnType<typeof createImageHandoffStore>
export type ImageHandoffContext = ReturnType<typeof contextOf>
export type Acceptance = ReturnType<typeof acceptanceOf> | Failure
type Written = { ok: true; duplicate?: true; receipt?: ImageHandoffReceipt } | Failure

export function createImageHandoffStore({ tempDir = os.tmpdir(), now = Date.now } = {}) {
  const place = { tempDir, root: handoffRoot(tempDir) }
  const records = new Map<string, ImageHandoffRecord>()
  // The pending deletion of each request, at most one per id. A timer that is no longer the entry
  // here has been called off, even if it has already fired.
  const timers = new Map<string, NodeJS.Timeout>()
  // `length` counts the operations that are running or queued; the entry goes when it reaches
  // zero.
  const chains = new Map<string, { queue: SerialQueue; length: number }>()

  return {
    root: place.root,
    // The functions behind these methods call each other directly, not through `inChain`: an
    // operation that awaited another one queued for its own id would wait for itself.
    accept: (id: string) => inChain(id, () => accept(id)),
    awaitLogin: (id: string) => inChain(id, () => enterWait(id, 'awaiting_login')),
    awaitContext: (id: string) => inChain(id, () => enterWait(id, 'awaiting_context')),
    reissueAfterContext: (id: string) => inChain(id, () => reissue(id, 'awaitingContext')),
    reissueAfterLogin: (id: string) => inChain(id, () => reissue(id, 'awaitingLogin')),
    report: (outcome: Outcome) => inChain(outcome.requestId, () => report(outcome)),
    remove,

    async consume({ fileToken, requestId }: { fileToken: string; requestId?: string }) {
      // The token alone identifies the request; an id is optional but must match when given. The
      // chain needs an id, so the search comes before the queue, and `consume` tests the token
      // again when its turn comes.
      const record = [...records.values()].find(each => holdsToken(each, fileToken))
      if (!record || (requestId && requestId !== record.requestId)) return TOKEN_INVALID
      return inChain(record.requestId, () => consume(record, fileToken))
    },

    /** Refuses a request with this code, whether it was accepted or not. */
    reject: (requestId: string, errorCode: ErrorCode, retryable = false) =>
      inChain(requestId, async (): Promise<Written> => {
        const outcome = { requestId, stage: 'failed', errorCode, retryable }
        if (records.has(requestId)) return report(outcome)
        // An unknown request must pass validation before it can be refused with the caller's code.
        // If it fails, its receipt and the result carry the validation's code instead, such as
        // REQUEST_EXPIRED.
        const request = await validate(requestId)
        return request.ok ? finish(request.requestDir, 'failed', outcome) : request
      }),

    /** Takes over the folders of earlier runs. Resolves to the number deleted. */
    async cleanupCrashResidue(): Promise<number> {
      let deleted = 0
      // One bad folder must not keep the others from their turn.
      for (const id of await listRequestIds(place))
        if (await sweep(id).catch(() => false)) deleted++
      return deleted
    },

    /** The folders stay for the next start's sweep. */
    dispose() {
      for (const timer of timers.values()) clearTimeout(timer)
      for (const map of [timers, chains, records]) map.clear()
    },
  }

  async function accept(requestId: string): Promise<Acceptance> {
    const known = records.get(requestId)
    // A repeated call gets the current token and any terminal stage, without the files being
    // checked again.
    if (known) return acceptanceOf(known, true)
    const request = await validate(requestId)
    if (!request.ok) return request
    // The time since the manifest was written counts against the token: with a period of 60 s, a
    // manifest 20 s old leaves 40 s. One dated 3 s ahead counts as new and gets 60 s, not 63. From
    // here on the monotonic clock decides, so a change of the system time can't lengthen or
    // shorten it.
    const record: ImageHandoffRecord = {
      ...request,
      requestId,
      token: randomUUID(),
      issuedAt: request.manifest.createdAt,
      expires: performance.now() + REQUEST_TTL_MS - Math.max(0, now() - request.manifest.createdAt),
      waitCreatedAt: now(),
      awaitingContext: true,
    }
    records.set(requestId, record)
    cancelCleanup(requestId) // of an earlier attempt that failed
    await write(record.requestDir, receiptOf(requestId, 'awaiting_context', record.waitCreatedAt))
    return acceptanceOf(record, false)
  }

  async function validate(requestId: string) {
    const request = await validateRequest(place, requestId, now)
    if (!request.ok) await writeFailedValidationReceipt(requestId, request)
    return request
  }

  async function writeFailedValidationReceipt(requestId: string, { code, retryable }: Failure) {
    try {
      // Locates the folder afresh, because validation may have failed before or at that very step.
      // Nothing is written unless the folder passes.
      const folder = await locateRequest(place, requestId)
      await finish(folder, 'failed', { requestId, errorCode: code, retryable })
    } catch {
      // The request has no folder of its own to answer in; the caller still gets the failure.
    }
  }

  /** Having waited for a login, a request keeps that mark while it waits for the context: `reissueAfterLogin` needs it. */
  async function enterWait(
    id: string,
    stage: 'awaiting_login' | 'awaiting_context',
  ): Promise<Written> {
    const record = unusedRecord(id)
    if (!record) return NOT_FOUND
    // The reissued token is the last one, so going back to waiting could lead nowhere.
    if (record.reissued) return EXPIRED
    const forLogin = stage === 'awaiting_login'
    if (forLogin && record.awaitingLogin) return DUPLICATE
    // A request that comes from a login wait doesn't count as a duplicate here, although it may
    // already await the context: its receipt is written again with a new time.
    if (!forLogin && record.awaitingContext && !record.awaitingLogin)
      return { ...DUPLICATE, receipt: receiptOf(id, stage, record.waitCreatedAt) }
    // The receipt comes first. If writing it throws, the record still describes the previous wait
    // and the call can be repeated.
    const receipt = await write(record.requestDir, receiptOf(id, stage, now()))
    record.waitCreatedAt = receipt.createdAt
    record.awaitingContext = !forLogin
    record.awaitingLogin ||= forLogin
    cancelCleanup(id)
    return { ok: true, receipt }
  }

  async function reissue(id: string, wait: 'awaitingContext' | 'awaitingLogin') {
    const record = unusedRecord(id)
    if (!record?.[wait]) return NOT_FOUND
    // A changed or missing image ends the attempt before anything is altered, so the wait and the
    // old token stay as they were.
    const source = await verifyAcceptedSource(record)
    if (!source.ok) return source
    const { createdAt } = await write(record.requestDir, receiptOf(id, 'accepted', now()))
    // Replacing the token makes the earlier one invalid at once, even if its time wasn't up.
    record.token = randomUUID()
    record.issuedAt = createdAt
    record.expires = performance.now() + REQUEST_TTL_MS
    record.awaitingContext = record.awaitingLogin = false
    record.reissued = true
    return { ok: true as const, context: contextOf(record) }
  }

  async function consume(record: ImageHandoffRecord, fileToken: string) {
    // The request may have ended, been removed or received a new token while this call was queued.
    if (!holdsToken(record, fileToken)) return TOKEN_INVALID
    if (record.consumed) return failure('TOKEN_CONSUMED')
    if (performance.now() > record.expires) return EXPIRED
    const image = await readAcceptedImage(record)
    if (!image.ok) return image
    // No earlier than this, so that a failed read can be retried with the same token until it
    // expires.
    record.consumed = true
    const { requestId, filePath: localPath, issuedAt: createdAt } = record
    const { fileName, mimeType, sizeBytes } = record.manifest
    return { ...image, requestId, fileToken, fileName, mimeType, localPath, sizeBytes, createdAt }
  }

  async function report(outcome: Outcome): Promise<Written> {
    const { requestId, stage, errorCode } = outcome
    const record = records.get(requestId)
    if (!record) return NOT_FOUND
    if (!isTerminalStage(stage)) return failure('MANIFEST_INVALID')
    if (record.terminal) return DUPLICATE
    const written = await finish(record.requestDir, stage, outcome)
    // After the write, so that a report whose receipt failed can be sent again instead of being
    // taken for a duplicate.
    record.terminal = stage
    // The page has the image's path and may still be using the file.
    if (record.consumed && errorCode === 'CANCELLED')
      scheduleCleanup(requestId, cleanupDelayOf('attachment_ready'))
    return written
  }

  async function finish(folder: string, stage: TerminalStage, outcome: Omit<Outcome, 'stage'>) {
    const { requestId, errorCode, retryable } = outcome
    // Only failures carry a code and the retry flag; a failure without a code becomes INTERNAL.
    const receipt = await write(folder, {
      ...receiptOf(requestId, stage, now()),
      ...(stage === 'failed' && { errorCode: errorCode || 'INTERNAL', retryable: !!retryable }),
    })
    scheduleCleanup(requestId, cleanupDelayOf(stage))
    return { ok: true as const, receipt }
  }

  async function sweep(id: string): Promise<boolean> {
    const remaining = (await deadlineOf(place, id, now())) - now()
    // Checked after the deadline has been read, because the request may have been accepted during
    // that wait. Nothing is awaited between this check and the timer or removal below, so the
    // answer can't go stale.
    const isOfThisRun = records.has(id) || timers.has(id) || chains.has(id)
    if (isOfThisRun) return false
    if (remaining > 0) scheduleCleanup(id, remaining)
    else await remove(id)
    return remaining <= 0
  }

  async function remove(id: string) {
    cancelCleanup(id)
    // Dropped before the folder is deleted, so its token stops working at once.
    records.delete(id)
    await removeRequestFolder(place, id)
  }

  /** A retry that is being checked when the time is up goes first, and may still call the clean-up off. */
  function scheduleCleanup(id: string, delayMs: number) {
    cancelCleanup(id)
    // The timer may fire while another operation holds the chain. If that operation cancels or
    // replaces the clean-up, the entry is gone or different when this runs, and the folder stays.
    const removeIfDue = async () => timers.get(id) === timer && remove(id)
    // A folder that can't be deleted now is left to the next start's sweep.
    const timer = setTimeout(
      () => inChain(id, removeIfDue).catch(() => {}),
      timerDelay(delayMs),
    ).unref()
    timers.set(id, timer)
  }

  function cancelCleanup(id: string) {
    clearTimeout(timers.get(id))
    timers.delete(id)
  }

  function unusedRecord(id: string) {
    const record = records.get(id)
    return record?.terminal || record?.consumed ? undefined : record
  }

  function holdsToken(record: ImageHandoffRecord, token: string): boolean {
    // The last test fails for a record that was removed, or replaced by a new acceptance of the
    // same id, while a caller still held it.
    return record.token === token && !record.terminal && records.get(record.requestId) === record
  }

  /** The operations of one request run in turn; different requests never wait for each other. */
  function inChain<Value>(id: string, operation: () => Promise<Value>): Promise<Value> {
    const chain = chains.get(id) ?? { queue: createSerialQueue(), length: 0 }
    chains.set(id, chain)
    chain.length++
    // The count falls whether the operation succeeds or throws. Dropping the entry any sooner
    // would give the next call a fresh queue, running beside the operations still in the old one.
    return chain.queue.run(operation).finally(() => --chain.length || chains.delete(id))
  }
}

function acceptanceOf(record: ImageHandoffRecord, duplicate: boolean) {
  const { terminal, waitCreatedAt } = record
  return { ok: true as const, duplicate, terminal, context: contextOf(record), waitCreatedAt }
}

/** Goes to the page, so it holds neither path nor digest. */
function contextOf({ requestId, manifest, token, issuedAt }: ImageHandoffRecord) {
  // A frozen copy: a context handed out earlier keeps its old token after a reissue.
  return Object.freeze({
    version: HANDOFF_VERSION,
    requestId,
    sourceAction: manifest.sourceAction,
    actionKey: manifest.actionKey,
    targetBehavior: 'new_task',
    fileName: manifest.fileName,
    mimeType: manifest.mimeType,
    fileToken: token,
    createdAt: issuedAt,
  })
}

/**
 * `createdAt` is the time of this stage, not of the request.
 */
function receiptOf(requestId: string, stage: ReceiptStage, createdAt: number): ImageHandoffReceipt {
  return { version: HANDOFF_VERSION, requestId, stage, createdAt }
}

async function write(folder: string, receipt: ImageHandoffReceipt) {
  await atomicWriteJson(path.join(folder, RECEIPT_FILE), receipt)
  // Returned so that callers keep exactly the time that was written.
  return receipt
}
