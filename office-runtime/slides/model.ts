/**
 * What the slides model in its worker and the editor's page tell each other. Everything that a slide inherits is resolved
 * already. Lengths are points, angles are degrees clockwise, colours are CSS colours.
 */
import type { ChartData } from '../package/chart'

// The deck

/** The deck as it was opened. */
export interface Deck {
  width: number
  height: number
  /** Why it can only be viewed: the editor can't ask for a password, and a change would break a signature. */
  lock?: 'password' | 'signed'
  slides: Slide[]
  /** The shapes of a master and a layout, bottom first, shared by the slides that use them. */
  backdrops: Shape[][]
}

export interface Slide {
  /** Stays the same when the slide moves. */
  id: string
  /** The number that a slide-number field on this slide shows. */
  number: number
  /** Whether the slide show skips this slide. */
  isHidden: boolean
  background: Fill
  /** The index in `Deck.backdrops`. */
  backdrop: number
  /** From the lowest to the topmost. */
  shapes: Shape[]
}

/** The box before it is flipped and then turned around its centre. In a group, measured from the group's corner. */
export interface Frame {
  x: number
  y: number
  width: number
  height: number
  rotation: number
  flipH: boolean
  flipV: boolean
}

export type Shape = Figure | Group | Table | ChartFrame | KeptFrame

interface ShapeBase {
  /** Unique on its slide. */
  id: string
  name: string
  frame: Frame
  /** "title", "body", "sldNum" and so on. */
  placeholder?: string
  /** Which edits the model accepts for this shape. The page offers no others. In a group, only text can be editable. */
  can: { editText: boolean; move: boolean; resize: boolean; delete: boolean }
}

/** A shape, a text box, a connector or a picture. A picture is a figure with a picture fill. */
export interface Figure extends ShapeBase {
  kind: 'shape' | 'picture' | 'connector'
  outline: OutlinePath[]
  fill?: Fill
  line?: Line
  shadow?: { color: string; blur: number; x: number; y: number }
  text?: TextBody
}

/** The shapes are already scaled to the group's frame. The group's flips and rotation apply to all of them. */
export interface Group extends ShapeBase {
  kind: 'group'
  shapes: Shape[]
}

export interface Table extends ShapeBase {
  kind: 'table'
  columns: number[]
  /** A row grows when its text needs more than its height. Cells that a merged cell covers are left out. */
  rows: { height: number; cells: TableCell[] }[]
}

export interface TableCell {
  column: number
  columnSpan: number
  rowSpan: number
  fill?: Fill
  borders: { left?: Line; top?: Line; right?: Line; bottom?: Line }
  text: Omit<TextBody, 'box'>
}

export interface ChartFrame extends ShapeBase {
  kind: 'chart'
  chart: ChartData
}

/** Content that can't be drawn, but stays in the file. It is shown as a labelled frame. */
export interface KeptFrame extends ShapeBase {
  kind: 'kept'
  what: 'diagram' | 'chart' | 'media' | 'picture' | 'object'
}

export interface OutlinePath {
  /** SVG path data, measured from the frame's corner. It is filled by the even-odd rule. */
  d: string
  isFilled: boolean
  isStroked: boolean
  /** A side of a solid body, filled darker or lighter than the rest. */
  shade?: 'darken' | 'lighten'
}

export type Fill =
  | { kind: 'solid'; color: string }
  /** The angle 0 runs from left to right. With a centre, a share of the box, it runs from there outwards instead. */
  | {
      kind: 'gradient'
      angle: number
      centre?: { x: number; y: number }
      /** `at` goes from 0 to 1. */
      stops: { at: number; color: string }[]
    }
  | PictureFill

export interface PictureFill {
  kind: 'picture'
  /** The name to ask for with the message "picture". Equal names mean the same picture. */
  picture: string
  /** The share that is cut off each side; a negative one leaves a margin. The rest fills the frame. */
  crop: Sides
  opacity: number
  isGrey: boolean
  /** If given, the picture isn't stretched but repeated, at this fraction of its own size. */
  tileScale?: number
}

export interface Sides {
  left: number
  top: number
  right: number
  bottom: number
}

export interface Line {
  color: string
  width: number
  /** Dashes and gaps in line widths; empty for a solid line. */
  dash: number[]
  cap: 'butt' | 'round' | 'square'
  /** At the first and at the last point of the outline. */
  head?: LineEnd
  tail?: LineEnd
}

export type LineEnd = 'triangle' | 'arrow' | 'stealth' | 'diamond' | 'oval'

// Text

export interface TextBody {
  /**
   * Measured from the frame's corner, before it is turned around its centre; the insets lie inside it. Text turns with
   * the frame too, but is never mirrored.
   */
  box: { x: number; y: number; width: number; height: number; rotation: number }
  insets: Sides
  anchor: 'top' | 'middle' | 'bottom'
  /** Whether the paragraphs as a block are centred horizontally, however each is aligned. */
  isCentred: boolean
  wraps: boolean
  /** "stacked" is East Asian vertical writing; "down" and "up" are lines turned by 90 and 270 degrees. */
  direction: 'across' | 'stacked' | 'down' | 'up'
  columns: number
  columnGap: number
  /** Never empty. Sizes and spacings include the shrinking that the file asks for. */
  paragraphs: Paragraph[]
}

export interface Paragraph {
  align: 'left' | 'center' | 'right' | 'justify'
  isRightToLeft: boolean
  /** Of a list, from 0 to 8. */
  level: number
  marginLeft: number
  /** The first line's indent, where the bullet stands. It is usually negative if there is a bullet. */
  indent: number
  spaceBefore: number
  spaceAfter: number
  /** A multiple of single spacing, which is 1.2 font sizes, or a fixed height. */
  lineSpacing: { multiple: number } | { points: number }
  /**
   * A sign or a number such as "3.", with the kind of numbers as the file names it. An empty paragraph shows it only while it
   * is edited.
   */
  bullet?: { text: string; color: string; size: number; font: string; numbering?: string }
  /** Never empty: an empty paragraph has one run without text, in the style that typing there gets. */
  runs: Run[]
}

export interface Run {
  /** A line break within the paragraph is "\v", in a run of its own. */
  text: string
  /** A CSS list of families: the Latin font, the East Asian one and a fallback. */
  font: string
  size: number
  color: string
  bold?: true
  italic?: true
  underline?: true
  strike?: true
  capitals?: 'all' | 'small'
  shift?: 'super' | 'sub'
  letterSpacing?: number
  highlight?: string
  own?: OwnLook
  /** In a backdrop the page shows `Slide.number` instead of the text. */
  isSlideNumber?: true
}

/** What sets words apart from those around them, as the file writes it, with `color` and the link's `address`. */
export type OwnLook = Record<string, string>

/** A paragraph as the clipboard takes it to another deck. */
export interface CarriedParagraph {
  /** Only of one that is copied whole, with its line end. */
  level?: number
  /** Its kind of numbers. A bullet is like those of the text around it. */
  numbering?: string
  runs: Pick<Run, 'text' | 'own'>[]
}

/** The text that offsets count in: "\n" between paragraphs, "\v" for a line break. */
export const textOfBody = ({ paragraphs }: Pick<TextBody, 'paragraphs'>) =>
  paragraphs.map(({ runs }) => runs.map(run => run.text).join('')).join('\n')

// Edits

/** `slide` is the position in the deck, from 0; `el` is a shape's id. */
export type ShapeTarget = { slide: number; el: string }

export type Operation =
  /** Offsets are those of `textOfBody`. New text takes the style of the text it replaces, or else of what precedes it. */
  | {
      op: 'replaceText'
      target: ShapeTarget
      from: number
      to: number
      text: string
      /**
       * The name of the copy that `text` comes from. If the model has it, whole paragraphs keep their own style, and
       * single words do within their box.
       */
      copied?: string
      /** For a model that doesn't have that copy: its `CarriedParagraph`s as JSON. */
      carried?: string
    }
  /** The whole text. Whatever stays the same keeps its style. */
  | { op: 'setText'; target: ShapeTarget; paragraphs: { runs: { text: string }[] }[] }
  /** Values that are left out stay as they are. */
  | { op: 'setFrame'; target: ShapeTarget; x?: number; y?: number; width?: number; height?: number }
  | { op: 'deleteShape'; target: ShapeTarget }
  /** `to` is the slide's position after the move. */
  | { op: 'moveSlide'; target: { slide: number }; to: number }

export interface ModelState {
  /** Higher for each later state. */
  revision: number
  /**
   * Names the content: 0 as opened, a new number after every edit, the earlier number again after an undo. The deck is
   * dirty while its version is not the one that was last saved.
   */
  version: number
  canUndo: boolean
  canRedo: boolean
}

/** The answer to the page's own messages. Also sent to the page when an agent has changed something. */
export interface Change {
  state: ModelState
  /** Only the slides that changed. */
  slides: Slide[]
  /** The ids of all slides, when their order changed. Their numbers follow it. */
  order?: string[]
  /** The id of the slide to show after an undo, a redo or an agent's edit. */
  reveal?: string
  /** Nothing was done: the page draws again what it last got. */
  refused?: Refusal
}

/** "animated": what would be deleted is needed by an animation that can't be adapted. */
export type Refusal = 'stale' | 'readOnly' | 'invalid' | 'animated'

/** What the page passes to `callModel`, by `type`, with the answer. The bytes in an answer move to the page. */
export interface ModelCalls {
  /**
   * All operations or none, as one undo step. `revision` is the last one that the page has drawn. A transaction is stale
   * after any change that wasn't one of the page's own accepted edits.
   * Consecutive edits with the same `burst` share one undo step, until a pause of two seconds or a save.
   */
  edit: { message: { revision: number; ops: Operation[]; burst?: string }; answer: Change }
  undo: { message: object; answer: Change }
  redo: { message: object; answer: Change }
  /** Returns everything that has changed since that revision, as news may still be on their way. */
  catchUp: { message: { revision: number }; answer: Change }
  /** Keeps this text with its style, until the next copy. */
  copy: { message: { name: string; target: ShapeTarget; from: number; text: string }; answer: null }
  /** Null when it is missing, damaged or too large. */
  picture: { message: { picture: string }; answer: { bytes: Uint8Array; name: string } | null }
  /** Where the user is, for agents. While `isComposing`, their native commands are refused. */
  select: { message: { slide: number; shapes: string[]; isComposing: boolean }; answer: null }
  /** The new file, and the version of the deck in it. */
  file: { message: object; answer: { version: number; bytes: Uint8Array } }
  /** Calls an operation of the agents' `SlidesAgent`. */
  agent: { message: AgentCall; answer: unknown }
}

export interface AgentCall {
  name: string
  args: unknown[]
}

export type ModelMessage<Type extends keyof ModelCalls = keyof ModelCalls> = {
  [One in Type]: { type: One } & ModelCalls[One]['message']
}[Type]

/** What the page sends to the worker: first the file, then messages for the model. */
export type ToWorker = { id: number } & (
  | { bytes: Uint8Array<ArrayBuffer>; editable: boolean; wasLoadedAgain: boolean }
  | { message: ModelMessage }
)

/** News are what an agent has changed. */
export type FromWorker =
  | { news: Change }
  | { id: number; answer: unknown }
  | { id: number; failure: string; message: string }

// Between the page and the main process

export const MAX_PIECE_BYTES = 2 * 1024 * 1024

/** The page's `content`. */
export interface SlidesFile {
  length: number
  start: Uint8Array
}

/** Asks for the next piece of the file, or brings one of the new file, which is `length` long. */
export type FileCall = { from: number } | { to: number; length: number; piece: Uint8Array }
