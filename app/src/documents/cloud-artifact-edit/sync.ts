/**
 * Uploads a copy as a new cloud version. The operation's id is in the manifest before the first request, so an upload
 * whose outcome was lost is asked about later, and never sent twice.
 */
import { randomUUID } from 'node:crypto'
import fs from 'node:fs/promises'
import { codedError, errorMessage } from '../../lib/coded-error'
import { sha256 } from '../../lib/sha256'
import { type Fields, textOf } from '../../lib/values'
import {
  type CloudArtifactEntry,
  type CopyOwner,
  hashOfFile,
  NOTHING_PENDING,
  stateOfVersion,
  updateCopy,
} from './copy'
import { queryOperation, requireRelay, type SyncResult, upload, validSyncResult } from './gateway'
import { maxBytesFor, validOffice } from './validation'

const conflict = () => codedError('ARTIFACT_VERSION_CONFLICT')

interface SyncRequest {
  owner: CopyOwner
  /** The cloud version that the user has agreed to overwrite after a conflict. */
  confirmedVersion: string
  /** The editors' save. A conflict is told even if it fails. */
  saving: Promise<boolean>
}

export async function syncCopy(
  entry: CloudArtifactEntry,
  { owner, confirmedVersion, saving }: SyncRequest,
) {
  requireRelay(owner)
  if (confirmedVersion && confirmedVersion !== entry.conflictVersion) throw conflict()
  // Whether the conflict that the user has answered is newer than the earlier upload.
  const isNewConflict = confirmedVersion !== '' && entry.status === 'conflict'
  const earlierHash = entry.pendingInputHash || entry.downloadedHash
  const earlier = entry.pendingOperationId && (await askAboutPendingUpload(entry, owner))
  if (!earlier && !confirmedVersion && entry.status === 'conflict') throw conflict()
  // Also before an earlier upload is settled: the page must not hear that a copy with an unsaved draft is clean.
  if (!(await saving)) throw codedError('SAVE_FAILED')
  if (earlier) {
    const settled = await finish(entry, earlier, earlierHash)
    if (!isNewConflict) return settled
  }

  const bytes = await readForUpload(entry)
  if (!entry.baseVersion) throw codedError('ARTIFACT_API_UNAVAILABLE')
  const operation = await uploadOnce(entry, owner, bytes, confirmedVersion)
  const result = validSyncResult(operation)
  if (result) return finish(entry, result, sha256(bytes))
  if (operation.status === 'succeeded') throw codedError('RESULT_UNKNOWN')
  throw codedError(textOf(operation.error) || 'SYNC_FAILED')
}

/** The uploaded bytes are the base from now on. The file may have changed again since they were read. */
export function adoptUpload(
  entry: CloudArtifactEntry,
  version: string,
  uploadedHash: string,
  fileHash: string,
) {
  const status = fileHash === uploadedHash ? 'synced' : 'editing'
  updateCopy(entry, { ...stateOfVersion(version, uploadedHash), status })
}

/** Returns the pending upload's result, or nothing when it has failed and a new upload may begin. */
async function askAboutPendingUpload(entry: CloudArtifactEntry, owner: CopyOwner) {
  const operation = await queryOperation(owner, entry.pendingOperationId)
  if (!operation) return void updateCopy(entry, { ...NOTHING_PENDING, status: 'editing' })
  const result = validSyncResult(operation)
  if (result) return result
  const { status } = operation
  if (!status || status === 'pending' || status === 'succeeded') throw codedError('RESULT_UNKNOWN')
  updateCopy(entry, NOTHING_PENDING)
}

async function readForUpload({ filePath, extension }: CloudArtifactEntry): Promise<Buffer> {
  if ((await fs.stat(filePath)).size > maxBytesFor(extension)) throw codedError('FILE_TOO_LARGE')
  const bytes = await fs.readFile(filePath)
  await validOffice(bytes, extension)
  return bytes
}

/** Returns the operation's record. Unless the gateway reports a conflict, the operation stays pending in the manifest. */
async function uploadOnce(
  entry: CloudArtifactEntry,
  owner: CopyOwner,
  bytes: Buffer,
  confirmedVersion: string,
): Promise<Fields> {
  const operationId = randomUUID()
  const pending = { pendingOperationId: operationId, pendingInputHash: sha256(bytes) }
  const baseVersion = confirmedVersion || entry.baseVersion
  // The user's answer holds until an upload succeeds.
  const conflictVersion = confirmedVersion || entry.conflictVersion
  updateCopy(entry, { ...pending, status: 'pending', conflictVersion })
  try {
    return await upload(owner, entry, { bytes, baseVersion, operationId })
  } catch (error) {
    if (errorMessage(error) === 'ARTIFACT_VERSION_CONFLICT') {
      updateCopy(entry, { ...NOTHING_PENDING, status: 'conflict' })
      throw error
    }
    const operation = await queryOperation(owner, operationId)
    if (!operation) throw codedError('SYNC_RETRYABLE')
    return operation
  }
}

async function finish(entry: CloudArtifactEntry, result: SyncResult, uploadedHash: string) {
  adoptUpload(entry, result.new_version, uploadedHash, await hashOfFile(entry.filePath))
  return { ...result, succ: true, dirty: entry.status === 'editing' }
}
