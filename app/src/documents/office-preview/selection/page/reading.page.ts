/** Asks the view's editor what is selected, where it lies, and how to tell later that it is unchanged. */
import type { SelectionConfig } from '../records'
import {
  DOCUMENT_ROOT,
  type EditorModel,
  editors,
  MARKDOWN_ROOT,
  modelOf,
  PDF_TEXT_LAYER,
  type Point,
  type SelectionCandidate,
  type SheetSelection,
  SLIDE_TEXT,
} from './editors.page'
import { anchorRect, rectAt } from './geometry.page'
import { readModelBlock } from './model-blocks.page'

/** The PDF viewer marks the end of a line with a `br` that has a role. */
const LINE_STARTS = 'p + p, tr + tr, br[role]'

type Reading = SelectionCandidate | undefined

export function readSelection(config: SelectionConfig, pointer: Point): Reading {
  const readText = (surface: string) =>
    readRange(config.kind, surface, pointer, selectedRange()?.cloneRange())
  const readRichText = (root: string) => readModelBlock(config, root, pointer) ?? readText(root)
  switch (config.kind) {
    case 'text':
      return readTextArea(document.activeElement, pointer)
    case 'xlsx':
      return readSheet()
    case 'docx':
      return readRichText(DOCUMENT_ROOT)
    case 'markdown':
      return readRichText(MARKDOWN_ROOT)
    case 'pptx':
      return readText(SLIDE_TEXT) ?? readSlideObjects()
    case 'pdf':
      return readText(PDF_TEXT_LAYER)
  }
}

function readTextArea(area: Element | null, pointer: Point): Reading {
  if (!(area instanceof HTMLTextAreaElement) || area.id !== 'editor') return
  const { selectionStart: start, selectionEnd: end } = area
  if (start === end) return
  const { value } = area
  const text = value.slice(start, end)
  return {
    text,
    key: `${start}:${end}:${text}`,
    sourceToken: area,
    type: 'text',
    anchor: { start, end },
    rangeLabel: `${start + 1}–${end}`,
    rect: rectAt(pointer),
    isFresh: () => area.isConnected && area.value === value,
    readAgain: () => readTextArea(area, pointer),
  }
}

function readSheet(): Reading {
  const sheet = editors.orvoOfficeReadSelection?.()
  if (!sheet || sheet.issue === 'notLoaded') return
  const { sheetId, range, ranges, issue } = sheet
  const parts = ranges && ranges.length > 1 && { ranges: ranges.map(part => part.range) }
  const cells = {
    sourceToken: sheetId,
    type: 'cells' as const,
    anchor: { sheetId, range, ...parts },
    rangeLabel: `${sheet.sheetName}!${sheet.a1}`,
  }
  if (issue) {
    const key = `${sheetId}:${JSON.stringify(ranges ?? range ?? sheet.objectIds)}:${issue}`
    return { ...cells, text: '', key, issue, isFresh: () => true, readAgain: readSheet }
  }
  const text = sheetText(sheet)
  const key = `${sheetId}:${JSON.stringify(range)}:${text}`
  return { ...cells, text, key, isFresh: () => readSheet()?.key === key, readAgain: readSheet }
}

/** The host turns the grouped form into one write target for each part. */
function sheetText({ ranges = [], cells }: SheetSelection): string {
  const isGrouped = ranges.length > 1 || ranges.some(part => part.contentRange)
  return JSON.stringify(isGrouped ? { ranges } : cells)
}

function readSlideObjects(): Reading {
  const slide = editors.orvoOfficeReadSlideSelection?.()
  if (!slide) return
  const sourceOf = ({ pageIndex, objectIds }: typeof slide) =>
    `${pageIndex}:${JSON.stringify(objectIds)}`
  const { pageIndex, objectIds, revision, text, rect } = slide
  const source = sourceOf(slide)
  return {
    text,
    key: `${source}:${revision}:${text}`,
    sourceToken: source,
    type: 'text',
    anchor: { pageIndex, objectIds },
    rangeLabel: '',
    rect,
    issue: text.trim() ? undefined : 'unsupported',
    isFresh() {
      const now = editors.orvoOfficeReadSlideSelection?.()
      return !!now && now.revision === revision && sourceOf(now) === source
    },
    readAgain: readSlideObjects,
  }
}

function selectedRange(): Range | undefined {
  const selection = getSelection()
  return selection?.rangeCount === 1 ? selection.getRangeAt(0) : undefined
}

/** Only a selection that lies within one surface counts, so none across two PDF pages or two text boxes. */
function readRange(
  kind: string | undefined,
  selector: string,
  pointer: Point,
  range: Range | undefined,
): Reading {
  if (!range || range.collapsed) return
  const common = range.commonAncestorContainer
  const surface = (common instanceof Element ? common : common.parentElement)?.closest(selector)
  if (!surface) return

  const model = modelOf(kind, surface)
  const versionNow = () =>
    model?.state.doc ?? (kind === 'pdf' ? surface.textContent : surface.innerHTML)
  const version = versionNow()
  const { from, to } = model?.state.selection ?? {}
  const text = model ? model.state.doc.textBetween(from!, to!, '\n', '\n') : plainText(range)
  const objectId = surface.getAttribute('data-orvo-selection-object') ?? ''
  const place = objectId || surface.closest('[data-page]')?.getAttribute('data-page')
  const ends = JSON.stringify([
    pathTo(range.startContainer, surface),
    range.startOffset,
    pathTo(range.endContainer, surface),
    range.endOffset,
  ])
  return {
    text,
    key: [from, to, place, ends, text].join(':'),
    sourceToken: surface,
    type: 'text',
    anchor: model ? { from, to } : { objectId, readableText: true },
    rangeLabel: '',
    ranges: [range],
    get rect() {
      return anchorRect(range.getClientRects(), pointer)
    },
    isFresh: () => surface.isConnected && versionNow() === version,
    readAgain: () => readRange(kind, selector, pointer, model ? modelRange(model) : range),
  }
}

/** The page's own selection is wherever the focus is, and the editor may have drawn its text anew. */
function modelRange({ state, view }: EditorModel): Range {
  const [start, end] = [state.selection.from, state.selection.to].map(at => view.domAtPos(at))
  const range = new Range()
  range.setStart(start!.node, start!.offset)
  range.setEnd(end!.node, end!.offset)
  return range
}

/** Unlike `range.toString()` it keeps words apart that stand in different lines, paragraphs or cells. */
function plainText(range: Range): string {
  const content = range.cloneContents()
  for (const next of content.querySelectorAll(LINE_STARTS)) next.before('\n')
  for (const next of content.querySelectorAll('td + td')) next.before('\t')
  return content.textContent
}

/** The child indexes from the surface down to the node. */
function pathTo(node: Node, surface: Element): number[] {
  const parent = node.parentNode
  if (node === surface || !parent) return []
  return [...pathTo(parent, surface), [...parent.childNodes].indexOf(node as ChildNode)]
}
