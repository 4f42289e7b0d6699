/**
 * WeChat names the text of an exported chat in Chinese, in UTF-8 or in GBK, which many tools unpack wrongly. It gets an
 * ASCII name of the same length, so that every size, offset and checksum of the archive stays valid.
 */
import {
  isSameBytes,
  readLocalHeader,
  readZipDirectory,
  sourceInMemory,
  type ZipSource,
} from './zip-directory'

export const CHAT_TEXT_NAMES = ['聊天记录.txt', 'chat_history.txt', 'chat_log.txt']

const utf8 = (text: string) => new TextEncoder().encode(text)
const GBK_NAME = Uint8Array.of(0xc1, 0xc4, 0xcc, 0xec, 0xbc, 0xc7, 0xc2, 0xbc, ...utf8('.txt'))
const RENAMES = [
  { from: utf8('聊天记录.txt'), to: utf8('chat_history.txt') },
  { from: GBK_NAME, to: utf8('chat_log.txt') },
]

/** Changes the given bytes. Returns whether they are a chat export whose text was renamed. */
export function normalizeWechatZipChatFilename(bytes: Uint8Array): boolean {
  const rename = planChatRename(sourceInMemory(bytes))
  for (const position of rename?.positions ?? []) bytes.set(rename!.to, position)
  return !!rename
}

/** Where the name stands, in the local header and in the directory. Undefined unless there is exactly one chat text. */
export function planChatRename(source: ZipSource) {
  const directory = readZipDirectory(source)
  if (!directory) return
  const [entry, another] = directory.entries.filter(
    ({ name, path }) => CHAT_TEXT_NAMES.includes(path) || isSameBytes(name, GBK_NAME),
  )
  if (!entry || another) return
  const rename = RENAMES.find(({ from }) => isSameBytes(from, entry.name))
  const local = rename && readLocalHeader(source, directory, entry)
  return local && { ...rename, positions: [local.namePosition, entry.namePosition] }
}
