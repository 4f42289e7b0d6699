/** Reads an attached file into what the page gets: its bytes, a type and a name to show. */
import fs from 'node:fs/promises'
import path from 'node:path'
import type { DeliveredFile } from '../../bridge/page/file-delivery'
import { codedError } from '../../lib/coded-error'
import { foreignFiles } from '../../lib/foreign-files'
import { normalizeWechatZipChatFilename } from '../chat-export/chat-entry-name'
import { inspectWechatZip } from '../chat-export/inspect'

export const NOT_A_FILE = 'NOT_A_FILE'
/** The most that Node.js reads into one block. */
const MAX_FILE_BYTES = 2 ** 31 - 1

export async function readFileRecord(file: string, type: string): Promise<DeliveredFile> {
  const status = await foreignFiles.stat(file)
  if (!status.isFile()) throw codedError(NOT_A_FILE)
  if (status.size > MAX_FILE_BYTES) throw codedError('FILE_TOO_LARGE')
  const content = await fs.readFile(file)
  if (path.extname(file).toLowerCase() === '.zip') normalizeWechatZipChatFilename(content)
  const presentation = await inspectWechatZip(content, path.basename(file))
  return { bytes: ownBlock(content), type, ...presentation }
}

/** Small buffers are cut from a shared block, whose other bytes the page must not see. */
function ownBlock({ buffer, byteOffset, byteLength }: Uint8Array<ArrayBuffer>): ArrayBuffer {
  return byteLength === buffer.byteLength
    ? buffer
    : buffer.slice(byteOffset, byteOffset + byteLength)
}
