/** Checks a request before it is accepted, and its image again whenever it is used. The first failed check gives the code. */
import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import fs from 'node:fs/promises'
import path from 'node:path'
import { buffer } from 'node:stream/consumers'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { codedError, publicErrorCode } from '../../../lib/coded-error'
import { type Fields, fieldsOf, parseJson } from '../../../lib/values'
import { SNIFF_BYTES, sniffMime } from '../../image-type'
import {
  type Failure,
  failure,
  HANDOFF_VERSION,
  INTERNAL,
  isErrorCode,
  MAX_AI_IMAGE_BYTES,
  MIME_BY_EXT,
  REQUEST_TTL_MS,
  SOURCE_ACTIONS,
} from '../constants'
import { type HandoffPlace, locateRequest, MANIFEST_FILE, realPathWithin } from './request-folder'

/** How far a time in a request's files may lie ahead. */
export const CLOCK_SKEW_MS = 5000
const HASH_CHUNK_BYTES = 1024 * 1024
const SOURCE_GONE = failure('SOURCE_GONE', true)

/**
 * The viewer's claims about its image. The types hold only for an object that `checkManifest` has
 * returned.
 */
export interface ImageHandoffManifest {
  sourceAction: string
  actionKey: string
  createdAt: number
  sizeBytes: number
  sha256: string
  fileName: string
  relativePath: string
  mimeType: string
}

/** Both paths are real ones. */
export interface ValidRequest {
  requestDir: string
  filePath: string
  manifest: ImageHandoffManifest
}

export async function validateRequest(
  place: HandoffPlace,
  requestId: string,
  now: () => number,
): Promise<({ ok: true } & ValidRequest) | Failure> {
  // The checks below throw coded errors, and the catch turns them into results. The manifest is
  // checked in full before the image is touched, since it names the file to open.
  try {
    const requestDir = await locateRequest(place, requestId)
    const text = await fs.readFile(path.join(requestDir, MANIFEST_FILE), 'utf8')
    const manifest = checkManifest(fieldsOf(parseJson(text)), requestId, now())
    return { ok: true, requestDir, manifest, filePath: await checkImage(requestDir, manifest) }
  } catch (error) {
    const code = publicErrorCode(error, '')
    // Covers a missing root, folder, manifest or image alike. It is retryable, as the viewer can
    // write the request again under the same id.
    if (code === 'ENOENT') return failure('REQUEST_NOT_FOUND', true)
    return isErrorCode(code) ? failure(code, code === 'REQUEST_EXPIRED') : INTERNAL
  }
}

export async function verifyAcceptedSource(request: ValidRequest): Promise<{ ok: true } | Failure> {
  const image = await readImage(request)
  if (!image.ok) return image
  // Compares the type found in the bytes with the manifest once more, which `readAcceptedImage`
  // leaves out.
  if (sniffMime(image.bytes) !== request.manifest.mimeType) return failure('UNSUPPORTED_FORMAT')
  return checkDigest(request, image.bytes)
}

export async function readAcceptedImage(request: ValidRequest) {
  const image = await readImage(request)
  return image.ok ? checkDigest(request, image.bytes) : image
}

/** Whether the fields say that they are this request's manifest, and when it was made. */
export function isManifestOf(fields: Fields, requestId: string): boolean {
  return (
    fields.version === HANDOFF_VERSION &&
    fields.requestId === requestId &&
    SOURCE_ACTIONS.has(fields.sourceAction) &&
    fields.actionKey === SOURCE_ACTIONS.get(fields.sourceAction) &&
    fields.targetBehavior === 'new_task' &&
    Number.isFinite(fields.createdAt)
  )
}

function checkManifest(fields: Fields, requestId: string, now: number): ImageHandoffManifest {
  // The cast proves nothing: until the demands below have passed, each value may have any type or
  // be missing.
  const manifest = fields as unknown as ImageHandoffManifest
  const { createdAt, sizeBytes, sha256, fileName, relativePath, mimeType } = manifest
  const hasSize = Number.isSafeInteger(sizeBytes) && sizeBytes >= 0
  const hasDigest = typeof sha256 === 'string' && /^[\da-f]{64}$/.test(sha256)
  demand(isManifestOf(fields, requestId) && hasSize && hasDigest, 'MANIFEST_INVALID')
  // With a period of 60,000 ms, an age of exactly 60,000 passes and 60,001 fails; a time ahead
  // passes up to 5000 ms.
  demand(now - createdAt <= REQUEST_TTL_MS && createdAt - now <= CLOCK_SKEW_MS, 'REQUEST_EXPIRED')
  demand(sizeBytes <= MAX_AI_IMAGE_BYTES, 'IMAGE_TOO_LARGE')
  // Rules out folders in either name, so that joining `relativePath` to the request folder can't
  // lead down or up through a separator.
  demand(isBareName(fileName) && isBareName(relativePath), 'MANIFEST_INVALID')
  // 'A.PNG' counts as '.png', while the name '.png' has no extension at all and is refused as
  // unsupported.
  const extension = path.extname(fileName).toLowerCase()
  demand(extension in MIME_BY_EXT && MIME_BY_EXT[extension] === mimeType, 'UNSUPPORTED_FORMAT')
  demand(path.extname(relativePath).toLowerCase() === extension, 'MANIFEST_INVALID')
  return manifest
}

async function checkImage(requestDir: string, manifest: ImageHandoffManifest): Promise<string> {
  const named = path.join(requestDir, manifest.relativePath)
  // `lstat` looks at a link itself, so a symbolic link is not a file here. A link count above 1
  // means that the same data also has a name elsewhere.
  const stats = await fs.lstat(named)
  demand(stats.isFile() && stats.nlink === 1, 'PATH_REJECTED')
  const filePath = await realPathWithin(requestDir, named)
  demand(stats.size === manifest.sizeBytes, 'MANIFEST_INVALID')
  // `end` is inclusive, hence the minus one. Reading the first bytes is cheap, so a wrong type is
  // refused before the whole file is hashed.
  const head = await buffer(createReadStream(filePath, { end: SNIFF_BYTES - 1 }))
  demand(sniffMime(head) === manifest.mimeType, 'UNSUPPORTED_FORMAT')
  demand((await sha256File(filePath)) === manifest.sha256, 'HASH_MISMATCH')
  return filePath
}

/** The viewer can replace the image, or its folder, by a link after the acceptance. */
async function readImage({ filePath, manifest }: ValidRequest) {
  try {
    const stats = await fs.lstat(filePath)
    // The size is compared before the read, so a file that has grown is never loaded into memory.
    if (!stats.isFile() || stats.nlink !== 1 || stats.size !== manifest.sizeBytes)
      return SOURCE_GONE
    // `lstat` doesn't follow a link at the end of the path, but does follow one in a folder above
    // it. The stored path was a real one, so any difference means that something on the way is now
    // a link.
    if ((await fs.realpath(filePath)) !== filePath) return failure('PATH_REJECTED')
    const bytes = await fs.readFile(filePath)
    // The file can change between the two calls, so the length is checked again on what was really
    // read.
    return bytes.length === manifest.sizeBytes ? { ok: true as const, bytes } : SOURCE_GONE
  } catch {
    return SOURCE_GONE
  }
}

/** In slices, so that a large image never holds the main thread up. */
async function checkDigest({ manifest }: ValidRequest, bytes: Buffer) {
  const hash = createHash('sha256')
  // An image of 2.5 MiB takes three slices, starting at 0, 1 and 2 MiB; `subarray` cuts the last
  // one off at the end of the data without copying.
  for (let start = 0; start < bytes.length; start += HASH_CHUNK_BYTES) {
    hash.update(bytes.subarray(start, start + HASH_CHUNK_BYTES))
    await nextTurn()
  }
  const digest = hash.digest('hex')
  // Returns the very bytes that were hashed, so a later change of the file can't affect what the
  // caller gets.
  return digest === manifest.sha256 ? { ok: true as const, bytes } : failure('HASH_MISMATCH')
}

async function sha256File(filePath: string): Promise<string> {
  const hash = createHash('sha256')
  // Streams the file, so at acceptance the whole image is never held in memory.
  for await (const chunk of createReadStream(filePath, { highWaterMark: HASH_CHUNK_BYTES }))
    hash.update(chunk)
  return hash.digest('hex')
}

function isBareName(name: unknown): boolean {
  // 'a/b.png' fails, because its base name is 'b.png'.
  return typeof name === 'string' && name !== '' && path.basename(name) === name
}

function demand(holds: boolean, code: Failure['code']) {
  if (!holds) throw codedError(code)
}
