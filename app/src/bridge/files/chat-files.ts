/** Reads the files that are put into a chat. How large one may be depends on how it comes. */
import fs from 'node:fs/promises'
import path from 'node:path'
import { codedError } from '../../lib/coded-error'
import { foreignFiles } from '../../lib/foreign-files'

/** The most that Node.js reads into one block. */
const ONE_BLOCK = 2 ** 31 - 1

export const MOST_BYTES = {
  /** On the main window or the drop card. */
  dropped: ONE_BLOCK,
  /** By another program. */
  attached: ONE_BLOCK,
  /** To a note in the film editor: a picture, and where in the film it belongs. */
  filmNote: 20 * 1024 ** 2,
}

export interface ChatFile {
  name: string
  bytes: ArrayBuffer
}

export async function readChatFile(file: string, way: keyof typeof MOST_BYTES): Promise<ChatFile> {
  const status = await foreignFiles.stat(file)
  if (!status.isFile()) throw codedError('NOT_A_FILE')
  if (status.size > MOST_BYTES[way]) throw codedError('FILE_TOO_LARGE')
  return { name: path.basename(file), bytes: ownBlock(await fs.readFile(file)) }
}

/** Small buffers are cut from a shared block, whose other bytes the page must not see. */
function ownBlock({ buffer, byteOffset, byteLength }: Uint8Array<ArrayBuffer>): ArrayBuffer {
  return byteLength === buffer.byteLength
    ? buffer
    : buffer.slice(byteOffset, byteOffset + byteLength)
}
