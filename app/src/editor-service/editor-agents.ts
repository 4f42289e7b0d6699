/**
 * What the agent tools expect of the editors in the office runtime. Types only, so that pages and the main process
 * can both import it. Whatever a page returns must be plain JSON data.
 */

/** A refusal is returned, not thrown. */
export interface Refusal<Code extends string = string> {
  error: Code
}

// Native commands: the tools editor_capabilities and editor_execute.

export interface NativeInspect {
  op: 'inspect'
  /** Also describe this command; UNKNOWN_COMMAND when there is none of that name. */
  command?: string
  includeDocument?: boolean
}

export interface NativeExecute {
  op: 'execute'
  command: string
  /** As the agent sent it: an object or a list. Rich text takes a list, sheets and slides an object. */
  arguments: unknown
  /** Rich text only: the selection to set first. */
  anchor?: { from?: unknown; to?: unknown }
  /** Compare it with the present snapshot in the same uninterrupted run as the command: STALE_DOCUMENT. */
  expectedSnapshot: string
}

export type NativeInput = NativeInspect | NativeExecute

/** Pages also get the kind of their view; the slides agent does not. */
export type NativePageInput = NativeInput & { kind: 'docx' | 'markdown' | 'xlsx' }

/** The agent receives all of it but `snapshot`, whose SHA-256 becomes its `documentHash`. */
export interface NativeInspection {
  /** A text that changes whenever the content or the selection does. It crosses twice a command: keep it short. */
  snapshot: string
  commands: string[]
  /** Where a command would act: the selection, the current sheet or slide. */
  context: object
  /** Only when a command was asked for. The definition tells the agent which arguments it takes. */
  command?: { name: string; argumentsType: 'array' | 'object'; definition: unknown }
  /** Only with `includeDocument`. */
  document?: unknown
  schema?: unknown
  /** `document` and `schema` as the JSON text of one object, since a long document would hold up the main thread. */
  documentText?: string
}

export type NativeErrorCode =
  | 'EDITOR_NOT_READY'
  | 'READ_ONLY_VIEW'
  | 'EDITOR_BUSY'
  | 'STALE_DOCUMENT'
  | 'UNKNOWN_COMMAND'
  | 'INVALID_ARGUMENT'
  | 'COMMAND_REJECTED'

/** The agent reads `detail` after the code's message. */
type NativeRefusal = Refusal<NativeErrorCode> & { detail?: string }

/** `detail` names what the document couldn't take. */
type NativeSuccess = { applied: true; detail?: string }

export type NativeAnswer = NativeInspection | NativeSuccess | NativeRefusal

// Word processor

/** The agent knows it as "ribbon." and its name. */
export interface RibbonAction {
  /** JSON data that tells the agent what the action does and its positional arguments. Without it, it is not offered. */
  nativeDefinition?: () => unknown
  /** Acts on the present selection and is awaited. It refuses by throwing; its return value is ignored. */
  nativeExecute(...args: never[]): unknown
}

/**
 * The page global `__aidocs`; `Editor` is Tiptap's. The markdown page has no global: its editor is the `editor`
 * property of the `.ProseMirror` element, or else of `.doc-editor`.
 *
 * In both editors an agent's text edit is one transaction with the meta "closeHistory$", followed by an empty one
 * with the same meta, so the history keeps it apart from the user's typing. The editor needs `undo` and `redo`.
 */
export interface DocsAgent<Editor = unknown> {
  editor: Editor
  /** State beyond the document and the selection, as JSON data. It becomes part of the snapshot. */
  getNativeState?(): unknown
  getNativeActions?(): Record<string, RibbonAction>
}

// Sheets

/** Counted from 0, both ends included. The tools ask for at most 5000 cells, which may lie outside the used range. */
export interface CellRegion {
  startRow: number
  endRow: number
  startColumn: number
  endColumn: number
}

type CellValue = string | number | boolean | null

/** In a region's text the keys stand in this order, and what is absent is null. */
export interface CellRecord {
  row: number
  column: number
  value: CellValue
  /** With its leading "=". */
  formula: string | null
  richText: unknown
}

/**
 * A `value` is never a formula, whatever it begins with, and null clears. "007" stays a text. "1,200" does too, unless the
 * cell holds a number, or is empty and formatted for one.
 */
export type CellInput = { value: CellValue } | { formula: string }

export interface SheetRead {
  /**
   * Absent for the current sheet. If a write leaves it out, and an agent was told of the region on another sheet alone, or
   * on both and they read the same, nobody knows which one is meant: INVALID_ARGUMENT.
   */
  sheetId?: string
  range: CellRegion
  /** An agent will be told of the region. Absent when a write or an undo only compares it. */
  isTold?: boolean
}

/** What a write leaves for its undo. */
export interface Written {
  /** Names the written region, wherever that may move. */
  placeId: string
  /** The number formats that cells got with their new content. They go as well, where the cells still have them. */
  broughtFormats: { row: number; column: number; pattern: string }[]
}

export interface SheetWrite {
  sheetId: string
  range: CellRegion
  /**
   * Write only while the region's text still equals this, and, if an agent was told of the region, while no inserted or
   * deleted rows or columns have moved it: STALE_SELECTION. In a page that was loaded again, only what agents were told
   * since then counts.
   */
  expectedText: string
  /** Rows of the region. An undo sends back the records it read: formula before rich text before value. */
  cells: (CellInput | CellRecord)[][]
  /** From the write that an undo takes back. CHANGED_AFTER_EDIT once something else has come to the region. */
  undone?: Written
}

export interface SheetRegion {
  sheetId: string
  sheetName: string
  /** Such as "B2:C5", without the sheet's name. */
  a1: string
  range: CellRegion
  /** `JSON.stringify` of `CellRecord[][]`: the very text that a selection of this region carries. */
  text: string
  /** After a write. */
  written?: Written
}

type SheetErrorCode =
  | 'EDITOR_NOT_READY'
  | 'SHEET_NOT_FOUND'
  | 'RANGE_NOT_LOADED'
  | 'STALE_SELECTION'
  | 'CHANGED_AFTER_EDIT'
  | 'READ_ONLY_VIEW'
  | 'EDITOR_BUSY'
  | 'WRITE_FAILED'
  | 'INVALID_ARGUMENT'

/** `detail` says why a write was refused, and `index` for which of its cells, row by row from 0. */
type SheetRefusal = Refusal<SheetErrorCode> & { detail?: string; index?: number }

export type SheetAnswer = SheetRegion | SheetRefusal

/** "loading" is asked again every 500 ms; "not-ready" fails the save. */
export type CsvSaveState = 'ready' | 'not-csv' | 'loading' | 'not-ready'

export type NowOrLater<T> = T | Promise<T>

/** The page global `orvoOfficeAgentSheets`, in the page's own world. */
export interface SheetsAgent {
  read(input: SheetRead): NowOrLater<SheetAnswer>
  /** One undo step. Returns the region as it is afterwards, with formulas calculated. */
  write(input: SheetWrite): NowOrLater<SheetAnswer>
  /** With "ready", the next save skips the question about keeping the delimited format. */
  prepareCsvSave(): NowOrLater<CsvSaveState>
  /** Makes the next save ask again. Called after an agent's save of a delimited file, even if that has failed. */
  cancelCsvSave(): unknown
  nativeCommand(input: NativePageInput): NowOrLater<NativeAnswer>
}

// Slides

export interface SlideTextBox {
  /** The `objectId` in the anchor of a selection. */
  id: string
  type: string
  /** Such as "title"; null for a shape that is no placeholder. */
  placeholder: string | null
  /** Paragraphs joined by line feeds. */
  text: string
}

export interface SlideTexts {
  /** Its position in the deck, from 0. */
  index: number
  elements: SlideTextBox[]
}

/** All text boxes, or those of one slide, counted from 0, or with one id. */
export interface ToldBoxes {
  slide?: number
  elementId?: string
}

export interface SetTextOp {
  op: 'setText'
  /** `slide` counts from 0. */
  target: { slide: number; el: string }
  /** Replaces the whole text and keeps its font. A run's text may be empty or hold a carriage return. */
  paragraphs: { runs: { text: string }[] }[]
}

export interface SlidesTransaction {
  ops: SetTextOp[]
}

export type SlidesOutcome<Deck = unknown> =
  | { applied: true; slides: Deck }
  | {
      applied: false
      /** The position of the op whose box holds something else than expected. */
      stale?: number
      /** What the agent can do about it, instead of what the failure's usual message advises. */
      advice?: string
      failures?: { error: string }[]
    }

/** The unique id of the newest undo step, never a depth. Compared with `===`. */
export type HistoryTop = string | number | null

/** What the deck holds right after a step, found in the same uninterrupted run. */
export interface EditedDeck {
  texts: SlideTexts[]
  historyTop: HistoryTop
}

/**
 * What `orvoSlidesAgent(page)` returns, in the main process. A runtime may answer each call at once, or later. If later,
 * the user can type between two calls, so it must heed `expected` and `top`, and its `Deck` must be an `EditedDeck`.
 * Otherwise the tools only hand the deck from `applyTxn` and `undo` to `pushDeck`.
 */
export interface SlidesAgent<Deck = unknown> {
  ready(): boolean
  /** Returns all slides. An agent will be told of the boxes that `told` names. */
  read(
    told?: ToldBoxes,
  ): NowOrLater<SlideTexts[] | (Refusal<'INVALID_ARGUMENT'> & { detail: string }) | null>
  /**
   * All ops or none, as one undo step, and only if the box of each op still holds its text in `expected`, and its slide is
   * still where it was when an agent was told of the box.
   */
  applyTxn(transaction: SlidesTransaction, expected: string[]): NowOrLater<SlidesOutcome<Deck>>
  /** Shows the deck in the editor's page. */
  pushDeck(slides: Deck): void
  historyTop(): NowOrLater<HistoryTop>
  /** Nothing when there is no step to undo, or when another one than `top` is the newest. */
  undo(top: HistoryTop): NowOrLater<Deck | null | undefined>
  /** Shows the change in the page itself. `target.slide` in the arguments counts from 0. */
  nativeCommand(input: NativeInput): NowOrLater<NativeAnswer>
}
