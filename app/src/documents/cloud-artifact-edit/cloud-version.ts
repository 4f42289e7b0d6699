/** Compares a copy with the cloud's current version, and replaces it by that version. */
import { randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import { removeLeftover, retryWhileHeld } from '../../lib/atomic-file'
import { codedError } from '../../lib/coded-error'
import {
  type CloudArtifactEntry,
  type CopyOwner,
  hashOfFile,
  isFileDirty,
  stampOf,
  stateOfVersion,
  updateCopy,
} from './copy'
import { downloadFixedCopy } from './download'
import { type CloudFile, describes, inspect, isRemoved, prepare } from './gateway'
import { adoptUpload } from './sync'
import { maxBytesFor } from './validation'

interface CheckRequest {
  owner: CopyOwner
  /** Null when the editor cannot tell. */
  hasUnsavedChanges: () => Promise<boolean | null>
}

interface WatchRequest extends CheckRequest {
  discardLocal: boolean
  saveEditors: () => Promise<boolean>
}

interface ReplaceRequest extends CheckRequest {
  discardLocal: boolean
  hasNewEdits: () => Promise<boolean>
  /** The cloud version that the user has agreed to take. */
  remoteVersion: unknown
  closeViews: () => unknown
}

const conflict = () => codedError('ARTIFACT_VERSION_CONFLICT')

/** Whether file or editor hold anything that the cloud may lack; null when the editor cannot tell. */
export async function isDirty(entry: CloudArtifactEntry, { hasUnsavedChanges }: CheckRequest) {
  return (await isFileDirty(entry)) || hasUnsavedChanges()
}

export async function checkCopy(entry: CloudArtifactEntry, request: CheckRequest) {
  const cloud = await inspect(request.owner, entry)
  if (!describes(cloud, entry)) throw codedError('INVALID_METADATA')
  const remoteVersion = cloud.base_version
  const { pendingInputHash } = entry
  // The new version is the user's own upload, whose answer was lost.
  if (remoteVersion !== entry.baseVersion && cloud.content_sha256 === pendingInputHash)
    adoptUpload(entry, remoteVersion, pendingInputHash, await hashOfFile(entry.filePath))

  const dirty = await isDirty(entry, request)
  if (dirty === null) throw codedError('EDITOR_STATUS_UNAVAILABLE')
  const unchanged = { succ: true, dirty, remoteChanged: false as const, conflict: false }

  if (remoteVersion === entry.baseVersion) {
    entry.conflictVersion = ''
    if (entry.status === 'conflict') updateCopy(entry, { status: 'editing' })
    return unchanged
  }
  if (!dirty && cloud.content_sha256 === entry.downloadedHash) {
    updateCopy(entry, { baseVersion: remoteVersion, conflictVersion: '', status: 'editing' })
    return unchanged
  }
  if (dirty) updateCopy(entry, { conflictVersion: remoteVersion, status: 'conflict' })
  return { succ: true, dirty, remoteChanged: true as const, conflict: dirty, remoteVersion }
}

/**
 * Whether the copy holds edits that no sync will take: they have grown too large, or the task has emptied or removed its
 * file, let it grow too large or changed its type.
 */
export async function isStranded(entry: CloudArtifactEntry, owner: CopyOwner): Promise<boolean> {
  try {
    const { size } = await fs.promises.stat(entry.filePath)
    if (size === 0) return false // there is nothing to keep
    if (size > maxBytesFor(entry.extension)) return true
    return (await isFileDirty(entry)) && !describes(await inspect(owner, entry), entry)
  } catch (error) {
    return isRemoved(error)
  }
}

/** Returns whether the file was replaced. A failure leaves file and manifest as they were. */
export async function takeCloudVersion(entry: CloudArtifactEntry, request: ReplaceRequest) {
  const { owner, discardLocal, remoteVersion } = request
  const checked = await checkCopy(entry, request)
  if (!checked.remoteChanged) return false
  const version = checked.remoteVersion
  if ((checked.dirty && !discardLocal) || (remoteVersion && remoteVersion !== version))
    throw conflict()
  const cloud = await prepare(owner, entry)
  if (!describes(cloud, entry) || cloud.base_version !== version) throw conflict()
  if (!version.endsWith(`:${cloud.content_sha256}`)) throw conflict()

  const directory = path.join(entry.directory, `.incoming-${randomUUID()}`)
  try {
    await downloadFixedCopy({ owner, cloud, extension: entry.extension, directory }, async file => {
      if ((await inspect(owner, entry)).base_version !== version) throw conflict()
      await replaceFile(entry, request, file, cloud)
    })
  } finally {
    await fs.promises.rm(directory, { recursive: true, force: true }).catch(() => {}) // it holds only a download
  }
  return true
}

/**
 * The editors stay open until the version has come. Returns how to tell whether the user has typed anything since that he
 * hasn't agreed to give up: his consent covers what there is now, which is therefore saved first.
 */
export async function watchForEdits(entry: CloudArtifactEntry, request: WatchRequest) {
  const { discardLocal, saveEditors, hasUnsavedChanges } = request
  const stamp = () => stampOf(entry.filePath)
  if (!discardLocal)
    return async () => {
      const before = stamp()
      // An editor that has saved just now reports nothing unsaved.
      return (await isDirty(entry, request)) !== false || stamp() !== before
    }
  // An editor that can't save must not keep the cloud's version away.
  if (!(await saveEditors())) return async () => false
  const agreed = stamp()
  return async () => (await hasUnsavedChanges()) !== false || stamp() !== agreed
}

async function replaceFile(
  entry: CloudArtifactEntry,
  request: Pick<ReplaceRequest, 'closeViews' | 'hasNewEdits'>,
  downloaded: string,
  cloud: CloudFile,
) {
  const { filePath } = entry
  const backup = path.join(entry.directory, `.backup-${randomUUID()}`)
  const moveOverCopy = (from: string) => retryWhileHeld(() => fs.renameSync(from, filePath))
  try {
    await fs.promises.copyFile(filePath, backup)
    if (await request.hasNewEdits()) throw conflict()
    request.closeViews()
    moveOverCopy(downloaded)
  } catch (error) {
    removeLeftover(backup) // the copy itself is untouched, and may hold newer edits than its backup
    throw error
  }
  try {
    updateCopy(entry, stateOfVersion(cloud.base_version, cloud.content_sha256))
  } catch (error) {
    moveOverCopy(backup)
    throw error
  }
  removeLeftover(backup)
}
