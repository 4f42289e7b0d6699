/** Reads an attached file into what the page gets: its bytes, a type and a name to show. */
import path from 'node:path'
import { readChatFile } from '../../bridge/files/chat-files'
import type { DeliveredFile } from '../../bridge/page/file-delivery'
import { normalizeWechatZipChatFilename } from '../chat-export/chat-entry-name'
import { inspectWechatZip } from '../chat-export/inspect'

export async function readFileRecord(file: string, type: string): Promise<DeliveredFile> {
  const { name, bytes } = await readChatFile(file, 'attached')
  const content = Buffer.from(bytes)
  if (path.extname(file).toLowerCase() === '.zip') normalizeWechatZipChatFilename(content)
  return { bytes, type, ...(await inspectWechatZip(content, name)) }
}
