/** The client's three items in the system's share menu. Each puts its own prompt in front of what is shared. */
import { codedError } from '../../lib/coded-error'
import { MAX_DIRECT_QUERY_UTF8_BYTES } from '../file-attach/payload'

export const SHARE_MENU = [
  {
    key: 'send',
    name: '发给欧沃Desk',
    // Without a suffix: older installations had only this extension, and their shares are found under it.
    bundleId: 'com.velk.orvodesk.desktop.share',
    bundleName: 'OrvodeskShare.appex',
    prompt:
      '请把这些内容整理成一份方便日后查找的资料笔记，包含标题、摘要、关键细节和检索关键词，并保留来源信息。',
  },
  {
    key: 'organize',
    name: 'AI 全能整理',
    bundleId: 'com.velk.orvodesk.desktop.share.organize',
    bundleName: 'OrvodeskShareOrganize.appex',
    prompt:
      '请帮我整理这些内容，提炼摘要、关键信息和待办事项，分析文章和链接里的信息；没有明确待办就省略。',
  },
  {
    key: 'image',
    name: 'AI 图片处理',
    bundleId: 'com.velk.orvodesk.desktop.share.image',
    bundleName: 'OrvodeskShareImage.appex',
    prompt: '请帮我读懂这些图片，概括主要内容，提取重要文字和数据；看不清的地方请标注。',
  },
] as const

/** Every control character but tabs and line ends, which belong to a text. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is refused
export const REFUSED_CHARACTER = /[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f]/

export type ShareMenuItem = (typeof SHARE_MENU)[number]

/** Throws INVALID_SHARE_ENTRY. */
export function getShareMenuItem(key = 'send'): ShareMenuItem {
  const item = SHARE_MENU.find(item => item.key === key)
  if (!item) throw codedError('INVALID_SHARE_ENTRY')
  return item
}

/** A blank value from the cloud is a usable one: it turns the prompt off. */
export function getSharePrompt(key: string, cloudValue: unknown): string {
  const { prompt } = getShareMenuItem(key)
  const isUsable =
    typeof cloudValue === 'string' &&
    !REFUSED_CHARACTER.test(cloudValue) &&
    fitsInputBox(cloudValue)
  return isUsable ? cloudValue.trim() : prompt
}

export function fitsInputBox(text: string): boolean {
  return Buffer.byteLength(text) <= MAX_DIRECT_QUERY_UTF8_BYTES
}
