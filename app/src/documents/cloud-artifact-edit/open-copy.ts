/** Takes up the copy that lies on disk, or downloads one. A copy may hold work that was never synced: no failure replaces it. */
import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { retryWhileHeld } from '../../lib/atomic-file'
import { codedError, errorMessage } from '../../lib/coded-error'
import { sha256 } from '../../lib/sha256'
import { withTimeLimit } from '../../lib/time-limit'
import { type Fields, textOf } from '../../lib/values'
import { extensionOf } from '../formats'
import {
  type CloudArtifactEntry,
  type CopyOwner,
  NOTHING_PENDING,
  readManifest,
  stampOf,
  stateOfVersion,
  type Target,
  updateCopy,
} from './copy'
import { downloadFixedCopy, stopIfCancelled } from './download'
import {
  describes,
  isHash,
  isRemoved,
  isVersion,
  prepare,
  queryOperation,
  validSyncResult,
} from './gateway'
import { adoptUpload } from './sync'
import { isMarkdown, isSupported, restoreLimitFor, safeFileName, validOffice } from './validation'

/** Every other failure in taking up a copy reads as LOCAL_COPY_INVALID. */
const RESTORE_FAILURES = [
  'FORBIDDEN',
  'ARTIFACT_API_UNAVAILABLE',
  'ARTIFACT_VERSION_CONFLICT',
  'ARTIFACT_FILE_NOT_FOUND',
  'ARTIFACT_NOT_FOUND',
  'EDITOR_UNAVAILABLE',
  'FILE_TOO_LARGE',
]

/** The gateway may answer only once the upload has ended, and the user wants to see the file now. */
const SETTLE_LIMIT_MS = 5000

export interface OpenRequest {
  target: Target
  owner: CopyOwner
  directory: string
  /** Aborting it stops a download, but not the restoring of a copy. */
  signal: AbortSignal
  /** Lets the user keep a file at another place. */
  offerCopy: (filePath: string) => Promise<unknown>
}

export async function openCopy(request: OpenRequest) {
  const manifest = await readManifest(request.directory)
  if (!manifest) {
    const cloud = await prepare(request.owner, request.target)
    return { entry: await downloadCopy(request, cloud), restored: false }
  }
  const { newer, ...copy } = await restoreCopy(request, manifest).catch(error => {
    throw RESTORE_FAILURES.includes(errorMessage(error)) ? error : codedError('LOCAL_COPY_INVALID')
  })
  const entry = newer ? await downloadCopy(request, newer, copy) : copy.entry
  return { entry, restored: entry === copy.entry }
}

interface RestoredCopy {
  entry: CloudArtifactEntry
  /** The file's `stampOf` when it was looked at. Another stamp means that somebody has written to it since. */
  stamp: string
}

/** `newer` describes the cloud's file when the copy is unedited and out of date, or its file is missing. */
async function restoreCopy(
  request: OpenRequest,
  manifest: Fields,
): Promise<RestoredCopy & { newer?: Fields }> {
  const { owner } = request
  const entry = entryOfManifest(request, manifest)
  const copy = { entry, stamp: stampOf(entry.filePath) }
  if (!copy.stamp) return { ...copy, newer: await prepare(owner, entry) } // taken by a clean-up or a virus scanner
  const fileHash = await checkFile(entry, request)
  if (entry.pendingOperationId) await settleUpload(entry, owner, fileHash)
  const isEdited = fileHash !== entry.downloadedHash
  const isUntouched = !isEdited && !entry.pendingOperationId && manifest.status !== 'conflict'

  let cloud: Fields
  try {
    cloud = await prepare(owner, entry)
  } catch (error) {
    // The user's edits exist only here.
    if (isRemoved(error) && entry.baseVersion && isEdited) return copy
    throw error
  }
  if (!describes(cloud, entry)) {
    // The task has emptied its file, has let it grow too large or changed its type.
    if (isUntouched) return { ...copy, newer: cloud }
    if (entry.baseVersion) return copy
    throw codedError('INVALID_METADATA')
  }
  if (!entry.baseVersion) {
    if (cloud.content_sha256 !== entry.downloadedHash) throw codedError('ARTIFACT_VERSION_CONFLICT')
    updateCopy(entry, { baseVersion: cloud.base_version })
  }
  const isCurrent = cloud.base_version === entry.baseVersion && cloud.file_name === entry.fileName
  return isUntouched && !isCurrent ? { ...copy, newer: cloud } : copy
}

function entryOfManifest(request: OpenRequest, manifest: Fields): CloudArtifactEntry {
  const { owner, target } = request
  const { baseVersion, downloadedHash } = manifest
  const expected = { origin: owner.ownerOrigin, accountHash: owner.accountHash, ...target }
  const isOurs = Object.entries(expected).every(([key, value]) => manifest[key] === value)
  if (!isOurs || !(baseVersion === '' || isVersion(baseVersion)) || !isHash(downloadedHash))
    throw codedError('LOCAL_COPY_INVALID')
  return {
    ...newEntry(request, manifest.fileName),
    baseVersion,
    downloadedHash,
    status: manifest.status === 'conflict' ? 'conflict' : 'editing',
    pendingOperationId: textOf(manifest.pendingOperationId),
    pendingInputHash: textOf(manifest.pendingInputHash),
  }
}

/** Returns the file's hash. */
async function checkFile(
  { filePath, extension }: CloudArtifactEntry,
  { offerCopy }: OpenRequest,
): Promise<string> {
  const limit = restoreLimitFor(extension)
  const stat = await fs.promises.lstat(filePath)
  if (!stat.isFile()) throw codedError('LOCAL_COPY_INVALID')
  if (stat.size > limit) {
    await offerCopy(filePath).catch(() => {}) // the page hears why the file doesn't open
    throw codedError('FILE_TOO_LARGE')
  }
  const bytes = await fs.promises.readFile(filePath)
  const isEmptiedText = bytes.length === 0 && isMarkdown(extension)
  if (!isEmptiedText) await validOffice(bytes, extension, limit)
  return sha256(bytes)
}

/** Without a final answer everything stays as it is, and the next sync asks again. */
async function settleUpload(entry: CloudArtifactEntry, owner: CopyOwner, fileHash: string) {
  const question = queryOperation(owner, entry.pendingOperationId).catch(() => undefined)
  const operation = await withTimeLimit(question, SETTLE_LIMIT_MS, () => undefined)
  const result = validSyncResult(operation)
  if (result) adoptUpload(entry, result.new_version, entry.pendingInputHash || fileHash, fileHash)
  else if (operation?.status === 'failed') updateCopy(entry, NOTHING_PENDING)
}

/** Replaces the copy that lies there, unless somebody has edited it meanwhile: then it is taken up as it is. */
async function downloadCopy(request: OpenRequest, cloud: Fields, old?: RestoredCopy) {
  const { owner } = request
  const entry = newEntry(request, cloud.file_name)
  const { extension, filePath } = entry
  if (!isSupported(extension) || !describes(cloud, entry)) throw codedError('INVALID_METADATA')
  const isEdited = async ({ entry: { filePath }, stamp }: RestoredCopy) =>
    (await owner.holdsDraft?.(filePath)) || stampOf(filePath) !== stamp
  let taken = entry
  await downloadFixedCopy({ ...request, cloud, extension }, async downloaded => {
    if (old && (await isEdited(old))) {
      taken = old.entry
      return
    }
    stopIfCancelled(request.signal)
    // The old file goes first, as on most computers a name in another case is the same file's. After a kill between
    // these steps the file is missing, and is downloaded again.
    if (old) retryWhileHeld(() => fs.rmSync(old.entry.filePath, { force: true }))
    updateCopy(entry, stateOfVersion(cloud.base_version, cloud.content_sha256))
    retryWhileHeld(() => fs.renameSync(downloaded, filePath))
  })
  return taken
}

function newEntry({ owner, target, directory }: OpenRequest, name: unknown): CloudArtifactEntry {
  const fileName = safeFileName(name)
  const extension = extensionOf(fileName)
  if (owner.canEdit && !owner.canEdit(extension)) throw codedError('EDITOR_UNAVAILABLE')
  return {
    ...target,
    ...stateOfVersion('', ''),
    resourceId: randomUUID(),
    ownerPageId: owner.contents.id,
    ownerFrame: owner.frame,
    ownerFrameUrl: owner.url,
    ownerOrigin: owner.ownerOrigin,
    accountHash: owner.accountHash,
    directory,
    filePath: path.join(directory, fileName),
    fileName,
    extension,
  }
}
