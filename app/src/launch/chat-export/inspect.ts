/**
 * Reads a preview, and a more telling name, out of an exported chat. This is presentation only: whatever goes wrong, the
 * file keeps its own name.
 */
import { withTimeLimit } from '../../lib/time-limit'
import { CHAT_TEXT_NAMES } from './chat-entry-name'
import { type ChatMessage, parseChatText } from './chat-text'
import { chooseDisplayName } from './display-name'
import {
  type DirectoryEntry,
  readLocalHeader,
  readZipDirectory,
  sourceInMemory,
  type ZipDirectory,
  type ZipSource,
} from './zip-directory'

const GENERIC_NAME = /^(Zip archive( \(\d+\))?|微信分享)\.zip$/i
const DATED_NAME = /^聊天记录_\d{8}(_[^\r\n\\/]+)?( \(\d+\))?\.zip$/i
const INSPECTION_LIMIT_MS = 1000
const MAX_TEXT_BYTES = 64 * 1024
const MAX_COMPRESSED_BYTES = MAX_TEXT_BYTES + 1024
/** How much is decompressed at once. It can grow to a thousand times its size before the next look at the length. */
const INFLATE_PIECE_BYTES = 1024
const STORED = 0
const DEFLATED = 8

export interface ChatPresentation {
  name: string
  wechatForwardedContent?: { version: 1; messages: ChatMessage[]; files: string[] }
}

export async function inspectWechatZip(bytes: Uint8Array, name: string): Promise<ChatPresentation> {
  if (!GENERIC_NAME.test(name) && !DATED_NAME.test(name)) return { name }
  const inspection = inspect(sourceInMemory(bytes), name).catch(() => undefined)
  return (await withTimeLimit(inspection, INSPECTION_LIMIT_MS, () => undefined)) ?? { name }
}

async function inspect(source: ZipSource, name: string): Promise<ChatPresentation | undefined> {
  const directory = readZipDirectory(source)
  if (!directory) return
  const [chat, another] = directory.entries.filter(({ path }) => CHAT_TEXT_NAMES.includes(path))
  const text = chat && !another && (await readChatText(source, directory, chat))
  const messages = text && parseChatText(text)
  if (!messages) return
  const files = attachmentNames(directory.entries.filter(entry => entry !== chat))
  return {
    name: GENERIC_NAME.test(name) ? chooseDisplayName(messages, files) : name,
    wechatForwardedContent: { version: 1, messages, files },
  }
}

async function readChatText(source: ZipSource, directory: ZipDirectory, entry: DirectoryEntry) {
  const { isEncrypted, method, size, compressedSize } = entry
  if (isEncrypted || (method !== STORED && method !== DEFLATED)) return
  if (size > MAX_TEXT_BYTES || compressedSize > MAX_COMPRESSED_BYTES) return
  const local = readLocalHeader(source, directory, entry)
  if (!local) return
  const data = source.read(local.dataPosition, compressedSize)
  const bytes = method === STORED ? data : await inflate(data, size)
  if (bytes.length !== size || crc32(bytes) !== entry.crc32) return
  return new TextDecoder('utf-8', { fatal: true }).decode(bytes)
}

/** Throws as soon as more arrives than was declared; leaving the loop closes the stream. */
async function inflate(data: Uint8Array, declaredSize: number): Promise<Uint8Array> {
  let read = 0
  const pieces = new ReadableStream({
    pull(controller) {
      if (read >= data.length) return controller.close()
      controller.enqueue(data.slice(read, read + INFLATE_PIECE_BYTES))
      read += INFLATE_PIECE_BYTES
    },
  })
  const bytes = new Uint8Array(declaredSize)
  let length = 0
  for await (const chunk of pieces.pipeThrough(new DecompressionStream('deflate-raw'))) {
    bytes.set(chunk, length)
    length += chunk.length
  }
  return bytes.subarray(0, length)
}

function crc32(bytes: Uint8Array): number {
  let crc = ~0
  for (const byte of bytes) {
    crc ^= byte
    for (let bit = 0; bit < 8; bit++) crc = (crc >>> 1) ^ (0xedb88320 & -(crc & 1))
  }
  return ~crc >>> 0
}

/** Without folders, and without what the Finder adds. */
function attachmentNames(entries: DirectoryEntry[]): string[] {
  return entries
    .filter(({ path }) => !/^__MACOSX\/|(^|\/)\.DS_Store$|[\\/]$/.test(path))
    .map(({ path }) => path.split(/[\\/]/).at(-1)!)
}
