/**
 * What is known of a Word file beside the editor's document. The document itself holds no XML, only indexes into
 * these lists, so neither a paste nor an agent can bring XML in.
 */
import type { JSONContent } from '@tiptap/core'
import type { LinkTargets } from '../package/link-targets'
import type { OfficePackage } from '../package/package'
import type { Theme } from '../package/theme'
import type { XmlNode } from '../package/xml'
import type { Bytes, ZipEntry } from '../package/zip'
import type { Numbering } from './format/numbering'
import type { Styles } from './format/styles'

export interface WordFile {
  package: OfficePackage
  /** The main part's name and root. */
  part: string
  root: XmlNode
  body: Story
  theme: Theme
  styles: Styles
  numbering: Numbering
  linkTargets: LinkTargets
  /** By the relationship that each gets once it is saved. */
  pastedPictures: Map<string, PastedPicture>
  /** The addresses of pasted links, in the same way. */
  pastedLinks: Map<string, string>
  /** The strict edition of the format says "start" and "end" where the usual one says "left" and "right". */
  isStrict: boolean
  /** Why it can only be viewed. */
  lock?: 'restricted' | 'signed' | 'severalBodies'
  /** Its author wants changes marked, which this editor doesn't do. */
  isTracked: boolean
}

export interface PastedPicture {
  bytes: Bytes
  contentType: string
  /** Begun when it is pasted, so that no save packs it again. */
  part: Promise<ZipEntry>
}

/** A flow of paragraphs: the body, a header, a note, a text box. */
export interface Story {
  content: JSONContent[]
  markers: Marker[]
  /** Where each marker stood when the file was opened. */
  positions: number[]
  paragraphs: SourceParagraph[]
  /** Each different `w:pPr`, without its section break. */
  paragraphProperties: XmlNode[]
  /** Each different `w:rPr`. */
  runProperties: XmlNode[]
  /** By paragraph properties: the run properties of the paragraph's mark, which text typed into an empty one gets. */
  markProperties: (number | null)[]
  wrappers: Wrapper[]
  objects: KeptObject[]
  tables: XmlNode[]
  rows: SourceRow[]
  cells: SourceCell[]
  /** Declared on elements whose content an edit may move elsewhere. */
  namespaces: Record<string, string>
}

export type Level = 'inline' | 'block' | 'row' | 'cell'

/** Something without width, which no edit removes: an end of a bookmark or of a long field, a tracked deletion. */
export interface Marker {
  node: XmlNode
  xml: string
  /** An inline marker needs a paragraph around it; a section break belongs into that paragraph's properties. */
  place: 'anywhere' | 'inline' | 'section'
  /** 1 when it moves behind what is typed at its position. */
  side: 1 | -1
  wrapper: number | null
}

interface SourceParagraph {
  node: XmlNode
  /** The position of its content, and the range of its markers' indexes. */
  start: number
  firstMarker: number
  markerCount: number
}

/** An element around content that is edited as usual: a hyperlink, a tracked insertion, a content control. */
export interface Wrapper {
  node: XmlNode
  level: Level
  parent: number | null
  open: string
  close: string
  /** Its text can't be changed, as that of a tick box or a citation. */
  isLocked: boolean
  /** What a control says as long as it isn't filled in. */
  prompt?: string
  /**
   * For a control whose properties tell of its text: that text, its size in the editor's document, which also counts
   * line breaks, and how the control opens with any other one.
   */
  known?: { text: string; size: number; open: string }
}

/** One child of a run, with the run's properties, or one element beside the runs. */
export interface Piece {
  node: XmlNode
  run?: XmlNode
}

/** A picture, field or unknown element: shown, and written back as it is. */
export interface KeptObject {
  /** For a field, the piece that begins it. */
  node: XmlNode
  xml: string
  /** "run" is the child of a run, which takes its format from the document. */
  level: 'run' | 'inline' | 'block'
  field?: { instruction: string; result: Piece[] }
  /** It holds ids or refers to a part of its own, so it may be moved but not copied. */
  isUnique: boolean
  /** It holds one end of a range, so it must stay where it is. */
  isPinned: boolean
}

export interface SourceRow {
  node: XmlNode
  table: number
  /** The widths of its cells in grid columns; negative for a gap beside the cells. */
  layout: number[]
  /** By grid column, the empty cells that continue a merged cell from above. */
  continued: Map<number, { node: XmlNode; wrapper: number | null }>
}

export interface SourceCell {
  node: XmlNode
  table: number
  colspan: number
  rowspan: number
}

/** A wrapper and those around it, from the outside in. */
export function wrapperChain({ wrappers }: Story, innermost: number | null): number[] {
  const chain: number[] = []
  for (let id = innermost; id !== null; id = wrappers[id]!.parent) chain.unshift(id)
  return chain
}
