/** Finds, opens and streams the files of a preview. A revocation closes whatever is open here. */
import { constants, type Stats } from 'node:fs'
import fs, { type FileHandle } from 'node:fs/promises'
import path from 'node:path'
import type { UnderlyingSource } from 'node:stream/web'
import { codedError } from '../../lib/coded-error'
import { foreignFiles } from '../../lib/foreign-files'
import { type LocalPreviewCapability, stableFileStatSignature } from '../capabilities/capability'
import { isPathInside } from '../paths/path-forms'
import { decodeRequestSegments } from '../preview-urls'
import type { ByteRange } from './responses'

const CHUNK_BYTES = 256 * 1024

export interface Target {
  route: string
  realPath: string
  stat: Stats
}

/** Undefined unless the address names a regular file that really lies in the preview's folder. */
export async function resolveRequestTarget(
  capability: LocalPreviewCapability,
  url: URL,
): Promise<Target | undefined> {
  const route = decodeRequestSegments(url)?.join('/')
  if (!route || !capability.mainExists) return
  if (!capability.allowsScopedAssets && route !== capability.routePath) return
  const candidate = path.join(capability.scopeCandidatePath, route)
  if (!isPathInside(capability.scopeCandidatePath, candidate)) return
  try {
    const realPath = await foreignFiles.realpath(candidate)
    if (!isPathInside(capability.scopeRealPath, realPath)) return
    const stat = await foreignFiles.stat(realPath)
    return stat.isFile() ? { route, realPath, stat } : undefined
  } catch {
    return // missing or unreadable
  }
}

export type OpenedFile = Awaited<ReturnType<typeof openTarget>>

/** Fails when another file or a link has taken the target's place since it was checked. */
export async function openTarget({ activeFileHandles }: LocalPreviewCapability, target: Target) {
  const handle = await fs.open(target.realPath, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0))
  activeFileHandles.add(handle)
  const close = async () => {
    if (activeFileHandles.delete(handle)) await handle.close().catch(() => {}) // it was only read
  }
  try {
    const stat = await handle.stat()
    if (!stat.isFile() || !matchesOpenedFileIdentity(target.stat, stat)) throw changedDuringRead()
    return { handle, stat, close }
  } catch (error) {
    await close()
    throw error
  }
}

/** A presentation that is saved while it is read would arrive as a broken archive. */
export async function readStablePptSnapshot({ handle, stat }: OpenedFile): Promise<Buffer> {
  const bytes = await handle.readFile()
  const isSame = stableFileStatSignature(await handle.stat()) === stableFileStatSignature(stat)
  if (!isSame || bytes.length !== stat.size) throw changedDuringRead()
  return bytes
}

export async function readChunk(handle: FileHandle, position: number, length: number) {
  const { buffer, bytesRead } = await handle.read(Buffer.allocUnsafeSlow(length), { position })
  if (bytesRead === 0) throw changedDuringRead() // shorter now than the length that was announced
  return buffer.subarray(0, bytesRead)
}

export interface ByteSource {
  read(position: number, length: number): Uint8Array | Promise<Uint8Array>
  /** Called once, however the stream ends. */
  onEnd(): unknown
}

/** Reads only as fast as the page does. */
export function streamRange(
  { activeStreams }: LocalPreviewCapability,
  { start, end }: ByteRange,
  { read, onEnd }: ByteSource,
): ReadableStream<Uint8Array> {
  let position = start
  let output: ReadableStreamDefaultController<Uint8Array>
  const stream = { destroy: () => finish(() => output.error(codedError('PREVIEW_ENDED'))) }
  activeStreams.add(stream)

  const source: UnderlyingSource<Uint8Array> = {
    start(controller) {
      output = controller
    },
    async pull() {
      try {
        if (position <= end) {
          const chunk = await read(position, Math.min(CHUNK_BYTES, end - position + 1))
          position += chunk.length
          output.enqueue(chunk)
        }
        if (position > end) finish(() => output.close())
      } catch {
        stream.destroy() // the system's error would name the file
      }
    },
    cancel: () => finish(),
  }
  return new ReadableStream(source, { highWaterMark: 0 })

  function finish(tellReader?: () => void) {
    if (!activeStreams.delete(stream)) return
    tellReader?.()
    onEnd()
  }
}

/** Windows gives no numbers that can be relied on. */
function matchesOpenedFileIdentity(expected: Stats, actual: Stats): boolean {
  return (
    process.platform === 'win32' || (expected.dev === actual.dev && expected.ino === actual.ino)
  )
}

function changedDuringRead() {
  return codedError('LOCAL_FILE_CHANGED_DURING_READ')
}
