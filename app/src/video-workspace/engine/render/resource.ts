/** Answers a page's request for a file, whole or in part: players read films piece by piece. */
import fs from 'node:fs'
import path from 'node:path'
import { Readable } from 'node:stream'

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
    'access-control-allow-origin': '*', // under its policy the page has an origin that nothing is the same as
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
  const body = size ? Readable.toWeb(fs.createReadStream(file, { start, end })) : null
  return new Response(body as ReadableStream | null, { status: part ? 206 : 200, headers })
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
