/** Fetches one version of a cloud file, chunk by chunk through the owner's page, and checks it before anybody uses it. */
import { createHash, randomUUID } from 'node:crypto'
import { addAbortListener } from 'node:events'
import fs from 'node:fs/promises'
import path from 'node:path'
import { removeLeftover } from '../../lib/atomic-file'
import { codedError } from '../../lib/coded-error'
import { textOf } from '../../lib/values'
import type { CopyOwner } from './copy'
import { askGateway, CHUNK_BYTES, type CloudFile, isWithin } from './gateway'
import { MAX_BYTES, maxBytesFor, validOffice } from './validation'

/**
 * Anchored at both ends, with a ticket of exactly 64 lowercase hex digits, so a longer path or an
 * uppercase digit doesn't match.
 */
const DOWNLOAD_PATH = /^\/api\/filesystem\/artifacts\/download\/([0-9a-f]{64})$/

interface DownloadRequest {
  owner: CopyOwner
  cloud: CloudFile
  extension: string
  directory: string
  signal?: AbortSignal
}

/** Hands the checked bytes to `use` as a temporary file in the folder, which is gone afterwards unless it was moved. */
export async function downloadFixedCopy(
  request: DownloadRequest,
  use: (downloaded: string) => unknown,
) {
  const { owner, cloud, extension, directory, signal } = request
  const ticket = ticketOf(cloud.download_url, owner.ownerOrigin)
  stopIfCancelled(signal)
  await fs.mkdir(directory, { recursive: true, mode: 0o700 })
  // Lies in the copy's own folder, so `use` can put it in place with a plain rename.
  const temporary = path.join(directory, `.download-${randomUUID()}.tmp`)
  try {
    const { size, hash } = await receive(request, ticket, temporary)
    // The chunks' own `total` only shows that the answers agree with each other; this ties the
    // bytes to the version that `cloud` describes.
    if (size !== cloud.size || hash !== cloud.content_sha256) throw codedError('DOWNLOAD_MISMATCH')
    stopIfCancelled(signal)
    await validOffice(await fs.readFile(temporary), extension)
    stopIfCancelled(signal)
    await use(temporary)
  } finally {
    removeLeftover(temporary)
  }
}

/** The address is never fetched: its last part is the ticket for the chunks. */
function ticketOf(address: unknown, origin: string): string {
  const url = URL.parse(textOf(address), origin)
  // An address that doesn't parse gives null above and ends as FORBIDDEN_URL, like one of another
  // origin.
  const ticket = url?.origin === origin && DOWNLOAD_PATH.exec(url.pathname)?.[1]
  if (!ticket) throw codedError('FORBIDDEN_URL')
  return ticket
}

async function receive({ owner, extension, signal }: DownloadRequest, ticket: string, to: string) {
  const stopUnlessWanted = async () => {
    stopIfCancelled(signal)
    if (!(await owner.assertCurrent())) throw codedError('FORBIDDEN')
  }
  const hash = createHash('sha256')
  let size = 0
  const file = await fs.open(to, 'wx', 0o600)
  try {
    for await (const chunk of downloadChunks(owner, ticket, signal)) {
      await stopUnlessWanted()
      size += chunk.length
      // Checked before the write, so the temporary file never grows past the limit for its type.
      if (size > maxBytesFor(extension)) throw codedError('FILE_TOO_LARGE')
      hash.update(chunk)
      await file.appendFile(chunk)
    }
    await file.sync() // the manifest that follows vouches for these bytes
    await stopUnlessWanted()
  } finally {
    await file.close()
  }
  return { size, hash: hash.digest('hex') }
}

/**
 * Asks for a chunk only when the caller has dealt with the one before. If the gateway fills its
 * chunks, a file of 600000 bytes takes offsets 0, 262144 and 524288; the last brings 75712 bytes,
 * and the offset then equals `total`.
 */
async function* downloadChunks(owner: CopyOwner, ticket: string, signal?: AbortSignal) {
  for (let offset = 0; ; ) {
    stopIfCancelled(signal)
    const question = askGateway(owner, 'artifact.edit.downloadChunk', { ticket, offset })
    const answer = await withAbort(question, signal)
    const bytes = Buffer.from(textOf(answer.data), 'base64')
    // `Buffer.from` skips characters that aren't base64 instead of throwing, so the length is
    // compared too. At least one byte per answer keeps the offset moving, without which the loop
    // might not end.
    const isSized = isWithin(answer.size, 1, CHUNK_BYTES) && bytes.length === answer.size
    if (answer.offset !== offset || !isSized) throw codedError('DOWNLOAD_MISMATCH')
    yield bytes
    offset += bytes.length
    if (!isWithin(answer.total, offset, MAX_BYTES)) throw codedError('DOWNLOAD_MISMATCH')
    if (offset === answer.total) return
  }
}

function withAbort<Result>(work: Promise<Result>, signal?: AbortSignal): Promise<Result> {
  if (!signal) return work
  return new Promise((resolve, reject) => {
    // An abort ends the waiting, not the gateway call, whose late answer then changes nothing.
    // Removing the listener keeps a long download from piling up one per chunk on the same signal.
    const listener = addAbortListener(signal, () => reject(codedError('DOWNLOAD_CANCELLED')))
    work.then(resolve, reject).finally(() => listener[Symbol.dispose]())
  })
}

export function stopIfCancelled(signal?: AbortSignal) {
  if (signal?.aborted) throw codedError('DOWNLOAD_CANCELLED')
}
