/** All that the selection toolbar expects of the editors' pages: their surfaces, models and page functions. */
import type { SelectionSnapshot } from '../records'

export const DOCUMENT_ROOT = '[data-document-root]'
export const MARKDOWN_ROOT = '.doc-editor'
export const SLIDE_TEXT = '[data-orvo-selection-object]'
export const PDF_TEXT_LAYER = '.textLayer, .text-layer, .pdf-text-layer'
export const SLIDE_SELECTION_EVENT = 'orvo-office-slide-selection'

/** A gesture elsewhere, such as on the ribbon, does not concern the selection. */
const SURFACES: Record<string, string> = {
  xlsx: '.workbook-area',
  docx: DOCUMENT_ROOT,
  markdown: MARKDOWN_ROOT,
  // The keyboard's focus lies on the element around the slide.
  pptx: `.stage-wrap, .stage-rel, ${SLIDE_TEXT}`,
  pdf: PDF_TEXT_LAYER,
  text: 'textarea#editor',
}

export type Point = { x: number; y: number }
export type AnchorRect = { left: number; top: number; bottom: number }

/** A selection as it was read. Two with the same key and source are the same selection. */
export interface SelectionCandidate extends Omit<SelectionSnapshot, 'selectionId' | 'image'> {
  key: string
  sourceToken: unknown
  /**
   * Where the toolbar stands; without one it stands at the pointer. It is a getter where measuring takes long, as over
   * thousands of lines, because most readings are only compared.
   */
  readonly rect?: AnchorRect
  /** For painting the selection while the instruction field has the focus. */
  ranges?: Range[]
  imageElement?: HTMLImageElement
  /** The name of the label that says why this selection can't be sent. */
  issue?: string
  isFresh(): boolean
  /** Reads it once more as the editor has it now, wherever the focus is. */
  readAgain(): SelectionCandidate | undefined
}

export interface SheetSelection {
  sheetId: string
  sheetName: string
  a1: string
  range: unknown
  cells: unknown
  ranges?: { range: unknown; contentRange?: unknown }[]
  issue?: string
  objectIds?: unknown
}

interface SlideSelection {
  pageIndex: number
  objectIds: unknown
  revision: unknown
  text: string
  rect: AnchorRect
}

export interface ModelNode {
  type: { name: string }
  attrs: { rowspan?: number; colspan?: number }
  content: { size: number }
  forEach(visit: (child: ModelNode, offset: number) => void): void
  textBetween(from: number, to: number, blockSeparator: string, leafText?: string): string
}

interface ModelSelection {
  from: number
  to: number
  /** Set when one whole node is selected. */
  node?: ModelNode
  /** These two are set when table cells are selected. At depth -1 lies the cell's table. */
  forEachCell?(visit: (cell: ModelNode, position: number) => void): void
  $anchorCell?: { node(depth: number): ModelNode; start(depth: number): number }
}

/** The model of a rich-text editor. Every edit replaces `state.doc`. */
export interface EditorModel {
  state: { doc: ModelNode; selection: ModelSelection }
  view: {
    nodeDOM(position: number): Node | null
    domAtPos(position: number): { node: Node; offset: number }
  }
}

interface EditorGlobals {
  __aidocs?: { editor?: EditorModel }
  orvoOfficeReadSelection?(): SheetSelection | undefined
  /** False when the selection can be read at once; else true, or a promise of whether it is ready now. */
  orvoOfficePrepareSelection?(): unknown
  orvoOfficeReadSlideSelection?(): SlideSelection | undefined
  /** In sheets and slides: the present selection goes to an agent, who may write there later. */
  orvoOfficeTellOfSelection?(): unknown
}

export const editors = window as EditorGlobals

export function isInEditor(kind: string | undefined, target: EventTarget | null): boolean {
  if (!(target instanceof Element)) return true
  const surface = SURFACES[kind ?? '']
  return !!surface && !!target.closest(surface)
}

export function modelOf(kind: string | undefined, surface: Element): EditorModel | undefined {
  const { editor } = surface as { editor?: EditorModel }
  return editor ?? (kind === 'docx' ? editors.__aidocs?.editor : undefined)
}

/** Whether an edit has at most moved it. */
export function hasSameContent(one: SelectionCandidate, other: SelectionCandidate): boolean {
  const isSamePicture = one.imageElement?.currentSrc === other.imageElement?.currentSrc
  return one.type === other.type && one.text === other.text && isSamePicture
}

export function isSameSelection(one?: SelectionCandidate, other?: SelectionCandidate): boolean {
  return !!one && !!other && one.key === other.key && one.sourceToken === other.sourceToken
}
