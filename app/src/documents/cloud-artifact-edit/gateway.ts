/** The cloud gateway's artifact methods. Every request goes through the owner's page, on that page's own connection. */
import { codedError, errorMessage } from '../../lib/coded-error'
import { sha256 } from '../../lib/sha256'
import { type Fields, fieldsOf, textOf } from '../../lib/values'
import { extensionOf, formatOf } from '../formats'
import type { CloudArtifactEntry, CopyOwner, Target } from './copy'
import { maxBytesFor } from './validation'

export const CHUNK_BYTES = 256 * 1024
/** A revision number, and the SHA-256 of that version's content. */
const VERSION = /^r\d+:[0-9a-f]{64}$/
const HASH = /^[0-9a-f]{64}$/

export interface CloudFile extends Fields {
  size: number
  base_version: string
  content_sha256: string
}

export type SyncResult = Fields & { new_version: string }

export const isVersion = (value: unknown): value is string => VERSION.test(textOf(value))
export const isHash = (value: unknown): value is string => HASH.test(textOf(value))

const typeOf = (extension: string) => formatOf(extension)?.name

export function isWithin(value: unknown, least: number, most: number): value is number {
  return Number.isSafeInteger(value) && (value as number) >= least && (value as number) <= most
}

export function requireRelay({ rpc }: CopyOwner) {
  if (!rpc) throw codedError('ARTIFACT_API_UNAVAILABLE')
  return rpc
}

/** Returns the answer's result, and throws its code. */
export async function askGateway(owner: CopyOwner, method: string, params: Fields) {
  const { ok, result, error } = fieldsOf(await requireRelay(owner)(method, params))
  if (!ok) throw codedError(textOf(fieldsOf(error).code) || 'GATEWAY_REQUEST_FAILED')
  return fieldsOf(result)
}

/** As `inspect`, with an address to download the file from. */
export const prepare = (owner: CopyOwner, target: Target) =>
  askGateway(owner, 'artifact.edit.prepare', nameOf(target))

export const inspect = (owner: CopyOwner, target: Target) =>
  askGateway(owner, 'artifact.edit.inspect', nameOf(target))

/** Whether an answer of `prepare` or `inspect` is sound, and about this file, which may have got another name. */
export function describes(answer: Fields, entry: CloudArtifactEntry): answer is CloudFile {
  return (
    answer.id === entry.artifactId &&
    answer.session_id === entry.sessionId &&
    typeOf(extensionOf(textOf(answer.file_name))) === typeOf(entry.extension) &&
    isWithin(answer.size, 1, maxBytesFor(entry.extension)) &&
    isVersion(answer.base_version) &&
    isHash(answer.content_sha256)
  )
}

/** Whether `prepare` or `inspect` has failed because the cloud no longer has the file. */
export const isRemoved = (error: unknown) =>
  ['ARTIFACT_FILE_NOT_FOUND', 'ARTIFACT_NOT_FOUND'].includes(errorMessage(error))

/** Undefined when the gateway knows no such operation. */
export async function queryOperation(owner: CopyOwner, operationId: string) {
  try {
    return await askGateway(owner, 'artifact.edit.operation', { operation_id: operationId })
  } catch (error) {
    if (errorMessage(error) !== 'ARTIFACT_OPERATION_NOT_FOUND') throw error
  }
}

/** The result of an operation that has succeeded, if it is a sound one. */
export function validSyncResult(operation: Fields | undefined): SyncResult | undefined {
  const result = fieldsOf(operation?.result)
  const url = URL.parse(textOf(result.new_url))
  const isSafeUrl = url?.protocol === 'https:' && url.hostname && !url.username && !url.password
  if (operation?.status === 'succeeded' && isVersion(result.new_version) && isSafeUrl)
    return result as SyncResult
}

/** Returns the operation's record. Begins behind the bytes that the gateway has got from an earlier attempt. */
export async function upload(
  owner: CopyOwner,
  target: Target,
  { bytes, baseVersion, operationId }: { bytes: Buffer; baseVersion: string; operationId: string },
) {
  const { upload_id, offset: start } = await askGateway(owner, 'artifact.edit.uploadBegin', {
    ...nameOf(target),
    base_version: baseVersion,
    operation_id: operationId,
    size: bytes.length,
    sha256: sha256(bytes),
  })
  if (!isWithin(start, 0, bytes.length)) throw codedError('INVALID_UPLOAD_OFFSET')
  for (let offset = start; offset < bytes.length; offset += CHUNK_BYTES) {
    const part = bytes.subarray(offset, offset + CHUNK_BYTES)
    const data = part.toString('base64')
    const answer = await askGateway(owner, 'artifact.edit.uploadChunk', { upload_id, offset, data })
    if (answer.offset !== offset + part.length) throw codedError('INVALID_UPLOAD_OFFSET')
  }
  return askGateway(owner, 'artifact.edit.uploadCommit', { upload_id })
}

function nameOf({ sessionId, artifactId }: Target) {
  return { session_id: sessionId, id: artifactId }
}
