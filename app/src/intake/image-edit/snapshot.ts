/** Reads an image into memory, so that the page gets what was there at the launch, whole or not at all. */
import type { Stats } from 'node:fs'
import fs, { type FileHandle } from 'node:fs/promises'
import path from 'node:path'
import { codedError } from '../../lib/coded-error'
import { matchesSignature } from '../image-type'

export const MAX_IMAGE_BYTES = 20 * 1024 * 1024
export const FORMATS: Record<string, string> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  webp: 'image/webp',
  gif: 'image/gif',
  bmp: 'image/bmp',
}
const SIGNS_OF_CHANGE: (keyof Stats)[] = ['size', 'mtimeMs', 'ctimeMs', 'dev', 'ino']

export type ImageSnapshot = Awaited<ReturnType<typeof takeSnapshot>>

/** Rejects with a delivery's error code, or with the file system's error. */
export async function takeSnapshot(filePath: string) {
  if (!path.isAbsolute(filePath)) throw codedError('INVALID_ARGUMENTS')
  const realPath = await fs.realpath(filePath)
  const extension = path.extname(realPath).slice(1).toLowerCase()
  if (!Object.hasOwn(FORMATS, extension)) throw codedError('UNSUPPORTED_TYPE')
  const mime = FORMATS[extension]!
  // Before it is opened: opening a pipe or a device can wait for ever.
  if (!(await fs.stat(realPath)).isFile()) throw codedError('NOT_A_FILE')
  const handle = await fs.open(realPath)
  const bytes = await readUnchanged(handle).finally(() => handle.close())
  if (!matchesSignature(bytes, mime)) throw codedError('INVALID_IMAGE')
  return { name: path.basename(realPath), mime, size: bytes.length, bytes }
}

async function readUnchanged(handle: FileHandle): Promise<Buffer> {
  const before = await handle.stat()
  if (!before.isFile()) throw codedError('NOT_A_FILE')
  if (before.size === 0 || before.size > MAX_IMAGE_BYTES) throw codedError('IMAGE_TOO_LARGE')
  const bytes = Buffer.alloc(before.size)
  for (let filled = 0; filled < bytes.length; ) {
    const { bytesRead } = await handle.read(bytes, filled, bytes.length - filled, filled)
    if (!bytesRead) throw codedError('FILE_CHANGED')
    filled += bytesRead
  }
  const after = await handle.stat()
  if (SIGNS_OF_CHANGE.some(sign => before[sign] !== after[sign])) throw codedError('FILE_CHANGED')
  return bytes
}
