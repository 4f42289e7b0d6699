/** Splits the text of an exported chat into its messages. No timer stops a pattern, so each one here runs in linear time. */

const MAX_MESSAGES = 512
const WITH_SENDER =
  /(?<![^\n])·([^\r\n]+)\r?\n(\d{4}年\d{1,2}月\d{1,2}日[ \t]+\d{1,2}:\d{2}(?::\d{2})?)[ \t]*(?:\r?\n|$)/g
/** Messages that were forwarded one by one have neither sender nor time. */
const PLAIN = /(?:^|\n[ \t]*\r?\n)·(?=\S)/g
const KINDS = [
  ['[链接]', 'link'],
  ['[图片]', 'image'],
  ['[文件]', 'file'],
  ['[视频]', 'video'],
  ['[语音]', 'audio'],
  ['[音频]', 'audio'],
] as const

export interface ChatMessage {
  sender: string
  timestamp: string
  text: string
  kind: (typeof KINDS)[number][1] | 'text'
}

/** Undefined for a text that is no chat, or too long a one. */
export function parseChatText(chat: string): ChatMessage[] | undefined {
  const withSender = [...chat.matchAll(WITH_SENDER)]
  const heads = withSender.length > 0 ? withSender : [...chat.matchAll(PLAIN)]
  if (!heads[0] || heads.length > MAX_MESSAGES || chat.slice(0, heads[0].index).trim()) return
  return heads.map(({ 0: head, 1: sender = '', 2: timestamp = '', index }, position) => {
    const text = chat.slice(index + head.length, heads[position + 1]?.index).trim()
    const kind = KINDS.find(([mark]) => text.startsWith(mark))?.[1] ?? 'text'
    return { sender: sender.trim(), timestamp, text, kind }
  })
}
