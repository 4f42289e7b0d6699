/** Reads a markdown file into the editor's content, and keeps the source of each top-level block for the writer. */
import type { JSONContent } from '@tiptap/core'
import { unreadable } from '../../package/failure'
import { blockContent, type Definitions, endOf, LINE_END, startOf } from './content'
import { parseSections } from './sections'
import { type Style, styleOf } from './style'

/** The largest markdown file that the client opens or restores. */
export const MAX_BYTES = 10 * 1024 * 1024

interface SourceBlock {
  /** Whole lines, without the last one's line end. */
  source: string
  /** That line end, and the blank lines up to the next block or the end of the file. */
  gap: string
  style: Style
}

/** The file is `byteOrderMark`, `head`, and the source and gap of each block. */
export interface MarkdownFile {
  byteOrderMark: string
  head: string
  /** One for each top-level node of the content, but none for the empty paragraph of a file without text. */
  blocks: SourceBlock[]
  lineEnd: string
  style: Style
  definitions: Definitions
}

export function readMarkdown(bytes: Uint8Array): { file: MarkdownFile; content: JSONContent } {
  if (bytes.length > MAX_BYTES) throw unreadable('too_large', 'the file is too large')
  const decoded = decode(bytes)
  const byteOrderMark = /^\uFEFF*/.exec(decoded)![0]
  const text = decoded.slice(byteOrderMark.length)
  const { sections, definitions } = parseSections(text)
  const nodes = sections.flatMap(section => section.tree.children.map(node => ({ node, section })))

  const ends = nodes.map(({ node, section }) => endOfLine(text, section.offset + endOf(node)))
  const starts = nodes.map(({ node, section }, index) => {
    // The parser lets an underlined heading begin with the definitions above it.
    let start = Math.max(section.offset + startOf(node), ends[index - 1] ?? 0)
    while (isLineEnd(text[start])) start++
    while (start && !isLineEnd(text[start - 1])) start--
    return start
  })
  const file = {
    byteOrderMark,
    head: text.slice(0, starts[0]),
    blocks: nodes.map(({ node, section }, index) => ({
      source: text.slice(starts[index], ends[index]),
      gap: text.slice(ends[index], starts[index + 1]),
      style: styleOf(node, section.text),
    })),
    lineEnd: LINE_END.exec(text)?.[0] ?? '\n',
    style: Object.assign({}, ...sections.map(it => styleOf(it.tree, it.text)).reverse()),
    definitions,
  }
  const blocks = nodes.map(({ node, section }) => blockContent(node, section.text, definitions))
  const isEmpty = nodes.every(({ node }) => node.type === 'yaml')
  return {
    file,
    content: { type: 'doc', content: isEmpty ? [...blocks, { type: 'paragraph' }] : blocks },
  }
}

function decode(bytes: Uint8Array): string {
  try {
    // UTF-16 without a byte-order mark can pass for UTF-8, but has zeros.
    if (!bytes.includes(0)) {
      return new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes)
    }
  } catch {} // fails below
  throw unreadable('encoding_error', 'the file is not UTF-8')
}

const isLineEnd = (character?: string) => character === '\n' || character === '\r'

/** A block that is never closed ends behind its last line end. */
function endOfLine(text: string, offset: number): number {
  let end = offset
  if (isLineEnd(text[end - 1])) return end - (text.startsWith('\r\n', end - 2) ? 2 : 1)
  while (end < text.length && !isLineEnd(text[end])) end++
  return end
}
