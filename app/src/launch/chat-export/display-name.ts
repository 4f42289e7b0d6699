/** Names an exported chat after what it holds. Its text is anybody's, so each pattern here runs in linear time. */
import { deployment } from '../../foundation/deployment'
import type { ChatMessage } from './chat-text'

const LINK_MARK = '[链接]'
const MAX_TITLE_BYTES = 160
const CATEGORIES = [
  ['文档', /\.(pdf|docx?|xlsx?|pptx?|txt|md|csv|rtf|od[tsp])$/i],
  ['图片', /\.(jpe?g|png|gif|webp|heic)$/i],
  ['视频', /\.(mp4|mov|m4v|webm)$/i],
  ['音频', /\.(mp3|wav|m4a|aac|ogg)$/i],
] as const
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is removed
const GAP = /[\s<>:"/\\|?*\u0000-\u001f\u007f\u202a-\u202e\u2066-\u2069]+/g
const OUTER_DOTS = /^[. ]+|(?<![. ])[. ]+$/g

/** Throws when a message is a link and its address is not a valid one. */
export function chooseDisplayName(messages: ChatMessage[], files: string[]): string {
  if (messages.length > 1) return `聊天记录（${messages.length}条消息）.zip`
  const link = readLink(messages[0]!.text)
  if (link) return formName(isArticle(link.address) ? '公众号文章' : '网页链接', link.title)
  if (files.length !== 1) return '聊天消息.zip'
  const file = files[0]!
  const dot = file.lastIndexOf('.')
  if (dot < 1) return formName('文件', file)
  const category = CATEGORIES.find(([, extension]) => extension.test(file))?.[0] ?? '文件'
  return formName(category, file.slice(0, dot))
}

/** The mark, a title on one line, and an address that ends the message. */
function readLink(text: string) {
  if (!text.startsWith(LINK_MARK)) return
  const lastWord = text.split(/\s/).at(-1)!
  const start = lastWord.search(/https?:\/\/./)
  if (start < 0) return
  const address = lastWord.slice(start)
  const title = text.slice(LINK_MARK.length, -address.length).trim()
  return /[\r\n]/.test(title) ? undefined : { title, address }
}

function isArticle(address: string): boolean {
  const { hostname, pathname } = new URL(address)
  return hostname === deployment().chatArticleHost && /^\/s(\/|$)/.test(pathname)
}

function formName(category: string, title: string): string {
  const clean = title.replace(GAP, ' ').replace(OUTER_DOTS, '')
  const { read } = new TextEncoder().encodeInto(clean, new Uint8Array(MAX_TITLE_BYTES))
  const kept = clean.slice(0, read).trim()
  return kept ? `${category}－${kept}.zip` : `${category}.zip`
}
