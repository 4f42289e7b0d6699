/** The part of a story's look that depends on a node's neighbours: list labels, cell borders, tab stops. */
import type { Node } from '@tiptap/pm/model'
import type { Story, WordFile } from '../model'
import { runOf } from '../schema'
import { cellLooks } from './tables'
import type { TabStop, TextLook } from './text'

/** HTML attributes to add to the node, or to the one tab character, at this place. */
export interface Adornment {
  from: number
  to: number
  attributes: Record<string, string>
  isTab?: boolean
}

export function createAdorner(file: WordFile, story: Story, look: TextLook) {
  const tables = new WeakMap<Node, Map<number, string>>()

  return function adorn(doc: Node): Adornment[] {
    const all: Adornment[] = []
    const count = file.numbering.count()
    doc.descendants((node, from, parent, index) => {
      if (node.type.name === 'table') adornCells(node, from + 1)
      if (!node.isTextblock) return true
      const { item, style, isTight, tabs } = look.paragraph(node.attrs)
      const attributes: Adornment['attributes'] = {}
      if (item) attributes['data-label'] = count(item).label
      for (const [name, step] of isTight ? Object.entries({ above: -1, below: 1 }) : []) {
        const other = parent!.maybeChild(index + step)
        if (other?.isTextblock && look.paragraph(other.attrs).style === style)
          attributes[`data-tight-${name}`] = ''
      }
      if (Object.keys(attributes).length) all.push({ from, to: from + node.nodeSize, attributes })
      adornTabs(node, from + 1, tabs)
      return false
    })
    return all

    function adornCells(table: Node, start: number) {
      if (!tables.has(table)) tables.set(table, cellLooks(file, story, table))
      table.forEach((row, rowOffset) => {
        row.forEach((cell, cellOffset) => {
          const offset = rowOffset + 1 + cellOffset
          const [from, style] = [start + offset, tables.get(table)!.get(offset)]
          if (style) all.push({ from, to: from + cell.nodeSize, attributes: { style } })
        })
      })
    }

    /** Chromium knows the usual stops, but draws no line under a tab. */
    function adornTabs(paragraph: Node, start: number, tabs: TabStop[]) {
      const atStop = tabs.length && { class: 'tab', 'data-stops': JSON.stringify(tabs) }
      paragraph.forEach((node, offset) => {
        const attributes = atStop || (runOf(node)?.attrs.underline && { class: 'underlined-tab' })
        if (!attributes) return
        for (const { index } of (node.text ?? '').matchAll(/\t/g)) {
          const from = start + offset + index
          all.push({ from, to: from + 1, attributes, isTab: true })
        }
      })
    }
  }
}
