/** Reads what only a rich-text editor's model knows to be selected: table cells, a whole node or a picture. */
import type { SelectionConfig } from '../records'
import {
  type EditorModel,
  type ModelNode,
  modelOf,
  type Point,
  type SelectionCandidate,
} from './editors.page'
import { anchorRect } from './geometry.page'

const PICTURE_TEXT = '\u{1F5BC}\uFE0F'
const MAX_PICTURE_PIXELS = 25_000_000

interface Block {
  text: string
  ranges: Range[]
  cells?: number[]
  picture?: HTMLImageElement
}

/** Undefined for a selection of plain text. */
export function readModelBlock(
  config: SelectionConfig,
  root: string,
  pointer: Point,
): SelectionCandidate | undefined {
  const { kind, supportsImageSelection } = config
  const surface = document.querySelector(root)
  const model = surface && modelOf(kind, surface)
  const block = model && (readCells(model) ?? readNode(model))
  if (!block) return
  const { text, ranges, cells, picture } = block
  const { doc } = model.state
  const { from, to } = model.state.selection
  const candidate: SelectionCandidate = {
    text,
    key: `${from}:${to}:${cells?.join(',') ?? ''}:${text}`,
    sourceToken: surface,
    type: 'text',
    anchor: { from, to, ...(cells && { cells }) },
    rangeLabel: '',
    ranges,
    get rect() {
      return anchorRect(
        ranges.flatMap(range => [...range.getClientRects()]),
        pointer,
      )
    },
    issue: text.trim() ? undefined : 'unsupported',
    isFresh: () => surface.isConnected && model.state.doc === doc,
    readAgain: () => readModelBlock(config, root, pointer),
  }
  if (!picture || kind !== 'docx') return candidate

  const source = sourceOf(picture)
  return {
    ...candidate,
    text: PICTURE_TEXT,
    key: `image:${from}:${to}:${source}`,
    type: 'image',
    rect: anchorRect([picture.getBoundingClientRect()], pointer),
    imageElement: picture,
    issue: supportsImageSelection && canBeDrawn(picture) ? undefined : 'unsupported',
    isFresh: () => candidate.isFresh() && picture.isConnected && sourceOf(picture) === source,
  }
}

function readCells({ state: { selection }, view }: EditorModel): Block | undefined {
  const { $anchorCell } = selection
  if (!selection.forEachCell || !$anchorCell) return
  const cells: number[] = []
  selection.forEachCell((_cell, position) => cells.push(position))
  const ranges = cells.flatMap(position => rangesOver(view.nodeDOM(position), 'selectNodeContents'))
  const offsets = new Set(cells.map(position => position - $anchorCell.start(-1)))
  return { text: tableText($anchorCell.node(-1), offsets), ranges, cells }
}

function readNode({ state: { selection }, view }: EditorModel): Block | undefined {
  const { node, from } = selection
  if (!node) return
  const element = view.nodeDOM(from)
  const isTable = node.type.name === 'table'
  const text = isTable ? tableText(node) : node.textBetween(0, node.content.size, '\n', '\n')
  const picture = text.trim() ? undefined : onlyPictureOf(element)
  return { text, ranges: rangesOver(element, 'selectNode'), picture }
}

/** Tab- and line-separated; JSON with coordinates once a merged cell makes that ambiguous. */
function tableText(table: ModelNode, wantedOffsets?: Set<number>): string {
  const cells = placeCells(table)
    .filter(({ offset }) => wantedOffsets?.has(offset) ?? true)
    .map(({ node, place }) => ({ ...place, text: node.textBetween(0, node.content.size, '\n') }))
  if (!cells.some(({ text }) => text.trim())) return ''
  if (cells.some(({ rowspan, colspan }) => rowspan > 1 || colspan > 1))
    return JSON.stringify({ kind: 'table-selection', coordinates: '1-based', cells })
  const rows = Map.groupBy(cells, ({ row }) => row).values()
  return Array.from(rows, row => row.map(({ text }) => text).join('\t')).join('\n')
}

/** Gives each cell its row and column in the grid, counted from 1, and its offset from the table's start. */
function placeCells(table: ModelNode) {
  /** For each column, the last row that a cell from above reaches. */
  const coveredUntil: number[] = []
  return childrenOf(table).flatMap(([rowNode, rowOffset], index) => {
    const row = index + 1
    let next = 1
    return childrenOf(rowNode).map(([node, cellOffset]) => {
      while ((coveredUntil[next] ?? 0) >= row) next++
      const { rowspan, colspan } = node.attrs
      const place = { row, column: next, rowspan: rowspan || 1, colspan: colspan || 1 }
      while (next < place.column + place.colspan) coveredUntil[next++] = row + place.rowspan - 1
      return { node, place, offset: rowOffset + 1 + cellOffset }
    })
  })
}

function childrenOf(node: ModelNode) {
  const children: [child: ModelNode, offset: number][] = []
  node.forEach((child, offset) => {
    children.push([child, offset])
  })
  return children
}

function rangesOver(node: Node | null, select: 'selectNode' | 'selectNodeContents'): Range[] {
  if (!node) return []
  const range = new Range()
  range[select](node)
  return [range]
}

function onlyPictureOf(node: Node | null): HTMLImageElement | undefined {
  if (node instanceof HTMLImageElement) return node
  const pictures = node instanceof Element ? node.querySelectorAll('img') : []
  return pictures.length === 1 ? pictures[0] : undefined
}

function canBeDrawn({ complete, naturalWidth, naturalHeight }: HTMLImageElement): boolean {
  return complete && naturalWidth > 0 && naturalWidth * naturalHeight <= MAX_PICTURE_PIXELS
}

const sourceOf = (picture: HTMLImageElement) => picture.currentSrc || picture.src
