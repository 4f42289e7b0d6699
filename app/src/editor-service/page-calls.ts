/** What the tools send to the functions that they run in an editor's page, and what those return. Types only. */
import type {
  CsvSaveState,
  NativeAnswer,
  NativePageInput,
  Refusal,
  SheetAnswer,
  SheetRead,
  SheetWrite,
} from './editor-agents'

/** `from` and `to` in rich text, `start` and `end` in plain text: as in the anchor of a user's selection. */
export type TextAnchor = Record<string, number>

export interface TextEdit {
  anchor: TextAnchor
  /** What was read at the anchor. */
  hashed: string
  text: string
}

export interface Passage {
  anchor: TextAnchor
  text: string
  /** What its hash is made of: the text, or where an empty place is. */
  hashed: string
  before: string
  after: string
}

export type TextInput =
  | { op: 'read'; contextChars: number; anchor: TextAnchor }
  | { op: 'read'; contextChars: number; offset: number; maxChars: number }
  /** Reads what a hash is made of, to compare it. The agent isn't told of the place anew. */
  | { op: 'compare'; anchor: TextAnchor }
  | { op: 'find'; contextChars: number; query: string; limit: number; from: number }
  | { op: 'replace'; token: string; edits: TextEdit[] }
  | { op: 'undo'; token: string }

export type TextPageInput = TextInput & { kind: string }

export type TextResult<Input extends TextInput = TextInput> = Input extends {
  op: 'read'
  anchor: TextAnchor
}
  ? Passage
  : {
      read: { length: number; offset: number; text: string; truncated: boolean }
      compare: { hashed: string }
      find: { matches: Passage[]; truncated: boolean }
      /** For each edit, in the order of the request: where its new text is now, and what its hash is made of. */
      replace: { anchors: TextAnchor[]; hashed: string[] }
      undo: { undone: true }
    }[Input['op']]

/** `index` names the edit at fault, from 0. The agent reads `detail` after the code's message. */
export type TextRefusal = Refusal & { index?: number; detail?: string }

export type SheetCall = { op: 'read'; input: SheetRead } | { op: 'write'; input: SheetWrite }

export interface PageFunctions {
  richTextPage(input: TextPageInput): TextResult | TextRefusal
  textAreaPage(input: TextPageInput): TextResult | TextRefusal
  nativeDocumentPage(input: NativePageInput): Promise<NativeAnswer>
  nativeSheetPage(input: NativePageInput): Promise<NativeAnswer>
  sheetCall(call: SheetCall): Promise<SheetAnswer>
  prepareCsvSave(): Promise<CsvSaveState>
  cancelCsvSave(): Promise<void>
}
