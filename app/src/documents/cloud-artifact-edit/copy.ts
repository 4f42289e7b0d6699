/** A local editing copy of a cloud file: who holds it, what it is based on, and the manifest that keeps this across restarts. */
import { createHash, randomUUID } from 'node:crypto'
import fs from 'node:fs'
import path from 'node:path'
import type { WebFrameMain } from 'electron'
import type { CloudArtifactOwner } from '../../bridge/frame-owner'
import { writeFileAtomic } from '../../lib/atomic-file'
import { codedError, publicErrorCode } from '../../lib/coded-error'
import { type Fields, isRecord } from '../../lib/values'
import { maxBytesFor } from './validation'

const MANIFEST = 'manifest.json'
/** The names of temporary files and folders. No document has such a name. */
const TEMPORARY =
  /^(\.(backup|incoming)-[\da-f-]{36}|(\.download-|manifest\.json\.\d+\.)[\da-f-]{36}\.tmp)$/

export interface CopyOwner
  extends Pick<
    CloudArtifactOwner,
    | 'contents'
    | 'frame'
    | 'url'
    | 'processId'
    | 'routingId'
    | 'ownerOrigin'
    | 'accountHash'
    | 'assertCurrent'
  > {
  /** Has the owner's page ask the cloud gateway. */
  rpc?: (method: string, params: Fields) => Promise<unknown>
  canEdit?: (extension: string) => boolean
  /** Whether any editor may hold changes that the file lacks, also one that was opened before the page changed its address. */
  holdsDraft?: (filePath: string) => Promise<boolean>
}

export interface Target {
  sessionId: string
  artifactId: number
}

/** How a copy stands to the cloud. */
interface CopyState {
  baseVersion: string
  /** Of the base version's bytes. */
  downloadedHash: string
  status: 'editing' | 'conflict' | 'pending' | 'synced'
  /** The upload whose outcome is not known yet, and the hash of its bytes. */
  pendingOperationId: string
  pendingInputHash: string
  /** The cloud's version at the last check that conflicted. Not in the manifest. */
  conflictVersion: string
}

export interface CloudArtifactEntry extends Target, CopyState {
  /** The only handle that the page gets. */
  resourceId: string
  ownerPageId: number
  ownerFrame: WebFrameMain
  ownerFrameUrl: string
  ownerOrigin: string
  accountHash: string
  directory: string
  filePath: string
  fileName: string
  extension: string
}

export const NOTHING_PENDING = { pendingOperationId: '', pendingInputHash: '' }

/** The state of a copy that has just been downloaded. */
export function stateOfVersion(baseVersion: string, downloadedHash: string): CopyState {
  return { baseVersion, downloadedHash, status: 'editing', conflictVersion: '', ...NOTHING_PENDING }
}

/** Writes the manifest first, so that the entry never says more than a restart would find. */
export function updateCopy(entry: CloudArtifactEntry, change: Partial<CopyState> = {}) {
  const next = { ...entry, ...change }
  const manifest = {
    origin: next.ownerOrigin,
    accountHash: next.accountHash,
    sessionId: next.sessionId,
    artifactId: next.artifactId,
    fileName: next.fileName,
    baseVersion: next.baseVersion,
    downloadedHash: next.downloadedHash,
    status: next.status,
    pendingOperationId: next.pendingOperationId,
    pendingInputHash: next.pendingInputHash,
  }
  writeFileAtomic(path.join(entry.directory, MANIFEST), JSON.stringify(manifest), {
    tag: randomUUID(),
  })
  Object.assign(entry, change)
}

/** Removes what a killed client has left beside the copy. Nothing may be under way there. */
export function removeLeftovers(directory: string) {
  try {
    const names = fs.readdirSync(directory).filter(name => TEMPORARY.test(name))
    for (const name of names) fs.rmSync(path.join(directory, name), { recursive: true })
  } catch {
    // There is no folder yet, or a virus scanner holds a file, which the next run removes.
  }
}

/** Undefined when the folder holds no copy. Files that no manifest explains may be the user's work, and are refused. */
export async function readManifest(directory: string): Promise<Fields | undefined> {
  try {
    const names = await fs.promises.readdir(directory)
    if (names.every(name => TEMPORARY.test(name))) return
    const manifest = JSON.parse(await fs.promises.readFile(path.join(directory, MANIFEST), 'utf8'))
    if (isRecord(manifest)) return manifest
  } catch (error) {
    if (publicErrorCode(error, '') === 'ENOENT' && !fs.existsSync(directory)) return
  }
  throw codedError('LOCAL_COPY_INVALID')
}

/** Whether the file holds anything that the cloud may lack. */
export async function isFileDirty(entry: CloudArtifactEntry): Promise<boolean> {
  const { size } = await fs.promises.stat(entry.filePath)
  if (size > maxBytesFor(entry.extension) || entry.pendingOperationId) return true
  return (await hashOfFile(entry.filePath)) !== entry.downloadedHash
}

/** Changes whenever somebody writes to the file, and is much quicker than its hash. Empty when there is no file. */
export function stampOf(filePath: string): string {
  const stat = fs.statSync(filePath, { throwIfNoEntry: false })
  return stat ? [stat.ino, stat.size, stat.mtimeMs].join() : ''
}

export async function hashOfFile(filePath: string): Promise<string> {
  const hash = createHash('sha256')
  for await (const chunk of fs.createReadStream(filePath)) hash.update(chunk)
  return hash.digest('hex')
}
