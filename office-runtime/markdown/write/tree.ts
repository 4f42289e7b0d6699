/** Turns a block of the editor into markdown's syntax tree. Empty paragraphs, which markdown lacks, are left out. */
import type { JSONContent } from '@tiptap/core'
import type * as Md from 'mdast'
import type { Definitions } from '../read/content'
import { phrasing, sourceNode, textIn } from './phrasing'

/**
 * Gives undefined only for a paragraph that has no words left. The definitions go on to each
 * phrasing call, which needs them to keep a reference as a reference.
 */
export function blockTree(top: JSONContent, definitions: Definitions): Md.BlockContent | undefined {
  // A line end in a heading turns into a space, while one in a cell turns into a break.
  const oneLine = (node: JSONContent, isCell = false) =>
    phrasing(node.content, { definitions, canWrap: false, isCell })
  // Blocks that come back undefined vanish here, so a quote or an item can end up with fewer
  // children than the editor shows, or with none.
  const blocks = (nodes: JSONContent[] = []) => nodes.flatMap(node => block(node) ?? [])
  return block(top)

  function block(node: JSONContent): Md.BlockContent | undefined {
    const { attrs = {}, content = [] } = node
    switch (node.type) {
      case 'paragraph': {
        const children = phrasing(content, { definitions, canWrap: true })
        // Blanks at the ends are already gone, so a paragraph of nothing but spaces or breaks
        // counts as empty too.
        return children.length ? { type: 'paragraph', children } : undefined
      }
      case 'heading':
        return { type: 'heading', depth: attrs.level, children: oneLine(node) }
      case 'horizontalRule':
        return { type: 'thematicBreak' }
      case 'blockquote':
        return { type: 'blockquote', children: blocks(content) }
      case 'codeBlock': {
        const value = textIn(node).replace(/\r\n?/g, '\n').replaceAll('\0', '\uFFFD')
        return { type: 'code', lang: attrs.language || null, meta: attrs.meta || null, value }
      }
      case 'bulletList':
      case 'orderedList': {
        const ordered = node.type === 'orderedList'
        const start = ordered ? attrs.start : null
        return { type: 'list', ordered, start, spread: attrs.spread, children: content.map(item) }
      }
      case 'table':
        return table(content.map(row => row.content ?? []))
      default:
        // Any type without a case above lands here, and its node must have attributes.
        return sourceNode(node)
    }
  }

  function item({ attrs = {}, content = [] }: JSONContent): Md.ListItem {
    const { checked, spread } = attrs
    const children = blocks(content)
    // Null marks an item that is no task. A task must hold at least one block, and its first one
    // is converted again just to see whether it has words.
    if (checked === null || block(content[0]!))
      return { type: 'listItem', checked, spread, children }
    // A task without words is its box alone.
    const box: Md.Source = { type: 'source', value: checked ? '[x]' : '[ ]' }
    children.unshift({ type: 'paragraph', children: [box] })
    return { type: 'listItem', checked: null, spread, children }
  }

  // Needs at least one row, since the first sets the alignment of the columns. Only the first
  // block of a cell is read.
  function table(rows: JSONContent[][]): Md.Table {
    return {
      type: 'table',
      align: rows[0]!.map(cell => cell.attrs!.align),
      children: rows.map(cells => ({
        type: 'tableRow',
        children: cells.map(cell => ({
          type: 'tableCell',
          children: oneLine(cell.content![0]!, true),
        })),
      })),
    }
  }
}
