/** Answers a page's request for a file, whole or in part: players read films piece by piece. */
import fs from 'node:fs'
import path from 'node:path'
import { createLimitedQueue } from '../../../lib/limited-queue'

const TYPES: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json; charset=utf-8',
  '.txt': 'text/plain; charset=utf-8',
  '.vtt': 'text/vtt; charset=utf-8',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.avif': 'image/avif',
  '.mp4': 'video/mp4',
  '.m4v': 'video/mp4',
  '.mov': 'video/quicktime',
  '.webm': 'video/webm',
  '.mp3': 'audio/mpeg',
  '.m4a': 'audio/mp4',
  '.aac': 'audio/aac',
  '.wav': 'audio/wav',
  '.ogg': 'audio/ogg',
  '.ttf': 'font/ttf',
  '.otf': 'font/otf',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
}

/** How much is read at a time: little at first, more for a page that reads on. */
const PIECE_BYTES = { first: 2 ** 16, most: 2 ** 19 }
/** Limits how many files are open at once, however many pages wait for a piece. */
const reads = createLimitedQueue(16)

export async function answerFile(
  file: string,
  range: string | null,
  policy: string,
): Promise<Response> {
  const status = await fs.promises.stat(file)
  if (!status.isFile()) return notFound()
  const { size } = status
  const headers: Record<string, string> = {
    'content-type': TYPES[path.extname(file).toLowerCase()] ?? 'application/octet-stream',
    'content-security-policy': policy,
    'access-control-allow-origin': '*', // the page's origin is opaque: even its own files are foreign to it
    'cache-control': 'no-store',
    'x-content-type-options': 'nosniff',
    'accept-ranges': 'bytes',
  }
  const part = partOf(range, size)
  if (part === 'outside')
    return new Response(null, {
      status: 416,
      headers: { ...headers, 'content-range': `bytes */${size}` },
    })
  const { start, end } = part ?? { start: 0, end: size - 1 }
  headers['content-length'] = String(end - start + 1)
  if (part) headers['content-range'] = `bytes ${start}-${end}/${size}`
  const body = size ? streamFile(file, start, end) : null
  return new Response(body, { status: part ? 206 : 200, headers })
}

/** The file is open only while a piece is read: players, and films that mean harm, leave many answers unread. */
function streamFile(file: string, start: number, end: number): ReadableStream<Uint8Array> {
  let position = start
  const pull = async (controller: ReadableStreamDefaultController<Uint8Array>) => {
    const { first, most } = PIECE_BYTES
    const size = Math.min(Math.max(first, position - start), most, end + 1 - position)
    const piece = await reads.run(() => readPiece(file, position, size))
    position += piece.length
    controller.enqueue(piece)
    if (position > end) controller.close()
  }
  return new ReadableStream({ pull }, { highWaterMark: 0 })
}

async function readPiece(file: string, position: number, size: number): Promise<Uint8Array> {
  const handle = await fs.promises.open(file)
  try {
    const { buffer, bytesRead } = await handle.read(new Uint8Array(size), 0, size, position)
    if (!bytesRead) throw new Error(`This file has become shorter: ${file}`)
    return buffer.subarray(0, bytesRead)
  } finally {
    await handle.close()
  }
}

export const notFound = () => new Response(null, { status: 404 })

/** Undefined for a request of the whole file, also for one whose form isn't understood. */
function partOf(range: string | null, size: number) {
  const [, from, to] = /^bytes=(\d*)-(\d*)$/.exec(range ?? '') ?? []
  if (!from && !to) return
  const start = from ? Number(from) : Math.max(0, size - Number(to))
  const end = from && to ? Math.min(Number(to), size - 1) : size - 1
  return start <= end ? { start, end } : 'outside'
}
